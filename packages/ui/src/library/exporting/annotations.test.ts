/*
 * Checks that wrapHighlight marks each text node apart, so no mark crosses an element's border.
 */
import { expect, it } from 'vitest';
import { wrapHighlight } from './annotations.ts';

it('marks a passage across elements, with the number of its note behind it', () => {
  const text = Object.assign(document.createElement('p'), { innerHTML: 'one two <b>three</b> four five' });
  const range = document.createRange();
  // Offset 4 skips "one "; the end offset 5 keeps " four" with its leading space.
  range.setStart(text.firstChild!, 4);
  range.setEnd(text.lastChild!, 5);
  wrapHighlight(range, 'red', 2);
  expect(text.innerHTML.replace(/ (?:class|style)="[^"]*"/g, '')).toBe(
    'one <mark>two </mark><b><mark>three</mark></b><mark> four</mark><sup>[2]</sup> five',
  );
});
