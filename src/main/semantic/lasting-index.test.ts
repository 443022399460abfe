/*
 * Runs the word index on sandboxed library files and a SQLite file, through restarts, edits,
 * deletions and damage. Every `open` after one `setUp` uses the same database file, so closing and
 * opening again stands for a restart. A change on disk counts only after `update`; until then
 * `find` goes by the rows stored before.
 */
import { rmSync, writeFileSync } from 'node:fs';
import { DatabaseSync } from 'node:sqlite';
import { expect, it, onTestFinished, vi } from 'vitest';
import { createSandbox } from '../../../tests/harness/index.ts';
import { lastingIndex } from './lasting-index.ts';
import { libraryFiles } from './library-files.ts';

const card = (id: string, note: string) => `---\nid: ${id}\ntitle: Card\n---\n\n${note}\n`;

function setUp(files: Record<string, string>) {
  const sandbox = createSandbox();
  const write = (more: Record<string, string>) =>
    sandbox.write(Object.fromEntries(Object.entries(more).map(([path, text]) => [`data/Library/${path}`, text])));
  // `updateSet` takes a folder whose set file is missing or empty for no set, and drops its words.
  write({ 'A/.set.json': '{}', 'B/.set.json': '{}', ...files });
  const place = sandbox.path('words.db');
  return {
    ...{ place, write },
    remove: (path: string) => rmSync(sandbox.path('data/Library', path), { recursive: true }),
    open(identity = 'library', readDocument = () => Promise.reject()) {
      const ports = { files: libraryFiles(sandbox.library), identity, readDocument };
      const index = lastingIndex(place, ports);
      onTestFinished(index.close);
      return {
        ...index,
        find: async (query: string, options = {}) =>
          (await index.search(query, { k: 9, ...options })).map(({ id }) => id),
      };
    },
  };
}

const FILES = {
  'A/cards/a.md': card('a', 'apple tree 苹果树'),
  'A/cards/b.md': card('b', 'apple'),
  'A/sources/n.md': 'An apple a day keeps the doctor away, they say.',
  'B/cards/c.md': card('c', 'plum'),
};

it('finds after a restart what was known, then what has changed, and nothing that is gone', async () => {
  const { open, write, remove } = setUp(FILES);
  const first = open();
  expect(await first.find('apple')).toEqual([]);
  await first.update();
  // Card a has both words, so its summed weights are doubled; the others have one word each, and
  // equal scores go by item id.
  expect(await first.find('apple tree')).toEqual(['card:A/a#0', 'card:A/b#0', 'src:A/sources/n.md#0']);
  // A letter that the database doesn't know yet, and signs that mean something to it.
  for (const odd of ['a𞓐b', '"', 'c++ OR (', '^a:b*']) await first.find(odd).catch(() => []);
  // No text has `docto` as a word, but its five letters reach `PREFIX`, so it is looked up as a
  // beginning and finds "doctor".
  expect([await first.find('苹果'), await first.find('docto')]).toEqual([['card:A/a#0'], ['src:A/sources/n.md#0']]);
  expect([await first.find('apple', { cards: true }), await first.find('apple', { set: 'B' })]).toEqual([
    ['card:A/a#0', 'card:A/b#0'],
    [],
  ]);
  first.close();

  const later = open();
  write({ 'A/cards/b.md': card('b', 'quince'), 'B/cards/d.md': card('d', 'apple') });
  remove('A/sources/n.md');
  // Card b still comes up by its old word, since only its place is stored; the removed note is
  // skipped when its text can't be read, and d has no rows yet.
  expect(await later.find('apple')).toEqual(['card:A/a#0', 'card:A/b#0']);
  await later.update();
  expect([await later.find('apple'), await later.find('quince')]).toEqual([
    ['card:A/a#0', 'card:B/d#0'],
    ['card:A/b#0'],
  ]);
  remove('B');
  await later.update(['B']);
  expect([await later.find('plum'), await later.find('apple')]).toEqual([[], ['card:A/a#0']]);
});

it('begins anew where its file is damaged or of another library', async () => {
  const { open, place } = setUp(FILES);
  const first = open();
  await first.update();
  first.close();
  const other = open('other');
  expect(await other.find('apple')).toEqual([]);
  await other.update();
  other.close();
  writeFileSync(place, 'x'.repeat(9000));
  const damaged = open('other');
  await damaged.update();
  expect(await damaged.find('plum')).toEqual(['card:B/c#0']);
  damaged.close();

  const file = new DatabaseSync(place, { defensive: false });
  // Version and origin stay intact, so opening succeeds and the damage shows only in a query. That
  // search fails once, while `using` puts an empty index in place for the next `update` to fill.
  file.exec('delete from words_data where id > 10');
  file.close();
  const partly = open('other');
  await expect(partly.find('plum')).rejects.toThrow('malformed');
  await partly.update();
  expect(await partly.find('plum')).toEqual(['card:B/c#0']);
});

it('follows a set that is edited while all are still being looked at', async () => {
  const index = setUp(FILES).open();
  // Run side by side, two updates would insert the same paths, which the unique column refuses;
  // the queue prevents that.
  expect(await Promise.all([index.update(), index.update(['A']), index.update(['A'])])).toEqual([true, true, true]);
  expect([await index.find('apple tree'), await index.find('plum')]).toEqual([
    ['card:A/a#0', 'card:A/b#0', 'src:A/sources/n.md#0'],
    ['card:B/c#0'],
  ]);
});

it('finds what was written while its set was being read', async () => {
  const { open, write } = setUp({ ...FILES, 'A/sources/long.pdf': '' });
  const start = Date.now();
  const clock = vi.spyOn(Date, 'now');
  onTestFinished(() => clock.mockRestore());
  const index = open('library', () => {
    write({ 'A/cards/b.md': card('b', 'quince') });
    // The stamp is judged by the time at which reading began, so b's later change leaves it empty
    // and the second update reads b again. Judged by this later clock, the new file's stamp would
    // be stored with the old words.
    clock.mockReturnValue(start + 60_000);
    return Promise.reject();
  });
  await index.update();
  await index.update();
  expect(await index.find('quince')).toEqual(['card:A/b#0']);
});
