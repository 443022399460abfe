import { describe, expect, it } from 'vitest';
import { findAnchor } from '../reader/highlights.ts';
import { type DocHit, findHits, headingOf } from '../sections/find-hits.ts';
import { plainTextOf } from './plain-text.ts';
import { SectionText } from './section-text.ts';
import { selectionToMarkdown } from './selection-markdown.ts';

const section = (html: string): HTMLElement => {
  const el = document.createElement('section');
  el.className = 'doc-section';
  el.innerHTML = html;
  return el;
};
const tex = (source: string) =>
  `<span class="katex"><span class="katex-mathml"><math><mi>x</mi><annotation encoding="application/x-tex">${source}</annotation></math></span><span class="katex-html">x</span></span>`;

it.each([
  [
    '<h2>Tide</h2>\n<p>Salt \n <b>water</b> sinks.<br>So *it* does.</p><div>A</div><div>B</div>',
    'Tide\n\nSalt water sinks.\nSo *it* does.\n\nA\nB',
  ],
  [
    '<p>Trips</p><table><tr><td></td><td>x</td><td><p>y</p></td><td>z</td></tr>\n<tr><td>1</td><td></td><td>2</td></tr></table>end',
    'Trips\n\n\tx\ty\tz\n1\t\t2\n\nend',
  ],
  [
    '<ul><li>a</li><li>b</li></ul><pre><code>if b:\n    c\n</code></pre><p><ruby>字<rt>zì</rt></ruby></p>',
    'a\nb\n\nif b:\n    c\n\n\n字',
  ],
])('copies %s as plain text', (html, text) => {
  expect(plainTextOf(section(html))).toBe(text);
});

/** The range between two marks, which are taken out. */
function marked(html: string): Range {
  const el = section(html.replace('⟦', '<i class="from"></i>').replace('⟧', '<i class="to"></i>'));
  const range = document.createRange();
  const [from, to] = [el.querySelector('.from')!, el.querySelector('.to')!];
  range.setStartAfter(from);
  range.setEndBefore(to);
  from.remove();
  to.remove();
  el.normalize();
  return range;
}

const table = (cells: string) => `<table><tr><td>length</td><td>width</td><td>kind</td></tr>${cells}</table>`;
const code = '<pre data-lang="py"><code>def a():\n    ⟦if b:\n        c\n    d⟧\n</code></pre>';

describe('the markdown of a selection', () => {
  it.each([
    ['a formula as TeX', `<p>⟦Let ${tex('x^2')} be.⟧</p>`, 'Let $x^2$ be.'],
    [
      'a displayed formula on lines of its own',
      `<p>⟦So</p><span class="katex-display">${tex('x')}</span><p>holds.⟧</p>`,
      'So\n\n$$x$$\nholds.',
    ],
    ['a formula of the page', '<p>⟦E <math alttext="E=mc" display="inline"><mi>E</mi></math>⟧</p>', 'E $E=mc$'],
    ['code from the first sign of a line', code, '```py\nif b:\n    c\nd\n```'],
    ['code from the start of a line', code.replace('    ⟦', '⟦    '), '```py\n    if b:\n        c\n    d\n```'],
    ['a word of code', '<pre data-lang=""><code>let ⟦a⟧ = 1</code></pre>', '`a`'],
    [
      'code between texts, with its indentation',
      '<p>⟦See:</p><pre data-lang="js"><span class="code-gutter">1\n2</span><code>if (a)\n    b\n</code></pre><p>That.⟧</p>',
      'See:\n\n```js\nif (a)\n    b\n```\nThat.',
    ],
    ['lines that only the file breaks', '<p>⟦one\n  <b>two</b>\n三\n四<br>\nfive⟧</p>', 'one two 三四\nfive'],
    ['blocks on lines of their own', '<ul><li>⟦a</li><li>b\n<ul><li>c⟧</li></ul></li></ul>', 'a\nb\nc'],
    [
      'blocks apart from the text before them',
      '<ul><li>⟦a<ul><li>b</li></ul></li></ul><dl><dt>c</dt><dd>d⟧</dd></dl>',
      'a\nb\n\nc\nd',
    ],
    ['signs that are no markup', `<p>⟦# 2*A*B, $PS1 ${tex('a*b')}2⟧</p>`, '\\# 2\\*A\\*B, \\$PS1 \\(a*b\\)2'],
    ['the lines of a bare code block', '<pre>⟦a:\n  b<br>  c⟧</pre>', '```\na:\n  b\n  c\n```'],
    ['code that holds a fence', '<pre><code>⟦```\n*a*⟧</code></pre>', '````\n```\n*a*\n````'],
    [
      'cells below the headings of their columns',
      table('<tr><td>4.7</td><td>⟦3.2</td><td>a|b</td></tr><tr><td>5</td><td>3</td><td>c⟧</td></tr>'),
      '| length | width | kind |\n| --- | --- | --- |\n|  | 3.2 | a\\|b |\n| 5 | 3 | c |',
    ],
    [
      'the lines and paragraphs of a cell apart',
      table('<tr><td>⟦two<br>lines</td><td><p>a</p><p>b</p></td><td><ruby>字<rt>zì</rt></ruby>⟧</td></tr>'),
      '| length | width | kind |\n| --- | --- | --- |\n| two lines | a b | 字 |',
    ],
    ['a word of a cell', table('<tr><td>4.7</td><td>⟦3.2⟧</td></tr>'), '3.2'],
    ['words without their readings', '<p>⟦那一页，<ruby>轻<rp>(</rp><rt>qīng</rt></ruby>声⟧</p>', '那一页，轻声'],
    ['nothing of a picture', '<p>⟦<img src="a.png">⟧</p>', ''],
  ])('has %s', (_, html, expected) => {
    expect(selectionToMarkdown(marked(html))).toBe(expected);
  });
});

