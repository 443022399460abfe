/*
 * Checks where `passagesOf` cuts a page when the boxes of two successive lines overlap.
 */
import { expect, it } from 'vitest';
import type { AnalysedPage } from '../analysis/analyse-page.ts';
import { passagesOf } from './passages.ts';

it('puts a translation between two paragraphs whose lines reach into one another', () => {
  const block = (top: number, bottom: number) => {
    const line = { x0: 100, x1: 500, top, bottom, fs: 10 };
    return { kind: 'one', paras: [{ ...line, lines: [line] }] };
  };
  const page = { width: 600, height: 1000, blocks: [block(100, 114), block(112, 123)] };
  // The inset of 0.05 em moves the edges to 113.5 and 112.5; their middle, 113 of 1000, is the
  // cut.
  expect(passagesOf(page as unknown as AnalysedPage)[0]!.place.at).toBe(0.113);
});
