export { looksLikeKit } from './kit.ts';
export { isKit, keyNames } from './names.ts';
export { presetOf } from './preset.ts';
export { Samplers, sourcesOf } from './samplers.ts';
export type { Sampled, Zone } from './zones.ts';
