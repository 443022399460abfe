export * from './fourier.ts';
export * from './k-weighting.ts';
export { chromaOf, type Key, type KeyCandidate, keyOf, sumOf } from './key.ts';
export * from './levels.ts';
export { type Loudness, LoudnessMeter } from './loudness.ts';
export { findOnsets, type Onset } from './onsets.ts';
export { findPitch, type PitchTrack } from './pitch.ts';
export { findTempo, type Tempo } from './tempo.ts';
export { encodeWav, withMarkers } from './wav.ts';
