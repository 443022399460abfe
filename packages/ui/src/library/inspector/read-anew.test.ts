/*
 * Checks that reading an excerpt anew passes the remembered password on to `openPdf`. The vault
 * and the card are real, and only the PDF module is mocked.
 */
import { cardKey } from '@lumivane/core/formats';
import { createCard, MemoryFS, Vault } from '@lumivane/core/library';
import { expect, it, vi } from 'vitest';
import { useAppStore } from '../../frame/app/index.ts';
import { sourcePasswords } from '../reading/index.ts';
import { ocrPdfExcerpt } from './read-anew.ts';

/**
 * `vi.mock` is moved above the imports, so the mock it uses must be hoisted as well.
 */
const openPdf = vi.hoisted(() => vi.fn());
vi.mock('../pdf/index.ts', () => ({ openPdf }));

it('opens a protected source with the password that the user has typed', async () => {
  const vault = new Vault(new MemoryFS());
  const { id: set } = await vault.createSet('Book');
  const { path: source } = await vault.importSource(set, 'a.pdf', new Uint8Array([1]));
  const card = await vault.edit('', (overlay) =>
    createCard(overlay, { set, kind: 'excerpt', source, anchor: { type: 'pdf', page: 1, rects: [] } }),
  );
  useAppStore.setState({ vault, platform: { ai: {} } as never });
  sourcePasswords.remember(set, source, 'secret');
  // Failing here is enough: the options have been passed by then, and no page needs rendering.
  openPdf.mockRejectedValue(new Error('locked'));
  await ocrPdfExcerpt(cardKey(card));
  expect(await openPdf.mock.calls[0]?.[1]?.password(false)).toBe('secret');
});
