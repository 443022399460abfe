/*
 * Joins many files into one buffer; sizes follow the order of the places, null where no file came
 * back.
 */
import type { PackedFiles } from '@lumivane/core/channels';
import { readMany } from '../regular-files/index.ts';

/** Reads many small files into one array. */
export async function readPacked(places: (string | null)[]): Promise<PackedFiles> {
  const files = await readMany(places);
  return { sizes: files.map((file) => file?.length ?? null), bytes: Buffer.concat(files.filter((file) => !!file)) };
}
