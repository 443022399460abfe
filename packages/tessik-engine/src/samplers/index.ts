export { looksLikeKit } from './kit.ts';
export { isKit, keyNames } from './names.ts';
export type { Use } from './needed.ts';
export { patchOf } from './patches.ts';
export {
  type Envelope,
  type Fade,
  isOn,
  type Lfo,
  NOTE_CONTROLLERS,
  type Patch,
  type Region,
  type RegionFilter,
  type Value,
  type Wave,
} from './region.ts';
export { type Sampled, Samplers } from './samplers.ts';
export { unmadeSounds } from './sfz/index.ts';
export type { Tempo } from './slices.ts';
