import { join } from 'node:path';
import { kidsOf, LIB_FILE, parseLib, parseSetMeta, SET_FILE } from '@lumivane/core/formats';
import { HoldsSetsError } from '@lumivane/core/library';
import { toDiskPath } from '../disk-names/index.ts';
import { readRegular } from '../regular-files/index.ts';

const textOrNull = (path: string) => readRegular(path).then(String, () => null);

/**
 * A set holds either files or child sets. Rejects when a file is bound for the sources of one that holds sets; sets
 * that were deleted, or that sync has not brought yet, do not count.
 */
export async function assertSourceDest(root: string, destination: string): Promise<void> {
  const segments = destination.split('/').filter(Boolean);
  const [set, folder] = segments;
  if (segments.length < 3 || !set || folder !== 'sources') return;
  const libText = await textOrNull(join(root, LIB_FILE));
  if (!libText) return;

  const { order, kids } = parseLib(libText);
  const candidates = new Set([set, ...order, ...Object.entries(kids).flat(2)].filter((id) => !id.startsWith('g:')));
  const names = new Map<string, string>();
  for (const id of candidates) {
    const text = await textOrNull(join(root, toDiskPath(id), SET_FILE));
    if (text !== null) names.set(id, parseSetMeta(text, id)?.name || id);
  }
  const inside = kidsOf(libText, set, [...names.keys()]);
  const nameOf = (id: string) => names.get(id) ?? id;
  if (inside.length > 0) throw new HoldsSetsError(set, nameOf(set), inside.map(nameOf));
}
