/*
 * Checks the HTML that markdown turns into, mostly by parsing it into a detached div and asking
 * the DOM what is there. The cases cover marks, formulas, Chinese text, callouts, note properties,
 * the author's own markup and the framing in conversations. The last group compares a long text
 * rendered in parts with the same text rendered whole. Formulas need the typesetter, so it is
 * loaded before the first test runs.
 */
import { beforeAll, describe, expect, test } from 'vitest';
import { loadTypesetter } from '../../kit/typeset/index.ts';
import { mdToHtml, mdToHtmlParts } from './index.ts';

// Vitest takes a function returned from `beforeAll` for a cleanup, so `void` drops whatever the
// loading yields.
beforeAll(async () => void (await loadTypesetter()));

function render(text: string, chat = false): HTMLElement {
  const root = document.createElement('div');
  root.innerHTML = mdToHtml(text, { chat });
  return root;
}
/**
 * The TeX source of each typeset formula, in page order. A formula left as text has no
 * `annotation` and is missing from the list.
 */
const formulas = (root: Element): (string | null)[] =>
  [...root.querySelectorAll('annotation')].map((source) => source.textContent);

test('a picture that is only named is shown, except in chats, and anything else is a link', () => {
  // `Owls` is no picture name, so it becomes a link in spite of its exclamation mark. The
  // backslash does the same for `c.png`, and `d.svg` shows that a picture may stand inside a
  // highlight.
  const text = '**![[a b.png|An owl]]** ![[Owls]] \\![[c.png]] ==![[d.svg]]==';
  const pictures = (root: Element) =>
    Array.from(root.querySelectorAll('img'), ({ alt, dataset }) => [alt, dataset.src]);
  const links = (root: Element) =>
    Array.from(root.querySelectorAll<HTMLElement>('.wikilink'), (link) => link.dataset.target);
  const page = render(text);
  expect([pictures(page), links(page)]).toEqual([
    [
      ['An owl', '[[a b.png]]'],
      ['d.svg', '[[d.svg]]'],
    ],
    ['Owls', 'c.png'],
  ]);
  // In a chat the same four names all turn into links.
  expect([pictures(render(text, true)), links(render(text, true)).length]).toEqual([[], 4]);
});

test('equals signs highlight, also within a word, unless they compare', () => {
  // Without the check for comparisons, the marks in `a==b, c==d` would pair up and highlight `b,
  // c`.
  const root = render('==all of it== un==believ==able, but f(a==b, c==d)');
  expect(Array.from(root.querySelectorAll('mark'), ({ textContent }) => textContent)).toEqual(['all of it', 'believ']);
  expect(root.textContent).toContain('f(a==b, c==d)');
});

describe('formulas', () => {
  // Bracketed text counts as a formula only where it reads like one: `\[2x + 3\]` does,
  // `\[12-15\]` and `\[type=text\]` do not. Prices, code spans, fences and indented code keep
  // their dollar signs. In a quote the `>` prefixes are taken out of the TeX, and in a table the
  // bars of `$|x|$` do not split the cell.
  test.each([
    ['$a$ and \\(b\\) in $$c$$ or \\[d^2\\]', ['a', 'b', 'c', 'd^2']],
    ['\\[speed = way / time\\] \\[2x + 3\\] \\(n\\)', ['speed = way / time', '2x + 3', 'n']],
    ['- \\[x\\] done\\[a\\] \\[12-15\\] \\[type=text\\] \\[Some, *The_Book*, 1882 = p. 3\\] \\[ x \\]', [' x ']],
    ['A text\\. With \\(all\\) signs \\[x = 1\\] escaped\\.', []],
    ['see \\[Some Author, **The Book**, p. 95\\] \\[12, 14\\] \\[sic\\] \\[见注 $y$\\]', ['y']],
    ['`$a$` and $5 to $6, but $x_1$', ['x_1']],
    ['```\n$$a$$\n```\n\n    $$b$$\n\n$$c$$', ['c']],
    ['> $$\n> a\n> +b\n> $$', ['\na\n+b\n']],
    ['| $|x|$ | $a_{*}b_{*}$ |\n|---|---|', ['|x|', 'a_{*}b_{*}']],
    ['- $a$\n  ```\n  $b$\n  ```\n- $c$ \\$d$ e$', ['a', 'c']],
  ])('%j holds %j', (text, tex) => {
    expect(formulas(render(text))).toEqual(tex);
  });

  // In a replacement string, `$&` would insert the match, and a dollar sign with a backtick or an
  // apostrophe the text before or after it. Formulas have to come through with these characters
  // unchanged.
  test('signs of a replacement pattern in a formula stay as they are', () => {
    expect(formulas(render("$\\text{$&}$ and $a'$`' b$"))).not.toContain(undefined);
    expect(render('\\(\\text{a$&b}\\)').textContent).toContain('a$&b');
  });

  // No formula can be typeset in these places, so the dollar signs must survive. In the address
  // `\(1\)` reads as escaped brackets and gives `(1)`. The code line has six spaces: two belong to
  // the list item and four make it code.
  test('in attributes and code the source comes back', () => {
    const page = render('![a $x$ "b"](u\\(1\\).png) [t](https://e.org/$a$b)\n\n- a\n\n      echo $HOME$PATH\n');
    expect(page.querySelector('img')?.alt).toBe('a $x$ "b"');
    expect(page.querySelector('img')?.dataset.src).toBe('u(1).png');
    expect(page.querySelector('a')?.getAttribute('href')).toBe('https://e.org/$a$b');
    expect(page.querySelector('pre')?.textContent).toBe('echo $HOME$PATH\n');
  });

  // After `1. ` the item's column is 3, so the lone formula is indented by three spaces and stays
  // inside. In the second text, the unindented paragraph sets the column back to 0.
  test('a display formula below a list item belongs to it, below a paragraph it does not', () => {
    expect(render('1. item\n\n$$a$$\n\n2. next').querySelectorAll('li .katex-display')).toHaveLength(1);
    expect(render('1. item\n\ntext\n\n$$a$$').querySelectorAll('li .katex-display')).toHaveLength(0);
  });
});

