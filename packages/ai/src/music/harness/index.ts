export { createMusicHarness, type MusicHarness, type RoundOutcome } from './harness.ts';
export { applyHistoryView, toNeutral } from './neutral.ts';
export type { MusicHarnessOpts } from './ports.ts';
export { lumivanePrefs } from './prefs.ts';
export type { HarnessState } from './stage.ts';
