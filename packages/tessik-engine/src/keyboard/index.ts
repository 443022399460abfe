export { makeKeyboard } from './part.ts';
export { type Played, performanceOf } from './performance.ts';
export { type NewNote, writeNotes } from './write-notes.ts';
