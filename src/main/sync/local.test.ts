import {
  cpSync,
  existsSync,
  linkSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { syncTrashPath, TIME_GRAIN, UNREACHABLE } from '@lumivane/core/sync';
import { expect, it, onTestFinished, vi } from 'vitest';
import { noteDisk } from '../regular-files/index.ts';
import { disk } from '../save/disk.ts';
import { pruneSyncTrash } from './folders.ts';
import { keptUnder } from './kept-states.ts';
import { nodeLocal } from './local.ts';
import { stateFile } from './state-file.ts';

vi.mock('node:worker_threads', async (original) => ({
  Worker: vi.fn((await original<typeof import('node:worker_threads')>()).Worker),
}));

const RealWorker = vi.mocked(Worker).getMockImplementation()!;
const bytes = Buffer.from('theirs');

function library(...paths: string[]) {
  const home = mkdtempSync(join(tmpdir(), 'sync-'));
  const root = join(home, 'library');
  for (const path of paths) {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), path);
  }
  return { home, root, local: nodeLocal(root) };
}

it('neither lists nor writes what lies outside the library or belongs to this device', async () => {
  const own = [
    '.trash/a',
    '.sync/a',
    '.vibe/.ai/chats/a',
    '.vibe/files/a',
    '.bots-local/a',
    'S/node_modules/a',
    'a.partial',
  ];
  const synced = ['.bots/a', '.vibe-projects/a', 'S/.semantic/a', 'S/.set.json'];
  const { home, root, local } = library(...own, ...synced, '../outside/secret');
  symlinkSync(join(home, 'outside'), join(root, 'S/link'));
  expect([...(await local.walk()).keys()].sort()).toEqual(synced);
  for (const path of ['../outside/x', 'S//x', 'S/./x', '/x', 'S/link/x', 'S/link/deep/x', 'S/link'])
    await expect(local.write(path, bytes, null), path).rejects.toThrow(/路径越界|链接/);
  expect(await local.read('S/link/secret')).toBeNull();
  expect(readdirSync(join(home, 'outside'))).toEqual(['secret']);
});

it.runIf(process.platform === 'linux')('tells of files whose names it can’t use', async () => {
  const { root, local } = library('S/a');
  for (const name of ['Grüße.txt', 'Bücher/x'].map((name) => Buffer.from(`${root}/S/${name}`, 'latin1'))) {
    if (name.includes('/x')) mkdirSync(name.subarray(0, -2));
    writeFileSync(name, 'x');
  }
  const files = await local.walk();
  expect([...files.keys()].sort()).toEqual(['S/B\ufffdcher', 'S/Gr\ufffd\ufffde.txt', 'S/a']);
  expect([...files.values()].filter((stat) => stat === UNREACHABLE)).toHaveLength(2);
});

it('writes and deletes nothing through a link that takes a folder’s place while files arrive', async () => {
  const { home, root, local } = library('S/a.md', '../outside/a.md');
  const walked = (await local.walk()).get('S/a.md')!;
  const write = (path: string) => local.write(path, bytes, null);
  const arriving = Promise.allSettled(Array.from({ length: 1000 }, (_, n) => write(`S/${n}.md`)));
  await vi.waitUntil(() => readdirSync(join(root, 'S')).length > 200, { interval: 0 });
  renameSync(join(root, 'S'), join(home, 'away'));
  symlinkSync(join(home, 'outside'), join(root, 'S'));
  expect((await arriving).at(-1)).toMatchObject({ reason: { message: expect.stringContaining('链接') } });
  const later = [write('S/new.md'), write('S/T/new.md'), local.trash('S/a.md', walked), local.isGone('S/a.md')];
  expect((await Promise.allSettled(later)).map(({ status }) => status)).toEqual(later.map(() => 'rejected'));
  expect(readdirSync(join(home, 'outside'))).toEqual(['a.md']);
});

it('leaves a file alone that was edited or made since the walk', async () => {
  const { root, local } = library('S/a.md', 'S/other.md');
  const files = await local.walk();
  const [walked, other] = [files.get('S/a.md')!, files.get('S/other.md')!];
  writeFileSync(join(root, 'S/a.md'), 'just typed');
  const outcomes = [
    local.write('S/a.md', bytes, walked),
    local.write('S/a.md', bytes, null),
    local.trash('S/a.md', walked),
    local.move('S/a.md', 'S/b.md', walked),
    local.move('S/other.md', 'S/a.md', other),
  ];
  expect(await Promise.all(outcomes)).toEqual([null, null, false, false, false]);
  expect(readFileSync(join(root, 'S/a.md'), 'utf8')).toBe('just typed');
});

it('gives a file its name in another case on a disk that takes both for one', async () => {
  const { root, local } = library('S/a.md');
  if (!existsSync(join(root, 'S/A.md'))) linkSync(join(root, 'S/a.md'), join(root, 'S/A.md'));
  expect(await local.move('S/a.md', 'S/A.md', (await local.walk()).get('S/a.md')!)).toBe(true);
});

