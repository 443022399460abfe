export type * from './app-state.ts';
export { useAppStore } from './app-store.ts';
export { cleanErrorText } from './error-text.ts';
export { type ModeEntry, registerMode, setAppMode, switchMode } from './modes.ts';
export { FILES_CHANGED, openLibrary } from './open-library.ts';
export { type PhoneStart, registerPhoneStart } from './phone-start.ts';
export { restoreScreen } from './restore-screen.ts';
export { runUndo } from './undo/run-undo.ts';
export { refreshUndo, registerUndoScope, type UndoScope } from './undo/scopes.ts';
