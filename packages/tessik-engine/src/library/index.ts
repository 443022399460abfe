export { filesIn, namedFor, soundFolders } from './assets.ts';
export { installedLicenses } from './credits.ts';
export { makeLibrary } from './part.ts';
export { mountedFolders } from './shelf.ts';
