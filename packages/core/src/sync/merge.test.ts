/*
 * Checks what becomes of a file that two devices have changed, by giving `mergeSyncedFile` a base
 * and both sides. The helper `merge` turns contents into bytes and the result back into text, so
 * each case can be written as plain strings or objects. A string means a whole merge, `partial`
 * one in which something of a side found no place, and null that the file can't be merged. The
 * cases go from plain text and cards to chats, maps, sets, boards, the library's order and claims
 * on bots.
 */
import { expect, it } from 'vitest';
import { type CardPart, cardToMarkdown, parseCard } from '../formats/index.ts';
import { citesAnew, mergeSyncedFile, needsBase } from './merge.ts';

const bytes = (content: string | object) =>
  content instanceof Uint8Array
    ? content
    : new TextEncoder().encode(typeof content === 'string' ? content : JSON.stringify(content));
/**
 * Without `ignoreBOM` the decoder would swallow a byte-order mark, and a merge that lost it would
 * still pass.
 */
const text = (data: Uint8Array) => new TextDecoder('utf-8', { ignoreBOM: true }).decode(data);

/**
 * A null base stands for a first sync, where no agreed version is known; it is handed on as null,
 * not as empty bytes.
 */
function merge(path: string, base: string | object | null, mine: string | object, theirs: string | object) {
  const merged = mergeSyncedFile(path, bytes(mine), bytes(theirs), false, base === null ? null : bytes(base));
  return merged instanceof Uint8Array ? text(merged) : merged && { partial: text(merged.data) };
}

/**
 * Only the day of `updated` varies in the head besides the title, so two edited cards always
 * differ in that line too. The merge must settle it by the later day: 2 and 3 give 3.
 */
const card = (day: number, title: string, note: string) =>
  `---\nid: c\nkind: topic\ntitle: ${title}\ncreated: 2026-01-01\nupdated: 2026-01-0${day}\n---\n\n${note}\n`;
/**
 * The mark, the remarks, the quotes, the order of fields and the CRLF line ends must all survive a
 * merge, as the expected card is built here too.
 */
const foreignCard = (day: number, title: string, note: string) =>
  `\ufeff---\n# mine\nupdated: 2026-01-0${day}\ntitle: "${title}"\n# its id\nid: c\n---\n${note}`.replaceAll(
    '\n',
    '\r\n',
  );
/**
 * Not valid UTF-8: 0xd6 calls for a continuation byte, which 0xd0 is not. Merged as text, it would
 * come back damaged.
 */
const GB18030 = new Uint8Array([0xd6, 0xd0, 10, 97, 10, 98]);

// Each row holds a name, the path, the base, mine, theirs and the expected result. In the row with
// one clashing line, `mine` wins the first line while the untouched third still takes `C` from
// theirs, hence a partial result. In the practice log, the entry 1 that one side dropped stays
// away, and 3 and 4, added apart, are both kept in order.
it.each([
  ['other lines, with a byte-order mark', 'a.md', '\ufeffa\nb\nc', '\ufeffA\nb\nc', '\ufeffa\nb\nC', '\ufeffA\nb\nC'],
  ['one line', 'a.md', 'a\nb\nc', 'mine\nb\nc', 'theirs\nb\nC', { partial: 'mine\nb\nC' }],
  ['a journal without a base', 'a.md', null, 'a\n', 'a\nb\n', 'a\nb\n'],
  [
    'the practice log of two computers that take each other for one',
    'S/practice/log-a.jsonl',
    '{"t":1}\n{"t":2}\n',
    '{"t":1}\n{"t":2}\n{"t":3}\n',
    '{"t":2}\n{"t":4}\n',
    '{"t":2}\n{"t":3}\n{"t":4}\n',
  ],
  ['two endings without a base', 'a.md', null, 'a\nc', 'a\nb', null],
  ['another encoding', 'a.txt', 'x\na\nb', GB18030, 'x\na\nB', null],
  ['a card', 'S/cards/c.md', card(1, 'T', 'n'), card(2, 'New', 'n'), card(3, 'T', 'more'), card(3, 'New', 'more')],
  [
    'a new card, of which each side makes the first edit',
    'S/cards/c.md',
    card(1, 'T', 'n').replace(/updated.*\n/, ''),
    card(2, 'New', 'n'),
    card(3, 'T', 'n').replace('\n---\n\n', '\nmood: x\n---\n\n'),
    card(3, 'New', 'n').replace('\n---\n\n', '\nmood: x\n---\n\n'),
  ],
  [
    'a card that an editor has saved with the line ends of Windows',
    'S/cards/c.md',
    card(1, 'T', 'n'),
    card(2, 'New', 'n').replaceAll('\n', '\r\n'),
    card(3, 'T', 'more'),
    card(3, 'New', 'more'),
  ],
  [
    'a card whose head another program has written in its own order',
    'S/cards/c.md',
    foreignCard(1, 'T', 'n'),
    foreignCard(2, 'New', 'n'),
    foreignCard(3, 'T', 'more'),
    foreignCard(3, 'New', 'more'),
  ],
  [
    'a card to which each side has given a title in another place',
    'S/cards/c.md',
    '---\n# mine\nid: c\nmood: x\nkind: topic\n---\nn',
    '---\n# mine\nid: c\ntitle: One\nmood: x\nkind: topic\n---\nn',
    '---\n# mine\nid: c\nmood: x\nkind: topic\ntitle: Other\n---\nn',
    null,
  ],
  ['JSON', 'a.json', '[\n1,\n2,\n3]', '[\n0,\n2,\n3]', '[\n1,\n2,\n4]', null],
  ['broken ink', 'a.inkcanvas', null, '{"ink":[]}', '{"ink":[', null],
])('merges %s', (_, path, base, mine, theirs, merged) => {
  expect(merge(path, base, mine, theirs)).toEqual(merged);
});

