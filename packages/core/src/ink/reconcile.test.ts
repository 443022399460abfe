/*
 * Plays edits, undo and redo through `reconcileInk`, then merges the result with an older copy to
 * see which side wins. The times passed in are fixed, and some run backwards, so that winning
 * can't depend on a clock that moves forward.
 */
import { expect, it } from 'vitest';
import type { InkCanvas, InkNotebook } from './documents.ts';
import { mergeInkDoc } from './merge.ts';
import { reconcileInk } from './reconcile.ts';

const stroke = { id: 's', tool: 'pen', color: 'black', size: 0.002, pts: [0, 0, 1] };
const box = (text: string) => ({ id: 't', x: 0, y: 0, w: 0.5, fs: 1, text });
const drawn: InkCanvas = { ink: [stroke], texts: [box('old')] };
/** What is left after another device sends its copy. */
const afterMerge = (mine: InkCanvas, theirs: InkCanvas) =>
  mergeInkDoc('a.inkcanvas', mine, theirs, true) as unknown as InkCanvas;

it('keeps an erased stroke away, and one that undo brought back', () => {
  const erased = reconcileInk(drawn, { ...drawn, ink: [] }, 1000);
  expect(afterMerge(erased, drawn).ink).toEqual([]);
  // The clock reads 900, behind the deletion at 1000, so the return is noted as -1001: one past
  // the known time, negative for an element that came back.
  const undone = reconcileInk(erased, drawn, 900);
  expect(afterMerge(undone, erased).ink).toEqual([stroke]);
  expect(afterMerge(reconcileInk(undone, erased, 900), undone).ink).toEqual([]);
});

it('keeps typed text against the older copy of another device', () => {
  const typed = reconcileInk(drawn, { ...drawn, texts: [box('new')] }, 1000);
  const theirs = { ...drawn, ink: [stroke, { ...stroke, id: 's2' }] };
  expect(afterMerge(typed, theirs)).toMatchObject({ ink: [{ id: 's' }, { id: 's2' }], texts: [{ text: 'new' }] });
  // Undo at 900 stamps the old text 1001, just past the typed text's 1000, so it still wins.
  expect(afterMerge(reconcileInk(typed, drawn, 900), typed).texts).toMatchObject([{ text: 'old' }]);
});

it('tells what is gone from what has moved, and leaves out what lay on a page that went', () => {
  const [a, b, c, d, e] = [...'abcde'].map((id) => ({ ...stroke, id }));
  const page = (id: string, ...ink: unknown[]) => ({ id, bg: 'lines', ink });
  const book = (...pages: unknown[]) => ({ v: 1, aspect: 1, pages }) as unknown as InkNotebook;
  const before = book(page('1', a, b, c), page('2', d), page('3', e));
  const after = book(page('0'), page('1', a, c), page('2', b));
  // `b` only moved to page 2, and `e` went along with page 3, so neither is listed.
  expect(reconcileInk(before, after, 1000).deleted).toEqual({ d: 1000, 3: 1000 });
});

it('leaves a version without changes as it is', () => {
  const copy = structuredClone(drawn);
  expect(reconcileInk(drawn, copy, 1000)).toBe(copy);
});
