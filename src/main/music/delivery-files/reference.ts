/*
 * Collects the JSON results of an analysis from a folder into one record, which names the folder
 * but not its path. The first file that is too large or unreadable ends the whole reading with its
 * error.
 */
import { join } from 'node:path';
import type { ReferencePick } from '@lumivane/core/channels';
import { readRegular, statOf } from '../../regular-files/index.ts';

/**
 * The keys become the fields of the result, and the files are read in this order.
 */
export const REFERENCE_FILES = { analysis: 'analysis.json', measure: 'measure.json', styleBrief: 'style_brief.json' };
export const REFERENCE_MAX_BYTES = 8 * 2 ** 20;

type ReferenceError = Extract<ReferencePick, { error: string }>['error'];

/**
 * Null stands for a file that isn't there. Parsed content is wrapped in value, so JSON with an
 * "error" field of its own isn't taken for a failure.
 */
type Found = { value: unknown } | { error: ReferenceError } | null;

async function read(path: string): Promise<Found> {
  const info = statOf(path);
  if (!info?.isFile()) return null;
  // Checked before reading, so a huge file is never loaded.
  if (info.size > REFERENCE_MAX_BYTES) return { error: 'too_large' };
  try {
    return { value: JSON.parse((await readRegular(path)).toString()) };
  } catch {
    return { error: 'bad_json' };
  }
}

/** Reads the three files that an analysis leaves, and nothing else of the folder. */
export async function readReferenceDir(folder: string): Promise<ReferencePick> {
  const found: Record<string, unknown> = {};
  for (const [key, file] of Object.entries(REFERENCE_FILES)) {
    const result = await read(join(folder, file));
    if (result && 'error' in result) return result;
    if (result) found[key] = result.value;
    else if (key === 'analysis') return { error: 'no_analysis' };
  }
  const { analysis, ...more } = found;
  return { name: folder.split(/[\\/]/).findLast(Boolean) ?? '', analysis, ...more };
}
