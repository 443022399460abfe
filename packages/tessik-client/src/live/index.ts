export { type MeterReading, MeterStore } from './meters.ts';
export { float32 } from './numbers.ts';
export { type PeakSource, PeaksCache } from './peaks.ts';
export { PlayheadClock, type PlayheadReading } from './playhead.ts';
