export {
  createMusicHarness,
  type HarnessState,
  type MusicHarness,
  type MusicHarnessOpts,
  type RoundOutcome,
} from './harness.ts';
export { applyHistoryView, toNeutral } from './neutral.ts';
export { lumivanePrefs } from './prefs.ts';
