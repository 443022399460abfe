/*
 * Runs the markup functions through their public entry points, on tables of input and expected
 * output. One fixed resolver, which knows a single page and two files, serves the conversion
 * cases, so the same table covers both imported targets and those that fall back to an address.
 */
import { expect, it } from 'vitest';
import { notionId, notionMarkdown, propertyValue, type Resolver, scanNotionPage } from './index.ts';

/**
 * Both have the 32 hex digits of an id. The resolver knows A and not B, so B shows what happens to
 * a page that was not imported.
 */
const [A, B] = ['a1'.repeat(16), 'b2'.repeat(16)];
const url = (id: string) => `https://www.notion.so/${id}`;
const resolver: Resolver = {
  page: (id) => (id === A ? { name: 'Plan 2', title: 'Plan' } : undefined),
  // The path with a space and parentheses checks the encoding of targets, and the second file
  // checks the link by name.
  media: (src) =>
    src === 'p' ? { path: '../assets/a (1).png' } : src === 'd' ? { path: 'a.pdf', isSource: true } : undefined,
};

// The id in the path wins over the one in the query, capitals and dashes are evened out, and an
// address without enough digits gives null.
it.each([
  [`https://www.notion.so/Cafe-${A.toUpperCase()}?v=${B}`, A],
  ['{{collection://a1a1a1a1-a1a1-a1a1-a1a1-a1a1a1a1a1a1}}', A],
  ['https://www.notion.so/abc', null],
])('finds the id in %s', (text, id) => expect(notionId(text)).toBe(id));

// Tabs and line breaks in the inputs matter: table rows fall back to column zero inside an
// indented block, and must still end up within the list item above them.
it.each([
  [
    `<mention-page url="{{${url(A)}}}"/> <mention-page url="${url(B)}">Far</mention-page>`,
    `[[Plan 2|Plan]] [Far](${url(B)})`,
  ],
  [`[see](/${A}) [file](https://file.notion.so/f/${A})`, `[[Plan 2|see]] [file](https://file.notion.so/f/${A})`],
  [
    '<mention-date start="2025-01-01" startTime="09:00" end="2025-01-03"/> <mention-user/>',
    '2025-01-01 09:00 – 2025-01-03 @user',
  ],
  ['`<mention-user/>` $`a<br>b`$ \\<br\\>', '`<mention-user/>` $a<br>b$ \\<br\\>'],
  ['<span color="red">a <span underline="true">b</span> c</span>', 'a <u>b</u> c'],
  ['<span underline="true">a <span color="red">b</span> c</span>', '<u>a b c</u>'],
  ['# One {color="red"}\ntwo<br>lines\n<empty-block/>\n---', '# One\n\ntwo  \nlines\n\n---'],
  ['1. a\n\t- [x] b\n\t\tc\n2. d\nend', '1. a\n   - [x] b\n\n     c\n2. d\n\nend'],
  ['- a\n\t```py\n\tif x:\n\t\t<br>  \n\t```', '- a\n\n  ```py\n  if x:\n  \t<br>  \n  ```'],
  [
    '<callout icon="💡">\n\ta\n\t<callout color="red_bg">b</callout>\n</callout>\nc',
    '> [!tip]\n> a\n>\n> > [!danger]\n> > b\n\nc',
  ],
  ['<details>\n<summary>More</summary>\n\t> q\n</details>', '> [!note]- More\n> > q'],
  ['<columns>\n\t<column>\n\t\ta\n\t</column>\n\t<column>\n\t\t$$\nx\n$$\n\t</column>\n</columns>', 'a\n\n$$\nx\n$$'],
  [
    '<table>\n<tr>\n<td>a|b<br>c</td>\n</tr>\n<tr><td></td><td>`|`</td></tr>\n</table>',
    '| a\\|b c |   |\n| --- | --- |\n|   | `\\|` |',
  ],
  [
    '- **A**\n\t<table header-row="true">\n<tr>\n<td>1</td>\n<td>2</td>\n</tr>\n</table>\n\tb\n▶## T\n\t<table>\n<tr>\n<td>3</td>\n</tr>\n</table>\nend',
    '- **A**\n\n  | 1 | 2 |\n  | --- | --- |\n\n  b\n\n## T\n\n| 3 |\n| --- |\n\nend',
  ],
  [
    '<image source="{{p}}">Cat</image>\n<pdf src="d"/>\n![x](https://a.example/x.png)',
    '![Cat](../assets/a%20%281%29.png)\n\n[[a.pdf]]\n\n![x](https://a.example/x.png)',
  ],
  [`<unknown url="${url(B)}" alt="embed"/>`, `[embed](${url(B)})`],
])('converts %j', (markup, markdown) => expect(notionMarkdown(markup, resolver)).toBe(markdown));

it('finds what a page refers to, but not what its code quotes', () => {
  const child = `<page url="${url(A)}">R &amp; D</page>`;
  // Holds an image in inline code and a page element in a fence. If either leaked, the result
  // would have a third medium or a second child.
  const quoted = `\`![q](q)\`\n\`\`\`\n<page url="${url(B)}">q</page>\n\`\`\``;
  // The child is given twice and expected once, with its entity decoded. B is expected solely
  // because of the link at the end.
  expect(scanNotionPage(`${child}\n${child}\n${quoted}\n<file src="f"/> ![c](i) [m](/${B})`)).toEqual({
    children: [{ kind: 'page', id: A, url: url(A), title: 'R & D' }],
    media: [
      { kind: 'file', src: 'f', caption: '' },
      { kind: 'image', src: 'i', caption: 'c' },
    ],
    mentions: [B],
  });
});

// Null drops out of a list while 0 stays, and a string that merely begins like a list is returned
// unchanged.
it.each([
  [' ["a", null, 0]', ['a', 0]],
  ['[draft', '[draft'],
  [{ type: 'multi_select', multi_select: [{ name: 'x' }] }, ['x']],
  [{ type: 'date', date: { start: '1', end: '3' } }, '1 – 3'],
])('makes %j plain', (value, plain) => expect(propertyValue(value)).toEqual(plain));
