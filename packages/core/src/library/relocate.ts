import { isInnerPath, isRecord, type SetMeta } from '../formats/index.ts';
import { annotationPath } from './annotations.ts';
import { cardsFollowing } from './card-moves.ts';
import { citesNamesake, withMovedSources } from './citations.ts';
import { type CardMove, dropMoves, followSource, MOVES_FILE, movesIn, noteMoves } from './crossing.ts';
import { joinCutOffCards } from './cut-off-cards.ts';
import { itemAt, itemOf } from './items.ts';
import { cardsAbout } from './letting-go.ts';
import type { LibraryState } from './library-state.ts';
import { loadAgain, loadTexts } from './loading.ts';
import { insist, moveSourceFile } from './moving.ts';
import { baseName, joinPath, setOf } from './paths.ts';
import { isThere, listWell } from './reading.ts';
import { changeEntry, changeMeta, clearedFor, isUnreadSet, renamedIn } from './set-meta.ts';
import { listSources, needSet, withParents } from './source-list.ts';
import { sortedFolders, sortedSources, sourceAt } from './source-scan.ts';
import { followInCards, namesakesOf } from './steps-aside.ts';
import type { VaultPatch } from './types.ts';
import { writePatches } from './writing.ts';

type Move = readonly [from: string, to: string];

const AT_ONCE = 16;

async function clearNames(vault: LibraryState, set: string, moves: readonly Move[]): Promise<void> {
  const { sources, meta } = needSet(vault, set);
  const taken = new Set(sources.map(({ name }) => name));
  const names = moves.map((move) => move.map(baseName) as unknown as Move).filter(([, to]) => !taken.has(to));
  const clear = (before: SetMeta) => names.reduce((now, [from, to]) => clearedFor(now, from, to), before);
  if (clear(meta) !== meta) await changeMeta(vault, set, clear);
}

/** Cards that were cut from former sources at these paths. They wait there for those to come back from the trash. */
function cardsOfFormer(vault: LibraryState, set: string, paths: ReadonlySet<string>): Set<string> {
  const entry = needSet(vault, set);
  const cards = [...vault.cards].filter(([, card]) => card.set === set && paths.has(card.source ?? ''));
  return new Set(cards.flatMap(([key, card]) => (citesNamesake(card, entry) ? key : [])));
}

/**
 * Moves sources within their set, from one path inside it to another, and lets the cards that cite them follow.
 * After a failure the rest is still done, and after a crash it is done at the next start. `moveAll` moves the files in
 * one go, in place of one by one.
 */
export async function relocate(
  vault: LibraryState,
  set: string,
  moves: readonly Move[],
  moveAll?: () => Promise<void>,
): Promise<void> {
  await finishRelocation(vault, set);
  const paths = moves.map(([from]) => from);
  const namesakes = namesakesOf(vault, set, paths).union(cardsOfFormer(vault, set, new Set(paths)));
  await clearNames(vault, set, moves);
  const arrive = await noteMoves(vault, set, moves);
  await moveAll?.();
  const moved = new Map<string, string>();
  const failures: unknown[] = [];
  for (const [from, to] of moves) {
    if (from === to) continue;
    try {
      if (!moveAll) await moveSourceFile(vault.fs, joinPath(set, from), joinPath(set, to));
      moved.set(from, to);
    } catch (error) {
      failures.push(error);
    }
  }
  followSources(vault, set, moved, namesakes);
  vault.announce();
  await followMoves(vault, set, moved, namesakes).then(arrive, (error) => failures.push(error));
  if (failures.length > 0) throw failures[0];
}

const isMove = (value: unknown): value is Move =>
  Array.isArray(value) &&
  value.length === 2 &&
  value.every((path) => typeof path === 'string' && path.startsWith('sources/') && isInnerPath(path));

const isCrossing = (value: unknown): value is [...Move, target: string] =>
  Array.isArray(value) &&
  value.length === 3 &&
  isMove(value.slice(0, 2)) &&
  typeof value[2] === 'string' &&
  !/^\.|[/\\]/.test(value[2]);

const isCardKey = (key: string): boolean => itemAt(itemOf('card', key).path) !== undefined;

/** Whether a card leaves the set for another one. */
const isCardMove = (value: unknown, set: string): value is CardMove =>
  isRecord(value) &&
  typeof value.card === 'string' &&
  typeof value.now === 'string' &&
  isCardKey(`${set}/${value.card}`) &&
  isCardKey(value.now) &&
  !value.now.startsWith(`${set}/`);

/** Has the cards follow a source to the set that it has reached. */
async function finishCrossing(vault: LibraryState, set: string, [from, to, target]: [...Move, string]): Promise<void> {
  const [source, arrived] = [joinPath(set, from), joinPath(target, to)];
  const isAhead =
    (await isThere(vault.fs, annotationPath(arrived))) && !(await isThere(vault.fs, annotationPath(source)));
  if (isAhead && (await isThere(vault.fs, source)) && !(await isThere(vault.fs, arrived)))
    await moveSourceFile(vault.fs, source, arrived);
  if ((await isThere(vault.fs, source)) || !(await isThere(vault.fs, arrived))) return;
  await Promise.all([listSources(vault, set), listSources(vault, target)]);
  await writePatches(vault, await cardsFollowing(vault, { set, path: from }, { set: target, path: to }));
}

/** Whether the set lists moves, and has not changed that list since `before`. */
async function hasBegun(vault: LibraryState, set: string, before = Infinity): Promise<boolean> {
  const find = async (options?: { times: boolean }) =>
    (await listWell(vault.fs, set, options)).find(({ name }) => name === MOVES_FILE);
  // Hardly any set has one, and times are dear.
  if (!(await find())) return false;
  const journal = await find({ times: true });
  return journal !== undefined && (journal.mtime ?? 0) <= before;
}

