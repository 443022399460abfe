export { hasDisplay } from './display.ts';
export { findBrowser } from './find.ts';
export { debugPort, hostRules, keepPipe, publicAddresses, setSwitches } from './flags.ts';
export { type Helper, type HelperFiles, HelperLost, loadHelper } from './helper.ts';
export { AS_BYTES, browserProcesses, type Exit, type Instance, launch, launchWith, startFrom } from './instance.ts';
export { connect, evaluate, type Fields, type Protocol, type ProtocolEvent } from './protocol.ts';
export { isFull } from './room.ts';
