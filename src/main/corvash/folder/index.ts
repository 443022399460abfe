import { join } from 'node:path';
import { getFolder } from '@lumivane/runtime';

/** A place in the hub's own folder, which may not exist yet. */
export const hubPath = (...names: string[]): string => join(getFolder('userData'), 'corvash', ...names);
