export * from './fourier.ts';
export * from './k-weighting.ts';
export * from './levels.ts';
