// Small JSON files that are read, changed and written back in one step.
import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { isRecord, type JsonRecord, parseJson } from '@lumivane/core/formats';
import { readRegularNow } from '../../regular-files/index.ts';
import { saveFileNow } from '../../save/index.ts';

/** Nothing for a file that is missing, unreadable or holds no object. */
export function readRecord(file: string): JsonRecord | undefined {
  const value = parseJson(readRegularNow(file)?.toString() ?? '');
  return isRecord(value) ? value : undefined;
}

/** Only the user may read the file, and a folder that is made for it. */
export function writeRecord(file: string, record: object, indent?: number): void {
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
  saveFileNow(file, JSON.stringify(record, null, indent), { mode: 0o600 });
}
