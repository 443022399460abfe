/*
 * Feeds random mixes of markdown samples to the streaming renderer in small pieces. After each
 * piece it checks that frozen blocks kept their HTML and that the open ones show no raw marks. At
 * the end the streamed result must equal rendering the whole text at once.
 */
import { beforeAll, expect, test } from 'vitest';
import { loadTypesetter } from '../../typeset/index.ts';
import { mdToHtml } from '../index.ts';
import { streamMarkdown } from './index.ts';

// Formulas are rendered synchronously later, so the typesetter is loaded before the first test.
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
  '    indented **code**',
];

/** Small repeatable generator: the same seed gives the same text in the same pieces. */
function random(seed: number): (below: number) => number {
  let state = seed;
  return (below) => {
    // The shift makes the 32-bit product and sum unsigned, so the quotient stays below 1 and the
    // result below `below`. Seed 1 gives 1015568748, about 0.236 of the range, which picks index 4
    // of the 19 parts.
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return Math.floor((state / 2 ** 32) * below);
  };
}

const inPage = (html: string): Element => {
  const root = document.createElement('div');
  root.innerHTML = html;
  return root;
};
const visibleText = (html: string): string => {
  const root = inPage(html);
  // Code and formulas may rightly hold such marks, so they are replaced before the search. An `x`
  // instead of nothing keeps the text around them apart.
  for (const element of root.querySelectorAll('pre, code, .katex')) element.replaceWith('x');
  return root.textContent ?? '';
};
/**
 * A dollar before a digit is let through, because the samples contain the price `$5`.
 */
const strayMarks = /\*|`|\]\(|!\[|\$(?!\d)|~~|==|\||^#|MATHPH|\\|^\s*[-+>]\s*$/m;
const withoutGaps = (html: string): string =>
  inPage(html)
    .innerHTML.replace(/\s*\n\s*/g, '\n')
    .trim();

test.each([1, 2, 3, 4, 5, 6, 7, 8])('text %i in pieces shows no stray marks and ends as the whole text', (seed) => {
  const next = random(seed);
  const text = Array.from({ length: 14 }, () => parts[next(parts.length)]).join('\n\n');
  const update = streamMarkdown({ chat: true });
  // The address of a link and markup over an empty line reach from one block into others.
  const blocksStandAlone = !/<details>|\[1\]:/.test(text);
  let frozenHtml: string[] = [];
  // Begins with the empty text and grows by 1 to 24 characters; the whole text is only given in
  // the last call, with `done`.
  for (let at = 0; at < text.length; at += 1 + next(24)) {
    const { html, frozen } = update(text.slice(0, at));
    // Compares with the blocks frozen one step earlier, before that list is renewed below.
    if (blocksStandAlone) expect(html.slice(0, frozenHtml.length)).toEqual(frozenHtml);
    frozenHtml = html.slice(0, frozen);
    const open = visibleText(html.slice(frozen).join('\n'));
    // `input` is the whole searched text, so a failure prints it and not just the mark.
    expect(strayMarks.exec(open)?.input, `after …${text.slice(Math.max(0, at - 40), at)}`).toBeUndefined();
  }
  expect(withoutGaps(update(text, true).html.join('\n'))).toBe(withoutGaps(mdToHtml(text, { chat: true })));
});
