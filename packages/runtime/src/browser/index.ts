export { commandFor, profileFor } from './boxed.ts';
export { choosesBounds, hasDisplay, windowSystem } from './display.ts';
export { findBrowser, passOver } from './find.ts';
export {
  callNobody,
  debugPort,
  hostRules,
  keepPipe,
  publicAddresses,
  setSwitches,
  usualSize,
  withoutFeatures,
} from './flags.ts';
export { type Helper, type HelperFiles, HelperLost, loadHelper } from './helper.ts';
export { installedNote, isInstalled, keepInstalled, windowClass } from './installed.ts';
export {
  AS_BYTES,
  browserProcesses,
  browserProfile,
  browserProgram,
  type Exit,
  type Instance,
  launch,
  launchWith,
  reachable,
  startFrom,
} from './instance.ts';
export { connect, evaluate, type Fields, type Protocol, type ProtocolEvent } from './protocol.ts';
export { isFull } from './room.ts';
export { StartFault, type StartReason } from './start-fault.ts';
export { OLDEST, TESTED } from './versions.ts';
