export { isWhole, type Material, MaterialReader, readAll, readDescription, storeSound } from './material.ts';
export {
  type Found,
  isSystemFault,
  type MadeSound,
  type MaterialRequest,
  materialsOf,
  soundFolder,
  versionOf,
} from './materials.ts';
export { AROUND, type Piece } from './pieces.ts';
export { joined, resample, resampler } from './resample.ts';
export type { Bending } from './retune.ts';
export { decodeFile, decodeWhole, readWavPlan } from './sound-file.ts';
export { stretch } from './stretch.ts';
