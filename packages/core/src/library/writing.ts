import { type Card, cardKey, type MindMap } from '../formats/index.ts';
import { tx } from '../i18n/index.ts';
import { isUnrecorded, sourceIdOf, withSourceIds } from './citations.ts';
import { type CardPatch, crossOver, departuresOf, noteCrossing } from './crossing.ts';
import { UnseenError, VaultError } from './errors.ts';
import { inParallel } from './in-parallel.ts';
import {
  forget,
  type Item,
  type ItemRef,
  isShown,
  itemOf,
  itemsLike,
  knownText,
  letGo,
  look,
  newHomeOf,
  noteOwnFile,
  noteWritten,
  reloadItem,
  reviveShown,
  textToWrite,
  withSourcesNow,
} from './items.ts';
import type { LibraryState } from './library-state.ts';
import { cardsShown } from './map-tree.ts';
import { joinFields, mergeFields } from './merge-fields.ts';
import { mergeMapEdits } from './merge-maps.ts';
import { joinPath, setOf } from './paths.ts';
import { isGone, removeEmptyFolder, removeFile, TRIES, writeOver } from './reading.ts';
import { readSetMeta, setFilePath } from './set-meta.ts';
import type { SourceMerge, VaultPatch } from './types.ts';
import { holdsNews, nameOf, requireNone } from './unseen.ts';

type ItemPatch = Extract<VaultPatch, { kind: 'card' | 'map' }>;

const showsMore = ({ before, after }: VaultPatch): boolean =>
  cardsShown(after as MindMap).difference(before ? cardsShown(before as MindMap) : new Set()).size > 0;

/**
 * Sources first, then new cards before the maps that show them, and no card goes before the maps that showed it. What
 * goes from one map or card to another is there before it leaves.
 */
function inSafeOrder(patches: readonly VaultPatch[]): VaultPatch[] {
  const stays = new Map(patches.map(({ kind, key, after }) => [`${kind} ${key}`, after !== null]));
  function rank(patch: VaultPatch): number {
    const { kind, key, before, after } = patch;
    if (kind === 'move') return 0;
    if (kind === 'map') return after && showsMore(patch) ? 3 : 4;
    if (!stays.get(`${kind} ${key}`)) return 5;
    return before ? 2 : 1;
  }
  return patches.toSorted((a, b) => rank(a) - rank(b));
}

const CARDS_AT_ONCE = 32;

/** Cards are written side by side, and so are those that go; all else alone. */
function inTurns(patches: readonly VaultPatch[]): VaultPatch[][] {
  const turns: VaultPatch[][] = [];
  for (const patch of inSafeOrder(patches)) {
    const [first] = turns.at(-1) ?? [];
    const isSame = (side: 'before' | 'after') => !first?.[side] === !patch[side];
    const isLikeIt = first?.kind === 'card' && patch.kind === 'card' && isSame('before') && isSame('after');
    if (isLikeIt) turns.at(-1)!.push(patch);
    else turns.push([patch]);
  }
  return turns;
}

/** The patches that are on disk, each with the engine's `seq` of that moment. */
export type Written = Map<VaultPatch, number>;

interface Writing {
  /** From when on a change of others is news to the one who made the patches. */
  since?: number;
  /** Takes the patches that are on disk. */
  written?: Written;
  /** Nodes that others hung below those that go stay. */
  undoing?: boolean;
}

/** The first set that would be written in although it is gone. */
export const goneSet = (vault: LibraryState, patches: readonly VaultPatch[]): string | undefined =>
  patches
    .filter(({ kind, after }) => (kind === 'card' || kind === 'map') && after)
    .map(({ key }) => setOf(key))
    .find((set) => !vault.sets.has(set));

export const noSuchSet = (set: string): VaultError => new VaultError(tx('集合不存在：{set}', { set }));

/** The patches that take these back. */
export const turned = (patches: readonly VaultPatch[]): VaultPatch[] =>
  patches
    .map((patch) => {
      const { kind, key, before, after } = patch;
      const merge = kind === 'source' && { apply: patch.merge.revert, revert: patch.merge.apply };
      return { kind, key, before: after, after: before, ...(merge && { merge }) } as VaultPatch;
    })
    .reverse();

/**
 * Writes the patches and collects those that are on disk, so that after a failure the caller knows what was done.
 * A patch may change on the way: what was changed elsewhere meanwhile is merged in. When that is words in something that
 * is to be deleted, all is taken back, and this fails with an `UnseenError`.
 */
