export type { HostClient } from './clients.ts';
export { type BotHost, createBotHost } from './host.ts';
export type { DelegationReport, HostOptions, PendingDelegation, SavedSkill, SetRef } from './options.ts';
