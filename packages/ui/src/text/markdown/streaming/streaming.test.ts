/*
 * Checks that markdown looks right at each step while it grows, and ends like the same text
 * rendered in one go. Apart from the test of the React view, each test feeds longer and longer
 * beginnings of a text to an updater from streamMarkdown; the blocks it gives are compared
 * directly or go to blockWriter, which changes a detached element. Updater and writer both carry
 * state from call to call, so a pair serves one growing text. Seeded numbers choose texts and step
 * sizes, which makes a failure repeatable.
 */
import { createElement } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { beforeAll, expect, test, vi } from 'vitest';
import { loadTypesetter } from '../../../kit/typeset/index.ts';
import { connectMarkdown, MarkdownView, mdToHtml } from '../index.ts';
import { blockWriter, streamMarkdown } from './index.ts';

// Only the real browser can draw them.
vi.mock(import('../diagrams/index.ts'), async (original) => ({ ...(await original()), drawDiagrams: () => {} }));

// Formulas are typeset in calls that do not wait, so the typesetter has to be there before the
// first test renders anything.
beforeAll(async () => void (await loadTypesetter()));

const parts = [
  '## 二、结论 *重点*',
  'A paragraph with **bold**, *italic*, `code **x**`, ~~gone~~ and ==marked== words,\nover two lines.',
  '价格是 $5，公式 $x^*_{1}$ 与 $a*b*c$ 都在同一行，**“引号”**后面还有字。',
  'Then \\(a+b\\) and a [link](https://example.com/a_b?c=1) and ![picture](images/a.png) end.',
  '- one\n- two **strong**\n  - inner `code`\n  - [x] done\n- three',
  '1. first\n\n$$\nx = \\frac{a}{b}\n$$\n\n2. second',
  '$$\n\\begin{aligned}\na &= b \\\\\nc &= d\n\\end{aligned}\n$$',
  '\\[\n\\int_0^1 x\\,dx\n\\]',
  '```python\ndef f(x):\n    return "**$x$**"  # [a](b)\n\n\nprint(f(1))\n```',
  '| name | value |\n| --- | :-: |\n| `a\\|b` | $|x|$ |\n| **c** | d |',
  '> quoted *text*\n> and more\n>\n> - with a list',
  '> [!tip]+ Title $t$\n> ```js\n> let a = `**`;\n> ```\n> text',
  '```mermaid\ngraph TD\n  A --> B\n```',
  '***both* bold** and **bold *both***',
  'Press <kbd>Ctrl</kbd> and H<sub>2</sub>O.',
  '---',
  '<details>\n<summary>More</summary>\n\ninner **text**\n\n</details>',
  'See [the note][1] there.\n\n[1]: https://example.com/note',
  'A footnote[^1] here.\n\n[^1]: It says more.',
  '    indented **code**',
];

/** Small repeatable generator: the same seed gives the same text in the same pieces. */
function random(seed: number): (below: number) => number {
  // The state stays an unsigned 32-bit number: Math.imul keeps the low 32 bits and `>>> 0` removes
  // the sign. Dividing by 2 ** 32 gives a fraction below 1, so the result runs from 0 to `below -
  // 1`. Seed 1 leads to 1015568748, a fraction of about 0.236, and with 20 parts to index 4.
  let state = seed;
  return (below) => {
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return Math.floor((state / 2 ** 32) * below);
  };
}

/**
 * Works on clones, since appending the nodes themselves would take them out of the page under
 * test. Code and formulas become an `x`, because marks inside them are rightful text.
 */
const visibleText = (nodes: readonly Node[]): string => {
  const root = document.createElement('div');
  root.append(...nodes.map((node) => node.cloneNode(true)));
  for (const element of root.querySelectorAll('pre, code, .katex')) element.replaceWith('x');
  return root.textContent ?? '';
};
/**
 * A dollar sign before a digit is let through, so `$5` passes and `$x` does not. The last
 * alternative finds a line that holds nothing but a list or quote sign.
 */
