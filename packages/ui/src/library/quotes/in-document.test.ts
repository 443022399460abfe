import { expect, it } from 'vitest';
import { findPassageInDoc, findQuoteInDoc } from './in-document.ts';

const section = (innerHTML: string) => ({ el: Object.assign(document.createElement('section'), { innerHTML }) });

it.each([
  ['The ferry leaves at ten', [], 1],
  ['The ferry leaves at ten', ['Sunday'], 2],
  ['Sunday', ['Bring a coat'], 2],
  ['not shown', ['Bring a coat'], 2],
  ['not shown', [], undefined],
])('tells the place of %j near %j from its likes', (quote, near, wanted) => {
  const sections = [
    '<p>Monday</p><p>Sunday</p><p>The ferry leaves at two, and takes its time over the crossing.</p>',
    '<h1>Monday</h1><p>The ferry leaves at ten</p><p>and is full of commuters</p>',
    '<h1>Sunday</h1><p>The ferry leaves at ten</p><p>Bring a coat</p>',
  ].map(section);
  expect(findPassageInDoc({ sections }, quote, near)?.section).toBe(wanted);
});

it('finds a quotation in a document, in a changed form only in the hinted section', () => {
  const formula =
    '<span class="katex"><math><mi>x</mi><annotation>x^2</annotation></math><i class="katex-html">x2</i></span>';
  const sections = [section('<p>Nothing here</p>'), section(`<p>So the</p> <p>area ${formula} grows with it</p>`)];
  const found = findQuoteInDoc({ sections }, 'the area $x^2$ grows', 0);
  expect(found).toMatchObject({ section: 1, how: 'exact' });
  expect(sections[1]!.el.textContent.slice(found!.start, found!.end)).toMatch(/^the area .* grows$/);
  expect(findQuoteInDoc({ sections }, 'the area x^2 growls', 0)).toBeNull();
  expect(findQuoteInDoc({ sections }, 'the area x^2 growls', 1)).toMatchObject({ section: 1, how: 'fuzzy' });
});

it('finds words whose characters have readings over them, quoted with these or without', () => {
  const sections = [section('<p>那一页，<ruby>轻<rp>(</rp><rt>qīng</rt></ruby>声念了起来</p>')];
  const found = [
    findPassageInDoc({ sections }, '轻声念了', ['那一页']),
    findQuoteInDoc({ sections }, '轻声念了'),
    findQuoteInDoc({ sections }, '轻(qīng)声念了'),
  ];
  const text = sections[0]!.el.textContent;
  expect(found.map((place) => place && text.slice(place.start, place.end))).toEqual(Array(3).fill('轻(qīng声念了'));
});
