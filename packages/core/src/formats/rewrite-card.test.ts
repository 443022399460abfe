/*
 * Checks that `rewriteCard` changes only those lines of a card file whose values have changed, and
 * leaves comments, quotes, spacing and line ends as they stood. A table of heads is crossed with a
 * table of frames, so that each oddity of YAML meets each kind of line end. The later tests
 * compare whole files after fields, list items and notes have come, changed or gone, and show when
 * a list or the whole head is written anew instead.
 */
import { expect, it } from 'vitest';
import type { Card } from './card.ts';
import { cardToMarkdown, parseCard, rewriteCard } from './card-file.ts';

/**
 * The card is read from the same file that is rewritten, so only the given fields can differ from
 * what the file says. A field given as undefined overrides the one read and so takes it out.
 */
const rewritten = (file: string, fields: Partial<Card>) =>
  rewriteCard(file, { ...(parseCard(file, 'S') as Card), ...fields });

/** Each begins with the line of its title. */
const HEADS: [name: string, head: string, now?: string][] = [
  ['comments', 'title: Old # mine\n# about the card\nid: k1 # its id\n\n  # more\nkind: topic', 'title: New # mine'],
  ['double quotes', 'title:   "Old"\nid: "k1"\n"kind": \'topic\'', 'title:   "New"'],
  ['single quotes', "title: 'Old'\nid: k1", "title: 'New'"],
  ['forgotten quotes', 'title: Old: a summary\n# why\nid: k1\nmood: so: so'],
  ['quotes forgotten elsewhere', 'title: Old # mine\nid: k1\nmood: so: so', 'title: New # mine'],
  ['block texts', 'title: Old\nid: k1\nplan: |+\n  one\n  # two\n\n\nwish: >-\n  a\n  b\n\n# end'],
  ['a long title', 'title: >-\n  Old\n  and long\n# next\nid: k1'],
  ['no title', 'title: # later\nid: k1', 'title: New # later'],
  ['anchors and tags', 'title: Old\nid: k1\na: &a [1, 2]\nb: *a\nc: !!str 12\nd: !own x'],
  [
    'lists of other kinds',
    'title: Old\nid: k1\ntags: [a,\n  b] # t\nlinks:\n- to: k2\n  v: C\n# c\nattrs: {x: 1 , y: 2}',
  ],
  ['a key that stands twice', 'title: Old\nid: k1\ncolor: red\ncolor: blue'],
  ['tabs and blanks', 'title:\tOld\nid:\tk1  \nkind :  topic\t# c', 'title:\tNew'],
  ['an explicit key', 'title: Old\nid: k1\n? due\n: 2026-01-01'],
  ['odd numbers', 'title: 1.10\nid: k1\npage: 0x1F\nsize: 1.50\nphone: 12345678901234567890\nnone: ~'],
];
/**
 * What stands around a head: the dashes, the body and the line ends, which must all come back as
 * they were.
 */
const FRAMES: [name: string, frame: (head: string) => string][] = [
  ['plain', (head) => `---\n${head}\n---\n\n> said\n\nmine\n`],
  ['line ends of Windows', (head) => `---\r\n${head.replaceAll('\n', '\r\n')}\r\n---\r\n\r\nmine\r\nmore\r\n`],
  ['a byte-order mark, blanks after the dashes', (head) => `\ufeff---  \n${head}\n---\t\nmine`],
  ['no body', (head) => `---\n${head}\n---`],
  ['line ends of both kinds', (head) => `---\n${head}\r\n---\nmine\r\nmore\n\n\n`],
];

it.each(HEADS)('changes nothing but the title beside %s', (_, head, now = 'title: New') => {
  // Cuts off the title with its value, including lines indented by two blanks, as in the long
  // title, where `rest` begins at the line break before `# next`. What remains must come back
  // unchanged after the new title.
  const rest = head.replace(/^.*(?:\n {2}(?=\w).*)*/, '');
  for (const [name, frame] of FRAMES) {
    const file = frame(head);
    expect(rewritten(file, { title: 'New' }), name).toBe(frame(now + rest));
    // Without a changed field the file comes back character for character.
    expect(rewritten(file, {}), name).toBe(file);
  }
});

it('adds, changes and takes out lines where they belong', () => {
  const file = `---\r\n# mine\r\nupdated: '2025'\r\ncolor: red\r\nid: k1\r\n# tags\r\ntags: [a, b]\r\n---\r\nnote\r\n`;
  const fields = {
    title: 'New',
    color: undefined,
    tags: ['a', 'c, d'],
    updated: '2026',
    note: 'note\n\nmore',
    rel: 'x',
  };
  const now = `---\r\n# mine\r\nupdated: '2026'\r\nid: k1\r\ntitle: New\r\n# tags\r\ntags: [a, "c, d"]\r\nrel: x\r\n---\r\nnote\r\n\r\nmore\r\n`;
  expect(rewritten(file, fields)).toBe(now);
  // Going back needs title and rel named as undefined, or the values read from `now` could stay.
  // Color is named too, because the card of the first file still brings red; hence the file
  // returns without that line.
  expect(rewritten(now, { ...parseCard(file, 'S'), title: undefined, color: undefined, rel: undefined })).toBe(
    file.replace('color: red\r\n', ''),
  );
});

it('writes a list beside its key where another value stood, before the comment', () => {
  const file = (tags: string) => `---\nid: k1 # mine\ntags:${tags} # about\n---\n`;
  for (const former of ['', ' a', ' []'])
    expect(rewritten(file(former), { tags: ['b', 'c: d'] })).toBe(file(' [b, "c: d"]'));
  expect(rewritten(file(''), { tags: ['b'] })).toBe(file(' [b]'));
});

it('changes only the lines of the items that come to a list or leave it', () => {
  const file = (...tags: string[]) => `---\nid: k1\ntags:\n${tags.join('\n')}\nmood: x\n---\n`;
  const former = file('# people', '- "anna" # my aunt', '- ben', '  # places', '- rome');
  // Only the line of ben goes. The kept items hold their quotes and comments, and the new ones
  // follow at the end, with quotes just where the text needs them.
  expect(rewritten(former, { tags: ['anna', 'rome', 'x: y', 'z'] })).toBe(
    file('# people', '- "anna" # my aunt', '  # places', '- rome', '- "x: y"', '- z'),
  );
  // Here a new item stands before a kept one, so the list is written anew, and its comments and
  // quotes are lost.
  expect(rewritten(former, { tags: ['z', 'anna'] })).toBe(file('  - z', '  - anna'));
});

it.each(['{id: k1, title: Old}', 'id: &t k1\ntitle: Old\nmood: *t\n# c'])(
  'writes a head anew that has no line to change, such as %j',
  (head) => {
    // One head is a single flow map without a line per key; in the other, `mood` refers to the
    // anchor on the very id that changes. Both come out as a new card would, without the comment.
    const file = `---\n${head}\n---\nmine\n`;
    const card = { ...(parseCard(file, 'S') as Card), title: 'New', id: 'k2' };
    expect(rewriteCard(file, card)).toBe(cardToMarkdown(card));
  },
);
