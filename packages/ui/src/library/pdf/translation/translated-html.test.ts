/*
 * Puts one string with tags, placeholders, escaped dollars and a stray `<b>` through the renderer,
 * then reads the text back from the DOM.
 */
import { expect, it } from 'vitest';
import { loadTypesetter } from '../../../kit/typeset/index.ts';
import { renderTranslatedHtml } from './translated-html.ts';

it('sets formulas where their placeholders stand, and shows everything else as text', async () => {
  await loadTypesetter();
  const shown = document.createElement('div');
  shown.innerHTML = renderTranslatedHtml('<g0>面积</g0><x0 />是<x7/>\\$5 or \\$6 <b>', ['x^2']);
  expect(shown.querySelectorAll('.katex')).toHaveLength(1);
  // A formula spreads its text over many nodes, so one letter takes its place for the comparison.
  shown.querySelector('.katex')!.replaceWith('F');
  expect(shown.textContent).toBe('面积 F 是 $5 or $6 <b>');
});
