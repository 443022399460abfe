import { execFile } from 'node:child_process';
import { mkdir, mkdtemp, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { promisify } from 'node:util';
import {
  type Card,
  cardPath,
  cardToMarkdown,
  type MindMap,
  mapPath,
  mapToJson,
  setMetaToJson,
} from '@lumivane/core/formats';
import { addChildNode, createCard, deleteNode, Vault, type VaultFS } from '@lumivane/core/library';

const SETS = 100;
const CARDS = 100;
const EDITS = 50;
const WORDS = 'Notes of many years, kept as plain files in one folder. 多年的笔记，都在一个文件夹里。'.repeat(12);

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

const cardOf = (set: string, at: number): Card => ({
  id: `card${at}`,
  set,
  kind: 'excerpt',
  title: `Card ${at} of ${set}`,
  excerpt: `${WORDS}\n\n${WORDS}`,
  note: `${WORDS}`,
  color: 'yellow',
  tags: ['reading', `chapter ${at % 12}`],
  source: 'sources/Collected papers.pdf',
  anchor: { type: 'pdf', page: at + 1, rects: [[0.1, 0.2, 0.3, 0.04]], quote: 'Notes of many years' },
  created: '2026-01-05T09:30:00.000Z',
  updated: '2026-02-07T10:00:00.000Z',
});

async function writeLibrary(root: string, sets: number): Promise<void> {
  for (let number = 0; number < sets; number++) {
    const set = `Set ${number}`;
    const cards = Array.from({ length: CARDS }, (_, at) => cardOf(set, at));
    const node = (at: number) => ({ node: `node${at}`, card: `${set}/card${at}`, children: [] });
    const map: MindMap = {
      id: 'overview',
      set,
      title: 'Overview',
      root: { ...node(0), children: cards.slice(1).map((_, at) => node(at + 1)) },
    };
    const created = '2026-01-05T09:30:00.000Z';
    const files: [string, string][] = [
      [`${set}/.set.json`, setMetaToJson({ name: set, created, opened: created })],
      [mapPath(map), mapToJson(map)],
      ...cards.map((card): [string, string] => [cardPath(card), cardToMarkdown(card)]),
    ];
    for (const folder of new Set(files.map(([path]) => dirname(path))))
      await mkdir(join(root, folder), { recursive: true });
    await Promise.all(files.map(([path, text]) => writeFile(join(root, path), text)));
  }
}

/** Lists, reads and splits every file, and nothing else. */
async function plainLoop(root: string): Promise<number> {
  let size = 0;
  for (const set of await readdir(root))
    for (const folder of ['cards', 'maps'])
      for (const name of await readdir(join(root, set, folder))) {
        const [, front = '', body = ''] = (await readFile(join(root, set, folder, name), 'utf8')).split('---\n');
        size += front.length + body.length;
      }
  return size;
}

async function timed(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

const median = (times: number[]): number => times.toSorted((a, b) => a - b)[times.length >> 1] ?? 0;

/** As a page has it, where every request goes to another process and back. */
function slowed(fs: VaultFS): VaultFS {
  const wait =
    <Args extends unknown[], Result>(work: (...args: Args) => Promise<Result>) =>
    async (...args: Args) => {
      await pause(1);
      return work(...args);
    };
  return { ...fs, readText: wait(fs.readText), list: wait(fs.list) };
}

/** Hangs up a card and deletes it again, many times; gives how long one of each takes. */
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

export async function peakMemory(root: string): Promise<number> {
  await new Vault(folderFS(root), true).load();
  return process.resourceUsage().maxRSS / 1024;
}

async function peakMemoryAlone(root: string): Promise<number> {
  const script = `import(${JSON.stringify(import.meta.url)}).then((bench) => bench.peakMemory(${JSON.stringify(root)})).then(console.log)`;
  const { stdout } = await promisify(execFile)(process.execPath, ['--input-type=module', '-e', script]);
  return Number(stdout);
}

export default async function* measure() {
  const root = await mkdtemp(join(tmpdir(), 'library-'));
  const small = await mkdtemp(join(tmpdir(), 'library-'));
  try {
    await writeLibrary(root, SETS);
    await writeLibrary(small, 1);
    const times = { plain: [] as number[], open: [] as number[], slow: [] as number[] };
    let vault = new Vault(folderFS(root), true);
    // In turns, since the machine may be busy for a while.
    for (let round = 0; round < 5; round++) {
      times.plain.push(await timed(() => plainLoop(root)));
      vault = new Vault(folderFS(root), true);
      times.open.push(await timed(() => vault.load()));
      times.slow.push(await timed(() => new Vault(slowed(folderFS(root)), true).load()));
    }
    const baseline = median(times.plain);
    const name = `open ${vault.cards.size} cards in ${vault.sets.size} sets`;
    yield { name, value: median(times.open), baseline, unit: 'ms', aim: 1.5 };
    yield { name: 'the same with 1 ms more per request', value: median(times.slow), baseline, unit: 'ms', aim: 3 };
    yield { name: 'peak memory of a process that opens it', value: await peakMemoryAlone(root), unit: 'MB' };

    const smallVault = new Vault(folderFS(small), true);
    await smallVault.load();
    const [few, many] = [await timeEdits(smallVault), await timeEdits(vault)];
    yield { name: 'add a card there, against 100 cards', value: many.add, baseline: few.add, unit: 'ms', aim: 2 };
    yield { name: 'delete it', value: many.remove, baseline: few.remove, unit: 'ms', aim: 2 };
  } finally {
    for (const folder of [root, small]) await rm(folder, { recursive: true, force: true });
  }
}
