import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { createQueue } from '@lumivane/core/queue';
import { decodeText } from '@lumivane/core/text';
import { outdatedIn } from '../../regular-files/index.ts';
import { inOrder, makeFolder, saveFile } from '../../save/index.ts';
import { readText } from '../store/index.ts';
import { type Entry, type OpenLedger, placeIn } from './entries.ts';
import { recordAfter, recordBefore, type Write } from './recording.ts';
import { contentOf } from './states.ts';
import { type Rewound, undoAll } from './undo.ts';

interface Ledger {
  runId: string;
  root: string;
  entries: Entry[];
  rewound?: number;
}

export interface Run {
  runId: string;
  /** The library's root. */
  root: string;
}

const RUN_ID = /^[\w-]{1,100}$/;
export const isRunId = (id: unknown): id is string => typeof id === 'string' && RUN_ID.test(id);

/** What runs wrote in the library, so that it can be taken back. `folderOf` gives the folder of a library's records. */
export function createUndoLedger(folderOf: (root: string) => string) {
  const inLedger = createQueue();

  const copiesOf = ({ runId, root }: Run) => join(folderOf(root), runId);
  const fileOf = (run: Run) => `${copiesOf(run)}.json`;
  const opened = (run: Run, { entries }: Ledger): OpenLedger => ({ root: run.root, copies: copiesOf(run), entries });

  /** Null when the run has none. One that can't be read is never begun anew: new copies would replace the old ones. */
  async function read(run: Run): Promise<Ledger | null> {
    const text = await readText(fileOf(run));
    return text === null ? null : (JSON.parse(text) as Ledger);
  }

  async function write(run: Run, ledger: Ledger): Promise<void> {
    await makeFolder(folderOf(run.root));
    await saveFile(fileOf(run), JSON.stringify(ledger));
  }

  /**
   * Does the same for all writes that wait for it at one moment, with one reading and one saving of the records. Most
   * edits write many files side by side.
   */
  function together(step: (ledger: OpenLedger, item: Write) => Promise<boolean>) {
    interface Job extends PromiseWithResolvers<void> {
      run: Run;
      item: Write;
    }
    let waiting: Job[] = [];

    async function doAll(run: Run, jobs: Job[]): Promise<void> {
      const ledger = (await read(run)) ?? { runId: run.runId, root: run.root, entries: [] };
      const done: Job[] = [];
      let changed = false;
      for (const job of jobs) {
        const { length } = ledger.entries;
        try {
          if (await step(opened(run, ledger), job.item)) changed = true;
          done.push(job);
        } catch (error) {
          ledger.entries.length = length;
          job.reject(error);
        }
      }
      if (changed) await write(run, ledger);
      for (const job of done) job.resolve();
    }

    return (run: Run, item: Write): Promise<void> => {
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

  const keepBefore = together(recordBefore);
  const noteAfter = together(recordAfter);

  return {
    /** Resolves once everything that was begun is in the records. */
    settled: () => inLedger(async () => {}),

    /** Before a write; what it returns notes how the write left the paths. */
    async before(run: Run, rels: string[], renames: boolean): Promise<() => Promise<void>> {
      await keepBefore(run, { rels, renames });
      return () => noteAfter(run, { rels, renames });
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
            const { changed, ...result } = await undoAll(opened(run, ledger), writing);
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
