/*
 * Tests how short texts and whole cards become HTML, how their pictures get an address, and how
 * Han characters get a language. Titles are compared as strings, while cards are put into an
 * element and queried by the classes they are styled by. The picture test mounts a real card over
 * a replaced vault and waits for its images. Formulas need the typesetter, which is loaded before
 * the first test.
 */
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { beforeAll, expect, test, vi } from 'vitest';
import { useAppStore } from '../../../frame/app/index.ts';
import { loadTypesetter } from '../../../kit/typeset/index.ts';
import { cardMdToHtml } from './card-html.ts';
import { hanLangRuns, tagHanLang } from './han-lang.ts';
import { liteMarkdown } from './lite.ts';
import { MarkdownCard } from './markdown-card.tsx';

beforeAll(async () => {
  // React expects this flag wherever `act` is used and warns without it.
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
  await loadTypesetter();
});

/**
 * Reads the TeX source of the first formula, or undefined if there is none.
 */
const formula = (html: string): string | undefined => /<annotation[^>]*>([^<]*)/.exec(html)?.[1];

// Rows made from a single string expect it back unchanged: the stars in `2 * 3 * 4` or
// `C*-algebras` are no emphasis.
test.each([
  ['**a** *b* ***c*** ~~d~~ ==e== <u>f</u>', '<b>a</b> <i>b</i> <b><i>c</i></b> <del>d</del> <mark>e</mark> <u>f</u>'],
  ['the **重点**和 **a *b***', 'the <b>重点</b>和 <b>a <i>b</i></b>'],
  ['\\[**Some Book**, p. 95\\] \\(see below\\)', '[<b>Some Book</b>, p. 95] (see below)'],
  ...['C*-algebras and W*-algebras', 'A* 与 IDA* 搜索', '2 * 3 * 4', 'x**2 + y**2', 'f(a==b, c==d)'].map((plain) => [
    plain,
    plain,
  ]),
  ['between $5 and $10 <script>', 'between $5 and $10 &lt;script&gt;'],
  [
    '`**x** $y$` [[Notes|that note]] [[Plain]]',
    '<code>**x** $y$</code> <a class="wikilink">that note</a> <a class="wikilink">Plain</a>',
  ],
  [
    '![[a.png]] ![[b.jpg|c]]',
    '<img class="md-img" alt="a.png" data-src="[[a.png]]"> <img class="md-img" alt="c" data-src="[[b.jpg]]">',
  ],
  ['![a "[[b]]](x"onerror=1)', '![a &quot;<a class="wikilink">b</a>](x&quot;onerror=1)'],
  ['![**p** " q](a"b.png)', '<img class="md-img" alt="**p** &quot; q" data-src="a&quot;b.png">'],
])('the title %j shows its marks', (text, html) => {
  expect(liteMarkdown(text)).toBe(html);
});

test('a title from a table of contents has formulas only', () => {
  // The last argument turns Markdown off, so the star and the double backticks stay as they are,
  // but `&` is still escaped and the formula still set.
  const shown = liteMarkdown('*-Homomorphisms of C*-algebras, ``ideals`` & $x$', true, false);
  expect(shown).toMatch(/^\*-Homomorphisms of C\*-algebras, ``ideals`` &amp; <span class="katex/);
});

test('a title sets its formulas, on request all of them in the line', () => {
  expect(formula(liteMarkdown('let $x$ be'))).toBe('x');
  expect(liteMarkdown('\\[a^2\\]')).toContain('katex-display');
  expect(liteMarkdown('\\[a^2\\]', true)).not.toContain('katex-display');
});

test('a card carries its own classes and no copy buttons', () => {
  const html = cardMdToHtml('1. [x] done\n\n| a |\n|---|\n| ![p](q.png) |\n\n```\ncode\n```');
  const card = document.createElement('div');
  card.innerHTML = html;
  expect(card.querySelectorAll('ol.md-list > li.md-task > input.md-check')).toHaveLength(1);
  expect(card.querySelectorAll('.md-table-wrap > table.md-table img[data-src="q.png"]')).toHaveLength(1);
  expect(card.querySelector('pre.md-code > code')?.textContent).toBe('code\n');
  expect(card.querySelector('button')).toBeNull();
});

test('card pictures come from the set’s own folder, with the type of their file', async () => {
  // Any SVG has one byte and every other file is absent, so `none.png` can't get an address.
  const readAsset = vi.fn(async (_set: string, path: string) => (path.endsWith('.svg') ? new Uint8Array([60]) : null));
  const findPicture = async (_set: string, name: string) => `assets/${name}`;
  useAppStore.setState({ vault: { readAsset, findPicture } as never });
  const made: string[] = [];
  // `push` returns the new length, so this records the type of each blob and also gives each one
  // its own address.
  URL.createObjectURL = (blob) => `blob:${made.push((blob as Blob).type)}`;
  const host = document.createElement('div');
  const text = '![](../../assets/a%20b.svg) ![](https://example.com/c.png) ![](./assets/none.png) ![[d.svg]]';
  await act(async () => createRoot(host).render(<MarkdownCard text={text} set="s1" className="note" webImages />));
  // Three of the four pictures get a `src`: the two SVG files and the one from the web.
  await vi.waitFor(() => expect(host.querySelectorAll('img[src]')).toHaveLength(3));
  const [own, web] = host.querySelectorAll('img');
  expect([own?.getAttribute('src'), web?.getAttribute('src')]).toEqual([
    expect.stringMatching(/^blob:/),
    'https://example.com/c.png',
  ]);
  // Only the two files of the set were made into blobs; the web picture kept its address.
  expect(made).toEqual(['image/svg+xml', 'image/svg+xml']);
  // The leading `../../` is gone, but `%20` reaches the vault still encoded.
  expect(readAsset.mock.calls.at(0)).toEqual(['s1', 'assets/a%20b.svg']);
  expect(host.firstElementChild?.className).toBe('note md-card');
});

test('Han characters take the language of the words around them', () => {
  // Writes one sign for each character: `z`, `j`, or `-` for no mark.
  const runs = (text: string) =>
    hanLangRuns(text)
      .map((lang) => lang?.[0] ?? '-')
      .join('');
  expect(runs('漢字かな本')).toBe('jj--j');
  // The opening bracket takes the language of the Han characters after it; the closing one and the
  // full stop look back past the kana to `漢字`.
  expect(runs('这是「漢字かな」。')).toBe('zzjjj--jj');
  expect(runs('山川')).toBe('--');
  const page = document.createElement('div');
  page.innerHTML = '<p>山川</p><p>東京から<b>行く</b><code>東京</code></p>';
  tagHanLang(page);
  // The first paragraph has no kana of its own and stays unmarked. In the second, `行く` is judged
  // across the tag border, and the code is left alone.
  expect(page.innerHTML).toBe(
    '<p>山川</p><p><span lang="ja">東京</span>から<b><span lang="ja">行く</span></b><code>東京</code></p>',
  );
});
