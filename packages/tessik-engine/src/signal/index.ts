export * from './fourier.ts';
export { addGrain, type Grain, markAt, sampleAt } from './grains.ts';
export * from './k-weighting.ts';
export { kaiser } from './kaiser.ts';
export { chromaOf, type Key, type KeyCandidate, keyOf, sumOf } from './key.ts';
export * from './levels.ts';
export { type Loudness, LoudnessMeter } from './loudness.ts';
export { findOnsets, type Onset } from './onsets.ts';
export { PeakBetween } from './peak-between.ts';
export { findPitch, type PitchTrack, vertex } from './pitch.ts';
export { LOOK, type Looks, lookAt, marksOf, phasesOf, strikeOf } from './pitch-marks.ts';
export { randomFrom } from './random.ts';
export { findRoot } from './root.ts';
export {
  BARK_BANDS,
  barkCentreHz,
  LowCorrelation,
  type Spectrum,
  SpectrumMeter,
  tiltOf,
} from './spectrum.ts';
export { findTempo, type Tempo } from './tempo.ts';
export { findTestTone, testTone } from './test-tone.ts';
export { encodeWav, wavHead, wavOf, withMarkers } from './wav.ts';
export { WavWriter } from './wav-writer.ts';
