/* How sound reaches models that take it. */
export { carryAudio, hearsAudio } from './models.ts';
export { openaiAudioPayload } from './payload.ts';
