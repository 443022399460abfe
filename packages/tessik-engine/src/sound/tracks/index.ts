export { Banks } from './banks.ts';
export { ClipPlayer } from './clip-player.ts';
export { Track } from './track.ts';
