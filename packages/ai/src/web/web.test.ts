/*
 * Tests page conversion, the fetch tool and the search from end to end without a network: each
 * call is given a `fetch` that answers with a prepared response. The messages expected are the
 * Chinese ones of each pair.
 */
import { expect, it } from 'vitest';
import { cpuTimeOf } from '../../../../tests/harness/cpu-time.ts';
import { duckDuckGoText, resultAddresses, webFetchText } from './index.ts';
import { pageText } from './page-text.ts';

const BASE = 'https://a.example/docs/x';
/**
 * The result serves as options for both tools. Its responses have no `url` of their own, so the
 * address in the output is the one that was requested.
 */
const serving = (body: string, type = 'text/html', status = 200) => ({
  fetch: async () => new Response(body, { status, headers: { 'content-type': type } }),
});

// The two rows with a `main` stand on either side of the 500 characters it needs to replace the
// whole page. The last row has all its text in a form, which is dropped at first and kept on the
// second try.
it.each([
  ['<h2>A &amp; B</h2><p>x<br>y</p><ul><li>\n <p>1<li><code>2</code></ul>', '## A & B\n\nx\ny\n\n- 1\n- `2`'],
  [`<a title="a>b" href='../y?a=1&amp;b'><b>go</b></a><a href="z"></a>`, '[go](https://a.example/y?a=1&b)'],
  ['<nav><nav>a</nav>b</nav><script>if (a<b) "</p>"</script><!-- <p>c -->1 < 2<script>cut', '1 < 2'],
  ['<pre>\nif a:\n    <b>b</b> &lt;i&gt; $&</pre>', '```\nif a:\n    b <i> $&\n```'],
  ['<table><tr><td>1</td><td>2</td></tr></table>', '1 2'],
  [`out <main>${'i'.repeat(400)}</main>`, `out ${'i'.repeat(400)}`],
  [`out <main>${'i'.repeat(501)}</main>`, 'i'.repeat(501)],
  ['<form><p>all of it</p></form>', 'all of it'],
])('converts %s', (html, text) => {
  expect(pageText(html, BASE).text).toBe(text);
});

// Each piece is repeated to about a million characters, so a search that starts over at every tag
// would take time that grows with the square of the length.
it.each(['<a ', '<a href=x>', '<nav>', '<!--', '<a x="', '<pre>', '<title>', ' ', '<a x=  ', '<'])(
  'is not held up by a page full of %j',
  (piece) => {
    expect(cpuTimeOf(() => pageText(piece.repeat(1_000_000 / piece.length), BASE))).toBeLessThan(4000);
  },
);

it('answers by the type of what it finds', async () => {
  expect(await webFetchText(BASE, serving('<title>T&#x41;</title>b'))).toBe(`# TA\n${BASE}\n\nb`);
  expect(await webFetchText(BASE, serving('{"a":"<b>"}', 'application/json'))).toBe(`${BASE}\n\n{"a":"<b>"}`);
  expect(await webFetchText(BASE, serving('%PDF', 'application/pdf'))).toContain('这是 application/pdf 文件');
  await expect(webFetchText(BASE, serving('', 'text/html', 404))).rejects.toThrow('请求失败：HTTP 404');
  await expect(webFetchText('file:///etc/passwd', serving(''))).rejects.toThrow('http://');
});

it.each([
  ['/again', { blocked: 'redirects' }],
  ['http://inside/', { blocked: 'private', url: 'http://inside/' }],
  ['file:///etc/passwd', { message: expect.stringContaining('http://') }],
])('does not follow a redirect to %s', async (location, error) => {
  // `/again` leads back to the same answer each time, until the limit on redirects ends it. The
  // other two fail before a second request is sent.
  const fetch = async () => new Response(null, { status: 302, headers: { location } });
  await expect(webFetchText(BASE, { fetch, guard: ({ host }) => host !== 'inside' })).rejects.toMatchObject(error);
});

it('lists search results with their real addresses', async () => {
  // The first link wraps its target in `uddg`, the second is direct. Status 202 does no harm as
  // long as there are results.
  const page = `<a class="result__a" href="//duckduckgo.com/l/?uddg=https%3A%2F%2Fb.example%2F%3Fq%3D1&amp;rut=x"><b>One</b> &amp;</a>
    <a rel="nofollow" class="result__a" href="https://c.example/">Two</a><a class="result__snippet" href="x">of <b>two</b></a>`;
  expect(await duckDuckGoText('q', serving(page, 'text/html', 202))).toBe(
    '搜索「q」的结果（DuckDuckGo）：\n\n1. One &\n   https://b.example/?q=1\n\n2. Two\n   https://c.example/\n   of two',
  );
  // The foreign address now stands in the query, a title and a snippet. Only the line right below
  // a numbered one counts, so it is not found.
  const hostile = page.replace('>Two<', '>1. https://d.example/<').replace('of <b>two</b>', 'https://d.example/');
  const found = await duckDuckGoText('https://d.example/', serving(hostile));
  expect(resultAddresses(found)).toEqual(['https://b.example/?q=1', 'https://c.example/']);
  // The same empty page means no results with status 200, but a refusal with 202.
  expect(await duckDuckGoText('q', serving('<p>'))).toBe('没有搜到「q」的结果');
  await expect(duckDuckGoText('q', serving('<p>', 'text/html', 202))).rejects.toThrow('HTTP 202');
});
