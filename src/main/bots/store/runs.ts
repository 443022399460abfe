import { closeSync, fstatSync, openSync, readSync } from 'node:fs';
import { rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { headOf, isOpenRun } from '@lumivane/ai/bots/lines';
import type { RunFile, RunFilter, RunHead, VaultStore } from '@lumivane/ai/bots/ports';
import { isRecord } from '@lumivane/core/formats';
import { patiently } from '../../regular-files/index.ts';
import { inOrder } from '../../save/index.ts';
import { inFolder, isSafe, namesIn, readJson, readText, safe } from './files.ts';
import { createRunFiles, headIn, runIn } from './run-file.ts';

const files = createRunFiles();

type Found = Pick<RunFile, 'run'>;

const isMeant =
  ({ botId, status = [] }: RunFilter = {}) =>
  ({ run }: Found) =>
    (!botId || run.botId === botId) && (status.length === 0 || status.includes(run.status));

/** Null where there is none. A damaged file is put aside, so that nothing is added to it. */
async function readLines(path: string): Promise<RunFile | null> {
  const text = await patiently(() => readText(path));
  try {
    return text === null ? null : runIn(text);
  } catch {
    files.forget(path);
    await rename(path, `${path}.broken`).catch(() => {});
    return null;
  }
}

/** Bytes, in which a run without its conversation mostly has room. */
const END = 16 * 1024;

/** Reads a file from its end, as far as it takes: a start has several questions about the open runs. */
function readHead(path: string): RunHead | null {
  const file = openSync(path, 'r');
  try {
    const { size } = fstatSync(file);
    for (let length = END; ; length *= 8) {
      const from = Math.max(0, size - length);
      const bytes = Buffer.alloc(size - from);
      const text = bytes.toString('utf8', 0, readSync(file, bytes, 0, bytes.length, from));
      const head = headIn(from > 0 ? text.slice(text.indexOf('\n') + 1) : text);
      if (head || from === 0) return head;
    }
  } finally {
    closeSync(file);
  }
}

async function readWhole(path: string): Promise<RunFile | null> {
  const found = await readJson(path);
  return isRecord(found) && isRecord(found.run) ? (found as unknown as RunFile) : null;
}

/** The runs of one library. Ended ones lie apart: they are many, and a start has nothing to do with them. */
export function createRuns(folder: string): VaultStore['runs'] {
  const placesOf = (id: string) => ({
    open: join(folder, 'runs', `${safe(id)}.jsonl`),
    /** Where earlier versions have written an open run, whole. */
    former: join(folder, 'runs', `${safe(id)}.json`),
    ended: join(folder, 'ended-runs', `${safe(id)}.json`),
  });

  /** What can be read of the files with this ending. */
  async function readAll<Kind>(kind: string, ending: string, read: (path: string) => Promise<Kind | null>) {
    const names = (await namesIn(join(folder, kind))).filter((name) => name.endsWith(ending) && isSafe(name));
    const reading = names.map((name) =>
      read(join(folder, kind, name)).catch((error) => {
        console.warn('[bot]', 'unreadable', name, String(error).slice(0, 200));
        return null;
      }),
    );
    return (await Promise.all(reading)).filter((one) => one !== null);
  }

  /** A crash may have left a run's former file behind the one that took its place. */
  function meant<Kind extends Found>(found: Kind[], filter?: RunFilter): Kind[] {
    const first = new Map<string, Kind>();
    for (const one of found) if (!first.has(one.run.id)) first.set(one.run.id, one);
    return [...first.values()].filter(isMeant(filter));
  }

  async function removeOpen({ open, former }: ReturnType<typeof placesOf>): Promise<void> {
    files.forget(open);
    for (const path of [open, former]) await rm(path, { force: true });
  }

  return {
    async get(id) {
      const { open, former, ended } = placesOf(id);
      return (await readLines(open)) ?? (await readWhole(former)) ?? (await readWhole(ended));
    },
    async put(file, after) {
      const places = placesOf(file.run.id);
      await inOrder([places.open], async (writing) => {
        await after;
        if (isOpenRun(headOf(file))) {
          await files.write(writing, places.open, file);
          await rm(places.former, { force: true });
        } else {
          const text = `${JSON.stringify(file)}\n`;
          await inFolder(places.ended, () => writing.save(places.ended, text, { mode: null }));
          await removeOpen(places);
        }
      });
    },
    async list(filter) {
      const open = await readAll('runs', '.jsonl', readLines);
      const whole = [
        ...(await readAll('runs', '.json', readWhole)),
        ...(await readAll('ended-runs', '.json', readWhole)),
      ];
      return meant([...open, ...whole], filter);
    },
    async open(filter) {
      const heads = await readAll('runs', '.jsonl', (path) => patiently(async () => readHead(path)));
      const former = await readAll('runs', '.json', readWhole);
      return meant([...heads, ...former.map(headOf)], filter).filter(isOpenRun);
    },
    async remove(id) {
      const places = placesOf(id);
      await inOrder([places.open], async () => {
        await removeOpen(places);
        await rm(places.ended, { force: true });
      });
    },
  };
}