async function finishRelocation(vault: LibraryState, set: string): Promise<void> {
  if (!(await hasBegun(vault, set))) return;
  const listed = movesIn(await vault.readText(joinPath(set, MOVES_FILE)));
  await listSources(vault, set);
  const has = (path: string) => needSet(vault, set).sources.some((source) => source.path === path);
  const hasNotes = (path: string) => isThere(vault.fs, annotationPath(joinPath(set, path)));
  const moves = listed.filter(isMove);
  for (const [from, to] of moves) {
    // A source's notes go ahead of it.
    if (!has(from) || has(to) || !(await hasNotes(to)) || (await hasNotes(from))) continue;
    await moveSourceFile(vault.fs, joinPath(set, from), joinPath(set, to));
    await listSources(vault, set);
  }
  await followMoves(vault, set, new Map(moves.filter(([from, to]) => !has(from) && has(to))));
  const crossings = listed.filter(isCrossing);
  const cards = listed.filter((move) => isCardMove(move, set));
  const waiting = new Set<unknown>(
    await joinCutOffCards(vault, set, cards, new Map(crossings.map(([from, to]) => [from, to]))),
  );
  for (const crossing of crossings) {
    const target = crossing[2];
    if (vault.sets.has(target)) await finishCrossing(vault, set, crossing);
    else if (await isUnreadSet(vault, target)) waiting.add(crossing);
  }
  const done = listed.filter((move) => !waiting.has(move));
  await dropMoves(vault, set, done);
}

/** Has those cards read that a move out of these sets, or within them, changes. */
async function readForMoves(vault: LibraryState, begun: readonly string[]): Promise<void> {
  const about = new Set(begun);
  for (const set of begun)
    for (const move of movesIn(await vault.readText(joinPath(set, MOVES_FILE))))
      if (isCrossing(move)) about.add(move[2]);
      else if (isCardMove(move, set)) about.add(setOf(move.now));
  await loadAgain(vault, about).catch(() => {});
  // Any card of others may name what has moved.
  await loadTexts(vault, cardsAbout(vault, about)).catch(() => {});
}

/**
 * Finishes the moves that a crash cut short. What can't be written now waits for the next start, and so does what has begun
 * since the time `before`: another window may be at it.
 */
export async function finishRelocations(vault: LibraryState, before: number): Promise<void> {
  const sets = [...vault.sets.keys()];
  const haveBegun = await Promise.all(sets.map((set) => hasBegun(vault, set, before).catch(() => false)));
  const begun = sets.filter((_, at) => haveBegun[at]);
  if (begun.length > 0) await readForMoves(vault, begun);
  // One by one: a card whose way back was cut off, too, is listed in two sets.
  for (const set of begun) await finishRelocation(vault, set).catch(() => {});
}

/** Lists sources whose files have moved under their new paths, by which the history's cards cite them from now on. */
export function followSources(
  vault: LibraryState,
  set: string,
  moved: ReadonlyMap<string, string>,
  namesakes: ReadonlySet<string> = new Set(),
): void {
  const sources = needSet(vault, set).sources.map(
    (entry) => sourceAt(set, moved.get(entry.path) ?? entry.path) ?? entry,
  );
  changeEntry(vault, set, { sources: sortedSources(sources) });
  for (const [from, to] of moved) followSource(vault, joinPath(set, from), joinPath(set, to));
  followInCards(vault, set, moved, namesakes);
}

/** The set's file and the cards name the sources anew. What one card meets keeps no other from following. */
async function followMoves(
  vault: LibraryState,
  set: string,
  moved: ReadonlyMap<string, string>,
  namesakes: ReadonlySet<string> = new Set(),
): Promise<void> {
  const renamed = [...moved].map(([from, to]) => [baseName(from), baseName(to)] as const);
  const names = new Set(vault.sets.get(set)?.sources.map(({ name }) => name));
  const failures: unknown[] = [];
  const attempt = (work: () => Promise<void>) => insist(work).catch((error) => void failures.push(error));
  await attempt(() =>
    changeMeta(vault, set, (meta) =>
      renamed.reduce((now, [from, to]) => (from === to ? now : renamedIn(now, from, to, names.has(from))), meta),
    ),
  );
  const keys = vault.cards.keys();
  async function repoint(): Promise<void> {
    for (const key of keys) {
      const before = vault.cards.get(key);
      const after = before?.set === set && !namesakes.has(key) && withMovedSources(before, moved);
      if (!after) continue;
      const patch: VaultPatch = { kind: 'card', key, before, after };
      await attempt(() => writePatches(vault, [patch]));
    }
  }
  await Promise.all(Array.from({ length: AT_ONCE }, repoint));
  if (failures.length > 0) throw failures[0];
}

/** Makes a source folder, with those above it, and lists them in the set file. */
export async function addFolder(vault: LibraryState, set: string, folder: string): Promise<void> {
  await vault.fs.mkdir(joinPath(set, 'sources', folder));
  const wanted = withParents(folder);
  changeEntry(vault, set, { folders: sortedFolders([...needSet(vault, set).folders, ...wanted]) });
  await changeMeta(vault, set, (meta) => {
    const missing = wanted.filter((path) => !meta.sourceFolders?.includes(path));
    return missing.length === 0 ? meta : { ...meta, sourceFolders: [...(meta.sourceFolders ?? []), ...missing] };
  });
}
