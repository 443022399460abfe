import { type Card, parseJson, type SetMeta, sourceIdAt } from '../formats/index.ts';
import { annotationPath } from './annotations.ts';
import { sourceIdOf } from './citations.ts';
import type { LibraryState } from './library-state.ts';
import { moveSourceFile } from './moving.ts';
import { joinPath } from './paths.ts';
import { isGone, TRIES, writeOver } from './reading.ts';
import { changeMeta, withNewSources } from './set-meta.ts';
import { addEntries, dropEntry, inSources, needSet } from './source-list.ts';
import { sourceAt } from './source-scan.ts';
import { followInHistory } from './steps-aside.ts';
import type { SourceEntry, VaultPatch } from './types.ts';
import type { Seat } from './whereabouts.ts';

type Crossing = Extract<VaultPatch, { kind: 'move' }>;
export type CardPatch = Extract<VaultPatch, { kind: 'card' }>;

/** Names the moves that are under way in a set, until every card has followed. */
export const MOVES_FILE = '.moving.json';

/** A card of the set on its way to another one, by its id and the key that it gets. */
export interface CardMove {
  card: string;
  now: string;
}

function entryOf(file: string): SourceEntry {
  const end = file.indexOf('/');
  return sourceAt(file.slice(0, end), file.slice(end + 1)) as SourceEntry;
}

/** What is still written to a source that has moved, or to its annotations, and the steps of the history follow it. */
export function followSource(vault: LibraryState, from: string, to: string): void {
  followFile(vault, from, to);
  followFile(vault, annotationPath(from), annotationPath(to));
  followInHistory(vault, from, to);
  for (const moved of vault.whereabouts.onSourceMoved) moved(from, to);
}

function followFile(vault: LibraryState, from: string, to: string): void {
  vault.whereabouts.noteSource(from, to);
  vault.carrySourceVersion(from, to);
}

/** Lists a source whose file has moved to another set in that one. */
export function followToSet(vault: LibraryState, source: SourceEntry, arrived: SourceEntry): void {
  dropEntry(vault, source);
  addEntries(vault, arrived.set, [arrived]);
  followSource(vault, joinPath(source.set, source.path), joinPath(arrived.set, arrived.path));
  vault.announce();
}

function withoutSource(meta: SetMeta, name: string): SetMeta {
  const { [name]: added, ...others } = meta.sourceAdded ?? {};
  const ordered = meta.sourceOrder?.includes(name);
  if (added === undefined && !ordered) return meta;
  const { [added ?? '']: maker, ...made } = meta.agentSources ?? {};
  const { [added ?? '']: id, ...ids } = meta.sourceIds ?? {};
  return {
    ...meta,
    ...(ordered && { sourceOrder: meta.sourceOrder?.filter((other) => other !== name) }),
    sourceAdded: others,
    ...(maker !== undefined && { agentSources: made }),
    ...(id !== undefined && { sourceIds: ids }),
  };
}

/** The set's record with a source that comes back, or from another set. */
export function withSource(meta: SetMeta, name: string, { added, index, maker, id }: Seat): SetMeta {
  const sourceAdded = added ? { ...meta.sourceAdded, [name]: added } : withNewSources(meta, [name]).sourceAdded!;
  const time = sourceAdded[name]!;
  return {
    ...meta,
    ...(index >= 0 && meta.sourceOrder && { sourceOrder: meta.sourceOrder.toSpliced(index, 0, name) }),
    sourceAdded,
    ...(maker !== undefined && { agentSources: { ...meta.agentSources, [time]: maker } }),
    ...(id !== undefined && id !== sourceIdAt(meta, time) && { sourceIds: { ...meta.sourceIds, [time]: id } }),
  };
}

