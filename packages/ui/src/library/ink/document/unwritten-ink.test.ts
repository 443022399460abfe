/*
 * Checks that strokes kept in `localStorage` by one page reach the notebook through a later one,
 * beside strokes that were saved meanwhile. `keepInk` stores the difference, and `restoreInk`
 * applies it to whatever the file holds by then.
 */
import { newNotebook, parseInkbook } from '@lumivane/core/ink';
import { MemoryFS, Vault } from '@lumivane/core/library';
import { expect, it, vi } from 'vitest';
import { InkFile } from './ink-file.ts';
import { keepInk } from './unwritten-ink.ts';

const path = 'sources/n.inkbook';
const stroke = (id: string) => ({ id, tool: 'pen' as const, color: 'red', size: 0.01, pts: [0.1, 0.1, 0.5] });
/**
 * `unsaved` does nothing here, so edits stay pending and `unwritten` can hand them out.
 */
const ports = { changed() {}, setAside() {}, isWriting: () => false, unsaved() {} };

it('brings what a phone has written without a line into the notebook, beside what came there since', async () => {
  const vault = new Vault(new MemoryFS(), true);
  const { id: set } = await vault.createSet('s');
  await vault.fs.writeText(`${set}/${path}`, JSON.stringify(newNotebook()));
  const write = async (id: string) => {
    const file = new InkFile(vault, set, path, parseInkbook, ports);
    await file.refresh();
    file.update(
      (doc) => ({ ...doc, pages: doc.pages.map((page) => ({ ...page, ink: [...page.ink, stroke(id)] })) }),
      id,
    );
    return file.unwritten!;
  };
  keepInk('/library', set, path, await write('phone'));
  // Starts from the same empty notebook, as the phone's stroke never reached the file.
  const { after } = await write('computer');
  await vault.fs.writeText(`${set}/${path}`, JSON.stringify(after));

  // A fresh module stands for a later page; `restoreInk` passes over what its own page has kept.
  vi.resetModules();
  const next = await import('./unwritten-ink.ts');
  // Another library must leave the entry alone, or the next call would find nothing to restore.
  await next.restoreInk(vault, '/another');
  await next.restoreInk(vault, '/library');
  const { pages } = parseInkbook(await vault.readSourceText(set, path));
  expect([pages[0]!.ink.map(({ id }) => id), localStorage.length]).toEqual([['computer', 'phone'], 0]);
});
