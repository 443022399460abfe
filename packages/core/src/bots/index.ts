export type * from './chats.ts';
export * from './claims.ts';
export * from './constants.ts';
export * from './files.ts';
export type * from './host.ts';
export * from './ids.ts';
export {
  type BotImported,
  type BotMethod,
  type BotRequests,
  type BotSearchHit,
  botMethodRights,
  type CardAnswer,
} from './requests.ts';
export type * from './rules.ts';
export type * from './runs.ts';
export * from './wire/index.ts';
