export { makeLibrary } from './part.ts';
