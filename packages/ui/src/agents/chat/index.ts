export { chatFolder, chatPath, isVibeKey, newChatId, sessionKey, splitKey, VIBE } from './model/keys.ts';
export * from './model/store.ts';
export type * from './model/types.ts';