const strayMarks = /\*|`|\]\(|!\[|\$(?!\d)|~~|==|\||^#|MATHPH|\\|^\s*[-+>]\s*$/m;
/**
 * Line breaks with the spaces around them count as one break, so two results may differ in their
 * layout between tags.
 */
const plain = (root: Element): string => root.innerHTML.replace(/\s*\n\s*/g, '\n').trim();

/**
 * The yardstick for the streamed result: the same options, but rendered and connected once.
 */
function whole(text: string): Element {
  const root = document.createElement('div');
  root.innerHTML = mdToHtml(text, { chat: true });
  connectMarkdown(root);
  return root;
}

/** Lets a text grow by random steps and gives the element that showed it, with all that each step put in. */
function grow(
  text: string,
  next: (below: number) => number,
  step: number,
  look?: (added: Node[], end: string) => void,
) {
  // The writer remembers the nodes it put into this root, so both have to last for the whole
  // growth.
  const root = document.createElement('div');
  const update = streamMarkdown({ chat: true });
  const write = blockWriter(root, {});
  let before = new Set<Node>();
  let written = 0;
  // Starts with the empty text and moves on by 1 to `step` characters. It stops before the full
  // length, which the closing call below handles.
  for (let at = 0; at < text.length; at += 1 + next(step)) {
    write(update(text.slice(0, at)));
    // Items and rows are listed besides the top-level elements, as a long list can grow without
    // its own element being replaced.
    const nodes = [...root.querySelectorAll(':scope > *, li, tr')];
    // Nodes are compared by identity: an element drawn again with the same content counts as
    // added.
    const added = nodes.filter((node) => !before.has(node));
    before = new Set(nodes);
    written += added.length;
    look?.(added, text.slice(Math.max(0, at - 40), at));
  }
  // What this final call puts in is neither counted in `written` nor handed to `look`.
  write(update(text, true));
  return { root, written };
}

test.each([1, 2, 3, 4, 5, 6, 7, 8])('text %i in pieces shows no stray marks and ends as the whole text', (seed) => {
  // One generator supplies both the choice of parts and the later step sizes, so the seed fixes
  // the entire run.
  const next = random(seed);
  const text = Array.from({ length: 14 }, () => parts[next(parts.length)]).join('\n\n');
  // On a match `input` holds the full text that was searched, so a failing test prints it together
  // with the end of the markdown that led to it.
  const { root } = grow(text, next, 24, (added, end) =>
    expect(strayMarks.exec(visibleText(added))?.input, `after …${end}`).toBeUndefined(),
  );
  expect(plain(root)).toBe(plain(whole(text)));
});

test('a text in small pieces shows at every step what its beginning alone would show', () => {
  const words = [
    'Open **Makefile words 中文** and README here, 1986 was',
    'a_b and _em words_ on *c* d, see cart.js now',
    'Some words. A file. js and README. md, **open! More words; and? Yes** to e.g. cart. js, 12. and on',
    '- item **with `code and',
    '## 7. words $x$ and `code` [a](b) # 1 #',
    '# ## #',
    '| a | b |\n| --- | --- |\n| some words | **bold words',
  ];
  // The paragraph in front keeps each sample from being the first block, so there is earlier text
  // to carry over.
  const texts = [...parts, ...words].map((part) => `Before.\n\n${part}`);
  for (const [text, step] of [1, 3, 4].flatMap((step) => texts.map((text) => [text, step] as const))) {
    const update = streamMarkdown({ chat: true });
    // Spaces just before the closing tags at the end are ignored: `<p>a </p>` counts as
    // `<p>a</p>`.
    const last = (blocks: { html: string }[]) =>
      blocks
        .at(-1)
        ?.html.replace(/ +(?=(?:\s*<\/\w+>)+\s*$)/, '')
        .trim();
    for (let at = 1; at < text.length; at += step) {
      // A fresh updater has no earlier calls to lean on, so a difference means that kept state has
      // changed the outcome.
      const alone = streamMarkdown({ chat: true })(text.slice(0, at));
      expect(last(update(text.slice(0, at))), text.slice(0, at)).toBe(last(alone));
    }
  }
});

