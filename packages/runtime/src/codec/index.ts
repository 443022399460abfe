export { type Frame, frameReader, toFrames } from './frames.ts';
export { type FromPage, own, type ToPage } from './messages.ts';
