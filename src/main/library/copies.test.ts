/*
 * Builds small libraries on disk, has `compare` look for copies among them and checks the marks
 * that come of it. An empty mark means that a library counts as the first of its kind. A second
 * `createCopies` on the same file stands for a restart. All tests share one folder, so their
 * libraries and files need different names.
 */
import { cpSync, mkdirSync, mkdtempSync, renameSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { createCopies } from './copies.ts';

const folder = mkdtempSync(join(homedir(), 'copies-'));
const place = (name: string) => join(folder, name);

/**
 * The chats have the same name and id everywhere, but `created` differs by library. So only copied
 * files count as the same conversation.
 */
function libraryWith(name: string, ...chats: string[]): string {
  mkdirSync(join(place(name), 'Set/.ai/chats'), { recursive: true });
  for (const chat of chats)
    writeFileSync(join(place(name), 'Set/.ai/chats', chat), `{"id":"a","created":"in ${name}"}`);
  return place(name);
}

it('tells a library from its copies, also from one that was filled later, and knows both again after a restart', async () => {
  const [own, other, copy, late] = [
    libraryWith('own', 'a.json'),
    libraryWith('other', 'a.json'),
    place('copy'),
    libraryWith('late'),
  ];
  cpSync(own, copy, { recursive: true });
  const file = () => place('libraries.json');
  const copies = createCopies(file);
  for (const [present, next] of [
    [own, other],
    [other, own],
    [own, late],
    [late, own],
    [own, copy],
  ] as const)
    await copies.compare(present, next);
  // The libraries became known in the order own, other, late, copy, so the copy, at index 3, gets
  // "~3".
  const marks = [own, other, late, copy].map(copies.markOf);
  expect(marks).toEqual(['', '', '', expect.stringMatching(/^~\d+$/)]);

  // Now `late` holds the chat of `own` too. It became known later, at index 2, so it is the one
  // that gets a new mark.
  cpSync(own, late, { recursive: true });
  await copies.compare(late, own);
  renameSync(copy, place('moved'));
  const again = createCopies(file);
  // The new path is not in the file, so the moved copy is found by the identity of its folder.
  expect([own, other, place('moved')].map(again.markOf)).toEqual(['', '', marks[3]]);
  expect(['', marks[3]]).not.toContain(again.markOf(late));
});

it('also knows a copy that is opened from another library, one of a copy, and one that has taken the place of the first', async () => {
  const [first, other] = [libraryWith('first', 'a.json'), libraryWith('unlike', 'b.json')];
  const [copy, second, former] = [place('first copy'), place('second copy'), place('former')];
  for (const target of [copy, second]) cpSync(first, target, { recursive: true });
  const copies = createCopies(() => place('known.json'));
  await copies.compare(first, other);
  // `first` is not given here, but `copy` is compared with all known libraries that have the same
  // mark.
  await copies.compare(other, copy);
  await copies.compare(copy, second);
  renameSync(first, former);
  cpSync(former, first, { recursive: true });
  // `first` is now a new folder at a known path and keeps the empty mark. The original, under its
  // new path, is added last and gets "~4".
  await copies.compare(first, former);
  expect(new Set([first, copy, second, former].map(copies.markOf)).size).toBe(4);
  expect([first, other].map(copies.markOf)).toEqual(['', '']);
});

// The space after the colon in the first text keeps the quick search from matching, so the whole
// file is parsed. The second has no time, so its first message is compared instead.
it.each([
  ['that tell their time last', '{"id":"a","messages":[],"created": "2026"}'],
  ['without a time', '{"id":"a","messages":[{"role":"user","text":"Hello"}]}'],
])('knows a copy by files of earlier versions %s', async (kind, text) => {
  const library = libraryWith(kind, 'a.json');
  writeFileSync(join(library, 'Set/.ai/chats/a.json'), text);
  cpSync(library, place(`copy ${kind}`), { recursive: true });
  const copies = createCopies(() => place(`${kind}.json`));
  await copies.compare(library, place(`copy ${kind}`));
  expect(copies.markOf(place(`copy ${kind}`))).not.toBe('');
});