const passage = (name: string, text = name): CardPart => ({ source: `sources/${name}.md`, excerpt: text });
const merged = (...parts: CardPart[]) =>
  cardToMarkdown({ id: 'c', set: 'S', kind: 'topic', note: 'Mine', tags: [], created: '2026-01-01', parts });

/**
 * Leaves source and excerpt open, so that a card without a passage can be made as well.
 */
const quoting = (source?: string, excerpt?: string, note = 'n') =>
  cardToMarkdown({ id: 'c', set: 'S', kind: 'excerpt', source, excerpt, note, tags: [], created: '2026-01-01' });

// An excerpt is only true of its own source. Merged line by line, the first row could pair
// `renamed.md` with the words `from b`. One side is therefore kept whole, named in the last
// column, and the result is partial because the other side's change is left out.
it.each([
  ['the former one has a new name', quoting('a.md'), quoting('renamed.md'), quoting('b.md', 'from b'), 'theirs'],
  [
    'the card had another passage before',
    quoting('b.md', 'from b'),
    quoting('b.md', 'from b', 'm'),
    quoting('a.md', '', 'o'),
    'mine',
  ],
  ['the card had none before', quoting(), quoting(undefined, '', 'm'), quoting('a.md', 'from a', 'o'), 'mine'],
])('leaves a passage its source where %s on the other device', (_, base, mine, theirs, kept) => {
  expect(merge('S/cards/c.md', base, mine, theirs)).toEqual({ partial: kept === 'mine' ? mine : theirs });
});

it('tells which passages of a card cite another source than before', () => {
  const [a, b] = [passage('a'), passage('b')];
  // The words of b under the source of a: this is the one case that counts. A passage that is
  // gone, or new words from a source already cited, does not.
  const moved = { ...b, source: a.source };
  const isAnew = (now: CardPart[], before: CardPart[]) => citesAnew(bytes(merged(...now)), bytes(merged(...before)));
  expect([isAnew([a, moved], [a, b]), isAnew([b], [a, b]), isAnew([a, passage('a', 'more')], [a, b])]).toEqual([
    true,
    false,
    false,
  ]);
});

// Mine has dropped passage a in each case. It stays away when theirs adds c or edits b, but comes
// back when theirs has edited a itself, since removing it would lose that edit.
it('keeps the merged passages of a card apart where one device splits one off', () => {
  const [a, b, c] = [passage('a'), passage('b'), passage('c')];
  for (const [theirs, both] of [
    [
      [a, b, c],
      [b, c],
    ],
    [[a, passage('b', 'new')], [passage('b', 'new')]],
    [
      [passage('a', 'new'), b],
      [passage('a', 'new'), b],
    ],
  ] as const) {
    const card = parseCard(merge('S/cards/c.md', merged(a, b), merged(b), merged(...theirs)) as string, 'S');
    expect(card).toMatchObject({ note: 'Mine', parts: both });
  }
});

const said = (...texts: string[]) => texts.map((text, at) => ({ role: at % 2 ? 'assistant' : 'user', text }));
/**
 * The system entry carries the date and so differs on each device, as real instructions do. The
 * merge has to overlook that when it checks that both histories begin alike.
 */
