export { Banks, builtInBank } from './banks.ts';
export { CONTROLLERS, type Controller, controllerOf } from './controllers.ts';
export { Track } from './track.ts';
