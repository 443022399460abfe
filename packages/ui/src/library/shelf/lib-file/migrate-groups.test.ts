/*
 * Checks the move from groups to parent sets on a file system in memory, from the older file to
 * the rewritten one. Each test starts with the sets a, b and c and a lib file with two groups.
 * `open` stands for a start of the app: it makes a new vault over the same files, so what one run
 * left on disk meets the next.
 */
import { LIB_FILE, parseLib } from '@lumivane/core/formats';
import { MemoryFS, Vault } from '@lumivane/core/library';
import { beforeEach, expect, it } from 'vitest';
import { useAppStore } from '../../../frame/app/index.ts';
import type { Platform } from '../../../kit/platform/index.ts';
import { deleteSetWithUndo } from '../deletion/delete-set.ts';
import { setDeletions } from '../set-deletions.ts';
import { useShelfStore } from '../shelf-store.ts';
import { loadLibFile } from './load.ts';
import { GROUP_SETS, GROUPS_BACKUP, migrateGroupsToSets } from './migrate-groups.ts';

const initial = useAppStore.getState();
const group = (id: string, name: string, items: string[]) => ({ id, name, items, created: '' });
/**
 * Group 2 has a blank name and holds group 1, which covers the substitute name and nesting. The
 * exact text is kept because the backup must equal it.
 */
const old = `${JSON.stringify({
  order: ['g:1', 'c'],
  kids: {},
  groups: [group('1', 'Science', ['a']), group('2', ' ', ['b', 'g:1'])],
})}\n`;

let fs: MemoryFS;
let vault: Vault;
const open = async (shell: Platform['shell']) => {
  vault = new Vault(fs, false);
  await vault.load();
  // With `true` the state is replaced as a whole, so nothing set by an earlier test stays.
  useAppStore.setState({ ...initial, vault, platform: { shell } as Platform }, true);
  await loadLibFile(vault);
};
const lib = async () => parseLib(await fs.readText(LIB_FILE));

beforeEach(async () => {
  fs = new MemoryFS();
  const first = new Vault(fs, false);
  for (const name of ['a', 'b', 'c']) await first.createSet(name);
  await fs.writeText(LIB_FILE, old);
});

it('turns groups into parent sets once', async () => {
  await open('desktop');
  const expected = { order: ['Science', 'c'], kids: { Science: ['a'], 未命名集合: ['b', 'Science'] }, groups: [] };
  expect(await lib()).toMatchObject(expected);
  expect(useShelfStore.getState().data).toMatchObject(expected);
  expect(await fs.readText(GROUPS_BACKUP)).toBe(old);
  const files = new Map(fs.files);
  // The file has no groups by now, so the second start must write nothing.
  await open('desktop');
  expect(fs.files).toEqual(files);
});

it('goes on where an interrupted run stopped', async () => {
  const stopped = new Vault(fs, false);
  await stopped.load();
  const createSet = stopped.createSet.bind(stopped);
  // Lets the set for group 1 be made and fails at the one for group 2, as if the window had closed
  // in between.
  stopped.createSet = (name) => (name === 'Science' ? createSet(name) : Promise.reject(new Error('closed')));
  await expect(migrateGroupsToSets(stopped, old)).rejects.toThrow('closed');
  // The lib file is rewritten only after all sets exist, so it is still the old one, while the
  // finished set is already recorded.
  expect([await fs.readText(LIB_FILE), JSON.parse((await fs.readText(GROUP_SETS)) ?? '')]).toEqual([
    old,
    { 1: 'Science' },
  ]);
  // Group 1 is found in the record and skipped; a second set made for it would show up among the
  // keys below.
  await open('desktop');
  expect([...vault.sets.keys()].sort()).toEqual(['Science', 'a', 'b', 'c', '未命名集合']);
  expect((await lib()).kids).toMatchObject({ Science: ['a'], 未命名集合: ['b', 'Science'] });
});

it('leaves groups alone outside of desktop windows, and drops its undo when another window migrates them', async () => {
  await open('web');
  await deleteSetWithUndo(vault, 'a');
  expect([(await lib()).groups.length, setDeletions.undo.length]).toEqual([2, 1]);
  const other = new Vault(fs, false);
  await other.load();
  await migrateGroupsToSets(other, (await fs.readText(LIB_FILE)) ?? '');
  // The stale text still names two groups, but both have their sets and the file on disk has no
  // groups left, so nothing is rewritten.
  expect(await migrateGroupsToSets(other, old)).toBe(false);
  // The store still holds groups while the file has none, and the text is not what this window
  // wrote last; that drops the undo.
  await loadLibFile(vault);
  expect(setDeletions.undo).toEqual([]);
});
