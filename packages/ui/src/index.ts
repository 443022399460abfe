import './features.ts';

export { App } from './app/index.ts';
export { BUILD, hostOutdated, installTapRescue, parseBuild } from './boot/index.ts';
export { installHaptics } from './controls/index.ts';
