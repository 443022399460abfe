export type { Api, Features, Ipc, MessageEvent, Port } from './api.ts';
export type { Group, Member, OnlyMember, Place } from './describe.ts';
export type { BotFrame, BotLinks, CliTurnHandler, LinkBridge, LinkInfo, LinkState, MadeMembers } from './made.ts';
export { capabilities } from './table.ts';
