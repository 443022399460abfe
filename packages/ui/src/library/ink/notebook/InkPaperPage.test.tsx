/*
 * Checks that text typed on a page survives the page's deletion from elsewhere. The middle one of
 * three pages is rendered and its text box edited; then the page is taken out of the book, and
 * unmounting hands in the pending text.
 */
import { type InkNotebook, type InkPage, newNotebook, reconcileInk } from '@lumivane/core/ink';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, vi } from 'vitest';
import { newText, PAGE_BASE } from '../layer/content.ts';
import { InkPaperPage } from './InkPaperPage.tsx';

it('brings a page back that was deleted elsewhere while one wrote on it', () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  const [first, page, last] = [1, 2, 3].map(() => newNotebook().pages[0]!) as [InkPage, InkPage, InkPage];
  const box = newText(0, 0, 0.5, PAGE_BASE, 'Roses');
  let book: InkNotebook = { ...newNotebook(), pages: [first, { ...page, texts: [box] }, last] };
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  act(() =>
    root.render(
      <InkPaperPage
        {...{ set: 's', book, page: book.pages[1]!, number: 2, top: 0, width: PAGE_BASE, marks: [], flashed: null }}
        update={(change) => {
          // Reads the variable at the time of the call, so a late edit meets the book without the
          // page.
          book = reconcileInk(book, change(book));
        }}
        onMenu={() => {}}
      />,
    ),
  );
  const shown = document.querySelector('.ink-text')!;
  for (const type of ['pointerdown', 'pointerup'])
    act(() => void shown.dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true })));
  const field = document.querySelector('textarea')!;
  field.value = 'Roses are red';
  act(() => void field.dispatchEvent(new Event('input', { bubbles: true })));
  // Not rendered again after this, so the component still holds the page it was given.
  book = { ...book, pages: [first, last], deleted: { [page.id]: 5 } };
  act(() => root.unmount());
  expect(book.pages).toMatchObject([first, { ...page, texts: [{ ...box, text: 'Roses are red' }] }, last]);
  // The positive deletion mark has given way to a negative one.
  expect(book.deleted?.[page.id]).toBeLessThan(0);
});
