import type { Card, MindMap } from '../formats/index.ts';
import { tx } from '../i18n/index.ts';
import { VaultError } from './errors.ts';
import { forget, type Item, type ItemRef, itemOf, itemsLike, knownText, look, textOf } from './items.ts';
import { cardsShown } from './map-tree.ts';
import { mergeFields } from './merge-fields.ts';
import { mergeMap3 } from './merge-maps.ts';
import { isGone } from './reading.ts';
import type { VaultPatch } from './types.ts';
import type { Vault } from './vault.ts';

/** So many times a file may change between a look and the write before it is written over. */
const TRIES = 20;

type ItemPatch = Exclude<VaultPatch, { kind: 'source' }>;

/** New cards before the maps that show them, and no card goes before the maps that showed it. */
function inSafeOrder(patches: readonly VaultPatch[]): VaultPatch[] {
  const stays = new Map(patches.map(({ kind, key, after }) => [`${kind} ${key}`, after !== null]));
  const rank = ({ kind, key }: VaultPatch) => (kind === 'map' ? 1 : stays.get(`${kind} ${key}`) ? 0 : 2);
  return patches.toSorted((a, b) => rank(a) - rank(b));
}

/**
 * Writes the patches and collects those that are on disk, so that after a failure the caller knows what was done.
 * A patch may change on the way: what was changed elsewhere meanwhile is merged in. `since` tells from when on a
 * change of others is news to the one who made the patches.
 */
export async function writePatches(
  vault: Vault,
  patches: readonly VaultPatch[],
  since: number,
  written: VaultPatch[],
): Promise<void> {
  for (const patch of inSafeOrder(patches)) {
    if (patch.kind === 'source') await writeSourceFile(vault, patch.key, patch.after);
    else if (patch.kind === 'card' && !patch.after && isTakenUp(vault, patch.key, since)) continue;
    else await writeItem(vault, patch);
    written.push(patch);
  }
}

/** A map that was changed elsewhere shows the card now. */
const isTakenUp = (vault: Vault, card: string, since: number): boolean =>
  [...vault.maps].some(([key, map]) => (vault.touchedAt.get(key) ?? 0) > since && cardsShown(map).has(card));

/** Writes or removes a source's file. */
export async function writeSourceFile(vault: Vault, path: string, bytes: Uint8Array | null): Promise<void> {
  await vault.turns.take(path, async () => {
    if (bytes) await vault.fs.writeBinary(path, bytes);
    else await vault.fs.remove(path);
  });
  vault.sourceVersions.set(path, (vault.sourceVersions.get(path) ?? 0) + 1);
}

function writeItem(vault: Vault, patch: ItemPatch): Promise<void> {
  const ref = itemOf(patch.kind, patch.key);
  return vault.turns.take(ref.path, async () => {
    const items = itemsLike(vault, ref);
    if ((items.get(ref.key) ?? null) === patch.after) return;
    let expected = vault.mergeOnWrite ? knownText(vault, ref) : undefined;
    // Maps often change in two places at once; of a card that is deleted, the last words are kept for the undo.
    let mustLook = expected !== undefined && (ref.kind === 'map' || !patch.after);
    for (let tries = 1; ; tries++) {
      if (mustLook) expected = await lookAgain(vault, ref);
      takeInChanges(patch, items.get(ref.key) ?? null);
      if (await put(vault, ref, patch.after, tries < TRIES ? expected : undefined)) break;
      mustLook = true;
    }
    if (!patch.after) return forget(vault, ref);
    items.set(ref.key, patch.after);
    if (ref.kind === 'map' && vault.mergeOnWrite) vault.mapDisk.set(ref.key, textOf(ref, patch.after));
  });
}

async function lookAgain(vault: Vault, ref: ItemRef): Promise<string | undefined> {
  const text = (await look(vault, ref)) ?? (await look(vault, ref));
  if (text === null && !(await isGone(vault.fs, ref.path)))
    throw new VaultError(tx('没能保存：现在读不到 {path}，请稍后再试', { path: ref.path }));
  return text ?? undefined;
}

/** Brings the patch up to the item as it is now. */
function takeInChanges(patch: ItemPatch, current: Item | null): void {
  const { before, after } = patch;
  if (current === before || !current) return;
  if (patch.kind === 'map') {
    if (after) patch.after = mergeMap3(patch.before ?? (after as MindMap), current as MindMap, after as MindMap);
    patch.before = current as MindMap;
  } else {
    if (after && before) patch.after = mergeFields(before as Card, current as Card, after as Card);
    patch.before = current as Card;
  }
}

/** False when the file holds something else than expected. */
async function put(vault: Vault, ref: ItemRef, item: Item | null, expected?: string): Promise<boolean> {
  const text = item && textOf(ref, item);
  try {
    if (text === null) await vault.fs.remove(ref.path);
    else return (await vault.fs.writeText(ref.path, text, expected)) !== false;
  } catch (error) {
    // A request can fail on its way back, after the work was done.
    const arrived = text === null ? await isGone(vault.fs, ref.path) : (await vault.fs.readText(ref.path)) === text;
    if (!arrived) throw error;
  }
  return true;
}
