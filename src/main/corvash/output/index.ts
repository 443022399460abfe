// What a shell prints or changes is kept in the library and synced: it is redacted first, and cut after that.
export {
  type CodexChange,
  clipDiff,
  diffFromChange,
  diffFromPatch,
  diffFromTexts,
  diffWhole,
  type PatchHunk,
} from './diffs.ts';
export {
  capOutput,
  cleanOutput,
  contentText,
  LIVE_TAIL,
  OUT_HEAD,
  OUT_TAIL,
  splitsPair,
  tailOf,
  toolOutput,
} from './text.ts';
