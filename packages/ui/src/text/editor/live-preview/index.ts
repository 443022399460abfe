export { hasFocus, livePreview } from './field.ts';
export type { NotePlace } from './note-place.ts';
export { notePlace } from './note-place.ts';
