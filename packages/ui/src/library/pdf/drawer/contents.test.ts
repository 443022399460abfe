/*
 * Checks that stored contents appear without waiting for the complete file. The stored name, f-9,
 * is made of the document's fingerprint and the mocked length.
 */
import { MemoryFS, Vault } from '@lumivane/core/library';
import { expect, it, vi } from 'vitest';
import { useAppStore } from '../../../frame/app/index.ts';
import type { PdfDocument } from '../document/open.ts';
import { contentsOf } from './contents.ts';

vi.mock('../document/open.ts', () => ({ fileLength: () => 9 }));

it('shows the contents of a large file, which is never read whole', async () => {
  const fs = new MemoryFS();
  const made = [{ title: 'One', page: 1, children: [] }];
  await fs.writeText('S/.ai/contents/f-9.json', JSON.stringify(made));
  useAppStore.getState().patch({ vault: new Vault(fs) });
  const opened = {
    fingerprints: ['f', null],
    getOutline: async () => null,
    // This promise never settles, so anything that waited for the whole file would make the poll
    // time out.
    getDownloadInfo: () => new Promise(() => {}),
  } as unknown as PdfDocument;
  const { store } = contentsOf('S', opened);
  await expect.poll(() => store.getState()).toMatchObject({ own: [], made });
});
