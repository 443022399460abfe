/*
 * Plays writes, removals and renames of a bot, mixed with edits by the user, in a real folder,
 * then rewinds the run and compares what is left. The bot's steps go through the ledger as the
 * application's do, while the user's go straight to the disk. Most calls make a new ledger over
 * the same records folder, so a rewind knows only what was saved. Plain files come first, then
 * maps and cards that refer to each other, then sources, pictures and whole collections.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { createUndoLedger } from './ledger.ts';

let folder = '';
const at = (...names: string[]) => join(folder, ...names);
const inLibrary = (path: string) => at('library', path);
/**
 * One object serves all the tests; beforeEach gives it the root of the new folder.
 */
const run = { runId: 'run-1', root: '' };
const big = 'x'.repeat(300_000);

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'undo-'));
  run.root = at('library');
  mkdirSync(run.root);
  onTestFinished(() => rmSync(folder, { recursive: true }));
});

const ledger = () => createUndoLedger(() => at('records'));
const put = (path: string, text: string) => {
  mkdirSync(dirname(inLibrary(path)), { recursive: true });
  writeFileSync(inLibrary(path), text);
};

/** Everything in the library, without the time in the names of the trash. */
function content(): Record<string, string> {
  // Only files are listed, so empty folders that a rewind leaves behind don't show in a
  // comparison.
  const files = readdirSync(run.root, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  return Object.fromEntries(
    files.map(({ parentPath, name }) => {
      const path = join(parentPath, name);
      // Turns ".trash/c 2026-12-01T08-00-00Z.md" into ".trash/c.md", since the time differs with
      // each run of the tests. The slice drops the root and the separator after it.
      return [path.slice(run.root.length + 1).replace(/ \d{4}-[^/]*Z/, ''), readFileSync(path, 'utf8')];
    }),
  );
}

/**
 * `more` is the text for 'write' and 'user' and the new path for 'rename'; 'remove' has none.
 */
type Step = [kind: 'write' | 'user' | 'remove' | 'rename', path: string, more?: string];

async function play(steps: Step[], undo = ledger()): Promise<void> {
  for (const [kind, path, more = ''] of steps) {
    // The ledger isn't told of this, so it can notice the user's edit only by comparing the file
    // with what the run left.
    if (kind === 'user') {
      put(path, more);
      continue;
    }
    // Must come before the file is touched, as it keeps the old state. A rename reports both its
    // paths, since it may also replace a file at the new one.
    const after = await undo.before(run, kind === 'rename' ? [path, more] : [path], kind === 'rename');
    if (kind === 'write') put(path, more);
    if (kind === 'remove') rmSync(inLibrary(path), { recursive: true });
    if (kind === 'rename') {
      mkdirSync(dirname(inLibrary(more)), { recursive: true });
      renameSync(inLibrary(path), inLibrary(more));
    }
    // Notes what the step left. Without it the run's own next write would meet a state that the
    // records don't know.
    await after();
  }
}

const before = { 'a.md': 'a', 'b.md': 'b', 'set/big.md': big, 'set/one.md': '1' };

// The columns are the steps, the content expected after the rewind, and the skipped paths. Where a
// renamed file was edited, both texts survive: after a.md became c.md and got "x", the old "a" is
// back at a.md and the "x" lies in the trash.
it.each<[string, Step[], Record<string, string>, string[]]>([
  [
    'new files',
    [
      ['write', 'new.md', 'n'],
      ['write', 'new.md', 'm'],
    ],
    before,
    [],
  ],
  [
    'changed files',
    [
      ['write', 'a.md', 'x'],
      ['write', 'set/big.md', 'x'],
      ['write', 'a.md', 'y'],
    ],
    before,
    [],
  ],
  [
    'a removed folder',
    [
      ['write', 'set/one.md', '2'],
      ['remove', 'set'],
    ],
    before,
    [],
  ],
  ['a set in the trash', [['rename', 'set', '.trash/set 1']], before, []],
  ['a rename over a file', [['rename', 'a.md', 'b.md']], before, []],
  [
    'an edit after a rename',
    [
      ['rename', 'a.md', 'c.md'],
      ['write', 'c.md', 'x'],
    ],
    { ...before, '.trash/c.md': 'x' },
    [],
  ],
  [
    'two renames',
    [
      ['rename', 'a.md', 'c.md'],
      ['rename', 'c.md', 'd.md'],
    ],
    { ...before, '.trash/d.md': 'a' },
    [],
  ],
  [
    'a rename over an edit',
    [
      ['write', 'b.md', 'x'],
      ['rename', 'a.md', 'b.md'],
    ],
    before,
    [],
  ],
  [
    'an edit, then a rename',
    [
      ['write', 'a.md', 'x'],
      ['rename', 'a.md', 'c.md'],
    ],
    { ...before, '.trash/c.md': 'x' },
    [],
  ],
  [
    "the user's later edit",
    [
      ['write', 'a.md', 'x'],
      ['user', 'a.md', 'mine'],
    ],
    { ...before, 'a.md': 'mine' },
    ['a.md'],
  ],
  [
    "the user's edit in between",
    [
      ['write', 'a.md', 'x'],
      ['user', 'a.md', 'mine'],
      ['write', 'a.md', 'mine x'],
    ],
    { ...before, 'a.md': 'mine x' },
    ['a.md'],
  ],
  [
    'a rename whose place is taken',
    [
      ['rename', 'a.md', 'c.md'],
      ['user', 'a.md', 'new'],
    ],
    { ...before, 'a.md': 'new', 'c.md': 'a' },
    ['a.md'],
  ],
])('takes back %s, and never what somebody else wrote', async (_name, steps, expected, skipped) => {
  for (const [path, text] of Object.entries(before)) put(path, text);
  await play(steps);
  expect((await ledger().rewind(run, () => {})).skipped).toEqual(skipped);
  expect(content()).toEqual(expected);
  // A second rewind has nothing more to restore, but it tries the skipped entries again and names
  // them again.
  expect(await ledger().rewind(run, () => {})).toEqual({ restored: [], skipped });
  expect(content()).toEqual(expected);
});

// The function that `before` returns is dropped here, which leaves the records as they are when
// the application ends between a write and its note. No fingerprint tells then what the run wrote.
it('takes back a card whose writing the end of the application cut off, unless somebody has edited it', async () => {
  const card = (more = '') => `---\nid: k\nkind: topic\ncreated: 2026-12-01T08:00:00.000Z\n${more}---\nTea\n`;
  // Differs from the other card by its `updated` line alone, and that is enough for it to be left
  // in place.
  const edited = card('updated: 2026-12-02T08:00:00.000Z\n');
  for (const [path, text] of [
    ['tea/cards/k1.md', card()],
    ['tea/cards/k2.md', edited],
  ] as const) {
    await ledger().before(run, [path], false);
    put(path, text);
  }
  expect(await ledger().rewind(run, () => {})).toEqual({ restored: ['tea/cards/k1.md'], skipped: ['tea/cards/k2.md'] });
  // The card taken back goes to the trash instead of being deleted.
  expect(content()).toEqual({ '.trash/k1.md': card(), 'tea/cards/k2.md': edited });
});

it.each([
  ['short', 'a'],
  ['long', big],
])('goes on keeping a %s text that an undo has left to the user, and brings it back once it may', async (_, text) => {
  put('a.md', text);
  await play([
    ['write', 'a.md', 'x'],
    ['user', 'a.md', 'x.'],
  ]);
  // The file holds "x." and the run left "x", so this rewind skips it and its entry stays open.
  await ledger().rewind(run, () => {});
  // An entry that was skipped still gives its former text; b.md was not touched by the run and
  // gives null.
  expect(await ledger().former(run, 'a.md')).toBe(text);
  expect(await ledger().former(run, 'b.md')).toBeNull();
  // The file is again what the run left, so the next rewind may replace it.
  put('a.md', 'x');
  expect(await ledger().rewind(run, () => {})).toEqual({ restored: ['a.md'], skipped: [] });
  expect(content()).toEqual({ 'a.md': text });
});

it('keeps the copy of what could not be put back, for the next try', async () => {
  put('set/big.md', big);
  await play([['remove', 'set']]);
  const copies = at('records', 'run-1', '0', 'set');
  // With the copy out of reach the folder can't be put back. That counts as failed, not as
  // skipped, and the entry must stay open for the second try.
  renameSync(copies, at('away'));
  expect(await ledger().rewind(run, () => {})).toEqual({ restored: [], skipped: [], failed: ['set'] });
  renameSync(at('away'), copies);
  expect(await ledger().rewind(run, () => {})).toEqual({ restored: ['set'], skipped: [] });
  expect(content()).toEqual({ 'set/big.md': big });
  // Once all the entries are done, the rewind removes the run's folder of copies.
  expect(existsSync(at('records', 'run-1'))).toBe(false);
});

it('brings back what was moved at the next try, when the first fails', async () => {
  put('set/a.md', 'a');
  await play([['rename', 'set/a.md', 'b.md']]);
  rmSync(inLibrary('set'), { recursive: true });
  // A file now stands where the folder "set" is needed, so set/a.md has no place to return to
  // until it is removed.
  put('set', 'in the way');
  expect(await ledger().rewind(run, () => {})).toEqual({ restored: [], skipped: [], failed: ['set/a.md'] });
  rmSync(inLibrary('set'));
  expect(await ledger().rewind(run, () => {})).toEqual({ restored: ['set/a.md'], skipped: [] });
  expect(content()).toEqual({ 'set/a.md': 'a' });
});

it('refuses a write when the records of the run can not be read', async () => {
  put('a.md', 'a');
  await play([['write', 'a.md', 'x']]);
  // Cuts the JSON short. The next `before` then rejects, and as play waits for it ahead of
  // writing, a.md keeps its "x".
  writeFileSync(at('records', 'run-1.json'), '{"entr');
  await expect(play([['write', 'a.md', 'y']])).rejects.toThrow();
  expect(content()).toEqual({ 'a.md': 'x' });
});

/** A map by its tree: "root a b/c" hangs a and b under the root, and c under b. */
function map(tree: string): string {
  const [root = '', ...rest] = tree.split(' ');
  // Follows one path downwards: ["b", "a"] gives a node for b whose only child is a node for a.
  const node = (path: string[]): object => ({
    node: `n-${path[0]}`,
    card: path[0],
    children: path.length > 1 ? [node(path.slice(1))] : [],
  });
  // The root's node is built like the others, then its empty children are replaced by one branch
  // for each further word.
  const all = { ...node([root]), children: rest.map((path) => node(path.split('/'))) };
  return JSON.stringify({ id: 'm', title: 'Map', root: all });
}
const mapFile = 'S/maps/m.map.json';
const card = (id: string, note = '') => `---\nid: ${id}\nkind: topic\ntitle: ${id}\n---\n\n${note}\n`;
const cardFile = (id: string) => `S/cards/${id}.md`;
/**
 * Puts the links in front of the first "title", so an id must not contain that word. `v` can name
 * a card too: with "S/kind" there, the card kind is expected to stay.
 */
const linking = (id: string, to: string, v = 'A') => card(id).replace('title', `links: [{to: ${to}, v: ${v}}]\ntitle`);
/**
 * The optional space lets it read JSON written with or without indentation. A missing file counts
 * as empty text and gives no ids.
 */
const idsIn = (text = '') => [...text.matchAll(/"card": ?"(\w+)"/g)].map(([, id]) => id);

// `places` are the cards that the map shows after the rewind, `cards` those whose files remain.
// They can differ: a card kept for somebody's link or another map may have its file without being
// on this map.
it.each<[string, Step[], places: string[], cards: string[], skipped: string[]]>([
  [
    'deleted cards with their places, beside what was hung up since',
    [
      ['write', mapFile, map('root')],
      ['remove', cardFile('old')],
      ['user', mapFile, map('root mine')],
      ['user', cardFile('mine'), card('mine')],
    ],
    ['root', 'mine', 'old'],
    ['mine', 'old', 'root'],
    [],
  ],
  [
    'deleted cards although the map changed between two writes',
    [
      ['write', mapFile, map('root')],
      ['remove', cardFile('old')],
      ['user', mapFile, map('root mine')],
      ['user', cardFile('mine'), card('mine')],
      ['write', cardFile('new'), card('new')],
      ['write', mapFile, map('root mine new')],
    ],
    ['root', 'mine', 'old'],
    ['mine', 'old', 'root'],
    [],
  ],
  [
    'all but a new card in which somebody has written',
    [
      ['write', cardFile('new'), card('new')],
      ['write', cardFile('other'), card('other')],
      ['write', mapFile, map('root old new other')],
      ['user', cardFile('new'), card('new', 'my words')],
    ],
    ['root', 'old', 'new'],
    ['new', 'old', 'root'],
    [cardFile('new')],
  ],
  [
    'no new card that another map shows',
    [
      ['write', cardFile('new'), card('new')],
      ['user', 'S/maps/b.map.json', map('new')],
    ],
    ['root', 'old'],
    ['new', 'old', 'root'],
    [cardFile('new')],
  ],
  [
    "no new card that another collection's map shows",
    [
      ['write', cardFile('new'), card('new')],
      ['user', 'T/maps/b.map.json', map('new').replace('"new"', '"S/new"')],
    ],
    ['root', 'old'],
    ['new', 'old', 'root'],
    [cardFile('new')],
  ],
  [
    'all but the new cards to which somebody has made a link, and what those link to',
    [
      ['write', cardFile('new'), linking('new', 'far')],
      ['write', cardFile('far'), card('far')],
      ['write', cardFile('kind'), card('kind')],
      ['write', cardFile('other'), linking('other', 'other2')],
      ['write', cardFile('other2'), linking('other2', 'other')],
      ['write', cardFile('root'), linking('root', 'other')],
      ['write', mapFile, map('root old new other')],
      ['user', 'T/cards/mine.md', linking('mine', 'S/new', 'S/kind')],
    ],
    ['root', 'old', 'new'],
    ['far', 'kind', 'new', 'old', 'root'],
    [cardFile('new'), cardFile('far'), cardFile('kind')],
  ],
])('takes back %s', async (_name, steps, places, cards, skipped) => {
  // The starting point of every case is a map with "old" under "root", neither of them made by the
  // run.
  for (const id of ['root', 'old']) put(cardFile(id), card(id));
  put(mapFile, map('root old'));
  await play(steps);
  expect((await ledger().rewind(run, () => {})).skipped).toEqual(skipped);
  // Sorted on both sides, so this checks which cards are on the map and not where they hang.
  expect(idsIn(content()[mapFile]).sort()).toEqual(places.toSorted());
  expect(readdirSync(inLibrary('S/cards')).sort()).toEqual(cards.map((id) => `${id}.md`));
});

const newMap = 'S/maps/new.map.json';
/**
 * The cards are written before the map that shows them, and all of it belongs to the run.
 */
const makeMap: Step[] = [
  ...['top', 'a', 'b'].map((id): Step => ['write', cardFile(id), card(id)]),
  ['write', newMap, map('top a b')],
];

// `left` serves twice, for the cards on the map and for the card files. Moving a card doesn't keep
// the map, but a new title does, and then its root card "top" stays with it.
it.each<[string, Step[], left: string[], skipped: string[]]>([
  ['only moved a card on it', [['user', newMap, map('top b/a')]], [], []],
  ['named it', [['user', newMap, map('top a b').replace('Map', 'My map')]], ['top'], [newMap]],
  [
    'hung a card below one of them',
    [
      ['user', cardFile('mine'), card('mine')],
      ['user', newMap, map('top a/mine b')],
    ],
    ['mine', 'top'],
    [newMap],
  ],
  [
    'changed it before the bot had done',
    [
      ['user', cardFile('mine'), card('mine')],
      ['user', newMap, map('top a b mine')],
      ['write', cardFile('c'), card('c')],
      ['write', newMap, map('top a b mine c')],
    ],
    ['mine', 'top'],
    [newMap],
  ],
  [
    'wrote in one of them',
    [
      ['user', cardFile('b'), card('b', 'my words')],
      ['user', newMap, map('top a/b')],
    ],
    ['b', 'top'],
    [cardFile('b'), newMap],
  ],
])(
  "takes a new map's cards back but for those that others need, after somebody %s",
  async (_, steps, left, skipped) => {
    await play([...makeMap, ...steps]);
    expect((await ledger().rewind(run, () => {})).skipped).toEqual(skipped);
    // When the map itself has been taken back there is no text to read, and the list is empty.
    expect(idsIn(content()[newMap]).sort()).toEqual(left);
    expect(readdirSync(inLibrary('S/cards')).sort()).toEqual(left.map((id) => `${id}.md`));
  },
);

it('takes a new map back once nobody has written in its cards any more', async () => {
  await play([...makeMap, ['user', cardFile('b'), card('b', 'my words')]]);
  await ledger().rewind(run, () => {});
  // The words in b keep b, the map that shows it and the map's root; a is gone.
  expect(Object.keys(content()).sort()).toEqual([cardFile('b'), cardFile('top'), newMap]);
  // Puts b back to what the bot wrote. Nothing holds the map any more, so the second rewind
  // removes all three files, and none of them goes to the trash.
  put(cardFile('b'), card('b'));
  expect((await ledger().rewind(run, () => {})).skipped).toEqual([]);
  expect(content()).toEqual({});
});

const otherMap = 'T/maps/b.map.json';
// A file that can't be parsed may still refer to a new card. Cutting the last three characters off
// the map leaves "S/a" readable, so a stays where it is. Where nothing can be told for sure, the
// cards go to the trash and can be fetched from there.
it.each<[string, path: string, string, left: string[]]>([
  [
    'a damaged map elsewhere names one of them',
    otherMap,
    map('x').replace('"x"', '"S/a"').slice(0, -3),
    ['.trash/b.md', cardFile('a')],
  ],
  ['a damaged map elsewhere may have shown any', otherMap, '', ['.trash/a.md', '.trash/b.md']],
  [
    'a damaged card may have links to any',
    'T/cards/c.md',
    '---\nid: c\nlinks: [{to: S/a, v: A\n---\n',
    ['.trash/a.md', '.trash/b.md'],
  ],
])('loses no new card for good while %s', async (_, path, damaged, left) => {
  put(path, damaged);
  await play(['a', 'b'].map((id) => ['write', cardFile(id), card(id)]));
  await ledger().rewind(run, () => {});
  expect(Object.keys(content()).sort()).toEqual([...left, path]);
});

// The run's own card is taken back in every case, so its references to the picture and the source
// don't count. What nobody else needs goes to the trash.
it.each<[string, Step[], left: string[]]>([
  ['nobody', [], ['.trash/d.pdf', '.trash/p.png']],
  [
    'a card that stays',
    [['user', cardFile('mine'), card('mine', '![](assets/p.png)')]],
    ['.trash/d.pdf', 'S/assets/p.png', cardFile('mine')],
  ],
  [
    'handwriting over it',
    [['user', 'S/sources/.d.pdf.ink', '{}']],
    ['.trash/p.png', 'S/sources/.d.pdf.ink', 'S/sources/d.pdf'],
  ],
  [
    'a copy of its card in another collection',
    [['user', 'T/cards/copy.md', card('copy').replace('title', 'origin: {set: S, source: sources/d.pdf}\ntitle')]],
    ['.trash/p.png', 'S/sources/d.pdf', 'T/cards/copy.md'],
  ],
])('leaves a new source or picture only to who needs it: %s', async (_, steps, left) => {
  // Refers to the picture in its text and to the PDF in its `source` line.
  const cites = card('a', '![](assets/p.png)').replace('title', 'source: sources/d.pdf\ntitle');
  await play([
    ['write', 'S/assets/p.png', 'p'],
    ['write', 'S/sources/d.pdf', 'd'],
    ['write', cardFile('a'), cites],
  ]);
  // These steps come after the run has written everything, and are the user's alone.
  await play(steps);
  await ledger().rewind(run, () => {});
  expect(Object.keys(content()).sort()).toEqual(left);
});

it('leaves a new card to a map that spells its collection as another disk does', async () => {
  // In NFD the "é" is two characters, in NFC one. The folder gets the first spelling and the map
  // the second, so comparing the strings as they stand would miss the reference.
  const [own, other] = ['NFD', 'NFC'].map((form) => 'Café'.normalize(form)) as [string, string];
  put('T/maps/b.map.json', map('x').replace('"x"', `"${other}/a"`));
  await play([['write', `${own}/cards/a.md`, card('a')]]);
  const left = [`${own}/cards/a.md`];
  // `used` names those skipped because something else still needs them; here it is the same card.
  expect(await ledger().rewind(run, () => {})).toEqual({ restored: [], skipped: left, used: left });
});

it('reads a map once for all the new cards that it takes back, however large it is', async () => {
  put(mapFile, map('root'));
  // Twenty new cards each raise the question whether a map shows them. Parsing the map anew for
  // each would give twenty readings instead of one.
  await play(Array.from({ length: 20 }, (_, at) => ['write', cardFile(`new${at}`), card(`new${at}`)]));
  const parse = vi.spyOn(JSON, 'parse');
  onTestFinished(() => parse.mockRestore());
  expect((await ledger().rewind(run, () => {})).restored).toHaveLength(20);
  // The records are parsed as JSON too, so only calls with exactly this map's text are counted.
  expect(parse.mock.calls.filter(([text]) => text === map('root'))).toHaveLength(1);
});

// The user's change is only in `opened`, from "1" to "2", and that alone doesn't keep the
// collection. A card of the user's in it does.
it.each([
  [true, []],
  [false, ['S/.set.json']],
])('takes a new collection back that was only looked at: %s', async (onlyOpened, skipped) => {
  await play([
    ['write', 'S/.set.json', '{"name":"S","opened":"1"}'],
    ['user', 'S/.set.json', '{"name":"S","opened":"2"}'],
  ]);
  if (!onlyOpened) put(cardFile('mine'), card('mine'));
  expect((await ledger().rewind(run, () => {})).skipped).toEqual(skipped);
});

// The journal is written and removed around the rename, so it has entries of its own. They must
// not show among the restored paths: only the folder is named.
it('tells nothing of how the library notes its moves', async () => {
  put('S/sources/Old/a.md', 'a');
  await play([
    ['write', 'S/.moving.json', '[]'],
    ['rename', 'S/sources/Old', 'S/sources/New'],
    ['remove', 'S/.moving.json'],
  ]);
  expect(await ledger().rewind(run, () => {})).toEqual({ restored: ['S/sources/Old'], skipped: [] });
  expect(content()).toEqual({ 'S/sources/Old/a.md': 'a' });
});

it('never moves one file over another for a rename that failed', async () => {
  put('a.md', 'a');
  put('b.md', 'b');
  // Announces a rename that never takes place, so both files are still there. Moving b.md back to
  // a.md on the strength of the entry alone would destroy the text "a".
  await ledger().before(run, ['a.md', 'b.md'], true);
  expect((await ledger().rewind(run, () => {})).restored).toEqual([]);
  expect(content()).toEqual({ 'a.md': 'a', 'b.md': 'b' });
});
