import { expect, it } from 'vitest';
import { findQuoteInDoc } from './in-document.ts';

it('finds a quotation in a document, in a changed form only in the hinted section', () => {
  const section = (html: string) => {
    const el = document.createElement('section');
    el.innerHTML = html;
    return { el };
  };
  const formula =
    '<span class="katex"><math><mi>x</mi><annotation>x^2</annotation></math><i class="katex-html">x2</i></span>';
  const sections = [section('<p>Nothing here</p>'), section(`<p>So the</p> <p>area ${formula} grows with it</p>`)];
  const found = findQuoteInDoc({ sections }, 'the area $x^2$ grows', 0);
  expect(found).toMatchObject({ section: 1, how: 'exact' });
  expect(sections[1]!.el.textContent.slice(found!.start, found!.end)).toMatch(/^the area .* grows$/);
  expect(findQuoteInDoc({ sections }, 'the area x^2 growls', 0)).toBeNull();
  expect(findQuoteInDoc({ sections }, 'the area x^2 growls', 1)).toMatchObject({ section: 1, how: 'fuzzy' });
});