export async function writePatches(
  vault: LibraryState,
  patches: readonly VaultPatch[],
  { since = vault.seq, written = new Map(), undoing = false }: Writing = {},
): Promise<void> {
  try {
    await writeAll(vault, patches, { since, written, undoing });
  } catch (error) {
    if (error instanceof UnseenError) await takeBack(vault, written);
    throw error;
  }
}

/** What can't be taken back stays among the patches that are `written`. */
async function takeBack(vault: LibraryState, written: Written): Promise<void> {
  const done = [...written.keys()].reverse();
  const back = turned([...written.keys()]);
  const undone: Written = new Map();
  await writeAll(vault, back, { since: vault.seq, written: undone, undoing: true }).catch(() => {});
  for (const [at, patch] of done.entries()) if (undone.has(back[at]!)) written.delete(patch);
  vault.announce();
}

async function writeAll(
  vault: LibraryState,
  patches: readonly VaultPatch[],
  writing: Required<Writing>,
): Promise<void> {
  const ends = Array.from(vault.onWriting, (began) => began(() => writing.written.size / patches.length));
  try {
    await writeInTurns(vault, patches, writing);
  } finally {
    for (const end of ends) end();
  }
}

async function writeInTurns(
  vault: LibraryState,
  patches: readonly VaultPatch[],
  { since, written, undoing }: Required<Writing>,
): Promise<void> {
  const arrive = await noteCrossing(vault, patches);
  const made: ItemPatch[] = [];
  async function writeOne(patch: ItemPatch): Promise<Item | null | undefined> {
    const isNew = !patch.before;
    const met = await writeItem(vault, patch, undoing);
    if (patch.after && (isNew || met === null)) made.push(patch);
    return met;
  }
  const departures = departuresOf(vault, patches);
  /** Another device may have moved the same card there: then it holds what either says. */
  async function arriveAt(patch: CardPatch): Promise<void> {
    const moved = patch.after;
    const met = await writeOne(patch);
    const there = met && vault.cards.get(patch.key);
    if (!there || !moved) return;
    const joined: CardPatch = { ...patch, before: there, after: joinFields(there, moved) };
    await writeItem(vault, joined);
    patch.after = joined.after;
  }
  const arrivalOf = (departure: VaultPatch) =>
    patches.find((patch): patch is CardPatch => patch.kind === 'card' && departures.get(patch.key) === departure);
  async function write(patch: VaultPatch): Promise<void> {
    if (patch.kind === 'source') await writeMerged(vault, patch.key, patch.merge.apply);
    else if (patch.kind === 'move') await crossOver(vault, patch);
    else if (patch.kind === 'map') {
      const met = await writeOne(patch);
      written.set(patch, vault.seq);
      for (const card of patch.after ? await reviveShown(vault, patch.after, newlyShown(patch.after, met)) : [])
        written.set({ kind: 'card', key: cardKey(card), before: null, after: card }, vault.seq);
      return;
    } else if (patch.kind === 'card' && departures.has(patch.key)) await arriveAt(patch);
    else if (patch.after) await writeOne(patch);
    else if (!(await leave(vault, patch, () => arrivalOf(patch), { since, undoing }))) return;
    written.set(patch, vault.seq);
  }
  for (const turn of inTurns(patches)) {
    // Before a card leaves for another set.
    if (!turn[0]!.after) await requireSetFiles(vault, made.splice(0), written);
    await inParallel(turn, CARDS_AT_ONCE, write);
  }
  await requireSetFiles(vault, made, written);
  await arrive();
}

/**
 * Others may have deleted a set, or renamed its folder, just before something new was written there. That would lie in a
 * folder that is no collection, where nobody finds it.
 */
async function requireSetFiles(vault: LibraryState, made: readonly ItemPatch[], written: Written): Promise<void> {
  for (const [set, patches] of Map.groupBy(made, ({ key }) => setOf(key))) {
    if ((await vault.readText(setFilePath(set))) !== null || !(await isGone(vault.fs, setFilePath(set)))) continue;
    for (const patch of patches) {
      await vault.fs.remove(itemOf(patch.kind, patch.key).path);
      written.delete(patch);
    }
    for (const folder of ['cards', 'maps', '']) await removeEmptyFolder(vault.fs, joinPath(set, folder));
    await vault.reloadPaths([set]);
    throw noSuchSet(set);
  }
}

/** The cards that a map shows beyond the version of others that it met: they may have deleted those. */
const newlyShown = (map: MindMap, met: Item | null | undefined): ReadonlySet<string> | undefined =>
  met === undefined ? undefined : cardsShown(map).difference(met ? cardsShown(met as MindMap) : new Set());

