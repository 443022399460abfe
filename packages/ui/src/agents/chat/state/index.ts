export * from '@lumivane/ai/chat';
export * from './file.ts';
export * from './preferences.ts';
export * from './row-status.ts';
export * from './store.ts';
