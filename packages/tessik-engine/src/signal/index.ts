export * from './fourier.ts';
export * from './k-weighting.ts';
export * from './levels.ts';
export { type Loudness, LoudnessMeter } from './loudness.ts';
export { findOnsets, type Onset } from './onsets.ts';
