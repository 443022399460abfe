export type { Api, Features, Ipc, Listener, MessageEvent, Port } from './api.ts';
export { requestChannels } from './channels.ts';
export type { Group, Member, OnlyMember, Place } from './describe.ts';
export type { BotLinks, CliTurnHandler, LinkBridge, MadeMembers } from './made.ts';
export { capabilities } from './table.ts';
