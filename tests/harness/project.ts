import { join } from 'node:path';

/** The absolute path of a file or folder of this project. */
export const inProject = (...path: string[]): string => join(import.meta.dirname, '../..', ...path);
