import { readdir, readFile, rename, rm } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { nameWithEnding } from '@lumivane/core/library';
import { createQueue } from '@lumivane/core/queue';
import { decodeText } from '@lumivane/core/text';
import { toDiskPath } from '../../disk-names/index.ts';
import { outdatedIn, patiently, versionAt } from '../../regular-files/index.ts';
import { inOrder, makeFolder, saveFile, type Writing } from '../../save/index.ts';
import { isInside } from '../../workspace/index.ts';
import { readText } from '../store/index.ts';
import {
  cardAt,
  cardsIn,
  isMap,
  isOnlyOpened,
  isSetFile,
  isShared,
  isUnedited,
  mergedRecord,
  withPlaces,
} from './records.ts';
import { type Before, capture, contentOf, fingerprint, isAt, keepContent, restore, statusOf } from './states.ts';

interface Entry {
  /** Library path. */
  rel: string;
  before: Before;
  /** The fingerprint that the run's latest write left. */
  after: string;
  /** That of a write has been noted at least once. */
  noted?: true;
  /** The library path that a rename brought the content from. */
  from?: string;
  /** Somebody else changed it between two writes of the run. */
  contested?: true;
  /** A rewind has taken it back, as far as others' changes let it. */
  done?: true;
  /** A rewind has left it alone. Another may still take it back. */
  skipped?: true;
}

interface Ledger {
  runId: string;
  root: string;
  /** In the order in which the run first touched the paths. */
  entries: Entry[];
  rewound?: number;
}

export interface Run {
  runId: string;
  /** The library's root. */
  root: string;
}

export interface Rewound {
  restored: string[];
  skipped: string[];
  /** Could not be written, and can be tried again. */
  failed?: string[];
}

const RUN_ID = /^[\w-]{1,100}$/;
export const isRunId = (id: unknown): id is string => typeof id === 'string' && RUN_ID.test(id);

function placeIn(root: string, rel: string): string {
  const place = resolve(root, toDiskPath(rel));
  if (place === resolve(root) || !isInside(place, resolve(root))) throw new Error(`outside vault: ${rel}`);
  return place;
}

