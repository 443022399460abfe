export { CONTROLLERS, controllerOf } from './controllers.ts';
export { builtInBank, choosePreset, DRUMS, type Preset, type Program, readPresets } from './presets.ts';
