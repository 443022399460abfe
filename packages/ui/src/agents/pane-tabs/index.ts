/*
 * The tabs beside a Zarize chat, without any of their views: a `register.ts` may import this.
 */
export * from './kinds.ts';
export { chatNotesSet, existingChatNotesSet, libraryArg, parseLibraryArg } from './library-files.ts';
export * from './store.ts';
export type * from './types.ts';
