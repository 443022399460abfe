export { type Frame, frameReader, fromSocket, toFrames } from './frames.ts';
export { type FromPage, own, type ToPage } from './messages.ts';
export { type Packed, pack, unpack } from './values.ts';
