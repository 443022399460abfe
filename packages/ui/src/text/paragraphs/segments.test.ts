/*
 * Checks both directions: how HTML becomes tagged text, and how a tagged translation becomes nodes
 * again, including translations with repeated, crossed, unclosed or unknown tags.
 */
import { expect, it } from 'vitest';
import { buildTranslatedFragment, segmentForTranslation } from './segments.ts';

const segmentOf = (innerHTML: string) =>
  segmentForTranslation(Object.assign(document.createElement('div'), { innerHTML }));

it.each([
  ['see\n <a href="/">this</a> <img>', 'see <g0>this</g0> <x1/>', 'see this'],
  ['one <br> two<jx-tr>二</jx-tr><script>x</script>', 'one\ntwo', 'one\ntwo'],
  ['<b><i><u><em>deep</em></u></i></b><b> </b>', '<g0><g1><g2>deep</g2></g1></g0>', 'deep'],
  ['call <span><code>f(<b>x</b>)</code></span> now', 'call <x0/> now', 'call now'],
])('segments %j', (html, text, plain) => {
  expect(segmentOf(html)).toMatchObject({ text, plain });
});

it.each([
  ['a <g0>b</g0>', 'a <span class="a">b</span>'],
  ['见<x1/>和<x1/><x2/>', '见 <code>c</code> 和 '],
  ['a <g0>b\nc', 'a b<br>c'],
  ['<g0>a<g3>b</g0></g3>', 'ab'],
  ['<g9>a</g9><x0/><g1>b</g1>', 'ab'],
  ['<img src=x onerror=y>', '&lt;img src=x onerror=y&gt;'],
])('rebuilds %j', (translated, html) => {
  // The rows above refer to these tags by number: g0 is the link, x1 the code, x2 the image and g3
  // the bold text. Neither `href` nor `onclick` may come back.
  const { tags } = segmentOf('<a href="/" onclick="z">l</a><code>c</code><img><b>b</b>');
  const shown = document.createElement('div');
  shown.append(buildTranslatedFragment(translated, tags));
  expect(shown.innerHTML).toBe(html);
});
