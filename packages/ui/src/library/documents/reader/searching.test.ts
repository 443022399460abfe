/*
 * Searches while a formula still waits for the typesetter, then checks that the hit's offsets
 * select the same word once the formula is set.
 */
import { expect, it, vi } from 'vitest';
import { loadTypesetter, renderTex } from '../../../kit/typeset/index.ts';
import { docFromParts } from '../sections/from-parts.ts';
import { createReading, sectionText } from './reader.ts';
import { searchFor } from './searching.ts';
import { showDocument } from './show-document.ts';

it('marks a text behind formulas that were still to be set when it was searched for', async () => {
  const formula = {
    title: '2',
    // A getter renders the formula at each read, not once when the object is built.
    get html() {
      return `<p>${renderTex('x^2', false)} water</p>`;
    },
  };
  const doc = { ...docFromParts([{ title: '1', html: '<p>One</p>' }, formula], [], true), readyRest: loadTypesetter };
  const reading = createReading('Book', 'deck.pptx', undefined);
  const page = document.body.appendChild(document.createElement('article'));
  reading.text.current = page;
  Object.assign(reading, showDocument(page, doc, 'Book'));
  reading.store.setState({ doc });
  await searchFor(reading, 'water');
  await vi.waitUntil(() => page.querySelector('.katex') && !page.querySelector('.tex-wait'));
  // Drops the cached section texts, so the range is taken from the page as it stands with its
  // formula set.
  reading.texts.clear();
  const { section, start, end } = reading.store.getState().search.hits[0]!;
  expect(String(sectionText(reading, section)?.range(start, end))).toBe('water');
});
