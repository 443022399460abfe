export { deviceFiles, recordsIn } from './device-files.ts';