it('renames a folder in case only with what the system keeps in it', async () => {
  const { root, local } = library('Owl/cards/a.md', 'Owl/cards/.DS_Store', 'Owl/desktop.ini');
  await local.trash('Owl/cards/a.md', (await local.walk()).get('Owl/cards/a.md')!);
  await Promise.all(['owl/cards/a.md', 'owl/maps/b.json'].map((path) => local.write(path, bytes, null)));
  expect([...(await local.walk()).keys()].sort()).toEqual(['owl/cards/a.md', 'owl/maps/b.json']);
  expect(readdirSync(root).sort()).toEqual(['.sync', 'owl']);
});

it.each([false, true])(
  'leaves a file alone that is saved while its new content is written (was there: %s)',
  async (isThere) => {
    const { root, local } = library('S/a.md', 'S/b.md');
    const path = isThere ? 'S/a.md' : 'S/new.md';
    const writing = local.write(path, Buffer.alloc(2 ** 24), (await local.walk()).get(path) ?? null, true);
    await vi.waitUntil(() => readdirSync(join(root, 'S')).some((name) => name.endsWith('.partial')), { interval: 0 });
    writeFileSync(join(root, path), 'just typed');
    expect(await writing).toBeNull();
    expect(readFileSync(join(root, path), 'utf8')).toBe('just typed');
  },
);

class Ending extends (RealWorker as typeof Worker) {
  override postMessage(...message: Parameters<Worker['postMessage']>): void {
    super.postMessage(...message);
    void this.terminate();
  }
}

class Unstartable {
  constructor() {
    throw new Error('EAGAIN');
  }
}

it.each([
  ['', RealWorker],
  [', also when their thread ends', Ending],
  [', also when no thread can start', Unstartable],
])('writes the many files of a first sync like single ones, and none over another%s', async (_, Thread) => {
  vi.mocked(Worker).mockImplementation(Thread as typeof RealWorker);
  const { root, local } = library('S/150.md');
  const paths = Array.from({ length: 300 }, (_, n) => `S/${n}.md`);
  const written = await Promise.all(paths.map((path) => local.write(path, Buffer.from(`new ${path}`), null)));
  const walked = await local.walk();
  expect(written).toEqual(paths.map((path) => (path === 'S/150.md' ? null : walked.get(path))));
  const texts = paths.map((path) => readFileSync(join(root, path), 'utf8'));
  expect(texts).toEqual(paths.map((path) => (path === 'S/150.md' ? path : `new ${path}`)));
  expect(Math.max(...written.map((stat) => stat?.mtime ?? 0))).toBeLessThan(Date.now() - TIME_GRAIN);
  expect(readdirSync(join(root, 'S'))).toHaveLength(paths.length);
});

