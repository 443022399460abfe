/*
 * Checks how cards, notes and PDF pages are cut into items for the index. Small helpers supply a
 * card or a source, the item makers turn them into items, and the cases compare titles, texts, ids
 * and offsets. Several inputs are sized to fall just past a limit, so changing a constant of the
 * chunking can change what they show.
 */
import { expect, it } from 'vitest';
import { type Card, cardToMarkdown } from '../formats/index.ts';
import { MemoryFS } from '../library/index.ts';
import { plainText } from '../text/index.ts';
import { chunksOf } from './chunks.ts';
import { cardItems, noteItems, noteText, pageItems } from './items.ts';
import { setChunks } from './set-chunks.ts';

const card = (fields: Partial<Card>): Card => ({
  id: 'c',
  set: 'S',
  kind: 'topic',
  note: '',
  tags: [],
  created: '',
  ...fields,
});
const source = (name: string) => ({ set: 'S', path: `sources/${name}`, name });
/**
 * 48 characters, enough for a section to become an item; the lengths below build on it.
 */
const long = 'A sentence that is long enough to count as text.';

it('reduces markup to its text', () => {
  // Pictures go together with their alt text, links keep their label, and nested TeX commands are
  // unwrapped.
  expect(plainText('## **A** ![x](y.png) <!-- no -->\n\n\n> $\\mathbf{\\text{b}}\\,c$ [d](e)')).toBe('A \nb c d');
});

it('ends no paragraph inside code or math, and joins short ones', () => {
  // 500 characters are about 125 tokens, just over the 120 below which a chunk takes in its
  // successor. So code and formula stay apart, while `One.` and `Two.` are joined.
  const block = 'word '.repeat(100);
  const text = `\`\`\`\n${block}\n\ncode\n\`\`\`\n\n$$\n${block}\n\nx\n$$\n\nOne.\n\n\nTwo.`;
  const [code, math, rest, ...more] = chunksOf(text);
  expect([code!.text.slice(-8), math!.text.slice(-4), more]).toEqual(['code\n```', 'x\n$$', []]);
  // The joined text has one blank line where the source has two, so its length can't be derived
  // from the offsets. The end counts a line break after the last line, though there is none.
  expect(rest).toEqual({ text: 'One.\n\nTwo.', start: text.indexOf('One'), end: text.length + 1 });
});

it.each([
  ['after a sentence', `${long} `.repeat(100), /text\.$/],
  ['between words', `Early. ${'lengthy '.repeat(600)}`, /lengthy$/],
  ['between characters', '𠀀'.repeat(1001), /𠀀$/u],
])('splits a long paragraph %s and loses nothing', (_, text, ending) => {
  // At least three pieces prove that the text was cut. They are trimmed, so spaces at the cuts are
  // lost and the comparison leaves all spaces out.
  const pieces = [...chunksOf(text)].map((chunk) => chunk.text);
  expect(pieces.length).toBeGreaterThan(2);
  for (const piece of pieces) expect(piece).toMatch(ending);
  expect(pieces.join('').replaceAll(' ', '')).toBe(text.replaceAll(' ', ''));
});

// A title alone serves as text too, a picture with a word or so gives no item, and tags stand in
// for a missing title but otherwise go to `extra`.
it.each([
  [{ title: 'Only' }, [{ id: 'card:S/c#0', title: 'Only', text: 'Only' }]],
  [{ note: '![](a.png) hi' }, []],
  [
    { tags: ['a', 'b'], excerpt: long, parts: [{ excerpt: 'part' }], note: 'note' },
    [{ title: 'a b', text: `${long}\n\npart\n\nnote` }],
  ],
  [{ title: 'T', tags: ['rare'] }, [{ extra: 'rare' }]],
])('makes the items of the card %j', (fields, items) => expect(cardItems(card(fields))).toMatchObject(items));

it('takes the copy of a card’s file for a card of its own, as the library does', async () => {
  const fs = new MemoryFS();
  await fs.writeText('S/cards/c.md', cardToMarkdown(card({ title: 'One' })));
  // Both files name the id `c`; the card must be told apart by its file name.
  await fs.writeText('S/cards/c 2.md', cardToMarkdown(card({ title: 'Two' })));
  const options = { known: new Map(), onDocument: () => {}, readNote: async () => undefined, pace: () => {} };
  const { items } = await setChunks(fs, 'S', options);
  expect(Object.fromEntries(items.map(({ card, title }) => [card, title]))).toEqual({ 'S/c': 'One', 'S/c 2': 'Two' });
});

it('takes pages without words as pictures, and keeps the end of a long page for keywords', () => {
  // Long numbers don't make the first page a text. The second has 110 × 49 + 4 = 5394 characters:
  // 4000 stay in `text`, and the rest goes to `extra`.
  const texts = ['only four words here, 1234567890 1234567890', `${`${long}\n`.repeat(110)}last`];
  const pages = texts.map((text, at) => ({ n: at + 1, text, w: 1, h: 1 }));
  const [picture, page, ...more] = pageItems(source('b.pdf'), { key: 'hash', pages });
  expect(picture).toMatchObject({ id: 'pimg:S/sources/b.pdf#1', key: 'hash#1', title: 'b' });
  expect([page!.id, page!.text.length, page!.extra!.slice(-4), more]).toEqual([
    'page:S/sources/b.pdf#2',
    4000,
    'last',
    [],
  ]);
});

it.each([
  [
    'n.md',
    `${long}\n# *One* ##\nshort\n## Two\n\`\`\`\n# no heading in here at all, just code\n\`\`\``,
    [undefined, 'Two'],
  ],
  ['n.TEX', `\\section*{One}\\label{a}\n${long}\n \\subsubsection{Two}\n${long}\n# no`, ['One', 'Two']],
  ['n.py', noteText('code', `# a comment\n${long}`), [undefined]],
])('cuts %s at its headings', (name, text, sections) => {
  const items = [...noteItems(source(name), text)];
  // `One` has too little text for an item of its own in the first case, and a `#` in a code block,
  // in TeX or in a program is no heading.
  expect(items.map(({ id, section }) => [id.slice(-2), section])).toEqual(sections.map((one, at) => [`#${at}`, one]));
  // The offsets must point into the very text that was passed in.
  for (const item of items) expect(text.slice(item.start, item.end).trim()).toBe(item.text);
});

it('keeps every item small, however odd the source', () => {
  // Two extremes: a heading of 16,000 characters, and 2000 sections far too short to stand alone.
  // None of the latter may be lost or parted from its heading.
  const glossary = Array.from({ length: 2000 }, (_, at) => `# term${at}\nmeans m${at}\n`).join('');
  const items = [...noteItems(source('n.md'), `# ${'endless '.repeat(2000)}\n${long}\n${glossary}`)];
  const texts = items.map(({ title, text, extra = '' }) => `${title}\n${text}\n${extra}`);
  expect(Math.max(...texts.map(({ length }) => length))).toBeLessThan(3000);
  expect(texts.join('').match(/term\d+\nmeans/g)).toHaveLength(2000);
});
