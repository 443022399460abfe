export { deviceFiles } from './device-files.ts';
export { libraryPreference } from './library-preference.ts';