test.each([
  ['list', (at: number) => `${at + 1}. item **${at}**\n   - inner\n`, ''],
  ['loose list', (at: number) => `- item ${at}\n\n  more\n\n`, ''],
  ['table', (at: number) => `| ${at} | **b** |\n`, '| a | b |\n| --- | --- |\n'],
])('of a long %s only the end is drawn again', (_, line, head) => {
  const text = `before\n\n${head}${Array.from({ length: 120 }, (_item, at) => line(at)).join('')}\nafter`;
  const { root, written } = grow(text, random(1), 60);
  expect(plain(root)).toBe(plain(whole(text)));
  // The numbered list has 240 `li` elements and grows in roughly 107 steps. Drawing all of it at
  // each step would add up to nearly 13000.
  expect(written).toBeLessThan(6000);
});

test('code that is still being written shows as its text, also after another block of code', () => {
  const update = streamMarkdown();
  const root = document.createElement('div');
  let before = '';
  for (const code of ['if (a < b && c)\n  say("<i>");\n', 'b > a &amp;\n']) {
    for (let end = 1; end <= code.length; end++) {
      // The last block is the one still being written; `before` holds the finished code block on
      // the second round.
      root.innerHTML = update(`${before}~~~js\n${code.slice(0, end)}`).at(-1)!.html;
      // Reading textContent undoes the escaping, so `<i>` and `&amp;` must come back exactly as
      // typed. Line ends at the close are left out of the comparison.
      expect(root.querySelector('code')?.textContent.trimEnd()).toBe(code.slice(0, end).trimEnd());
    }
    before += `~~~js\n${code}~~~\n\n`;
  }
});

test('a sign that opens no formula hides the words after it only for a moment', () => {
  const update = streamMarkdown();
  const shown = (text: string) =>
    update(text)
      .map(({ html }) => html)
      .join('');
  expect(shown('it costs $$ and')).not.toContain('and');
  // The repeated words make 560 characters in a new paragraph, enough for the open sign to be
  // taken as plain text.
  expect(shown(`it costs $$ and more.\n\n${'Words follow. '.repeat(40)}`)).toContain('Words follow');
});

test('each formula of a growing text is typeset once', async () => {
  const typesetting = vi.spyOn(await loadTypesetter(), 'renderToString');
  // Single line breaks keep all 24 different formulas in one paragraph, which changes at each step
  // while its finished formulas must not be typeset again.
  const text = Array.from({ length: 12 }, (_, at) => `With $a_{${at}}$ and $$b^{${at}}$$ as before,`).join('\n');
  grow(text, random(1), 8);
  expect(typesetting).toHaveBeenCalledTimes(24);
});

test('links find their addresses wherever those stand', () => {
  const update = streamMarkdown();
  const text = 'see [the note][n]\n\nother\n\nthird\n\n';
  const [first, other] = update(text);
  // The definition changes a block far above it, and its label matches although it is written in
  // another case.
  const [linked, same] = update(`${text}[N]: https://example.com\n\nend`);
  expect(first?.html).not.toContain('href');
  expect(linked?.html).toContain('href="https://example.com"');
  // The very same object has to come back, since blockWriter compares blocks by identity and would
  // otherwise replace the nodes.
  expect(same).toBe(other);
});

test('the view keeps what it shows while its text grows and when it ends', () => {
  const host = document.createElement('div');
  const root = createRoot(host);
  const show = (text: string, growing: boolean) =>
    flushSync(() => root.render(createElement(MarkdownView, { text, growing })));
  // flushSync makes React finish the update before the next line reads the page.
  show('one\n\ntwo **bo', true);
  const first = host.querySelector('p');
  expect(host.querySelector('strong')?.textContent).toBe('bo');
  show('one\n\ntwo **bold** end\n\nthree', true);
  show('one\n\ntwo **bold** end\n\nthree', false);
  // The same paragraph node must survive both the growth and the switch of `growing` to false.
  expect(host.querySelector('p')).toBe(first);
  expect(host.textContent?.replace(/\n/g, ' ').trim()).toBe('one two bold end three');
});
