/* What agents are told of the music engine's tools, and what the user is asked about their calls. */
export { musicCallSummary, musicCard } from './card.ts';
export { type MusicDecl, musicDeclsFromSpecs, ORCH_TOOL_NAMES } from './declarations.ts';
export {
  applyHistoryView,
  createMusicHarness,
  lumivanePrefs,
  type MusicHarness,
  type MusicHarnessOpts,
  toNeutral,
} from './harness/index.ts';
export { MUSIC_MISSING_PROMPT, MUSIC_PROMPT } from './prompt.ts';
