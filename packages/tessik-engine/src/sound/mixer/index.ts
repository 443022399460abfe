export { audibleStrips, Mixer, outputOf, type StripPreview } from './mixer.ts';
export { Strip } from './strip.ts';
