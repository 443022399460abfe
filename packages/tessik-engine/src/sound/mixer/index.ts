export { audibleStrips, Mixer, type StripPreview } from './mixer.ts';
export type { Strip } from './strip.ts';
