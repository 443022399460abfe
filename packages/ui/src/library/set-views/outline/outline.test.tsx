/*
 * Renders one OutlineLine twice into the same root to check that a passage keeps its DOM element
 * when its index changes.
 */
import type { Card } from '@lumivane/core/formats';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, vi } from 'vitest';
import { OutlineLine } from './OutlineLine.tsx';

it('keeps the field of a merged passage when another window splits an earlier one off', () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  const page = document.createElement('div');
  const root = createRoot(page);
  function show(...texts: string[]): Element[] {
    const parts = texts.map((excerpt) => ({ excerpt, source: excerpt }));
    const card: Card = { id: 'c', set: 'S', kind: 'topic', note: '', tags: [], created: '', parts };
    const line = { map: 'S/m', node: { node: 'n', card: 'S/c', children: [] }, depth: 1, card };
    act(() => root.render(<OutlineLine line={line} neighbour={() => undefined} />));
    return [...page.querySelectorAll('.outline-quote')];
  }
  const [, hen] = show('Fox', 'Hen');
  // Hen moves from index 1 to 0. Keys made from the index would reuse Fox's element for it, and
  // `indexOf` would give -1.
  expect(show('Hen').indexOf(hen!)).toBe(0);
});
