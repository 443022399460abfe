export { Amp } from './amp.ts';
export { UnreadableAmp } from './file.ts';
export { type StoredAmp, storedAmp } from './stored.ts';
