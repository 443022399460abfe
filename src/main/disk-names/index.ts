import { createDiskNames } from './names.ts';

export const { toDiskName, fromDiskName, toDiskPath, fromDiskPath } = createDiskNames(process.platform === 'win32');
