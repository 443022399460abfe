/*
 * Pins the file format of cards from both sides: the exact text that a card is written as, and the
 * card that a text is read as. Cards are built with the same defaults throughout, so a case states
 * only the fields it is about. Several cases write a card and read it back, since a value may look
 * right in the file and still return changed.
 */
import { describe, expect, it } from 'vitest';
import type { Card } from './card.ts';
import { cardToMarkdown, parseCard } from './card-file.ts';

const created = '2026-01-05T09:30:00.000Z';
const card = (fields: Partial<Card>): Card => ({
  id: 'k1',
  set: 'S',
  kind: 'topic',
  note: '',
  tags: [],
  created,
  ...fields,
});

describe('cardToMarkdown', () => {
  it('writes a bare card as three lines and an empty body', () => {
    const bare = card({ links: [], attrs: {}, extra: {} });
    // Empty lists and records leave no key, and neither does the set. After the closing fence come
    // a blank line, the empty note and the final line end.
    expect(cardToMarkdown(bare)).toBe(`---\nid: k1\nkind: topic\ncreated: ${created}\n---\n\n\n`);
  });

  it('writes front matter and body in their order', () => {
    const anchor = { type: 'media', t: 1.5 } as const;
    // The fields are given out of order on purpose, as the writer sets the order and puts `extra`
    // last. In set S, `S/k2` shortens to `k2` while `T/k3` stays whole. The second part has only
    // an excerpt, which goes to the body, so `{}` keeps its place in the list.
    const file = cardToMarkdown(
      card({
        extra: { layout: 'wide' },
        note: 'My *note*',
        excerpt: 'a\n\nb',
        image: 'assets/p.png',
        anchor,
        parts: [{ image: 'assets/q.png', anchor }, { excerpt: 'second' }],
        links: [
          { to: 'S/k2', v: 'C' },
          { to: 'T/k3', v: 'S/k4', st: 'early' },
        ],
        relation: true,
        updated: created,
        title: `a ${'long '.repeat(30)}title`,
      }),
    );
    expect(file).toBe(`---
id: k1
kind: topic
title: a ${'long '.repeat(30)}title
anchor:
  type: media
  t: 1.5
image: assets/p.png
parts:
  - image: assets/q.png
    anchor:
      type: media
      t: 1.5
  - {}
links:
  - to: k2
    v: C
  - to: T/k3
    v: k4
    st: early
relation: true
created: ${created}
updated: ${created}
layout: wide
---

> a
>
> b

![](../assets/p.png)

<!-- part 1 -->

![](../assets/q.png)

<!-- part 2 -->
> second

My *note*
`);
  });
});

// A carriage return has to be written as an escape, because a raw one in the head would be dropped
// when line ends are evened out.
it.each([' \n', 'a\n\n', `end\r\n \n\n${'long '.repeat(9)}`])(
  'keeps the white space of %j in front matter',
  (layout) => {
    expect(parseCard(cardToMarkdown(card({ extra: { layout } })), 'S')?.extra).toEqual({ layout });
  },
);

describe('parseCard', () => {
  // `head` must be empty or end with a line end, since `created` follows it directly.
  const file = (head: string, body: string) => `---\nid: k1\n${head}created: ${created}\n---\n\n${body}\n`;

  it.each([
    ['a topic’s note may open with a quote', 'kind: topic\n', undefined, '> said\n\nmine'],
    ['a cut passage opens with its excerpt', 'kind: excerpt\n', 'said', 'mine'],
    ['so does what names a source', 'kind: topic\nsource: sources/a.pdf\n', 'said', 'mine'],
  ])('%s', (_, head, excerpt, note) => {
    expect(parseCard(file(head, '> said\n\nmine'), 'S')).toMatchObject(excerpt ? { excerpt, note } : { note });
  });

  it('reads files that other programs saved', () => {
    const edited = file('kind: topic\ntitle: 1.10\ntags: one # mine\nphone: 12345678901234567890\n', 'line\nline');
    // The fences get their trailing blank first; once the line ends are changed, `---\n` would no
    // longer match.
    const read = parseCard(`\ufeff${edited.replaceAll('---\n', '--- \n').replaceAll('\n', '\r\n')}`, 'S');
    expect(read).toMatchObject({ title: '1.10', tags: ['one'], note: 'line\nline' });
    expect(read?.extra).toEqual({ phone: '12345678901234567890' });
  });

  it.each(['Sleep: a summary', 'Why:', '[draft] plan', '*now*', '"Sleep" and more', '@home', "it: can't # be"])(
    'takes the unquoted title %s as it stands',
    (title) => {
      const written = `kind: topic\ntitle: ${title}\ntags: [a, b]\nmood: so: so\nattrs:\n  x: 1\n`;
      const read = parseCard(file(written, 'line'), 'S');
      expect(read).toEqual(card({ title, tags: ['a', 'b'], attrs: { x: 1 }, extra: { mood: 'so: so' }, note: 'line' }));
      expect(parseCard(cardToMarkdown(read!), 'S')).toEqual(read);
    },
  );

  it('reads a head in which only some lines end as on Windows', () => {
    const card = { id: 'k1', excerpt: 'said', parts: [{ excerpt: 'more' }], note: 'mine' };
    const own = file('kind: topic\nparts:\n  - {}\n', '> said\n\n<!-- part 1 -->\n> more\n\nmine');
    // These eight run from the opening fence to the blank line below the closing one.
    const ends = [...own.matchAll(/\n/g)].map(({ index }) => index).slice(0, 8);
    for (const end of ends) expect(parseCard(`${own.slice(0, end)}\r${own.slice(end)}`, 'S')).toMatchObject(card);
  });

  it('keeps text that was put between the parts', () => {
    const body = '> said\n\nbetween\n\n<!-- part 1 -->\n> more\n\nafter';
    expect(parseCard(file('kind: topic\nparts:\n  - {}\n', body), 'S')).toMatchObject({
      excerpt: 'said',
      parts: [{ excerpt: 'more' }],
      note: 'between\n\nafter',
    });
  });

  // The unclosed anchor stays an error because missing quotes are supplied only for keys that hold
  // no structure.
  it.each([
    '',
    'plain text',
    '---\nid: k1\nkind: topic',
    '---\nkind: topic\n---\n',
    '---\nid: ../../other\nkind: topic\n---\n',
    '---\nid: k1\nanchor: {type: doc\n---\n',
    '---\n- a list\n---\n',
  ])('finds no card in %j', (text) => {
    expect(parseCard(text, 'S')).toBeNull();
  });
});
