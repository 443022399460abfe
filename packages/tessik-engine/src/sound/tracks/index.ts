export { Banks } from './banks.ts';
export { Track } from './track.ts';
