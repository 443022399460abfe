export { formatClock, parseClock } from './clock.ts';
export { type Cue, cueTextAt, cueTextBetween, parseCues } from './cues.ts';
export { nameForMedia, parseSubtitleName, type SubtitleName, stemOf, subtitlesOf } from './subtitle-names.ts';