const chat = (updated: string, texts: string[], fields = {}) => ({
  ...{ id: 'c', title: 'T', updated, messages: said(...texts) },
  transcript: [
    { role: 'system', content: `Today is the ${updated}` },
    ...texts.map((text, at) => ({ role: at % 2 ? 'assistant' : 'user', content: [{ type: 'text', text }] })),
  ],
  ...fields,
});
const BEGUN = ['one', 'first'];
/**
 * A call without its result: a question put after it would not be accepted by a model.
 */
const CALL = { role: 'assistant', content: [{ type: 'toolCall', id: 't' }] };

it.each([
  ['both went on', chat('3', [...BEGUN, 'late', 'answer']), [...BEGUN, 'two', 'second', 'late', 'answer']],
  ['one was rewound', chat('3', ['one', 'other']), null],
  ['one still waits for a tool', chat('3', [...BEGUN, 'late', ''], { transcript: [CALL] }), null],
  ['an outside program goes on with one', chat('3', [...BEGUN, 'late', 'answer'], { harness: { shell: 's' } }), null],
])('joins a conversation only where %s', (_, theirs, texts) => {
  // Mine rested earlier, at 2 against 3, so its words come first. Only mine changed the title, so
  // `New` must outlive the later side.
  const mine = chat('2', [...BEGUN, 'two', 'second'], { title: 'New' });
  const merged = merge('S/.ai/chats/c.json', chat('1', BEGUN), mine, theirs);
  const joined = merged && JSON.parse(merged as string);
  const loose = { transcript: expect.any(Array), updated: expect.any(String) };
  expect(joined).toEqual(texts && { ...chat('3', texts, { title: 'New' }), ...loose });
  // The joined file needs a time later than both sides, so that open windows notice it. Where
  // nothing was joined, this holds by itself.
  expect(joined?.updated).not.toBe('3');
  // The first entry is skipped because the merge takes it from the base, with the date 1.
  if (texts) expect(joined.transcript.slice(1)).toEqual(chat('3', texts).transcript.slice(1));
});

// `taken` is in the base but no longer in mine, so one device has dealt with it and it must not
// run again. `old` still waits on both, and the other two are new on one side. Without `auto`
// these would be messages of a person, and such a chat isn't joined.
it('keeps the reports of both devices waiting in a joined conversation, but none that one has taken', () => {
  const queued = (...ids: string[]) => ({ queued: ids.map((id) => ({ id, auto: true })) });
  const base = chat('1', BEGUN, queued('taken', 'old'));
  const mine = chat('2', [...BEGUN, 'two', 'second'], queued('old', 'mine'));
  const theirs = chat('3', [...BEGUN, 'late', 'answer'], queued('taken', 'old', 'theirs'));
  expect(JSON.parse(merge('S/.ai/chats/c.json', base, mine, theirs) as string)).toMatchObject(
    queued('old', 'mine', 'theirs'),
  );
});

it('keeps the nodes that both devices added to a map', () => {
  const map = (...ids: string[]) => ({
    id: 'm',
    title: 'M',
    root: { node: 'r', card: 'r', children: ids.map((id) => ({ node: id, card: id, children: [] })) },
  });
  const merged = JSON.parse(
    merge('S/maps/m.map.json', map('a', 'b'), map('b', 'a', 'c'), map('a', 'b', 'd')) as string,
  );
  // Sorted, because both sides have put the nodes in different orders and only their presence
  // matters.
  expect(merged.root.children.map(({ node }: { node: string }) => node).sort()).toEqual(['a', 'b', 'c', 'd']);
});