// Both closing marks stand between punctuation and a letter, where standard emphasis cannot end.
// The address must stop before the Chinese full stop, or it would take in the character after it.
test('Chinese text gets its emphasis and ends the addresses in it', () => {
  const page = render('**“重点”**是，加粗**(ASCII)**后，见https://e.org/a。完');
  expect([...page.querySelectorAll('strong')].map((strong) => strong.textContent)).toEqual(['“重点”', '(ASCII)']);
  expect(page.querySelector('a')?.textContent).toBe('https://e.org/a');
});

// Angle brackets that form no known tag stay text. The two single tildes in the last case must not
// pair up into a deletion, which takes `~~` here.
test.each([
  'List<String> and <your-name>',
  '--pretty=<style> or <TITLE> now',
  'if a <b and c> d',
  '需要3~5天，每天10~20元',
])('%j reads as written', (text) => {
  const page = render(text);
  expect(page.textContent?.trim()).toBe(text);
  // Matching text alone would not notice a stray element around some of the words, so the
  // paragraph must hold none.
  expect(page.querySelector('p *')).toBeNull();
});

// `done` and `IMPORTANT` are other names for known types, while the unknown `recipe` falls back to
// `note` and lends its name to the title. A `+` or `-` makes the callout foldable, and only `+`
// opens it. Without a body there is no content element, hence `undefined`.
test.each([
  ['> [!done]\n> a', 'div', 'success', '完成', 'a'],
  ['> [!IMPORTANT]+ Own *title*\n> - a', 'details', 'tip', 'Own title', 'a'],
  ['> [!recipe]-', 'details', 'note', 'Recipe', undefined],
])('the callout %j', (text, tag, type, title, content) => {
  const callout = render(text).querySelector(`${tag}.callout`);
  expect(callout?.getAttribute('data-callout')).toBe(type);
  expect(callout?.hasAttribute('open')).toBe(text.includes(']+'));
  expect(callout?.querySelector('.callout-title > .callout-title-text')?.textContent).toBe(title);
  expect(callout?.querySelector('.callout-content')?.textContent?.trim()).toBe(content);
});

// The pattern for properties knows only line feeds, so the line ends have to be made plain before
// it is tried.
test('the properties of a note are no text, and line ends of any system count', () => {
  const note = '---\r\ntitle: "a: b"\r\ntags:\r\n  - x\r\n---\r\n```\r\n$a$\r\n```\r\n$b$\r\n\r\n---\r\n';
  const page = render(note);
  // No rule comes before the code block, as the opening lines of hyphens belong to the properties.
  // The last one follows an empty line and is a real rule.
  expect([...page.children].map(({ localName }) => localName)).toEqual(['pre', 'p', 'hr']);
  expect(formulas(page)).toEqual(['b']);
  // `text` has no colon and so is no property; the hyphens below it make it a heading.
  expect(render('---\ntext\n---').querySelector('h2')?.textContent).toBe('text');
});

// The address moves to `data-src`, `onload` and `top` are dropped, and width, alignment and colour
// stay.
test('markup of the author stays where it only shapes the text', () => {
  const page = render(
    '<p align="center"><img src="a.png" width="40" onload="x()"></p>\n\n<span style="color:red;top:0">x</span> - <kbd>K</kbd>',
  );
  expect(page.querySelector('p')?.outerHTML).toBe(
    '<p align="center"><img width="40" data-src="a.png" class="md-img"></p>',
  );
  expect(page.querySelector('span')?.getAttribute('style')).toBe('color:red');
  expect(page.querySelector('kbd')?.textContent).toBe('K');
});

