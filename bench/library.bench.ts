import { execFile } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { mkdir, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { MindMap } from '@lumivane/core/formats';
import { addChildNode, createCard, deleteNode, Vault, type VaultFS } from '@lumivane/core/library';
import { sandboxWithSets } from './libraries.ts';
import { median, middlePair, peakMemory, timed, timeToShelf } from './measuring.ts';

const EDITS = 20;
/** Of each library in turn. */
const TURNS = 9;

/** The library's files straight from the disk. */
function folderFS(root: string): VaultFS {
  const at = (path: string) => join(root, path);
  const nothing = () => null;
  return {
    readText: (path) => readFile(at(path), 'utf8').catch(nothing),
    readBinary: (path) => readFile(at(path)).catch(nothing),
    list: async (path) => {
      const entries = await readdir(at(path), { withFileTypes: true }).catch(() => []);
      return entries.map((entry) => ({ name: entry.name, dir: entry.isDirectory() }));
    },
    writeText: (path, text) => writeFile(at(path), text),
    writeBinary: (path, bytes) => writeFile(at(path), bytes),
    remove: (path) => rm(at(path), { recursive: true, force: true }),
    mkdir: (path) => mkdir(at(path), { recursive: true }),
    rename: (from, to) => rename(at(from), at(to)),
  };
}

/** Lists, reads and splits every file, and nothing else. */
function plainLoop(root: string): number {
  let size = 0;
  for (const set of readdirSync(root).filter((name) => !name.startsWith('.')))
    for (const folder of ['cards', 'maps'])
      for (const name of readdirSync(join(root, set, folder))) {
        const [, front = '', body = ''] = readFileSync(join(root, set, folder, name), 'utf8').split('---\n');
        size += front.length + body.length;
      }
  return size;
}

/** Hangs up a card and deletes it again, some times; gives how long one of each takes. */
async function timeEdits(vault: Vault): Promise<{ add: number; remove: number }> {
  const map = vault.allMaps()[0] as MindMap;
  const key = `${map.set}/${map.id}`;
  const times = { add: [] as number[], remove: [] as number[] };
  for (let round = 0; round < EDITS; round++) {
    let node = '';
    const add = vault.edit.bind(vault, 'add', (overlay) => {
      const card = createCard(overlay, { set: map.set, kind: 'topic', title: 'New' });
      node = addChildNode(overlay, key, map.root.node, `${card.set}/${card.id}`);
    });
    times.add.push(await timed(add));
    times.remove.push(await timed(() => vault.edit('remove', (overlay) => deleteNode(overlay, key, node))));
  }
  return { add: median(times.add), remove: median(times.remove) };
}

export async function memoryToOpen(root: string): Promise<number> {
  await new Vault(folderFS(root), true).load();
  return peakMemory();
}

async function memoryToOpenAlone(root: string): Promise<number> {
  const script = `import(${JSON.stringify(import.meta.url)}).then((bench) => bench.memoryToOpen(${JSON.stringify(root)})).then(console.log)`;
  const { stdout } = await promisify(execFile)(process.execPath, ['--input-type=module', '-e', script]);
  return Number(stdout);
}

export default async function* measure() {
  const [large, small] = [sandboxWithSets(100), sandboxWithSets(1)];
  const times = { plain: [] as number[], large: [] as number[], small: [] as number[] };
  // In turns, since the machine may be busy for a while. The first round makes the browser's profiles.
  for (let round = 0; round < 6; round++) {
    times.plain.push(await timed(() => plainLoop(large.library)));
    times.large.push(await timeToShelf(large, 'Set 0'));
    times.small.push(await timeToShelf(small, 'Set 0'));
  }
  const usual = (all: number[]) => median(all.slice(1));
  yield {
    name: 'what 10,000 cards add until the shelf shows',
    value: usual(times.large) - usual(times.small),
    baseline: usual(times.plain),
    unit: 'ms',
    aim: 2,
  };
  yield { name: 'peak memory of a process that opens them', value: await memoryToOpenAlone(large.library), unit: 'MB' };

  const [few, many] = [small, large].map(({ library }) => new Vault(folderFS(library), true)) as [Vault, Vault];
  await Promise.all([few.load(), many.load()]);
  const added: [number, number][] = [];
  const removed: [number, number][] = [];
  for (let turn = 0; turn < TURNS; turn++) {
    const [baseline, value] = [await timeEdits(few), await timeEdits(many)];
    added.push([value.add, baseline.add]);
    removed.push([value.remove, baseline.remove]);
  }
  yield { name: 'add a card there, against 100 cards', ...middlePair(added), unit: 'ms', aim: 2 };
  yield { name: 'delete it', ...middlePair(removed), unit: 'ms', aim: 2 };
}