it('makes no conflict of a set that both devices opened, but of one that both renamed', () => {
  const base = { name: 'S', created: '1', opened: '1' };
  const mine = { ...base, opened: '3', sourceAdded: { a: '2' } };
  const theirs = { ...base, name: 'New', opened: '2', sourceAdded: { b: '2' } };
  const both = { ...theirs, opened: '3', sourceAdded: { a: '2', b: '2' } };
  expect(JSON.parse(merge('S/.set.json', base, mine, theirs) as string)).toEqual(both);
  // Both names differ from the base and from each other, so one can't be kept.
  expect(merge('S/.set.json', base, { ...mine, name: 'Mine' }, theirs)).toHaveProperty('partial');

  // Two sets that were made apart, each with a book of the same name.
  const [early, late] = ['2026-01-01T10:00:00.000Z', '2026-01-02T10:00:00.000Z'];
  const set = (time: string, folder: string) => ({
    name: 'S',
    created: time,
    opened: time,
    sourceAdded: { 'book.pdf': time },
    sourceFolders: [folder],
  });
  // Without a base the earlier `created` wins, but the later `opened` and time of the book, and
  // the folders of both are joined.
  expect(JSON.parse(merge('S/.set.json', null, set(late, 'a'), set(early, 'b')) as string)).toEqual({
    ...set(late, 'a'),
    created: early,
    sourceFolders: ['a', 'b'],
    // Of the two, cards would not know which one this is.
    sourceIds: { [late]: '' },
  });
  // One book that came to each from the same set.
  const known = (time: string) => ({ ...set(time, 'a'), sourceIds: { [time]: 'book' } });
  // Both sides agree on the id, so it stays, under the time that `sourceAdded` keeps.
  expect(JSON.parse(merge('S/.set.json', null, known(late), known(early)) as string).sourceIds).toEqual({
    [late]: 'book',
  });
});

it.each([
  ['both typed', 'one 2', '1 two', '1 2'],
  ['one typed and the other moved it later', 'one two three', 'one two', 'one two three'],
])('keeps the words in a note on a board where %s', (_, mine, theirs, both) => {
  // Theirs is the later version with 3, and the merged words differ from it, so the note must end
  // at 4: open windows only take a later one.
  const board = (text: string, updatedAt: number) => ({ ink: [], items: [{ id: 'n', updatedAt, data: { text } }] });
  const merged = merge('S/b.inkcanvas', board('one two', 1), board(mine, 2), board(theirs, 3));
  expect(JSON.parse(merged as string).items).toEqual(board(both, 4).items);
});

it('joins what two devices drew on one canvas, empty or not, but not two canvases of one name', () => {
  const canvas = (...ids: string[]) => ({ ink: ids.map((id) => ({ id, pts: [0, 0, 1, 1] })) });
  const ids = (merged: unknown) =>
    merged &&
    JSON.parse(merged as string)
      .ink.map(({ id }: { id: string }) => id)
      .sort();
  const path = 'S/c.inkcanvas';
  // An empty canvas has no ids to compare, so only a base can tell one canvas drawn on twice from
  // two separate ones.
  expect(needsBase(path, bytes(canvas()))).toBe(true);
  expect(ids(merge(path, canvas(), canvas('a'), canvas('b')))).toEqual(['a', 'b']);
  // The shared stroke x proves that it is one canvas. In the next case x counts even though theirs
  // has deleted it, and it stays deleted.
  expect(ids(merge(path, null, canvas('x', 'a'), canvas('x', 'b')))).toEqual(['a', 'b', 'x']);
  expect(ids(merge(path, null, canvas('x'), { ...canvas('b'), deleted: { x: 1 } }))).toEqual(['b']);
  expect(merge(path, null, canvas('a'), canvas('b'))).toBeNull();
});

// Mine moves b into a, theirs moves d from a to c. Both moves hold, and neither set may show up
// twice. Without a base nothing counts as removed, so both orders are joined, mine first.
it('keeps the nesting of sets from both devices, also at a first sync', () => {
  const lib = (order: string[], kids: object) => ({ v: 2, order, kids, groups: [] });
  const base = lib(['a', 'b', 'c'], { a: ['d'] });
  const [mine, theirs] = [lib(['a', 'c'], { a: ['d', 'b'] }), lib(['a', 'b', 'c'], { c: ['d'] })];
  expect(JSON.parse(merge('.library.json', base, mine, theirs) as string)).toEqual(
    lib(['a', 'c'], { a: ['b'], c: ['d'] }),
  );
  expect(JSON.parse(merge('.library.json', null, lib(['new'], {}), base) as string)).toEqual(
    lib(['new', 'a', 'b', 'c'], { a: ['d'] }),
  );
});

it('lets the newest claim on a bot stand alone', () => {
  const claim = (id: string, epoch: number) => ({ id, name: id, epoch });
  const path = '.bots/b_1/host.json';
  // The highest epoch wins whole: 3 beats 2, and no field of the other claim is mixed in.
  expect(JSON.parse(merge(path, claim('a', 1), claim('b', 3), claim('c', 2)) as string)).toEqual(claim('b', 3));
  // Two computers that have claimed it at once agree.
  for (const both of [
    [claim('b', 2), claim('c', 2)],
    [claim('c', 2), claim('b', 2)],
  ] as const)
    expect(JSON.parse(merge(path, claim('a', 1), ...both) as string)).toEqual(claim('b', 2));
});
