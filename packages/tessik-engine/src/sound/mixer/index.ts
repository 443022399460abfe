export { audibleStrips, Mixer, outputOf } from './mixer.ts';
export { Strip } from './strip.ts';
