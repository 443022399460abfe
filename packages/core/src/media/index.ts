export { formatClock } from './clock.ts';
export { type Cue, cueTextAt, cueTextBetween, parseCues } from './cues.ts';
export { nameForMedia, parseSubtitleName, stemOf, subtitlesOf } from './subtitle-names.ts';