/** Moves a source's file to another set. One that others have deleted meanwhile stays gone. */
export async function crossOver(vault: LibraryState, { before, after }: Crossing): Promise<void> {
  const [from, to] = [before as string, after as string];
  const [source, arrived] = [entryOf(from), entryOf(to)];
  await inSources(vault, source.set, () =>
    inSources(vault, arrived.set, async () => {
      needSet(vault, arrived.set);
      if (await isGone(vault.fs, from)) return;
      const former = needSet(vault, source.set);
      const { sourceAdded, sourceOrder, agentSources } = former.meta;
      const added = sourceAdded?.[source.name];
      const maker = agentSources?.[added ?? ''];
      const id = sourceIdOf(former, source.path);
      const known = vault.whereabouts.seatAt(to);
      // Another source may have left it.
      const seat = { index: -1, ...(known?.id === id && known), maker, id };
      // It must never be there without the mark of the agent that has brought it, nor be taken for a former one of its name.
      await changeMeta(vault, arrived.set, (meta) => withSource(meta, arrived.name, seat));
      if (await isGone(vault.fs, from)) return;
      await moveSourceFile(vault.fs, from, to);
      // Where others have deleted the set meanwhile, nobody would find it.
      if (!vault.sets.has(arrived.set)) await moveSourceFile(vault.fs, to, from);
      needSet(vault, arrived.set);
      followToSet(vault, source, arrived);
      vault.whereabouts.noteSeat(from, { added, id, index: sourceOrder?.indexOf(source.name) ?? -1 });
      await changeMeta(vault, source.set, (meta) => withoutSource(meta, source.name));
      vault.announce();
    }),
  );
}

/** For cards that these patches move to another set: what takes each away, by the key that it gets. */
export function departuresOf(vault: LibraryState, patches: readonly VaultPatch[]): Map<string, CardPatch> {
  const leaving = patches.filter((patch) => patch.kind === 'card' && patch.before && !patch.after) as CardPatch[];
  const departures = new Map<string, CardPatch>();
  if (leaving.length === 0) return departures;
  const byKey = new Map(leaving.map((patch) => [patch.key, patch]));
  const byNewKey = new Map(leaving.map((patch) => [vault.whereabouts.otherKey(patch.key), patch]));
  for (const { kind, key, before } of patches) {
    const found = byNewKey.get(key) ?? byKey.get(vault.whereabouts.otherKey(key) ?? '');
    if (kind === 'card' && !before && found) departures.set(key, found);
  }
  return departures;
}

async function changeJournal(vault: LibraryState, set: string, change: (moves: unknown[]) => unknown[]): Promise<void> {
  const file = joinPath(set, MOVES_FILE);
  for (let tries = 1; ; tries++) {
    const text = await vault.readText(file);
    const moves = change(movesIn(text));
    if (moves.length === 0) return void (await vault.fs.remove(file));
    if (await writeOver(vault.fs, file, JSON.stringify(moves), tries < TRIES ? text : undefined)) return;
  }
}

export function movesIn(journal: string | null): unknown[] {
  const listed = parseJson(journal ?? '');
  return Array.isArray(listed) ? listed : [];
}

/** Lists moves in the set's journal, where another window may have some too, until the result is called. */
export async function noteMoves(
  vault: LibraryState,
  set: string,
  own: readonly unknown[],
): Promise<() => Promise<void>> {
  await changeJournal(vault, set, (moves) => [...moves, ...own]);
  return () => dropMoves(vault, set, own);
}

/** One that stays does no harm: its moves are found done. */
export async function dropMoves(vault: LibraryState, set: string, done: readonly unknown[]): Promise<void> {
  const texts = new Set(done.map((move) => JSON.stringify(move)));
  const isUnderWay = (move: unknown) => !texts.has(JSON.stringify(move));
  await changeJournal(vault, set, (moves) => moves.filter(isUnderWay)).catch(() => {});
}

/** Before a source or cards leave their set. After a crash the next start finishes that, unless the result was called. */
export async function noteCrossing(vault: LibraryState, patches: readonly VaultPatch[]): Promise<() => Promise<void>> {
  const moves = new Map<string, unknown[]>();
  const note = (set: string, move: unknown) => moves.set(set, [...(moves.get(set) ?? []), move]);
  for (const { kind, before, after } of patches) {
    if (kind !== 'move') continue;
    const [source, arrived] = [entryOf(before as string), entryOf(after as string)];
    note(source.set, [source.path, arrived.path, arrived.set]);
  }
  for (const [now, { before }] of departuresOf(vault, patches)) {
    const { set, id } = before as Card;
    note(set, { card: id, now } satisfies CardMove);
  }
  const ends: (() => Promise<void>)[] = [];
  for (const [set, own] of moves) ends.push(await noteMoves(vault, set, own));
  return async () => {
    for (const end of ends) await end();
  };
}
