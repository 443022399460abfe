export { isConverted } from './conversion.ts';
export { type OtherVoice, type PieceUse, voicesOf } from './converted.ts';
export { MARGIN } from './margin.ts';
export { VOICE_FAILED } from './problems.ts';
export { makeVoices } from './tool.ts';
