import { readFileSync, statSync } from 'node:fs';
import { type AmpModel, LARGEST_FILE, readAmp } from './file.ts';

export interface StoredAmp extends AmpModel {
  /** Another one for each file, and for each change of it. */
  key: string;
}

const MOST_KEPT = 16;
const kept = new Map<string, StoredAmp>();

/** A model as it lies on the disk; throws when it is gone or can't be read. */
export function storedAmp(file: string): StoredAmp {
  const { size, mtimeMs } = statSync(file);
  const key = `${file}|${size}|${mtimeMs}`;
  const known = kept.get(key);
  if (known) return known;
  const amp = { ...readAmp(size > LARGEST_FILE ? '' : readFileSync(file, 'utf8')), key };
  kept.set(key, amp);
  if (kept.size > MOST_KEPT) kept.delete(kept.keys().next().value!);
  return amp;
}
