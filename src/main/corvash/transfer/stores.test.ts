/*
 * Checks what the ledger and the store of waiting blocks do when their file is unusable, full or
 * can't be written. The first two tests write through one store and read through a second on the
 * same file, because a store keeps its entries in memory after the first use and would not show
 * what reached the disk.
 */
import { readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import { createLineageStore, createTransferStore, type LedgerEntry } from './stores.ts';

/**
 * Has just the fields that the ledger checks on loading, so the entries survive a reload.
 */
const entry = (id: string) => ({ id, to: { session: id } }) as LedgerEntry;
const pending = { id: '1', sid: 'a', shell: 'codex', text: 'block', covers: {}, at: 1 };

it.each(['{not json', '{"v":2,"entries":[]}'])('copies %s aside before it saves over it', (broken) => {
  const file = join(folderWith({ 'store.json': broken }), 'store.json');
  createLineageStore({ pending: file }).setPending(pending);
  expect(readFileSync(`${file}.broken`, 'utf8')).toBe(broken);
  expect([createLineageStore({ pending: file }).pending('a'), statSync(file).mode & 0o777]).toEqual([pending, 0o600]);
});

it('drops undone entries first when the ledger is full, then the oldest', () => {
  const entries = Array.from({ length: 300 }, (_, n) => entry(`${n}`));
  const file = join(folderWith({ 'ledger.json': JSON.stringify({ v: 1, entries }) }), 'ledger.json');
  const store = createTransferStore(file);
  store.markUndone('7', 1);
  // Each `put` makes 301 entries and drops one: the first takes out the undone 7, the second finds
  // none undone and takes 0, the oldest.
  for (const id of ['a', 'b']) store.put(entry(id));
  const { get } = createTransferStore(file);
  expect(['0', '1', '7', 'b'].map((id) => !!get(id))).toEqual([false, true, false, true]);
});

it('goes on in memory when its file can’t be written', () => {
  // The parent of the ledger's path is a regular file, so nothing can be written below it.
  const store = createTransferStore(join(folderWith({ file: '' }), 'file', 'ledger.json'));
  store.put(entry('a'));
  expect(store.get('a')).toBeTruthy();
});
