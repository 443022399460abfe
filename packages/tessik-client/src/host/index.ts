export { createEngineHost } from './engine-host.ts';
export { isWithinRoot, normaliseHostPath, PATH_PARAMS } from './paths.ts';
export { type FromHost, type HostParent, runHost, type ToHost } from './run.ts';
