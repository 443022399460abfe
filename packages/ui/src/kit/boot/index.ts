export { BUILD, hostOutdated, parseBuild } from './build-stamp.ts';
export { installTapRescue } from './tap-rescue.ts';
