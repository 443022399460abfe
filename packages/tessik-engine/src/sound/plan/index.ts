export { planAudioClip } from './audio-clips.ts';
export { type FindMaterial, Planner, programOf } from './planner.ts';
export * from './types.ts';