it('finds places by their offsets and back, and leaves out what the page has added', () => {
  const el = section(
    '<p>one <b>two</b></p><div class="md-mmd"><details><summary>View source</summary><code>graph</code></details></div>\n<p>three<img></p>',
  );
  const text = new SectionText(el);
  expect(String(text)).toBe('one twograph\nthree');
  for (const [start, end] of [
    [0, 3],
    [4, 7],
    [2, 6],
    [13, 18],
  ] as const) {
    const range = text.range(start, end);
    expect(range.toString()).toBe(String(text).slice(start, end));
    expect(text.offsetOf(range.startContainer, range.startOffset)).toBe(start);
    expect(text.offsetOf(range.endContainer, range.endOffset)).toBe(end);
  }
  const last = el.lastElementChild!;
  expect([text.offsetOf(last, 0), text.offsetOf(last, 1), text.offsetOf(el, 1)]).toEqual([13, 18, 7]);
});

it('searches what is seen, over the borders of elements, and says under which heading it stands', () => {
  const el = section(
    `<h1>Salt</h1><p>A <b>quiet</b> sea ${tex('\\quiet')}</p><h2>Ice</h2><p>The  qui<i>et</i>\nlake</p>`,
  );
  const sections = [{ title: 'File', el }];
  const hits = findHits({ sections }, ' QUIET ');
  expect(
    hits.map((hit) => [headingOf({ sections }, hit), hit.match, el.textContent.slice(hit.start, hit.end)]),
  ).toEqual([
    ['Salt', 'quiet', 'quiet'],
    ['Ice', 'quiet', 'quiet'],
  ]);
  expect(hits[1]).toMatchObject({ before: expect.stringMatching(/The $/), after: ' lake' });
  expect([findHits({ sections }, 'quiet', 1).length, findHits({ sections }, ' ').length]).toEqual([1, 0]);
});

it('marks the whole of what is stored in parts', () => {
  const text = 'The Cafe\u0301 \u1112\u1161\u11ab\u1100\u1173\u11af.';
  const sections = [{ title: '', el: section(text) }];
  for (const word of ['café', '한글']) {
    const [{ start, end, match }] = findHits({ sections }, word) as [DocHit];
    expect([text.slice(start, end).normalize('NFC').toLowerCase(), match.toLowerCase()]).toEqual([word, word]);
  }
});

it.each([
  ['where it was', 4, 'sea', [4, 7]],
  ['nearest to where it was, once the source was edited', 14, 'sea', [16, 19]],
  ['with what follows the stored beginning', 4, 'sea ', [4, 11]],
  ['not when it is gone', 4, 'lake', null],
])('finds the text of a card %s', (_, start, quote, expected) => {
  const text = new SectionText(section('the sea and the <b>sea</b>.'));
  const end = start + (quote === 'sea ' ? 7 : 3);
  const found = findAnchor(text, { type: 'doc', section: 0, start, end, quote });
  expect(found && [found.start, found.end]).toEqual(expected);
});
