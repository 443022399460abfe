export { piecesOf, planAudioClip } from './audio-clips.ts';
export type { Conversions } from './other-voices.ts';
export { touchedBy } from './owners.ts';
export { type FindSound, type Locate, Planner, programOf } from './planner.ts';
export * from './types.ts';
export { isSung } from './vocal.ts';
