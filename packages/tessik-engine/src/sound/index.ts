export { choosePreset, controllerOf, DRUMS, type Preset, readPresets } from './instruments/index.ts';
export { makeSound } from './part.ts';
export { type ClipPlan, planAudioClip, programOf, type SongPlan } from './plan/index.ts';
export { type Output, render } from './render/index.ts';
export { locatorOf, plannerOf, songPlan } from './song-plan.ts';
