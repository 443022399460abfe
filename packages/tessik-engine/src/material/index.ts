export { isWhole, type Material, MaterialReader, readAll, storeSound } from './material.ts';
export { type Found, type MadeSound, type MaterialRequest, Materials, materialsOf } from './materials.ts';
export { resample, resampler } from './resample.ts';
export type { Bending } from './retune.ts';
export { type DecodedSound, decodeFile, decodeWhole, readWavPlan } from './sound-file.ts';
export { stretch } from './stretch.ts';
