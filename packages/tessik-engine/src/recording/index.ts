export { makeRecording } from './part.ts';
