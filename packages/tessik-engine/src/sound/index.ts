export { listDevices } from './devices.ts';
export { choosePreset, controllerOf, DRUMS, type Preset, readPresets } from './instruments/index.ts';
export { makeSound } from './part.ts';
export { type ClipPlan, type Locate, planAudioClip, programOf, type SongPlan } from './plan/index.ts';
export type { Playback } from './playback.ts';
export { playbackOf } from './playbacks.ts';
export type { Position } from './player/index.ts';
export { lostIn, type Output, render } from './render/index.ts';
export { locatorOf, plannerOf, songPlan, sungClips } from './song-plan.ts';
