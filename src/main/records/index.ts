// Small JSON files that are read, changed and written back in one step.
import { mkdirSync, readFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { isRecord, type JsonRecord, parseJson } from '@lumivane/core/formats';
import { readRegularNow } from '../regular-files/index.ts';
import { saveFileNow, setAside } from '../save/index.ts';

/** Nothing for a file that is missing, unreadable or holds no object. */
export function readRecord(file: string): JsonRecord | undefined {
  const value = parseJson(readRegularNow(file)?.toString() ?? '');
  return isRecord(value) ? value : undefined;
}

/**
 * What a file holds that is about to be changed; nothing for a missing one. One in which `find` finds nothing, or fails, is
 * kept aside. One that can't be read just now fails: whatever replaced it would lose all that it holds.
 */
export function readForChange<Found>(file: string, find: (stored: unknown) => Found | undefined): Found | undefined {
  let text: string;
  try {
    text = readFileSync(file, 'utf8');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined;
    throw error;
  }
  try {
    const found = find(parseJson(text));
    if (found !== undefined) return found;
  } catch {}
  setAside(file);
  return undefined;
}

/** Only the user may read the file, and a folder that is made for it. */
export function writeRecord(file: string, record: object, indent?: number): void {
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
  saveFileNow(file, JSON.stringify(record, null, indent), { mode: 0o600 });
}