/** What runs wrote in the library, so that it can be taken back. `folderOf` gives the folder of a library's records. */
export function createUndoLedger(folderOf: (root: string) => string) {
  const inLedger = createQueue();

  const copiesOf = ({ runId, root }: Run) => join(folderOf(root), runId);
  const fileOf = (run: Run) => `${copiesOf(run)}.json`;

  /** Null when the run has none. One that can't be read is never begun anew: new copies would replace the old ones. */
  async function read(run: Run): Promise<Ledger | null> {
    const text = await readText(fileOf(run));
    return text === null ? null : (JSON.parse(text) as Ledger);
  }

  async function write(run: Run, ledger: Ledger): Promise<void> {
    await makeFolder(folderOf(run.root));
    await saveFile(fileOf(run), JSON.stringify(ledger));
  }

  /** The text that the run's latest write left in a file that others change as well. */
  const leftFile = (run: Run, ledger: Ledger, entry: Entry) =>
    join(copiesOf(run), `${ledger.entries.indexOf(entry)}.left`);

  async function keepLeft(run: Run, ledger: Ledger, entry: Entry): Promise<void> {
    if (!isShared(entry.rel) || !entry.after) return;
    await makeFolder(copiesOf(run));
    await saveFile(leftFile(run, ledger, entry), await readFile(placeIn(run.root, entry.rel)));
  }

  async function leftBy(run: Run, ledger: Ledger, entry: Entry): Promise<Buffer | null> {
    const file = leftFile(run, ledger, entry);
    return isShared(entry.rel) && entry.after && (await fingerprint(file)) === entry.after ? readFile(file) : null;
  }

  /** Puts what somebody else changed since the run's last write into what the undo is to bring back. */
  async function rebase(run: Run, ledger: Ledger, entry: Entry, present: string): Promise<boolean> {
    const left = await leftBy(run, ledger, entry);
    const before = left && present ? await contentOf(entry.before, copiesOf(run)) : null;
    if (!left || !before) return false;
    const merged = mergedRecord(entry.rel, await readFile(placeIn(run.root, entry.rel)), before, left);
    if (!merged) return false;
    const copy = join(`${ledger.entries.indexOf(entry)}`, toDiskPath(entry.rel));
    entry.before = await keepContent(merged.data, copiesOf(run), copy);
    entry.after = present;
    await keepLeft(run, ledger, entry);
    return true;
  }

  /** Those that this run's next writes belong to. */
  const openAt = ({ entries }: Ledger, rel: string) =>
    entries.find((entry) => !entry.done && !entry.skipped && entry.rel === rel);

  /**
   * Does the same for all writes that wait for it at one moment, with one reading and one saving of the records. Most
   * edits write many files side by side.
   */
  function together<Item>(step: (run: Run, ledger: Ledger, item: Item) => Promise<boolean>) {
    interface Job extends PromiseWithResolvers<void> {
      run: Run;
      item: Item;
    }
    let waiting: Job[] = [];

    async function doAll(run: Run, jobs: Job[]): Promise<void> {
      const ledger = (await read(run)) ?? { runId: run.runId, root: run.root, entries: [] };
      const done: Job[] = [];
      let changed = false;
      for (const job of jobs) {
        const { length } = ledger.entries;
        try {
          if (await step(run, ledger, job.item)) changed = true;
          done.push(job);
        } catch (error) {
          ledger.entries.length = length;
          job.reject(error);
        }
      }
      if (changed) await write(run, ledger);
      for (const job of done) job.resolve();
    }

    return (run: Run, item: Item): Promise<void> => {
      const job = { run, item, ...Promise.withResolvers<void>() };
      waiting.push(job);
      if (waiting.length === 1)
        void inLedger(async () => {
          const jobs = waiting;
          waiting = [];
          for (const group of Map.groupBy(jobs, (one) => fileOf(one.run)).values())
            await doAll(group[0]!.run, group).catch((error) => {
              for (const { reject } of group) reject(error);
            });
        });
      return job.promise;
    };
  }

  interface Write {
    rels: string[];
    renames: boolean;
  }

  /** Keeps what stands at each path that a write is about to change. */
  const record = together(async (run, ledger, { rels, renames }: Write) => {
    const { entries } = ledger;
    let changed = false;
    const keep = (place: string, rel: string, n: number) =>
      capture(place, copiesOf(run), join(String(n), toDiskPath(rel)));
    const [source, target] = rels;

    for (const rel of rels) {
      const place = placeIn(run.root, rel);
      const present = await fingerprint(place);
      const open = openAt(ledger, rel);
      if (!open) {
        // Content that the run moves aside needs no copy, as long as the run leaves it alone there.
        const movesOn = renames && rel === source && present !== '' && !openAt(ledger, target!);
        const before = movesOn ? { k: 'moved' as const, to: target! } : await keep(place, rel, entries.length);
        entries.push({
          rel,
          before,
          after: movesOn ? '' : present,
          ...(renames && rel === target && { from: source }),
        });
        changed = true;
        continue;
      }
      if (open.before.k === 'moved' && present && !open.after && !(await statusOf(placeIn(run.root, open.before.to)))) {
        // The rename has failed.
        open.before = await keep(place, rel, entries.indexOf(open));
        open.after = present;
        changed = true;
      }
      if (!open.contested && present !== open.after) {
        if (!(await rebase(run, ledger, open, present))) open.contested = true;
        changed = true;
      }
      const origin = open.from === undefined ? undefined : openAt(ledger, open.from);
      if (origin?.before.k === 'moved' && origin.before.to === rel) {
        origin.before = await keep(place, rel, entries.indexOf(origin));
        changed = true;
      }
    }
    return changed;
  });

  const noteWritten = together(async (run, ledger, { rels }: Write) => {
    const entries = rels.flatMap((rel) => openAt(ledger, rel) ?? []);
    for (const entry of entries) {
      entry.after = await fingerprint(placeIn(run.root, entry.rel));
      entry.noted = true;
      await keepLeft(run, ledger, entry);
    }
    return entries.length > 0;
  });

  /** Goes through what the run changed, the last first, and puts back what nobody else has changed since. */
  async function undo(run: Run, ledger: Ledger, writing: Writing): Promise<Rewound & { changed: string[] }> {
    const results = new Map<Entry, 'restored' | 'skipped' | 'failed'>();
    const changed: string[] = [];
    const place = (rel: string) => placeIn(run.root, rel);
    /** A new card that was written when the application ended, before that could be noted. */
    const isCutOff = async ({ rel, before, noted, from }: Entry) =>
      before.k === 'none' && !noted && from === undefined && !!cardAt(rel) && isUnedited(await readFile(place(rel)));
    const untouched = async (entry: Entry) =>
      !entry.contested && ((await fingerprint(place(entry.rel))) === entry.after || isCutOff(entry));

    async function toTrash(rel: string): Promise<void> {
      const trash = join(run.root, '.trash');
      await makeFolder(trash);
      const time = new Date().toISOString().replace(/[:.]/g, '-');
      const kept = join(trash, nameWithEnding(basename(place(rel)), ` ${time}`));
      await patiently(() => rename(place(rel), kept));
    }
    async function putBack({ rel, before, noted, from }: Entry): Promise<void> {
      if (before.k !== 'none') {
        const clear = () => toTrash(rel);
        await restore(before, { place: place(rel), copies: copiesOf(run), writing, clear });
        return;
      }
      const status = await statusOf(place(rel));
      if (!status) return;
      if (status.isDirectory() || from !== undefined || !noted) await toTrash(rel);
      else await patiently(() => rm(place(rel)));
    }
    /** The run's new cards in which somebody else has written since. They keep their places. */
    const kept = new Set<string>();
    for (const entry of ledger.entries) {
      const card = !entry.done && entry.before.k === 'none' && cardAt(entry.rel);
      if (card && !(await untouched(entry)) && (await statusOf(place(entry.rel)))) kept.add(card);
    }

    const maps = new Map<string, { version: string; cards: ReadonlySet<string> }>();
    /** Read again only when the file has changed: a large map would be read for each of the run's cards. */
    async function cardsOn(map: string): Promise<ReadonlySet<string>> {
      const version = versionAt(place(map));
      const known = maps.get(map);
      if (known?.version === version) return known.cards;
      const cards = cardsIn(map, await readFile(place(map)));
      maps.set(map, { version, cards });
      return cards;
    }

    /** Whether something that stays needs what the run made. */
    async function isNeeded({ rel }: Entry): Promise<boolean> {
      if (isMap(rel)) return !cardsIn(rel, await readFile(place(rel))).isDisjointFrom(kept);
      const set = rel.slice(0, rel.indexOf('/'));
      if (isSetFile(rel)) {
        const found = await readdir(place(set), { recursive: true, withFileTypes: true });
        return found.some((one) => !one.isDirectory() && !one.name.startsWith('.'));
      }
      const card = cardAt(rel);
      const names = card ? await readdir(place(`${set}/maps`)).catch(() => []) : [];
      for (const map of names.map((name) => `${set}/maps/${name}`).filter(isMap))
        if ((await cardsOn(map)).has(card!)) return true;
      return false;
    }

    /** Takes only the run's changes out of a file that others may have changed since. */
    async function takeOut(entry: Entry): Promise<boolean> {
      const { rel } = entry;
      const before = await contentOf(entry.before, copiesOf(run));
      const alone = await untouched(entry);
      const left = alone ? null : await leftBy(run, ledger, entry);
      if (!before || entry.contested || !(alone || left) || !(await statusOf(place(rel)))) return false;
      const present = await readFile(place(rel));
      const merged = left ? mergedRecord(rel, present, before, left) : { data: before, whole: true };
      if (!merged) return false;
      await writing.save(place(rel), isMap(rel) ? withPlaces(rel, merged.data, present, kept) : merged.data);
      changed.push(rel);
      return merged.whole;
    }

    async function takeBack(entry: Entry): Promise<boolean> {
      const { rel, before } = entry;
      if (before.k === 'moved') return false;
      // As after an undo that was cut short.
      if (await isAt(before, place(rel), copiesOf(run))) return true;
      if (before.k !== 'none' && isShared(rel) && entry.after) return takeOut(entry);
      const left = isSetFile(rel) && !entry.contested ? await leftBy(run, ledger, entry) : null;
      const same = (await untouched(entry)) || (left && isOnlyOpened(left, await readFile(place(rel))));
      if (!same || (before.k === 'none' && (await isNeeded(entry)))) return false;
      await putBack(entry);
      changed.push(rel);
      return true;
    }

    async function moveBack(source: Entry, target: Entry): Promise<boolean> {
      // As after an undo that was cut short.
      const isBack = !(await statusOf(place(target.rel))) && (await fingerprint(place(source.rel))) === target.after;
      if (isBack && target.after) return true;
      if (!((await untouched(source)) && (await untouched(target)))) return false;
      await makeFolder(dirname(place(source.rel)));
      await patiently(() => rename(place(target.rel), place(source.rel)));
      changed.push(source.rel, target.rel);
      // Should the rest fail, another try need only bring back what the move had replaced.
      source.done = true;
      delete target.from;
      target.after = '';
      if (target.before.k !== 'none') await putBack(target);
      return true;
    }

    // A new card goes after the maps that may still need it, and a collection's file after its cards.
    const turnOf = ({ rel, before }: Entry) =>
      before.k === 'none' ? Number(!!cardAt(rel)) + 2 * Number(isSetFile(rel)) : 0;
    for (const entry of ledger.entries.toReversed().sort((one, other) => turnOf(one) - turnOf(other))) {
      if (entry.done) continue;
      const source = ledger.entries.find(
        ({ rel, done, skipped }) => rel === entry.from && !done && skipped === entry.skipped,
      );
      const isMove = source?.before.k === 'moved' && source.before.to === entry.rel;
      const [told, both] = isMove ? [source, [source, entry]] : [entry, [entry]];
      try {
        let restored = false;
        if (isMove) restored = await moveBack(source, entry);
        else restored = await takeBack(entry);
        results.set(told, restored ? 'restored' : 'skipped');
        // A map that others have changed too has lost what the run put there.
        const isDone = restored || changed.includes(entry.rel);
        for (const one of both) one[isDone ? 'done' : 'skipped'] = true;
      } catch (error) {
        // It stays open with its copy, for another try.
        console.error('[bot] rewind', told.rel, error);
        results.set(told, 'failed');
      }
    }
    const listed = (result: string) =>
      ledger.entries.filter((entry) => results.get(entry) === result).map(({ rel }) => rel);
    const failed = listed('failed');
    return { restored: listed('restored'), skipped: listed('skipped'), ...(failed.length > 0 && { failed }), changed };
  }

  return {
    /** Resolves once everything that was begun is in the records. */
    settled: () => inLedger(async () => {}),

    /** Before a write; what it returns notes how the write left the paths. */
    async before(run: Run, rels: string[], renames: boolean): Promise<() => Promise<void>> {
      await record(run, { rels, renames });
      return () => noteWritten(run, { rels, renames });
    },

    async rewind(run: Run, told: (changed: string[]) => void): Promise<Rewound> {
      const nothing: Rewound = { restored: [], skipped: [] };
      const open = async () => (await read(run))?.entries.filter(({ done }) => !done) ?? [];
      const rels = isRunId(run.runId) ? (await open()).map(({ rel }) => rel) : [];
      if (rels.length === 0) return nothing;
      // The files' turns first: a write holds those while it waits for the ledger.
      return inOrder(
        rels.map((rel) => placeIn(run.root, rel)),
        (writing) =>
          inLedger(async () => {
            const ledger = await read(run);
            if (!ledger) return nothing;
            const { changed, ...result } = await undo(run, ledger, writing);
            ledger.rewound = Date.now();
            await write(run, ledger).catch((error) => console.error('[bot] rewind', error));
            if (ledger.entries.every(({ done }) => done))
              await rm(copiesOf(run), { recursive: true, force: true }).catch(() => {});
            if (changed.length > 0) told(changed);
            return result;
          }),
      );
    },

    /** What stood in a file before the run, as long as the run's change has not been taken back. Null if it was no text. */
    async former(run: Run, rel: string): Promise<string | null> {
      const ledger = isRunId(run.runId) ? await inLedger(() => read(run)) : null;
      const entry = ledger?.entries.find(({ done, rel: own }) => !done && own === rel);
      const bytes = entry && (await contentOf(entry.before, copiesOf(run)));
      const text = bytes ? decodeText(bytes) : null;
      return text?.includes('\0') ? null : text;
    },

    /** Forgets what was last written so many days ago. */
    async clear(root: string, days: number): Promise<void> {
      const folder = folderOf(root);
      for (const name of outdatedIn(folder, days).filter((one) => one.endsWith('.json'))) {
        const file = join(folder, name);
        await rm(file.slice(0, -'.json'.length), { recursive: true, force: true });
        await rm(file, { force: true });
      }
    },
  };
}
