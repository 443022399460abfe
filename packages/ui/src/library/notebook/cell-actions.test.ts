/*
 * Checks cell deletion and kernel ownership against a real vault in memory. The first test deletes
 * a cell and brings it back both through the library's undo and through the editor's own restore.
 * The second plays the kernel itself: it captures the listener, sends the end of a run by hand and
 * watches which key each call uses. Both hold the edited source while they work, and wait for
 * conditions because loading and saving are asynchronous.
 */
import type { KernelMessage } from '@lumivane/core/channels';
import { MemoryFS, Vault } from '@lumivane/core/library';
import { beforeEach, expect, it, vi } from 'vitest';
import { EditedSource } from '../source-editing/index.ts';
import { createCellActions } from './cell-actions.ts';
import { notebookFormat } from './edits.ts';
import { Runner } from './runner.ts';

let vault: Vault;
const cell = (id: string) => ({ id, cell_type: 'code', source: id, metadata: {}, outputs: [], execution_count: null });
/**
 * Looks the path up on each call and reaches the shared object for that file, so a `hold` from one
 * call keeps the `value` seen by the next.
 */
const edited = () => EditedSource.of(vault, 'Set', vault.sets.get('Set')!.sources[0]!.path, notebookFormat);
const stored = async () => {
  const { path } = vault.sets.get('Set')!.sources[0]!;
  const { cells } = JSON.parse((await vault.readSourceText('Set', path))!);
  // A notebook may store a cell's source as one string or as a list of lines; `flat` and `join`
  // make both into one text, such as `b:new words`.
  return cells.map(({ id, source }: { id: string; source: string | string[] }) => `${id}:${[source].flat().join('')}`);
};

beforeEach(async () => {
  vault = new Vault(new MemoryFS(), true);
  await vault.createSet('Set');
  const notebook = { cells: ['a', 'b', 'c'].map(cell), metadata: {}, nbformat: 4, nbformat_minor: 5 };
  await vault.addSource('Set', 'n.ipynb', (file) => vault.fs.writeText(file, JSON.stringify(notebook)));
});

it('brings a deleted cell back after the editor was closed, by its button or the library’s undo', async () => {
  const close = edited().hold();
  await vi.waitUntil(() => edited().value);
  createCellActions(edited(), undefined).remove('b');
  // The deletion has to be on record in the vault before the editor closes, or there would be
  // nothing for `undo` to take back.
  await vi.waitUntil(() => vault.lastChange);
  close();
  expect(await stored()).toEqual(['a:a', 'c:c']);
  await vault.undo();
  expect(await stored()).toEqual(['a:a', 'b:b', 'c:c']);
  await vault.redo();
  expect(await stored()).toEqual(['a:a', 'c:c']);

  const closeAgain = edited().hold();
  await vi.waitUntil(() => edited().value);
  const actions = createCellActions(edited(), undefined);
  // These are new actions on a reopened file, so what was deleted must be remembered outside the
  // actions object and survive closing.
  expect(actions.canRestore()).toBe(true);
  actions.restore();
  actions.write('b', 'new words');
  await edited().save();
  // Neither way may cost what was written since.
  await vault.undo();
  await vault.redo();
  expect([await stored(), actions.canRestore()]).toEqual([['a:a', 'b:new words', 'c:c'], false]);
  closeAgain();
});

it('keeps a notebook’s kernel when the notebook gets another name or set, and ends it with the notebook', async () => {
  // Takes the runner's listener from the fake `on`, so the test can speak as the kernel.
  let tell: (key: string, message: KernelMessage) => void = () => {};
  const kernels = {
    on(hear: typeof tell) {
      tell = hear;
    },
    start: vi.fn(async () => ({ version: '3', executable: '' })),
    execute: vi.fn(async (_key: string, _id: unknown, _code: string) => {}),
    move: vi.fn(async () => {}),
    shutdown: vi.fn(async () => {}),
  };
  const source = edited();
  const close = source.hold();
  await vi.waitUntil(() => source.value);
  const runner = Runner.of(source, kernels as never);
  runner.run(['a', 'b']);
  // The fake `execute` resolves at once, yet `b` stays queued: a run ends only with its `done`
  // message. That leaves `a` running while the notebook is renamed and moved.
  await vi.waitUntil(() => kernels.execute.mock.calls.length === 1);
  await vault.renameSource('Set', 'sources/n.ipynb', 'm');
  await vault.createSet('Other');
  await vault.moveSourceToSet('Set', 'sources/m.ipynb', 'Other');
  // The end of the run that began under the first name.
  tell('Set/sources/n.ipynb', { type: 'done', id: kernels.execute.mock.calls[0]![1], count: 1, ok: true });
  // The second call proves that a message under the old key still ends `a` and lets `b` start.
  await vi.waitUntil(() => kernels.execute.mock.calls.length === 2);
  expect(kernels.move.mock.calls).toEqual([
    ['Set/sources/n.ipynb', 'Set/sources/m.ipynb'],
    ['Set/sources/m.ipynb', 'Other/sources/m.ipynb'],
  ]);
  // `b` runs under the newest key, and neither the rename nor the move has shut the kernel down.
  // Only deleting the source does, below.
  expect([kernels.execute.mock.calls[1]![0], kernels.shutdown.mock.calls]).toEqual(['Other/sources/m.ipynb', []]);
  await vault.deleteSource('Other', 'sources/m.ipynb');
  await vi.waitUntil(() => kernels.shutdown.mock.calls.length === 1);
  expect(kernels.shutdown).toHaveBeenCalledWith('Other/sources/m.ipynb');
  close();
});
