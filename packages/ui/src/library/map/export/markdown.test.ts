/*
 * Checks `outlineMarkdown` once as exact text and otherwise mostly through `mdToHtml`, since what
 * counts is how the document reads after rendering.
 */
import { expect, it } from 'vitest';
import { mdToHtml } from '../../../text/markdown/index.ts';
import { outlineMarkdown } from './markdown.ts';

it('writes upper cards as headings and the others as a nested list that Markdown reads the same way', () => {
  const text = outlineMarkdown([
    { depth: 0, title: '纸', pieces: [] },
    {
      depth: 1,
      title: '来历',
      pieces: [{ text: 'one\n\ntwo' }, { source: '— a_b*.pdf, p. 3' }, { text: '想法', note: true }],
    },
    { depth: 2, title: '', pieces: [{ text: 'a\nb' }, { picture: 'data:,' }] },
    { depth: 3, title: '帘\n床', pieces: [{ text: '- x\n- y', note: true }] },
    ...['1. *First*', '# 2', '+ more'].map((title) => ({ depth: 3, title, pieces: [] })),
  ]);
  // The untitled card starts its list item with its quotation, and cards one level deeper are
  // indented by two more spaces. Signs that would open a list or heading are escaped, while the
  // emphasis in `*First*` stays.
  expect(text).toBe(`# 纸

## 来历

> one
>
> two

— a_b\\*.pdf, p. 3

想法

- > a
  > b

  ![](data:,)

  - 帘 床

    - x
    - y

  - 1\\. *First*

  - \\# 2

  - \\+ more
`);
});

it('keeps every title as its card shows it, and code or a comment that a note leaves open to that note', () => {
  const titles = ['C #', '---', '[ ] b', 'List<String> `<b>`'];
  const page = document.createElement('div');
  // Depth 1 takes the path for headings, depth 2 the one for list items; titles are escaped
  // differently in each.
  for (const depth of [1, 2]) {
    const entries = titles.map((title, at) => {
      // Only every second note closes its code block; the others would swallow the entries after
      // them if left as they are.
      const text = `\`\`\`js\nlet\n\na${at % 2 ? '\n```' : ''}`;
      return { depth, title, pieces: [{ text, note: true as const }] };
    });
    // The comment opened here would hide the whole rest of the page.
    entries.unshift({ depth: 0, title: '', pieces: [{ text: 'So\n<!-- later', note: true }] });
    page.innerHTML = mdToHtml(outlineMarkdown(entries));
    // The notes in list items hold nothing but code, so the paragraphs directly in an item are its
    // titles.
    const shown = Array.from(page.querySelectorAll(depth === 1 ? 'h2' : 'li > p'), ({ textContent }) => textContent);
    expect(shown).toEqual(titles.map((title) => title.replaceAll('`', '')));
    expect(page.querySelectorAll('pre')).toHaveLength(titles.length);
  }
});

it('leads each reference link to the address that its own card gives for it', () => {
  // Both hosts use the labels `1` and `pic`, and Markdown lets the first definition of a label
  // win. The brackets in code, formulas, escapes and inline links look like references but must
  // stay as they are.
  const noteTo = (host: string) =>
    `As [said *there*][1], [[1]](https://x.test/) and ![\`a[1]\`][Pic]: \`b[1]\`, \\[1] [a][b]\n[1] $c[1]$\n\n` +
    `[1]: <https://${host}.test/a b>\n  "A \\"b\\""\n[pic]: https://${host}.test/p.png\n\nEnd`;
  const notes = [noteTo('one'), noteTo('two'), 'A number [1] that is none\n\n```\n[1]: c\n```'];
  const entries = notes.map((text) => ({ depth: 1, title: '', pieces: [{ text, note: true as const }] }));
  const shown = mdToHtml(outlineMarkdown(entries));
  // Each note rendered by itself is the measure for the joined document.
  expect(shown).toBe(notes.map((note) => mdToHtml(note)).join(''));
  expect(shown).toContain('https://two.test/a%20b');
});

it('is not held up by a note that only begins like an address', () => {
  // A long run of `>` after a label makes slow matching show; the limit below is generous, to
  // catch steep growth and not small delays.
  const text = `[a]: x\n\n[a]:\n${'>'.repeat(5000)} y z`;
  const start = performance.now();
  expect(outlineMarkdown([{ depth: 1, title: '', pieces: [{ text, note: true }] }])).toContain('y z');
  expect(performance.now() - start).toBeLessThan(2000);
});
