export { inputOfTrack } from './of-track.ts';
export { openSource, type Source } from './sources.ts';
