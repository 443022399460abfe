/*
 * Fixes the name mapping for this system when it is loaded.
 */
import { createDiskNames } from './names.ts';

export { NOT_IN_NAMES, startOf, uploadName } from './from-outside.ts';

export const { toDiskName, fromDiskName, toDiskPath, fromDiskPath } = createDiskNames(process.platform === 'win32');
