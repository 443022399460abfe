/*
 * Runs set deletion against a real vault in memory, with the lib file and the app store as the
 * places to look for results. Each case deletes through the same functions as the interface, then
 * goes back and forth by the window's undo or by the notice's own function. Between the steps some
 * cases rewrite the lib file or switch the screen, to show that undo adapts to what has changed
 * since.
 */
import { LIB_FILE, parseLib } from '@lumivane/core/formats';
import { MemoryFS, Vault } from '@lumivane/core/library';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { runUndo, useAppStore } from '../../../frame/app/index.ts';
import { undoFromToast } from '../../../frame/app/undo/run-undo.ts';
import { deleteSourceWithUndo, installSourceDeleteUndo } from '../../sources/delete-source.ts';
import { loadLibFile } from '../lib-file/load.ts';
import { deleteSetWithUndo } from './delete-set.ts';
import { offerSetDeleteUndo } from './undo-scope.ts';

/**
 * Taken before any case runs, so that each one can start from the untouched store.
 */
const initial = useAppStore.getState();
let fs: MemoryFS;
let vault: Vault;
let ends: (() => void)[];

/**
 * Reads the file itself, so the expectations see what was really written.
 */
const lib = async () => {
  const { order, kids } = parseLib(await fs.readText(LIB_FILE));
  return { order, kids: { ...kids } };
};
/**
 * Writes past `changeLib`, as if the nesting had been changed elsewhere.
 */
const writeLib = (order: string[], kids: Record<string, string[]>) =>
  fs.writeText(LIB_FILE, JSON.stringify({ v: 2, order, kids, groups: [] }));
/** Undo answers at once and works on. */
const undo = async (redo = false) => {
  await runUndo(redo);
  // Without this wait the next expectation could read the lib before the step has written it.
  await new Promise((resolve) => setTimeout(resolve, 20));
};

beforeEach(async () => {
  fs = new MemoryFS();
  vault = new Vault(fs, false);
  for (const name of ['a', 'b', 'c', 'd', 'e']) await vault.createSet(name);
  // `true` replaces the whole state, so no notice, mode or screen is left over from the case
  // before.
  useAppStore.setState({ ...initial, vault }, true);
  await loadLibFile(vault);
  // Both scopes are needed: sets and source files each keep their own deletions, and the cases
  // below check which of them answers.
  ends = [installSourceDeleteUndo(), offerSetDeleteUndo()];
});
afterEach(() => {
  // Ending the set scope keeps its recorded deletions, so a case shouldn't leave a set's undo step
  // standing for the next one.
  for (const end of ends) end();
});

it('takes a set out of its place, and undo puts it back there', async () => {
  await writeLib(['e', 'a'], { a: ['b', 'c', 'd'] });
  await deleteSetWithUndo(vault, 'c');
  expect(await lib()).toEqual({ order: ['e', 'a'], kids: { a: ['b', 'd'] } });
  // Meanwhile the shelf is put in another order.
  await writeLib(['a', 'e'], { a: ['d', 'b'] });
  // Only `b` stood before `c` when it was deleted. In the new list [d, b] it is at index 1, so `c`
  // goes in at 2.
  await undo();
  expect(await lib()).toEqual({ order: ['a', 'e'], kids: { a: ['d', 'b', 'c'] } });
  expect(vault.sets.has('c')).toBe(true);
  // Redo records the place anew, now with `d` and `b` before it, which the last undo then uses.
  await undo(true);
  expect([vault.sets.has('c'), (await lib()).kids]).toEqual([false, { a: ['d', 'b'] }]);
  await undo();
  expect((await lib()).kids).toEqual({ a: ['d', 'b', 'c'] });
});

it('lets child sets step into the place of a deleted parent until it is back', async () => {
  await writeLib(['e', 'a', 'd'], { a: ['b', 'c'] });
  await deleteSetWithUndo(vault, 'a');
  expect(await lib()).toEqual({ order: ['e', 'b', 'c', 'd'], kids: {} });
  // `c` has moved under `d` and no longer stands in for `a`, so only `b` goes back under `a`.
  await writeLib(['e', 'b', 'd'], { d: ['c'] });
  await undo();
  expect(await lib()).toEqual({ order: ['e', 'a', 'd'], kids: { d: ['c'], a: ['b'] } });
});

it('can be taken back from its notice in any place, as long as nobody has done so', async () => {
  const source = await vault.importSource('a', 'x.md', new Uint8Array([35]));
  const notice = () => useAppStore.getState().toast?.undo;
  await deleteSourceWithUndo('a', source.path, 'x');
  // Kept now, because the next deletion replaces the notice in the store.
  const bringSourceBack = notice()!;
  await deleteSetWithUndo(vault, 'b');
  const bringSetBack = notice()!;
  // The shelf isn't shown here, so the window's undo wouldn't take the set back. The notice's
  // function doesn't ask for the screen.
  useAppStore.setState({ mode: 'music', screen: 'library' });
  // The disk may be full, and have room again a moment later.
  for (const [work, bringBack] of [
    ['restoreSet', bringSetBack],
    ['restoreSource', bringSourceBack],
  ] as const) {
    const failing = vi.spyOn(vault, work).mockRejectedValueOnce(new Error('disk full'));
    await undoFromToast(bringBack);
    // The failed step was put back in its list, so the same function is offered again along with
    // the error.
    expect([useAppStore.getState().toast?.text, notice()]).toEqual(['disk full', bringBack]);
    failing.mockRestore();
  }
  await undoFromToast(bringSetBack);
  expect([vault.sets.has('b'), notice()]).toEqual([true, undefined]);
  await bringSourceBack();
  useAppStore.setState({ mode: 'reading' });
  // Both deletions are already taken back, so none of the three calls finds anything to do.
  for (const again of [bringSourceBack, bringSetBack, undo]) await again();
  expect([vault.sets.get('a')?.sources.length, vault.sets.has('b')]).toEqual([1, true]);
  // The source came back after the set, so redo deletes the source and leaves `b` alone.
  await undo(true);
  expect(vault.sets.get('a')?.sources).toEqual([]);
});

it('undoes the latest deletion first, whether of a set or of a file in one that is not open', async () => {
  const source = await vault.importSource('a', 'x.md', new Uint8Array([35]));
  await vault.importSource('b', 'y.md', new Uint8Array([35]));
  await deleteSetWithUndo(vault, 'b');
  await deleteSourceWithUndo('a', source.path, 'x');
  // The file was deleted last and has the higher order number, so it comes back while `b` stays
  // gone.
  await undo();
  expect([vault.sets.get('a')?.sources.length, vault.sets.has('b')]).toEqual([1, false]);
  await undo();
  expect(vault.sets.has('b')).toBe(true);
  // The set was brought back last, but its redo counts only while the shelf shows. Here redo goes
  // to the file in `a`.
  useAppStore.setState({ screen: 'set', set: 'a' });
  await undo(true);
  expect([vault.sets.get('a')?.sources.length, vault.sets.has('b')]).toEqual([0, true]);
});
