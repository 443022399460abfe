export { MixDialogs } from './MixDialogs.tsx';
export { readMixProbe } from './readers.ts';
