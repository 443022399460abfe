/*
 * Runs `InkFile` against a real `Vault` on a file system in memory, covering saves in pauses, undo
 * by single strokes, changes from elsewhere and a name that is used again.
 */
import { type InkCanvas, parseInkCanvas } from '@lumivane/core/ink';
import { MemoryFS, Vault } from '@lumivane/core/library';
import { expect, it, onTestFinished, vi } from 'vitest';
import { InkFile } from './ink-file.ts';

/**
 * Each point takes three numbers. With 10,000 points that is 30,000 numbers of about 8 characters
 * with their comma, some 240,000 in all, which passes the 200,000 of `LARGE`.
 */
const stroke = (id: string, points = 1) => ({
  id,
  tool: 'pen',
  color: 'red',
  size: 0.01,
  pts: Array(3 * points).fill(0.12345),
});

const path = 'sources/c.inkcanvas';
/**
 * `unsaved` starts the save at once, so no test has to call it.
 */
const ports = { changed() {}, setAside() {}, isWriting: () => false, unsaved: (save: () => unknown) => void save() };

it('saves the strokes on a large page together in a pause, and undoes them one by one', async () => {
  const fs = new MemoryFS();
  const vault = new Vault(fs, true);
  const { id: set } = await vault.createSet('s');
  const text = JSON.stringify({ ink: [stroke('old', 10_000)] });
  await fs.writeText(`${set}/${path}`, text);
  const file = new InkFile<InkCanvas>(vault, set, path, parseInkCanvas, ports);
  await file.refresh();
  const written = vi.spyOn(fs, 'writeText');
  for (const id of ['a', 'b', 'c']) {
    file.update((doc) => ({ ...doc, ink: [...doc.ink, stroke(id)] }), id);
    // Lets the queued save begin between the strokes, so they meet a save that is already waiting.
    await new Promise((resolve) => setTimeout(resolve));
  }
  // The last edit is far less than `PAUSE` ago, so the save still waits.
  expect(written).not.toHaveBeenCalled();

  // One save held all three strokes, yet each is a step of its own in the history.
  expect((await vault.undo())?.label).toBe('c');
  await file.refresh();
  const stored = parseInkCanvas(await vault.readSourceText(set, path));
  for (const doc of [file.doc!, stored]) expect(doc.ink.map(({ id }) => id)).toEqual(['old', 'a', 'b']);
  expect(vault.undoStack.map(({ label }) => label)).toEqual(['a', 'b']);
});

it.for([
  ['after its own save', [stroke('own')]],
  ['after it was opened', []],
] as const)('finds what another program wrote right %s, of which the watch tells nothing', async ([, own]) => {
  // Only the timeouts are faked, as the later look at the file hangs on them.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const fs = new MemoryFS();
  const vault = new Vault(fs, true);
  const { id: set } = await vault.createSet('s');
  const file = new InkFile<InkCanvas>(vault, set, path, parseInkCanvas, ports);
  await file.refresh();
  if (own.length > 0) file.update((doc) => ({ ...doc, ink: [...own] }), 'own');
  await vi.advanceTimersByTimeAsync(1000);
  // Written after 1000 ms, before the look at 3500 ms; the next 3000 ms reach 4000 and so pass it.
  await fs.writeText(`${set}/${path}`, JSON.stringify({ ink: [...own, stroke('other')] }));
  await vi.advanceTimersByTimeAsync(3000);
  expect(file.doc?.ink.at(-1)?.id).toBe('other');
});

it('draws nothing of a deleted canvas on a new one that has its name', async () => {
  const fs = new MemoryFS();
  const vault = new Vault(fs, true);
  const { id: set, meta } = await vault.createSet('s');
  const file = new InkFile<InkCanvas>(vault, set, path, parseInkCanvas, ports);
  for (const id of ['2026-01', '2026-02']) {
    await fs.writeText(`${set}/${path}`, JSON.stringify({ ink: [stroke(id)] }));
    // A different date under the same name marks a new source. Without it the old stroke would be
    // merged into the new file.
    await vault.writeMeta(set, { ...meta, sourceAdded: { 'c.inkcanvas': id } });
    await vault.reloadPaths([`${set}/${path}`]);
    await file.refresh();
  }
  expect(file.doc?.ink.map(({ id }) => id)).toEqual(['2026-02']);
});