describe('in conversations', () => {
  const chat = (text: string): HTMLElement => render(text, true);

  // A paragraph that is bold throughout becomes a lead; `**a** b` has words after the bold ones
  // and gets no class.
  test('tables, code, formulas and leads are framed', () => {
    const rows = '\n| 1 | 2 |'.repeat(6);
    const page = chat(`**Lead**\n\n| a | b |\n|---|---|${rows}\n\n\`\`\`js\nlet a;\n\`\`\`\n\n$$x$$\n\n**a** b`);
    expect([...page.children].map((block) => block.className)).toEqual([
      'md-lead',
      'md-tbl zebra',
      'md-pre',
      'md-math',
      '',
    ]);
    expect(page.querySelector('.md-pre-lang')?.textContent).toBe('js');
  });

  test('links say where they go', () => {
    const [bare, named, own] = chat(
      'https://www.example.com/a/ [docs](https://e.org/x?a=1&b="2") [card](card:12)',
    ).querySelectorAll('a');
    expect([bare?.className, bare?.title, bare?.textContent]).toEqual([
      'md-link bare',
      'https://www.example.com/a/',
      'example.com/a',
    ]);
    expect([named?.textContent, named?.title]).toEqual(['docs', 'e.org/x?a=1&b="2"']);
    expect(own?.outerHTML).toBe('<a href="card:12" class="md-link">card</a>');
  });

  // A version number and a domain are not taken for files, and of the range `3-5` the first line
  // is kept. A video alone in its paragraph gives just a list, while one within a sentence keeps
  // the paragraph and adds the list below it. Two pictures on adjoining lines form a gallery, a
  // single one a figure.
  test('files, pictures and videos are marked for the view', () => {
    const page = chat(
      'See src/a.ts:12, `out/b.csv:3-5`, v1.2 and example.com.\n\n`clip.mp4`\n\nthe `clip.mp4` here\n\n' +
        '![](one.png)\n\n![](a.png)\n![](b.png)\n\n[film](v/film.webm)',
    );
    const files = [...page.querySelectorAll<HTMLElement>('.md-fcand')];
    expect(files.map(({ dataset: { path, line } }) => [path, line])).toEqual([
      ['src/a.ts', '12'],
      ['out/b.csv', '3'],
      ['clip.mp4', undefined],
    ]);
    const [first, ...blocks] = [...page.children].map((block) => block.className);
    expect([first, ...blocks]).toEqual(['', 'md-video-list', '', 'md-video-list', 'md-figure', 'md-gallery', '']);
    expect(page.querySelector<HTMLElement>('.md-orig')?.dataset.path).toBe('one.png');
    expect(page.querySelector('.md-gallery')?.children).toHaveLength(2);
    expect(page.querySelector<HTMLElement>('p:last-of-type .md-video')?.dataset.video).toBe('v/film.webm');
  });
});

describe('a long text in parts', () => {
  // Each block is hard to cut around: elements and comments that run over empty lines, a fence
  // inside a list item, an address given inside code, indented text, and references whose
  // addresses come later.
  const blocks = [
    'Words with [a link][one], ==a mark==, “**字**”后 and $x_1$.\nMore [two].',
    '## Heading\nwith words below',
    '- item\n\n  its second paragraph\n- [ ] task [one]\n\n1. first\n\n$$a$$\n\n2. second',
    '```js\ncode\n\n[one]: inside\n\nText in it\n```',
    '- ```\n  open in its item\n\nWords after it',
    '| a | b |\n| --- | --- |\n| `x` | [two] |',
    '> quoted\ngoing on\n\n> [!note] Title\n> [one]',
    '<div>\n\nInside [^1]\n\n</div>',
    '<!-- hidden\n\nText -->',
    '    indented\n\n    code',
    'Before an address\n\n[three]: /c\n    no code <b>here</b>',
    '[^1]: A note with words\n\n[two]: /late "T"',
    '　　缩进的段落',
    '$$\na\n\n+b\n$$',
  ];
  // Whitespace before the body is dropped by the HTML parser, so the explicit tag keeps the line
  // ends at the start of a part, which the comparison counts.
  const textOf = (html: string) =>
    new DOMParser().parseFromString(`<body>${html}</body>`, 'text/html').body.textContent;

  test('says the same, character for character', () => {
    // Each block stands before and after every other.
    const all = blocks.flatMap((one) => blocks.flatMap((other) => [one, other]));
    // The 14 blocks give 196 pairs, so 392 blocks in a row. The address of `[one]` follows at the
    // very end, on the line below its label.
    const text = `${all.join('\n\n')}\n\n[one]:\n  <https://example.org/last>`;
    const whole = mdToHtml(text, { formulasWait: true });
    for (const size of [200, 333, 1000]) {
      const parts = [...mdToHtmlParts(text, false, size)].filter(Boolean);
      // Makes sure that the text was really cut; a single part would pass the comparison without
      // testing anything.
      expect(parts.length).toBeGreaterThan(10);
      expect(parts.map(textOf).join('')).toBe(textOf(whole));
      expect(parts.join('')).toContain('href="https://example.org/last"');
    }
  });
});
