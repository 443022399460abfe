/* What a model that hears is sent of a song: two short clips after each listening check. */
export { type Clips, clipsLabel } from './clips.ts';
export { encodeClip } from './wav.ts';
