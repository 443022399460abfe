export { filesIn, soundFolders } from './assets.ts';
export { makeLibrary } from './part.ts';
export { mountedFolders } from './shelf.ts';
