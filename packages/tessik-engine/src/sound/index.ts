export { BLOCK } from './effects/index.ts';
export { Performer } from './performer.ts';
export { Planner, programOf, type SongPlan } from './plan/index.ts';
export { type Output, render } from './render/index.ts';
export { songPlan } from './song-plan.ts';
export { Banks, choosePreset, controllerOf, DRUMS, type Preset, readPresets } from './tracks/index.ts';
