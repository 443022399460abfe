export { formatClock, parseClock } from './clock.ts';
export { type Cue, cueTextAt, parseCues } from './cues.ts';
export { nameForMedia, parseSubtitleName, type SubtitleName, stemOf, subtitlesOf } from './subtitle-names.ts';
