/*
 * Feeds stored text to the ink readers and checks that unknown members survive, damaged ones get
 * defaults and unreadable text gives an empty document. The last block checks which points
 * thinning may drop.
 */
import { describe, expect, it } from 'vitest';
import { inkText } from './merge.ts';
import { isUnreadableInk, newNotebook, parseAnnotations, parseInkbook, parseInkCanvas } from './read.ts';
import { strokeBounds, thinPoints } from './strokes.ts';

describe('reading ink files', () => {
  it('keeps a whole document as it is, also what another version added', () => {
    const ink = [{ id: 's', tool: 'pen', color: 'red', size: 1, pts: [0, 0, 1] }];
    const canvas = inkText({
      later: 1,
      ink,
      gap: 1.5,
      items: [{ id: 'i', kind: 'text', x: 0, y: 0, w: 1, h: 1, z: 0, updatedAt: 0, data: { later: 2 } }],
      board: { title: 'b' },
      deleted: { x: 5 },
    });
    // `later` survives because the readers lay the fields they know over a copy of the stored
    // record.
    expect(inkText(parseInkCanvas(canvas))).toBe(canvas);
    const notes = inkText({ ink, folds: [{ id: 'f', page: 1 }], bands: [], later: [] });
    expect(inkText(parseAnnotations(notes))).toBe(notes);
    const book = inkText({ ...newNotebook('grid', { id: 'a5', w: 148, h: 210 }), later: 1 });
    expect(inkText(parseInkbook(book))).toBe(book);
  });

  it('repairs damaged text boxes and bands', () => {
    // A height of -4 is not above zero, so it becomes 0.12; the stroke without `pts` is dropped,
    // while the number 5 is kept as the text '5'.
    const stored = { texts: [{ id: 't', x: '?', text: 5 }], bands: [{ id: 'b', h: -4, ink: [{ id: 's' }, 3] }] };
    expect(parseAnnotations(JSON.stringify(stored))).toMatchObject({
      texts: [{ id: 't', x: 0, y: 0, w: 0.5, text: '5' }],
      bands: [{ id: 'b', at: 1, h: 0.12, ink: [] }],
    });
  });

  it('gives an empty document for what it can’t read, and says so', () => {
    // '[]' parses as JSON but is no record, so it counts as empty too.
    for (const text of [null, '', '{"ink":[', '[]']) {
      expect(parseInkCanvas(text)).toEqual({ ink: [] });
      expect(parseAnnotations(text)).toEqual({ ink: [], folds: [], bands: [] });
      // The new page gets a fresh id on each call, so the match leaves it out.
      expect(parseInkbook(text).pages).toMatchObject([{ bg: 'lines', ink: [] }]);
    }
    const unreadable = (text: string | null) => isUnreadableInk('a.inkbook', text);
    // Blank text has nothing to lose; '{}' counts as unreadable only because an .inkbook path
    // needs a `pages` array.
    expect([null, '', '{"pages":[', '{}', '{"pages":[]}'].map(unreadable)).toEqual([false, false, true, true, false]);
  });

  it('mends pages and paper that lack something', () => {
    const page = { id: 'p', texts: [], ink: [{ id: 'broken' }] };
    const book = parseInkbook(JSON.stringify({ aspect: 0, pages: [page, 5], size: { w: 0, h: 5 }, gap: 'wide' }));
    expect(book).toEqual({ v: 1, aspect: Math.SQRT2, pages: [{ id: 'p', bg: 'lines', ink: [] }], gap: 1 });
  });
});

describe('thinPoints', () => {
  it('stays within the tolerance and keeps corners and swells', () => {
    const wave = Array.from({ length: 500 }, (_, i) => [i / 500, Math.sin(i / 40) / 10, 1]).flat();
    const thin = thinPoints(wave, 0.0005);
    expect(thin.length).toBeLessThan(wave.length / 8);
    expect(strokeBounds({ pts: thin })).toEqual(strokeBounds({ pts: wave }).map((edge) => expect.closeTo(edge, 3)));
    expect(thinPoints([0, 0, 1, 1, 0, 1, 2, 0, 1], 0.1)).toEqual([0, 0, 1, 2, 0, 1]);
    // The middle point lies on the line, but its pressure is 0.8 off where 0.05 is allowed, so all
    // nine numbers stay.
    expect(thinPoints([0, 0, 1, 1, 0, 0.2, 2, 0, 1], 0.1)).toHaveLength(9);
  });
});
