// The window's own record of a hub chat, which stands in where a shell's history can't be read.
export { recordFill } from './fill.ts';
export { recordHistory } from './read.ts';