/** False when somebody hung the card up meanwhile: then it stays. */
async function deleteCard(vault: LibraryState, patch: ItemPatch, since: number, undoing: boolean): Promise<boolean> {
  if (isTakenUp(vault, patch.key, since) || (undoing && isShown(vault, patch.key))) return false;
  await writeItem(vault, patch);
  const ref = itemOf('card', patch.key);
  if (isTakenUp(vault, patch.key, since)) await reloadItem(vault, ref);
  // What is left hanging on purpose must not come back.
  else if (isShown(vault, patch.key)) letGo(vault, ref);
  return !vault.cards.has(patch.key);
}

/** A map that was changed elsewhere shows the card now. */
const isTakenUp = (vault: LibraryState, card: string, since: number): boolean =>
  [...vault.maps].some(([key, map]) => (vault.touchedAt.get(key) ?? 0) > since && cardsShown(map).has(card));

/** The same with a card that may have gone to another set: what others have written in it since goes along. */
async function leave(
  vault: LibraryState,
  patch: ItemPatch,
  findArrival: () => CardPatch | undefined,
  { since, undoing }: { since: number; undoing: boolean },
): Promise<boolean> {
  let base = patch.before as Card;
  for (let tries = 1; ; tries++)
    try {
      return await deleteCard(vault, patch, since, undoing);
    } catch (error) {
      const arrival = error instanceof UnseenError && tries < TRIES ? findArrival() : undefined;
      const there = arrival && vault.cards.get(arrival.key);
      const left = vault.cards.get(patch.key);
      if (!there || !left) throw error;
      await writeItem(vault, { ...arrival, before: there, after: mergeFields(base, there, left) });
      arrival.after = vault.cards.get(arrival.key)!;
      patch.before = left;
      base = left;
    }
}

export async function writeSourceFile(vault: LibraryState, path: string, bytes: Uint8Array): Promise<void> {
  try {
    await vault.turns.take(path, () => vault.fs.writeBinary(path, bytes));
  } finally {
    // After a failure, too: views then read what is there.
    vault.noteSourceChange(path);
  }
}

const MERGE_TRIES = 20;
const decoded = (bytes: Uint8Array | null): string | null => bytes && new TextDecoder().decode(bytes);

/**
 * Compare and swap: writes what `apply` makes of the text that is there. While the file holds `known.before`, that is
 * `known.after`, and nothing is read. What was meant for a source that has moved goes after it.
 */
export async function writeMerged(
  vault: LibraryState,
  asked: string,
  apply: SourceMerge['apply'],
  known?: { before: string | null; after: string },
): Promise<void> {
  const { fs, mergeOnWrite, whereabouts } = vault;
  let key = asked;
  async function write(): Promise<unknown> {
    if (mergeOnWrite && known && (await writeOver(fs, key, known.after, known.before))) return;
    for (let tries = 0; tries < MERGE_TRIES; tries++) {
      const found = (await fs.readText(key)) ?? decoded(await fs.readBinary(key));
      if (found === null && !(await isGone(fs, key))) break;
      if (found === null && known?.before) await vault.followRenamed(key, known.before);
      const moved = found === null ? whereabouts.nextPath(key) : undefined;
      if (moved !== undefined) {
        key = moved;
        continue;
      }
      const text = await apply(found, key);
      if (!mergeOnWrite) return fs.writeBinary(key, new TextEncoder().encode(text));
      if (await writeOver(fs, key, text, found)) return;
    }
    throw new VaultError(tx('没能保存：现在读不到 {path}，请稍后再试', { path: key }));
  }
  try {
    await vault.turns.take(asked, write);
  } finally {
    for (const path of new Set([asked, key])) vault.noteSourceChange(path);
  }
}

/**
 * The card with its sources where they are, and with the identities of new ones. While one makes room for another of its
 * name, the disk may know that by another identity than this window, and nobody can tell which one was read. Where it says
 * nothing, the source is about to go, and still the one that was read.
 */
async function withSources(vault: LibraryState, ref: ItemRef, after: Card, before: Card | null): Promise<Card> {
  const card = withSourcesNow(vault, ref, after) as Card;
  const set = vault.sets.get(ref.set);
  if (!set) return card;
  const idHere = (path: string) =>
    isUnrecorded(set, path) ? vault.whereabouts.formerId(joinPath(ref.set, path)) : sourceIdOf(set, path);
  if (withSourceIds(card, before, idHere) === card) return card;
  const meta = await readSetMeta(vault, ref.set);
  if (!meta) return card;
  const there = { ...set, meta };
  return withSourceIds(card, before, (path) => {
    const id = idHere(path);
    return isUnrecorded(there, path) || sourceIdOf(there, path) === id ? id : undefined;
  });
}

