export { CONTROLLERS, type Controller, controllerOf } from './controllers.ts';
export { builtInBank, choosePreset, DRUMS, type Preset, readPresets } from './presets.ts';
