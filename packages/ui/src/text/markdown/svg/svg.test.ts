/*
 * Runs the cleaning steps from the smallest up: CSS, the attributes of one tag, a whole drawing,
 * and the size given to a diagram. The first two compare exact strings, while the whole drawing is
 * parsed again as XML.
 */
import { expect, test } from 'vitest';
import { normalizeDiagramSvg } from '../diagrams/index.ts';
import { cleanAttributes, cleanCss, sanitizeSvg } from './index.ts';

// The escape `\72` is an `r`, so the first case holds a `url(` once decoded. In the last, 0 and a
// number beyond the highest code point both vanish with the blank after them.
test.each([
  ['fill: u\\72l("https://a.b/c)d")', 'fill: none'],
  ["fill:url( '#grad' ); mask:url(#m)", "fill:url( '#grad' ); mask:url(#m)"],
  ['@import url(x.css); a{b:c}', ' a{b:c}'],
  ['a:ur/**/l(x', 'a:none'],
  ['jav@import;ascript:x expres@import;sion(1)', 'x (1)'],
  ['\\0 a\\110000 b', 'ab'],
])('the CSS %j becomes %j', (css, clean) => {
  expect(cleanCss(css)).toBe(clean);
});

test.each([
  [' width=1 x:onload="a()" onclick=b fill=\'a"b\'', 'rect', ' width="1" fill="a&quot;b"'],
  [' xlink:href="#a" href=" java&#10;script:x"', 'use', ' xlink:href="#a"'],
  [' attributeName=" xlink:HREF " to="x"', 'set', undefined],
  [' attributeName="fill" to="red"', 'set', ' attributeName="fill" to="red"'],
  [' fill="url(https://a.b)" style="color:red"', 'g', ' fill="none" style="color:red"'],
])('the attributes %j of <%s> become %j', (text, tag, clean) => {
  expect(cleanAttributes(text, tag)).toBe(clean);
});

test('a drawing comes out well-formed, sized and without what could act', () => {
  // The outer `svg` and the `g` are left open on purpose, and the script holds a bare `<`.
  const source = `<?xml version="1.0"?><!-- x --><svg viewBox="0 0 40 20" width="100%"><style>a{fill:url(x)}</style>
    <script>if (a<b) {}</script><foreignObject><p>x</p></foreignObject><text>1 &lt; 2 & more&nbsp;</text><g><path d="M0"/>`;
  const clean = sanitizeSvg(source) as string;
  const drawing = new DOMParser().parseFromString(clean, 'image/svg+xml').documentElement;
  // The XML parser reports malformed input as an error element, which would upset this list of
  // names.
  expect([...drawing.querySelectorAll('*')].map(({ localName }) => localName)).toEqual(['style', 'text', 'g', 'path']);
  expect([drawing.getAttribute('width'), drawing.getAttribute('height')]).toEqual(['40', '20']);
  expect(drawing.querySelector('text')?.textContent).toBe('1 < 2 & more\u00a0');
  expect(sanitizeSvg('<p>no drawing</p>')).toBeUndefined();
  expect(sanitizeSvg('<!DOCTYPE svg [<!ENTITY a "b">]><svg>&a;</svg>')).toBeUndefined();
});

test('a diagram’s size follows from its view box', () => {
  const { svg, w, h } = normalizeDiagramSvg(
    '<svg viewBox="-8 -8 120.2 80" width="100%" style="max-width:9px"><br></svg>',
  );
  // The width of 120.2 is rounded up to 121; the starting point of -8 plays no part.
  expect([w, h]).toEqual([121, 80]);
  expect(svg).toMatch(/^<svg width="121" height="80"[^>]*xmlns="http:\/\/www.w3.org\/2000\/svg"/);
  expect(svg).not.toContain('max-width');
});