it('keeps what it replaces or deletes for thirty days', async () => {
  const { root, local } = library('S/a.md', syncTrashPath('old.md', Date.now() - 31 * 86_400_000));
  const written = await local.write('S/a.md', bytes, (await local.walk()).get('S/a.md')!, true);
  await local.trash('S/a.md', written!);
  await pruneSyncTrash(root, Date.now() - 31 * 86_400_000);
  expect(readdirSync(join(root, '.sync/deleted'))).toHaveLength(3);
  await pruneSyncTrash(root, Date.now());
  const kept = readdirSync(root, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  expect(kept.map(({ parentPath, name }) => readFileSync(join(parentPath, name), 'utf8')).sort()).toEqual([
    'S/a.md',
    'theirs',
  ]);
  expect(readdirSync(root)).toEqual(['.sync']);
});

it('keeps what it replaces also where another program holds the file, so that it is written into', async () => {
  const { root, local } = library('S/a.md');
  const { rename } = disk;
  const renaming = vi.spyOn(disk, 'rename').mockImplementation((from, to) => {
    if (to === join(root, 'S/a.md')) throw Object.assign(new Error('Held'), { code: 'EPERM' });
    return rename(from, to);
  });
  await local.write('S/a.md', bytes, (await local.walk()).get('S/a.md')!, true);
  renaming.mockRestore();
  const trash = readdirSync(join(root, '.sync/deleted')).map((time) => join(root, '.sync/deleted', time, 'S/a.md'));
  expect(trash.map((place) => readFileSync(place, 'utf8'))).toContain('S/a.md');
  expect(readFileSync(join(root, 'S/a.md'), 'utf8')).toBe('theirs');
});

it('takes a disk that goes away in mid-run for no deletion, and does not make its folder anew', async () => {
  const { home, root, local } = library('S/a.md');
  await local.walk();
  renameSync(root, join(home, 'away'));
  await expect(local.isGone('S/a.md')).rejects.toThrow('书库位置已改变');
  await expect(local.write('T/b.md', bytes, null)).rejects.toThrow('书库位置已改变');
  await expect(nodeLocal(root).walk()).rejects.toThrow('找不到书库文件夹');
  expect(existsSync(root)).toBe(false);
});

it.runIf(existsSync('/dev/shm'))(
  'takes the empty folder that a disk has left for no library without files',
  async () => {
    const { home } = library('S/a.md');
    const disk = mkdtempSync('/dev/shm/kq-');
    onTestFinished(() => rmSync(disk, { recursive: true }));
    const root = join(home, 'disk');
    symlinkSync(disk, root);
    noteDisk(root);
    expect((await nodeLocal(root).walk()).size).toBe(0);
    rmSync(root);
    mkdirSync(root);
    await expect(nodeLocal(root).walk()).rejects.toThrow('找不到书库文件夹');
  },
);

it('takes no file for deleted that iCloud Drive has taken off the disk', async () => {
  const { local } = library('S/cards/.a.md.icloud');
  // One that an earlier version has sent says nothing elsewhere.
  expect((await local.walk()).size).toBe(0);
  const { platform } = process;
  onTestFinished(() => void Object.defineProperty(process, 'platform', { value: platform }));
  Object.defineProperty(process, 'platform', { value: 'darwin' });
  await expect(local.walk()).rejects.toThrow('S/cards/a.md');
});

/** Puts a link to itself in a file's place: it is there, and reading it fails. */
function makeUnreadable(place: string): void {
  rmSync(place);
  symlinkSync(place, place);
}

it('replaces nothing of what was agreed on with the server while it can’t be read', async () => {
  const { root, local } = library('a');
  for (let n = 0; n < 60; n++) {
    local.bases.add(local.digest(Buffer.from(`${n}`)), Buffer.from(`${n}`));
    await local.bases.flush();
  }
  const packs = () => readdirSync(join(root, '.sync/bases'));
  const [unreadable] = packs();
  makeUnreadable(join(root, '.sync/bases', unreadable!));
  await local.bases.flush(new Set(Array.from({ length: 60 }, (_, n) => local.digest(Buffer.from(`${n}`)))));
  expect(packs()).toContain(unreadable);
  expect(packs()).toHaveLength(2);

  await local.memory.write({ time: 5, files: {} });
  makeUnreadable(join(root, '.sync/last-run.json'));
  await expect(local.memory.read()).rejects.toThrow('.sync/last-run.json');

  const states = stateFile(join(root, 'states.json'));
  await keptUnder(states, 'one', () => undefined).save({ state: { files: {} } });
  makeUnreadable(join(root, 'states.json'));
  await expect(keptUnder(states, 'other', () => undefined).save({ state: { files: {} } })).rejects.toThrow('ELOOP');
});

it('finds agreed versions again after their packs were gathered', async () => {
  const { root, local } = library('a');
  const versions = Array.from({ length: 60 }, (_, n) => Buffer.from(`version\n${n}`));
  const hashes = versions.map(local.digest);
  for (const [n, version] of versions.entries()) {
    local.bases.add(hashes[n]!, version);
    await local.bases.flush();
  }
  await local.bases.flush(new Set(hashes.slice(1)));
  expect(await Promise.all(hashes.map(nodeLocal(root).bases.get))).toEqual([null, ...versions.slice(1)]);
});

it('remembers the last run wherever the library goes, and knows a copy', async () => {
  const { home, root, local } = library('S/a.md');
  const state = { time: 5, files: { 'S/a.md': { hash: 'h', size: 1, mtime: 2, remote: null } } };
  expect([await local.memory.read(), await nodeLocal(root, 'mine').memory.write(state)]).toEqual([null, true]);
  const [moved, copied] = [join(home, 'moved'), join(home, 'copied')];
  renameSync(root, moved);
  cpSync(moved, copied, { recursive: true });
  expect(await nodeLocal(moved, 'mine').memory.read(4)).toEqual({ state, isCopy: false, isOthers: false });
  expect(await nodeLocal(copied).memory.read(4)).toEqual({ state, isCopy: true, isOthers: false });
  expect(await nodeLocal(moved, 'another').memory.read(4)).toMatchObject({ isCopy: false, isOthers: true });
  expect(await nodeLocal(moved).memory.read(5)).toBeNull();
  await nodeLocal(moved).memory.date(7);
  expect(await nodeLocal(moved).memory.read(5)).toMatchObject({ state: { ...state, time: 7 }, isCopy: false });
  expect(await nodeLocal(moved).memory.read(7)).toBeNull();
  // A run that was cut off has said so, and kept nothing else.
  await nodeLocal(moved).memory.date(8, 7);
  expect([await nodeLocal(moved).memory.read(7), await nodeLocal(moved).memory.read(6)]).toEqual([
    null,
    expect.anything(),
  ]);
  expect(await nodeLocal(moved).memory.forget()).toBe(true);
  expect([await nodeLocal(moved).memory.read(), await nodeLocal(moved).memory.read(6)]).toMatchObject([
    null,
    { state: { files: {}, time: 0 } },
  ]);
  writeFileSync(join(moved, '.sync/last-run.json'), '{"time":6,"folder":"","state":{"files":{"a":null}}}');
  expect(await nodeLocal(moved).memory.read(5)).toBeNull();
});
