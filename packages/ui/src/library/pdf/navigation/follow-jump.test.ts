import type { Card } from '@lumivane/core/formats';
import { beforeEach, expect, it, vi } from 'vitest';
import { type NavTarget, useAppStore } from '../../../frame/app/index.ts';
import type { PdfDocument } from '../document/open.ts';
import type { QuoteOnPage } from '../quotes/in-pdf.ts';
import { createReader, type Reader, TEMPORARY } from '../state/reader.ts';
import { followJump } from './follow-jump.ts';
import { relayout } from './scrolling.ts';

const searching = vi.hoisted(() => ({ find: vi.fn() }));
vi.mock('../quotes/in-pdf.ts', async (original) => ({
  ...(await original<typeof import('../quotes/in-pdf.ts')>()),
  findQuoteInPdf: searching.find,
}));

const SOURCE = 'sources/a.pdf';
const a4 = { w: 100, h: 100 };
let reader: Reader;
let scrolls: number[];

beforeEach(() => {
  reader = createReader('S', SOURCE, undefined, 1);
  scrolls = [];
  const view = document.createElement('div');
  view.scrollTo = (options) => void scrolls.push((options as ScrollToOptions).top ?? 0);
  reader.view.current = view;
  reader.store.setState({ opened: { numPages: 3 } as PdfDocument });
  relayout(reader, { sizes: [a4, undefined, a4], room: 632 });
  const cards: Record<string, Partial<Card>> = {
    'S/there': { set: 'S', source: SOURCE, anchor: { type: 'pdf', page: 3, rects: [[0, 0.5, 1, 0.1]] } },
    'S/top': { set: 'S', source: SOURCE, anchor: { type: 'pdf', page: 1, rects: [[0, 0.1, 1, 0.1]] } },
    'S/media': { set: 'S', source: SOURCE, anchor: { type: 'media', t: 3 } },
    'S/elsewhere': { set: 'S', source: 'sources/b.pdf', anchor: { type: 'pdf', page: 1, rects: [] } },
    'T/elsewhere': { set: 'T', source: SOURCE, anchor: { type: 'pdf', page: 1, rects: [] } },
  };
  const vault = { card: (key: string) => cards[key] } as never;
  useAppStore.setState({ set: 'S', vault });
});

let nonce = 0;
const to = (target: Record<string, unknown>) => ({ nonce: ++nonce, ...target }) as unknown as NavTarget;

it.each([
  ['a card’s place', { card: 'S/there' }, [12 + 2 * 612 + 300 - 140], 'S/there'],
  ['never above the start', { card: 'S/top' }, [0], 'S/top'],
  ['a card of another kind of source', { card: 'S/media' }, [], null],
  ['a card of another source', { card: 'S/elsewhere' }, [], null],
  ['a card of another set', { card: 'T/elsewhere' }, [], null],
  ['a page', { source: SOURCE, page: 3 }, [12 + 2 * 612 - 8], null],
  ['rectangles', { source: SOURCE, page: 3, rects: [[0, 0.5, 1, 0.1]] }, [12 + 2 * 612 + 300 - 140], TEMPORARY],
  ['another source', { source: 'sources/b.pdf', page: 1 }, [], null],
])('follows a target to %s', (_, target, expected, flashed) => {
  followJump(reader, to(target));
  expect(scrolls).toEqual(expected);
  expect(reader.store.getState().flashed).toBe(flashed);
});

it('waits for a page to be measured, and then goes there once', () => {
  const target = to({ source: SOURCE, page: 2 });
  followJump(reader, target);
  expect(scrolls).toEqual([]);
  relayout(reader, { sizes: [a4, a4, a4] });
  followJump(reader, target);
  followJump(reader, target);
  expect(scrolls).toEqual([12 + 612 - 8]);
});

it('shows a quotation once it is found, unless something else was asked for meanwhile', async () => {
  const found: QuoteOnPage = { page: 3, rects: [[0, 0.5, 1, 0.1]], how: 'exact' };
  const late = Promise.withResolvers<QuoteOnPage>();
  searching.find.mockReturnValueOnce(late.promise).mockResolvedValueOnce(found).mockResolvedValueOnce(null);
  followJump(reader, to({ source: SOURCE, page: 3, quote: 'overtaken' }));
  followJump(reader, to({ source: SOURCE, page: 1, quote: 'found' }));
  late.resolve({ ...found, page: 1 });
  await vi.waitFor(() => expect(scrolls).toEqual([12 + 2 * 612 - 8, 4, 12 + 2 * 612 + 300 - 140]));
  expect(reader.store.getState().temporary).toMatchObject([{ page: 3 }]);
});