/** Has what was meant for a card that others have just put into another set written in it there. */
async function followCard(vault: LibraryState, patch: ItemPatch): Promise<boolean> {
  const { kind, key, before, after } = patch;
  const now = kind === 'card' && before && after ? await newHomeOf(vault, key) : undefined;
  if (now === undefined) return false;
  const there = vault.cards.get(now)!;
  forget(vault, itemOf('card', key));
  vault.touch(key);
  Object.assign(patch, { key: now, before: there, after: mergeFields(before as Card, there, after as Card) });
  return true;
}

/** Gives the version of others that was found in place of the expected one, null when they had deleted it. */
async function writeItem(vault: LibraryState, patch: ItemPatch, undoing = false): Promise<Item | null | undefined> {
  const { key } = patch;
  const found = await writeAt(vault, patch, undoing, true);
  return patch.key === key ? found : writeAt(vault, patch, undoing, false);
}

/** With `follows` it stops before it writes when the card turns out to be elsewhere, which the patch then names. */
function writeAt(
  vault: LibraryState,
  patch: ItemPatch,
  undoing: boolean,
  follows: boolean,
): Promise<Item | null | undefined> {
  const ref = itemOf(patch.kind, patch.key);
  return vault.turns.take(ref.path, async () => {
    const items = itemsLike(vault, ref);
    if ((items.get(ref.key) ?? null) === patch.after) return undefined;
    let expected = vault.mergeOnWrite ? (knownText(vault, ref) ?? null) : undefined;
    // Maps often change in two places at once; of a card that is deleted, the last state is kept for the undo.
    let mustLook =
      vault.mergeOnWrite && (ref.kind === 'map' ? expected !== null || vault.files.buried.has(ref.path) : !patch.after);
    const asked = { ...patch };
    let text: string | null;
    for (let tries = 1; ; tries++) {
      if (mustLook) expected = await lookAgain(vault, ref);
      if (follows && mustLook && expected === null && (await followCard(vault, patch))) return undefined;
      const now = items.get(ref.key);
      if (mustLook && !patch.after && now && holdsNews(now, asked.before)) requireNone([nameOf(vault, patch)]);
      Object.assign(patch, fromCurrent(asked, now ?? null, undoing));
      if (patch.kind === 'card' && patch.after) patch.after = await withSources(vault, ref, patch.after, patch.before);
      text = patch.after && textToWrite(vault, ref, patch.after);
      // A file that goes on changing is written in the end, but never deleted.
      if (await put(vault, ref, text, tries < TRIES || text === null ? expected : undefined)) break;
      if (text === null && tries === TRIES) requireNone([nameOf(vault, patch)]);
      mustLook = true;
    }
    const found = expected === null ? null : (items.get(ref.key) ?? null);
    vault.noteReadable(ref.path, true);
    if (patch.after) {
      noteWritten(vault, ref, patch.after, text!);
      noteOwnFile(vault, ref);
    } else forget(vault, ref);
    return found === asked.before ? undefined : found;
  });
}

async function lookAgain(vault: LibraryState, ref: ItemRef): Promise<string | null> {
  const text = (await look(vault, ref)) ?? (await look(vault, ref));
  if (text === null && !(await isGone(vault.fs, ref.path)))
    throw new VaultError(tx('没能保存：现在读不到 {path}，请稍后再试', { path: ref.path }));
  return text;
}

/** The patch as it begins from the item that is there now. */
function fromCurrent(asked: ItemPatch, current: Item | null, undoing: boolean): ItemPatch {
  if (current === asked.before || !current) return asked;
  if (asked.kind === 'map') {
    const before = current as MindMap;
    return { ...asked, before, after: asked.after && mergeMapEdits(asked.before, before, asked.after, undoing) };
  }
  const before = current as Card;
  return { ...asked, before, after: asked.after && mergeFields(asked.before ?? asked.after, before, asked.after) };
}

/** False when the file holds something else than expected. */
async function put(vault: LibraryState, ref: ItemRef, text: string | null, expected?: string | null): Promise<boolean> {
  try {
    if (text === null) return await removeFile(vault.fs, ref.path, expected);
    return await writeOver(vault.fs, ref.path, text, expected);
  } catch (error) {
    // A request can fail on its way back, after the work was done.
    const arrived =
      text === null
        ? await isGone(vault.fs, ref.path)
        : ((await vault.readText(ref.path)) ?? (await vault.readText(ref.path))) === text;
    vault.noteMissed(ref.path);
    if (!arrived) throw error;
  }
  return true;
}
