/*
 * Runs whole syncs of simulated devices against a simulated server and compares what each side
 * holds afterwards. Most tests start from two devices in step with one server, change files on
 * either, perhaps switch on a fault or cut a run off, and then sync the devices in a chosen order.
 * That order is part of the case: the first to sync sends its state, and the later one has to
 * reconcile its own with it. Loops over the point of a cut try one moment after another, since the
 * outcome must not depend on where a run ends.
 */
import { expect, it } from 'vitest';
import { type Card, type CardAnchor, cardToMarkdown } from '../formats/index.ts';
import { inText } from './paths.ts';
import { type SimulatedDevice, simulatedDevice } from './simulated-device.ts';
import { type Faults, type SimulatedServer, simulatedServer, sizeOf } from './simulated-server.ts';

/**
 * The text of a card follows from its path: `cards('B', 3)` gives `B/cards/0.md` with `B 0` and a
 * line break, up to `B/cards/2.md`. Tests further down write these texts out when they expect a
 * merge or a move.
 */
const cards = (set: string, count: number) =>
  Object.fromEntries(Array.from({ length: count }, (_, n) => [`${set}/cards/${n}.md`, `${set} ${n}\n`]));
/**
 * Twelve files: nine in A, which has its own set file, and three in B, which has none. The counts
 * 12, 9 and 3 in later expectations come from here.
 */
const LIBRARY = { 'A/.set.json': '{"name":"A"}', ...cards('A', 8), ...cards('B', 3) };

/** How many files of the library lie there. */
const countOn = ({ files }: SimulatedServer) =>
  [...files.keys()].filter((path) => !path.startsWith('library/.sync/')).length;

/** Two devices that both hold the library. */
async function inStep(faults: Faults = {}, disk = {}, start = Date.UTC(2026, 0, 1)) {
  // One clock serves the server and both devices, and each reading moves it on by ten seconds. So
  // later writes have later times, and many runs in a row let waiting times pass without any real
  // waiting.
  let time = start;
  const now = () => (time += 10_000);
  const server = simulatedServer(faults, now);
  // Whatever is given for the disk, such as `ignoresCase`, `hasRoom` or `pause`, applies to both
  // devices alike.
  const [one, other] = [1, 2].map(() => simulatedDevice({ server, now, ...disk })) as [
    SimulatedDevice,
    SimulatedDevice,
  ];
  for (const [path, text] of Object.entries(LIBRARY)) one.save(path, text);
  // The first run fills the empty server and the second fetches from it, so that both devices hold
  // records of the same versions before a test begins.
  await one.sync();
  await other.sync();
  return { server, one, other };
}

// The device has a new file to send, and except in the first case a deletion as well. The reason
// must reach the user, while the texts here stay exactly as they were.
it.each([
  ['hidesDotFiles', /对不上/],
  ['signInPage', /网页/],
  ['cutsListings', /读不到网盘上的同步文件夹/],
  ['full', /网盘满了/],
] as const)('stops with a reason and deletes nothing when the server begins to fail: %s', async (fault, reason) => {
  const { server, one } = await inStep();
  one.files.set('C/moved.md', one.files.get('A/cards/0.md')!);
  // Together with the line above this makes a move out of set A. With `hidesDotFiles` the original
  // stays, so there the device itself has nothing to delete on the server.
  if (fault !== 'hidesDotFiles') one.files.delete('A/cards/0.md');
  const [here, there] = [one.texts(), [...server.files.keys()]];
  // The fault begins only now, after the library was synced without trouble. What is missing from
  // a listing therefore has records here, and could be mistaken for files that somebody has
  // deleted.
  server.faults[fault] = true;
  await expect(one.sync()).rejects.toThrow(reason);
  expect(one.texts()).toEqual(here);
  // Files that the run has added before it stopped are allowed, but none of the former ones may be
  // missing.
  expect([...server.files.keys()]).toEqual(expect.arrayContaining(there));
});

it('stops, and says why, where a device with a newer version has synced', async () => {
  const { server, one, other } = await inStep();
  expect(server.files.has('library/.sync/rules-1')).toBe(true);
  // The run leaves a marker with a number on the server. A copy under the next number stands for a
  // device that follows newer rules.
  server.files.set('library/.sync/rules-2', server.files.get('library/.sync/rules-1')!);
  one.save('A/cards/0.md', 'new');
  other.files.delete('A/cards/1.md');
  const there = new Map(server.files);
  // A full run, a run for one set only and a run of the other device all have to stop. The three
  // are started together and awaited one after another.
  for (const run of [one.sync(), one.sync({ only: ['A'] }), other.sync()])
    await expect(run).rejects.toThrow('更新 Lumivane');
  // The whole map is compared, tags and times included, so not even a marker or a temporary file
  // may be added.
  expect(server.files).toEqual(there);
  expect(one.texts()).toMatchObject({ 'A/cards/0.md': 'new', 'A/cards/1.md': 'A 1\n' });
});

// The parameter names the side on which files would be deleted, not the one that lost them: an
// emptied server endangers the local files, and an emptied device those on the server.
it.each(['local', 'remote'] as const)('asks before the %s side is emptied, and restores or deletes', async (where) => {
  const { server, one } = await inStep();
  const lose = () =>
    where === 'local' ? server.empty() : one.restore({ files: new Map(), bases: new Map(), memory: undefined });
  const counts = () => [one.files.size, countOn(server)];
  const groups = [
    { name: 'A', n: 9 },
    { name: 'B', n: 3 },
  ];
  lose();
  await expect(one.sync()).rejects.toMatchObject({ where, n: 12, total: 12, groups });
  // Sorted, since it depends on the case which of the two sides is the empty one. Asking must not
  // have changed either.
  expect(counts().sort()).toEqual([0, 12]);

  // What a restore that was killed has not yet brought back is not deleted by the next run.
  await expect(one.sync({ resolve: 'restore', cut: { after: 28, by: 'kill' } })).rejects.toThrow('Killed');
  // This run gets no answer from the user. It must still bring back the rest, since the restore
  // that was killed had already noted what was wanted.
  await one.sync();
  expect([one.texts(), countOn(server)]).toEqual([LIBRARY, 12]);

  lose();
  // The consent was for 11 files and 12 would go, so it doesn't cover them and the question comes
  // again. With 12 in the next line it does.
  await expect(one.sync({ resolve: 'delete', asked: { where, n: 11 } })).rejects.toMatchObject({ n: 12 });
  await one.sync({ resolve: 'delete', asked: { where, n: 12 } });
  // What is deleted on the device lands in its trash, so there are 12 files there in the local
  // case. Deletions on the server add nothing to it.
  expect([...counts(), one.trash.length]).toEqual([0, 0, where === 'local' ? 12 : 0]);
});

it('does not ask about a set that the user has deleted here, but about all else that is gone', async () => {
  const { server, one } = await inStep();
  // Given a name, the files move into that trash folder as they are, with their size and time.
  // Given an empty one, they vanish as if another program had deleted them.
  const deleteSet = (trash: string) => {
    for (const [path, file] of [...one.files]) {
      if (!path.startsWith('A/')) continue;
      one.files.delete(path);
      if (trash) one.files.set(path.replace('A', trash), file);
    }
  };
  const [before, there] = [one.backup().files, server.files.size];
  // By another program, with an older set of that name in the trash.
  deleteSet('');
  // The trash does hold a set A, but its files have the text `old`, so their size and time don't
  // match the records. deletedWithSets needs more than half of them to match before it takes the
  // deletion for the user's own.
  for (const path of Object.keys(LIBRARY))
    if (path.startsWith('A/')) one.save(`.trash/A 2025-01-01T00-00-00-000Z/${path.slice(2)}`, 'old');
  await expect(one.sync()).rejects.toMatchObject({ where: 'remote', n: 9 });
  expect(server.files.size).toBe(there);

  // The files go back as they were, and this time into the trash with their own sizes and times.
  // Now the nine of A count as deleted on purpose.
  for (const [path, file] of before) one.files.set(path, file);
  deleteSet('.trash/A 2026-01-01T00-00-00-000Z');
  const rest = [...one.files].filter(([path]) => path.startsWith('B/'));
  for (const [path] of rest) one.files.delete(path);
  // Only the three files of B are asked about, though twelve are gone. A stop for B also holds
  // back the nine of A, which go with the next run.
  await expect(one.sync()).rejects.toMatchObject({ where: 'remote', n: 3 });
  for (const [path, file] of rest) one.files.set(path, file);
  // With B back in place nothing is left to ask, and the nine deletions go through without an
  // answer.
  expect(await one.sync()).toMatchObject({ deletedRemote: 9 });
});

it('does not ask about a set that was only renamed', async () => {
  const { one, other } = await inStep();
  // The loop runs over a copy of the entries, since the map changes under it. `A/cards/0.md`
  // becomes `New A/cards/0.md`, so all twelve old paths are gone, while the same contents lie
  // under twelve new ones.
  for (const [path, file] of [...one.files]) if (one.files.delete(path)) one.files.set(`New ${path}`, file);
  await one.sync();
  await other.sync();
  expect(other.texts()).toEqual(one.texts());
});

// The film moves from `A/film` to `B/renamed`, where the server refuses it for its size. Deleting
// the old path would then take the only copy that others can get, so withoutHalfMoves has to hold
// that deletion back.
it('syncs all else beside files that are too large, but not the deletion that is half of their move', async () => {
  const { server, one, other } = await inStep();
  // The number makes each film a different content. `A/film` and `B/renamed` have 203 characters,
  // the sixty others 201 or 202, so by content as well as by size only the renamed one is the
  // other half.
  const film = (n: number) => `${'x'.repeat(200)}${n}`;
  one.save('A/film', film(100));
  await one.sync();
  server.faults.sizeLimit = 100;
  for (let n = 59; n >= 0; n--) one.save(`A/${n}.film`, film(n));
  one.save('B/renamed', film(100));
  one.files.delete('A/film');
  one.files.delete('B/cards/1.md');
  one.save('B/new.md', 'new');
  // The run fails in the end and names the first of the refused files, although that one was saved
  // last of the sixty.
  await expect(one.sync()).rejects.toThrow(`（413）：${inText('A/0.film')}`);
  await other.sync();
  // In turn: the film whose move is stuck stays, the small new card has arrived, and the deletion
  // that belongs to no move was carried out.
  expect(['A/film', 'B/new.md', 'B/cards/1.md'].map((path) => other.files.has(path))).toEqual([true, true, false]);
});

// A full server refuses even the small file with which it is tried out. The run has to go on
// nevertheless, since the deletion it is about to make is what frees room.
it('makes room on a full server by deleting there what was deleted here, and sends what still fits', async () => {
  const { server, one } = await inStep();
  const there = (path: string) => server.files.has(`library/${path}`);
  server.faults.full = true;
  // As an earlier version left it: the server has yet to be tried out anew.
  one.state.server = JSON.parse('{"conditional":true}');
  one.files.delete('B/cards/1.md');
  await one.sync();
  expect(there('B/cards/1.md')).toBe(false);
  // From here on the server takes the four bytes of `fits`, but neither of the texts with sixty
  // and more.
  server.faults.full = 50;
  one.save('A/sources/new.md', 'x'.repeat(60));
  // The text of card 2 now stands in card 1, and card 2 is deleted below. As card 1 is too large
  // to be sent, deleting card 2 on the server would leave its text on this device only.
  one.save('A/cards/1.md', `A 1\nA 2\n${'x'.repeat(60)}`);
  one.save('A/cards/3.md', 'fits');
  for (const path of ['A/cards/2.md', 'B/cards/0.md']) one.files.delete(path);
  await expect(one.sync()).rejects.toThrow('网盘满了');
  // The merged card's text is nowhere else there.
  expect([there('B/cards/0.md'), there('A/cards/2.md')]).toEqual([false, true]);
  expect(server.files.get('library/A/cards/3.md')!.bytes).toHaveLength(4);
  server.faults.full = false;
  // With room again the larger texts are sent, and then the deletion that was held back can
  // follow.
  await one.sync();
  expect([there('A/sources/new.md'), there('A/cards/2.md')]).toEqual([true, false]);
});

it('syncs the other sets beside a new source whose name the server keeps locked', async () => {
  const { server, one } = await inStep();
  const { answer } = server;
  // Only the PUT of a path with this word in it is refused; everything else goes to the server as
  // before. The former method is kept in a variable, since the new one replaces it.
  server.answer = (call) =>
    call.method === 'PUT' && call.url.includes('locked')
      ? { status: 423, headers: {}, body: new Uint8Array() }
      : answer(call);
  one.save('A/sources/locked.md', 'locked');
  one.save('B/cards/new.md', 'new');
  one.files.delete('B/cards/0.md');
  one.files.delete('B/cards/1.md');
  // This is the text of the deleted `B/cards/1.md`, so the two changes are halves of one move. It
  // leads into the set whose source is stuck.
  one.save('A/cards/moved.md', 'B 1\n');
  await expect(one.sync()).rejects.toThrow('A/sources/locked.md');
  // The new card is there and card 0, which belongs to no move, is gone. Card 1 has to wait until
  // its new place has been synced.
  const there = ['new', '0', '1'].map((name) => server.files.has(`library/B/cards/${name}.md`));
  // Nobody else could have the moved card yet.
  expect(there).toEqual([true, false, true]);
});

// A 412 normally says that the file has changed, so a run may look again and retry. Here that
// never helps, and the run must give up in the end instead of going round for ever.
it('gets over a server that has begun to refuse all conditions', async () => {
  const { server, one } = await inStep();
  const { answer } = server;
  server.answer = (call) =>
    call.headers?.['If-Match'] ? { status: 412, headers: {}, body: new Uint8Array() } : answer(call);
  one.save('A/cards/1.md', 'edited');
  await expect(one.sync()).rejects.toThrow('还在变');
  // The server still refuses each request with `If-Match`, so the edit can only have come through
  // by a way that does without that header.
  expect(await one.sync()).toMatchObject({ uploaded: 1 });
});

// More than ninety names are refused, and behind them lie changes of all kinds: a new card, a
// deletion, a move and two sets that are gone. The harmless ones must not wait for the names to be
// put right.
it('syncs all else in the end, however many names the server refuses', async () => {
  const { server, one, other } = await inStep();
  for (const set of ['gone', 'moved']) {
    one.save(`${set}/.set.json`, `{"name":"${set}"}`);
    one.save(`${set}/cards/${set}.md`, set);
  }
  for (const device of [one, other]) await device.sync();
  server.faults.forbiddenSign = '?';
  // The set `moved` gets a name that the server refuses, and its former files are deleted below
  // together with those of `gone`.
  for (const name of ['.set.json', 'cards/moved.md']) one.save(`moved?/${name}`, '{}');
  for (const key of one.files.keys()) if (/^(gone|moved)\//.test(key)) one.files.delete(key);
  for (let n = 0; n < 90; n++) one.save(`A/${n}?`, 'size');
  one.save('B/new.md', 'new');
  one.files.delete('B/cards/1.md');
  // Again a move whose new name is refused. Card 2 therefore has to stay on the other device,
  // while card 1, which is simply deleted, goes.
  one.files.set('B/moved?', one.files.get('B/cards/2.md')!);
  one.files.delete('B/cards/2.md');
  // Each run fails, since the refused names are still there, but successive runs must get on with
  // the rest.
  for (let run = 0; run < 5; run++) await expect(one.sync()).rejects.toThrow('400');
  await other.sync();
  expect(['B/new.md', 'B/cards/1.md', 'B/cards/2.md'].map((path) => other.files.has(path))).toEqual([
    true,
    false,
    true,
  ]);

  server.faults.forbiddenSign = undefined;
  // Two runs of the first device have to be enough to send what was refused, before the other one
  // fetches it.
  for (const device of [one, one, other]) await device.sync();
  expect(other.texts()).toEqual(one.texts());
  // Once the names are accepted, no note of the refusals may remain in the state, or they would go
  // on being treated as refused.
  expect(one.state.refused).toBeUndefined();
});

// Only the user can change such a name, so failing over and over would help nobody. The run
// resolves and names the file among the conflicts.
it('names a document that the server refuses for its name, and counts the run as done', async () => {
  const { server, one, other } = await inStep();
  server.faults.forbiddenSign = '\t';
  one.files.set('A/sources/page\t2.md', one.files.get('A/cards/1.md')!);
  one.files.delete('A/cards/1.md');
  one.save('A/cards/2.md', 'edited');
  const { conflicts } = await one.sync();
  expect(conflicts).toEqual([expect.stringContaining('page\t2.md — 这个名字用不了')]);
  await other.sync();
  // It is the other half of a move that has not come through.
  expect([other.files.has('A/cards/1.md'), other.texts()['A/cards/2.md']]).toEqual([true, 'edited']);
  // A refusal for size is another matter: it makes the run fail, even with the refused name still
  // lying there.
  server.faults.sizeLimit = 3;
  one.save('A/cards/3.md', 'too large');
  await expect(one.sync()).rejects.toThrow('413');
});

it('leaves alone what programs put beside an open document, also where it was synced before', async () => {
  const { server, one, other } = await inStep();
  // Lock files, owner files, swap files and backups that editors and office programs leave beside
  // a document while it is open.
  const marks = [
    '~$letter.docx',
    '~$$plan.~vsdx',
    '.~lock.letter.odt#',
    '.~table.xlsx',
    '~WRL0001.tmp',
    '.paper.md.swp',
    'paper.md~',
    '#paper.md#',
  ].map((name) => `A/sources/${name}`);
  // Each of these looks like one of the marks above and is a document of the user all the same,
  // such as a name that only begins with `~$` or only ends in a tilde after a space.
  const documents = ['~$500 laptops.pdf', 'letter~.docx', 'C#', '#1 paper.md', 'soon ~'].map(
    (name) => `A/sources/${name}`,
  );
  // The last path is a set whose folder ends in a tilde. The rule for backups must not hide a
  // whole set because of its name.
  for (const path of [...marks, ...documents, 'v1.b~/.set.json']) one.save(path, '{}');
  await one.sync();
  await other.sync();
  // The `in` binds more tightly than the comparison, so this keeps the paths that are not part of
  // the library.
  const sent = [...other.files.keys()].filter((path) => path in LIBRARY === false);
  expect(sent.sort()).toEqual([...documents, 'v1.b~/.set.json'].sort());

  const [mark] = marks as [string];
  server.files.set(mark, { bytes: new TextEncoder().encode('me'), mtime: 1, tag: '"1"' });
  // Both devices get a record of the mark, as if it had been synced before. With it the copy
  // missing on one device could be read as a deletion to be passed on, and the other one has to
  // keep its own.
  const record = { hash: 'x', size: 2, mtime: 1, remote: null };
  for (const device of [one, other]) device.state.files[mark] = record;
  other.save(mark, 'me');
  one.files.delete(mark);
  for (const device of [one, other]) await device.sync();
  expect([other.files.has(mark), server.files.has(mark)]).toEqual([true, true]);
});

// The connection breaks at the film in run after run. If the rest waited for it, a single large
// file would keep a library from ever being synced.
it.each(['sent', 'compared'])('syncs all else in the end, though a large file can never be %s', async (how) => {
  const { server, one } = await inStep();
  const film = 'film x';
  server.faults.breaksOnFilms = true;
  one.save('A/film', film);
  // The record agrees with both sides in size and time, and only the tag on the server is another.
  // Whether the content has changed can't be told without reading the film, which is where the
  // line breaks.
  if (how === 'compared') {
    const { mtime } = one.files.get('A/film')!;
    server.files.set('library/A/film', { bytes: new TextEncoder().encode(film), mtime, tag: '"new"' });
    const size = sizeOf(new TextEncoder().encode(film));
    one.state.files['A/film'] = { hash: 'agreed', size, mtime, remote: { size, mtime, etag: '"old"' } };
  }
  one.files.delete('B/cards/1.md');
  // Both runs fail because of the film, and yet the deletion must have gone through by the end of
  // the second.
  for (const _ of [1, 2]) await expect(one.sync()).rejects.toThrow('The line has broken');
  expect(server.files.has('library/B/cards/1.md')).toBe(false);
});

// The first device syncs its deletion, and the other one then finds its changed card missing on
// the server. The changed text wins and goes back up, and the run tells of it.
it('lets a change beat a deletion, and takes composed and decomposed names for one', async () => {
  const { one, other } = await inStep();
  one.files.delete('B/cards/0.md');
  other.save('B/cards/0.md', 'changed');
  // The two names look the same and differ in their bytes, one letter against a letter and an
  // accent. They have to end as one file, and the longer text contains the shorter one, so the
  // join keeps both.
  one.save('B/é.md'.normalize('NFC'), 'a\n');
  other.save('B/é.md'.normalize('NFD'), 'a\nb\n');
  await one.sync();
  expect((await other.sync()).conflicts).toEqual([expect.stringContaining('B/cards/0.md')]);
  await one.sync();
  expect(one.texts()).toEqual({ ...LIBRARY, 'B/cards/0.md': 'changed', 'B/é.md': 'a\nb\n' });
});

it('leaves a set in one folder whose name two disks store in different forms', async () => {
  const { one, other } = await inStep();
  // The same folder name as one letter and as a letter with an accent of its own. A comparison of
  // plain strings takes them for two folders.
  const [composed, decomposed] = ['é/'.normalize('NFC'), 'é/'.normalize('NFD')];
  for (const name of ['.set.json', 'sources/x.md']) one.save(composed + name, '{}');
  for (const device of [one, other]) await device.sync();
  // From now on the other device has the set under the decomposed name, as if its disk had changed
  // the form of the name by itself. Nobody has renamed anything.
  for (const [path, file] of [...other.files])
    if (other.files.delete(path)) other.files.set(path.replace(composed, decomposed), file);
  other.save(`${decomposed}cards/1.md`, 'other');
  one.save(`${composed}cards/2.md`, 'one');
  // A move within the set, made under the composed name. It has to reach the file that the other
  // device holds under the decomposed one.
  one.files.set(`${composed}sources/y.md`, one.files.get(`${composed}sources/x.md`)!);
  one.files.delete(`${composed}sources/x.md`);
  for (const device of [other, one, other]) await device.sync();
  // Each device begins a song of the same name, with a different text. They can't be joined, so
  // one of them gets a suffix in brackets.
  for (const [device, set] of [
    [one, composed],
    [other, decomposed],
  ] as const)
    device.save(`${set}a.tessik.json`, set);
  for (const device of [one, other]) await device.sync();
  one.save(`${composed}cards/3.md`, 'one');
  for (const device of [one, other]) await device.sync();
  const namesIn = ({ files }: typeof one, set: string) =>
    [...files.keys()].flatMap((path) => (path.startsWith(set) ? path.slice(set.length) : [])).sort();
  // The song with the suffix comes first, since a space sorts before a dot.
  const songs = [expect.stringMatching(/^a \(/), 'a.tessik.json'];
  const names = ['.set.json', ...songs, 'cards/1.md', 'cards/2.md', 'cards/3.md', 'sources/y.md'];
  // Each device has the complete set under its own form of the name. If a part had gone into a
  // second folder, names would be missing here.
  expect([namesIn(one, composed), namesIn(other, decomposed)]).toEqual([names, names]);
});

it.each(['the one that writes', 'the one that deletes'])(
  'leaves a card its place in the map when %s syncs first',
  async (who) => {
    const { one, other } = await inStep();
    // A node with its card and the nodes below it. At first card 1 hangs from the root and card 2
    // from card 1.
    const node = (card: string, ...children: object[]) => ({ node: `n${card}`, card, children });
    const map = (...children: object[]) => JSON.stringify({ id: 'm', title: 'M', root: node('0', ...children) });
    one.save('B/maps/m.map.json', map(node('1', node('2'))));
    for (const device of [one, other]) await device.sync();
    // One device removes both cards, from the map as well as from the folder, while the other
    // writes in card 2.
    one.save('B/maps/m.map.json', map());
    for (const card of ['1', '2']) one.files.delete(`B/cards/${card}.md`);
    other.save('B/cards/2.md', 'written meanwhile');
    for (const device of who.endsWith('writes') ? [other, one, other] : [one, other, one]) await device.sync();
    expect(one.texts()).toEqual(other.texts());
    // Card 2 survives because somebody wrote in it. Its parent is gone for good, so it has to hang
    // directly from the root.
    expect(JSON.parse(one.texts()['B/maps/m.map.json']!).root.children).toMatchObject([{ card: '2', children: [] }]);
    expect(one.texts()).toMatchObject({ 'B/cards/2.md': 'written meanwhile' });
    expect(one.texts()).not.toHaveProperty(['B/cards/1.md']);
  },
);

it('puts a card back into a map that lost its place while the clock was years ahead', async () => {
  const { one } = await inStep();
  one.save('B/maps/m.map.json', JSON.stringify({ id: 'm', title: 'M', root: { node: 'n', card: '0', children: [] } }));
  await one.sync();
  // The note says since when the card has had no place, and that time lies fourteen years ahead of
  // the clock. A test of how long ago it was would give a negative number and keep the card
  // waiting until then.
  one.state.homeless = { 'B/cards/1.md': { since: Date.UTC(2040, 0, 1) } };
  await one.sync();
  // Card 2 is in no map either, but nothing notes it as having lost its place, so only card 1 is
  // added.
  expect(JSON.parse(one.texts()['B/maps/m.map.json']!).root.children).toMatchObject([{ card: '1' }]);
});

// The map of set A shows `B/1`, which is card 1 of set B. The maps of B itself don't show it, so a
// look at B alone would take it for lost.
it('takes a card that only another set’s map shows for no lost one', async () => {
  const { one } = await inStep();
  const map = (id: string, card: string) => JSON.stringify({ id, title: id, root: { node: id, card, children: [] } });
  one.save('A/maps/m.map.json', map('m', 'B/1'));
  one.save('B/maps/n.map.json', map('n', '0'));
  await one.sync();
  // The time is long past, so no waiting period can be what keeps the card out of the map.
  one.state.homeless = { 'B/cards/1.md': { since: 1 } };
  await one.sync();
  // The map of B is unchanged to the letter, and the note about the card is dropped.
  expect([one.texts()['B/maps/n.map.json'], one.state.homeless]).toEqual([map('n', '0'), undefined]);
});

// The first device hasn't seen the three new texts when it refills the server with its older ones.
// For the other device the server then holds something else than it has sent, which must not count
// as a newer version.
it('loses nothing to a server that a device with an older library has refilled', async () => {
  const { server, one, other } = await inStep();
  // `A !` has as many characters as the `A 1` that it replaces, so its size doesn't give the
  // change away. The third text differs in length as well, and the first is a new file.
  const written = { 'A/cards/new.md': 'new', 'A/cards/1.md': 'A !\n', 'A/cards/2.md': 'much longer\n' };
  for (const [path, text] of Object.entries(written)) other.save(path, text);
  await other.sync();
  server.empty();
  await one.sync({ resolve: 'restore' });
  for (const device of [other, one]) await device.sync();
  expect(one.texts()).toMatchObject(written);
});

type Device = Awaited<ReturnType<typeof inStep>>['one'];
/**
 * Leaves the files alone and drops all records, so that the next run meets the server as if for
 * the first time.
 */
function forget(device: Device): void {
  device.state = { files: {} };
}

// The last value says whether a question is due. After a disconnect the device still has its
// latest files, while both kinds of backup bring back older ones. Only the second case drops the
// records as well.
it.each([
  ['after a disconnect', (device: Device) => forget(device), false],
  [
    'in a backup on a new computer',
    (device: Device, backup: ReturnType<Device['backup']>) => {
      forget(device);
      device.restore(backup);
    },
    true,
  ],
  [
    'in a backup put in its place',
    (device: Device, backup: ReturnType<Device['backup']>) => device.restore(backup),
    true,
  ],
])('puts no old text over newer ones %s, and brings no deleted card back', async (_, connectAnew, asks) => {
  const { one, other } = await inStep();
  // Taken before all the changes that follow, so it lacks `sent` and `newer` and still holds card
  // 1 of B, which is deleted later.
  const backup = other.backup();
  other.save('B/cards/0.md', 'sent');
  await other.sync();
  other.save('B/cards/2.md', 'written offline');
  one.save('A/cards/1.md', 'newer');
  one.save('A/cards/new.md', 'new');
  one.files.delete('B/cards/1.md');
  await one.sync();
  connectAnew(other, backup);
  // A copy may have been made to bring back what was deleted.
  if (asks) await expect(other.sync()).rejects.toMatchObject({ where: 'local', n: 3, replaced: 2 });
  // Of the three files, two are older texts that newer ones are to replace, and one is the card
  // deleted elsewhere. In the first case nothing was asked, and the answer has no effect.
  await other.sync({ resolve: 'delete', asked: { where: 'local', n: 3 } });
  await one.sync();
  // What was written offline was never sent. A backup put over it has already removed it from the
  // device, so it can only be expected after the plain disconnect.
  const written: Record<string, string> = asks ? {} : { 'B/cards/2.md': 'written offline' };
  const expected: Record<string, string> = {
    ...LIBRARY,
    'A/cards/1.md': 'newer',
    'A/cards/new.md': 'new',
    'B/cards/0.md': 'sent',
    ...written,
  };
  delete expected['B/cards/1.md'];
  expect([one.texts(), other.texts()]).toEqual([expected, expected]);
});

/** What lies in its place, and the texts of the conflict copies. */
function withCopies({ texts }: Device): [Record<string, string>, string[]] {
  // groupBy leaves out a group without members, hence the empty defaults. The texts are sorted,
  // since the names of the copies are of no interest here.
  const { copies = [], files = [] } = Object.groupBy(Object.entries(texts()), ([path]) =>
    path.startsWith('.conflicts/') ? 'copies' : 'files',
  );
  return [Object.fromEntries(files), copies.map(([, text]) => text).sort()];
}

// The user wants the older state back on purpose, so it has to win on all devices. The texts that
// it replaces must remain as conflict copies.
it('brings a restored backup to all devices if the user wants that, also when the run is cut off', async () => {
  // The kill moves through the run in steps of three. An early one stops it before much has
  // happened, and with a late one the run may already be over.
  for (let after = 0; after < 40; after += 3) {
    const { one, other } = await inStep();
    const backup = one.backup();
    one.save('A/cards/1.md', 'overwritten');
    other.save('A/cards/2.md', 'newer');
    for (const device of [one, other, one]) await device.sync();
    one.restore(backup);
    await expect(one.sync()).rejects.toMatchObject({ where: 'local', n: 2, replaced: 2 });
    // This answer says nothing of versions being replaced, as if it belonged to a question about
    // deletions. guardedPlan counts that as 0, which is less than 2, and asks again.
    await expect(one.sync({ resolve: 'restore', asked: { where: 'remote', n: 2 } })).rejects.toMatchObject({ n: 2 });
    const answer = { resolve: 'restore', asked: { where: 'local', n: 2, replaced: 2 } } as const;
    // The same answer is given again afterwards, as the user would after a crash. Half of the
    // restore may have been done by then.
    await one.sync({ ...answer, cut: { after, by: 'kill' } }).catch(() => {});
    await one.sync(answer);
    for (const device of [other, one]) await device.sync();
    expect(other.texts()).toEqual(one.texts());
    // The library is in place as the backup had it, and each replaced text lies in exactly one
    // copy. A repeated run must not make a second one.
    expect(withCopies(other)).toEqual([LIBRARY, ['newer', 'overwritten']]);
  }
});

it.each([
  ['restore', 'was copied', 'rewritten'],
  ['delete', 'was copied', 'A 1\n'],
  ['restore', 'lies where another computer has synced it', 'rewritten'],
] as const)(
  'asks before it joins a library that was rewritten elsewhere, and keeps both versions: %s when it %s',
  async (resolve, kind, kept) => {
    // Again the cut moves through the run, this time over a longer stretch, since joining two
    // libraries takes more steps.
    for (let after = 0; after < 60; after += 4) {
      const { one, other } = await inStep();
      // A library of the same origin with a server of its own and a clock one year earlier. Its
      // versions are unrelated to those the first server knows.
      const elsewhere = (await inStep({}, {}, Date.UTC(2025, 0, 1))).one;
      const rewritten = ['A/cards/1.md', 'A/cards/2.md', 'B/cards/0.md'];
      for (const path of rewritten) elsewhere.save(path, `rewritten ${path}`);
      elsewhere.save('A/cards/new.md', 'new');
      elsewhere.files.delete('B/cards/2.md');
      await elsewhere.sync();
      // The files come from the other library, and the records are dropped. What a run still has
      // to go by is what the restored library itself carries with it.
      other.restore(elsewhere.backup(), kind === 'was copied' ? 'copy' : 'foreign');
      forget(other);
      const asked = { where: 'local', n: 3, replaced: 3 } as const;
      const before = [one.server.files.size, other.texts()];
      // All three rewritten cards would be replaced. The one that is new and the one that is
      // missing there need no question.
      await expect(other.sync()).rejects.toMatchObject({ ...asked, versions: { cards: 3, since: undefined } });
      // Asking comes before anything is written, on the server as well as on the device.
      expect([one.server.files.size, other.texts()]).toEqual(before);
      await other.sync({ resolve, asked, cut: { after, by: 'kill' } }).catch(() => {});
      await other.sync({ resolve, asked });
      for (const device of [one, other]) await device.sync();
      expect(one.texts()).toEqual(other.texts());
      const [texts, copies] = withCopies(one);
      // Card 2 of B was deleted in the other library only. Without a common record that can't be
      // told from a card it never had, so it comes back.
      expect(Object.keys(texts).sort()).toEqual([...Object.keys(LIBRARY), 'A/cards/new.md'].sort());
      expect(texts['A/cards/1.md']).toContain(kept);
      // One copy for each of the three cards, however often the run was begun. More would mean
      // that the repeated run had set a version aside twice.
      expect(copies.length, `cut after ${after}`).toBe(3);
      // The version that loses is the one set aside: the rewritten one if the user lets the server
      // win, and otherwise the one from the server.
      for (const copy of copies) expect(copy.startsWith('rewritten')).toBe(resolve === 'delete');
    }
  },
);

// After the join the rewritten text is only a conflict copy of the card. Deleting the card on the
// first device must not take that copy with it, nor the text if the join was cut off halfway.
it('keeps a card that was rewritten elsewhere when another device deletes its own version', async () => {
  for (let after = 0; after < 60; after += 4) {
    const { one, other } = await inStep();
    const elsewhere = (await inStep({}, {}, Date.UTC(2025, 0, 1))).one;
    for (const path of ['A/cards/1.md', 'A/cards/2.md']) elsewhere.save(path, `rewritten ${path}`);
    await elsewhere.sync();
    other.restore(elsewhere.backup(), 'copy');
    forget(other);
    // The error of the stopped run is caught and handed back as the answer. It carries the side
    // and the numbers of the question, so the consent fits exactly.
    const asked = await other.sync().catch((error) => error);
    await other.sync({ resolve: 'delete', asked, cut: { after, by: 'network' } }).catch(() => {});
    one.files.delete('A/cards/1.md');
    for (const device of [one, other, one]) await device.sync({ resolve: 'delete', asked });
    expect(Object.values(one.texts()), `cut after ${after}`).toContain('rewritten A/cards/1.md');
  }
});

it('keeps a document of a library that was rewritten elsewhere, under whose name the others have another one', async () => {
  const { one, other } = await inStep();
  const elsewhere = (await inStep({}, {}, Date.UTC(2025, 0, 1))).one;
  // Takes the text of each document as the date on which it was added. The same document then has
  // the same mark in both libraries, whatever its name is there.
  const put = (device: Device, sources: Record<string, string>) => {
    // Any text that is the same on both sides does for the time.
    device.save('A/.set.json', JSON.stringify({ name: 'A', sourceAdded: sources }));
    for (const [name, text] of Object.entries(sources)) device.save(`A/sources/${name}`, text);
  };
  // `the paper` is called `book.pdf` here and `paper.pdf` in the other library, which has another
  // document under the name `book.pdf`. Going by names alone would let one of them replace the
  // other.
  put(one, { 'book.pdf': 'the paper' });
  put(elsewhere, { 'paper.pdf': 'the paper', 'book.pdf': 'the book' });
  for (const device of [one, elsewhere]) await device.sync();
  other.restore(elsewhere.backup(), 'copy');
  forget(other);
  const asked = await other.sync().catch((error) => error);
  await other.sync({ resolve: 'delete', asked });
  for (const device of [one, other]) await device.sync();
  expect(one.texts()).toEqual(other.texts());
  expect(Object.values(one.texts())).toEqual(expect.arrayContaining(['the paper', 'the book']));
});

// In all three cases the device has only fallen behind and changed nothing itself. Replacing
// eleven cards looks like the case of an old backup by numbers alone, yet here a question would
// only confuse.
it.each([
  ['was offline for months', () => {}],
  ['has its library in another folder', forget],
  [
    'reaches the drive under a new address',
    (device: Device) => {
      forget(device);
      // Only the first quotation mark is replaced, so a tag `"1"` becomes `"moved 1"`. No tag that
      // the device may remember fits any more, though the files are the same.
      for (const file of device.server.files.values()) file.tag = file.tag.replace('"', '"moved ');
    },
  ],
])('asks nothing of a device that %s while all cards were rewritten', async (_, change) => {
  const { one, other } = await inStep();
  for (const path of Object.keys(LIBRARY).filter((path) => path.includes('/cards/'))) one.save(path, `newer ${path}`);
  await one.sync();
  change(other);
  await other.sync();
  expect(other.texts()).toMatchObject(one.texts());
});

// Some of the newer cards have reached the server when the run is cut, and the device may not have
// noted all of them. The backup that is then put back must not pass for a later edit.
it.each(['network', 'kill'] as const)('puts no backup over what was sent before a run was cut off: %s', async (by) => {
  let most = 0;
  for (let after = 10; after < 70; after += 4) {
    const { server, one } = await inStep();
    const backup = one.backup();
    for (let card = 0; card < 8; card++) one.save(`A/cards/${card}.md`, `newer ${card}`);
    await one.sync({ cut: { after, by } }).catch(() => {});
    // All files on the server count, conflict copies too, so a text may have moved but must not be
    // gone.
    const texts = () => Array.from(server.files.values(), ({ bytes }) => new TextDecoder().decode(bytes));
    const sent = texts().filter((text) => text.startsWith('newer'));
    one.restore(backup);
    // Archives keep the times of their files.
    for (const [path, file] of backup.files) one.files.set(path, file);
    // The run may stop with a question, which is as good as any other end as long as nothing was
    // overwritten.
    await one.sync().catch(() => {});
    expect(texts()).toEqual(expect.arrayContaining(sent));
    most = Math.max(most, sent.length);
  }
  // At least one of the cuts must have come after all eight cards were sent. Otherwise the loop
  // would have tested less than it seems to.
  expect(most).toBe(8);
});

it('puts no backup from before the first sync over what came since', async () => {
  const { server, one, other } = await inStep();
  // Without the memory the backup carries nothing that tells of an earlier sync, so the run has to
  // find out in another way that it is behind.
  const backup = { ...one.backup(), memory: undefined };
  other.save('A/cards/0.md', 'newer');
  other.save('A/cards/new.md', 'new');
  for (const device of [other, one]) await device.sync();
  one.restore(backup);
  for (const [path, file] of backup.files) one.files.set(path, file);
  for (const device of [one, other]) await device.sync();
  for (const device of [one, other])
    expect(Object.values(device.texts())).toEqual(expect.arrayContaining(['newer', 'new']));
  // The new card is missing from the backup. That must not be read as a deletion by the user.
  expect(server.files.has('library/A/cards/new.md')).toBe(true);
});

it.each(['restore', 'delete'] as const)(
  'has no file of an old backup that lacks most others replace a newer one when the user answers: %s',
  async (resolve) => {
    const { one, other } = await inStep();
    const paths = ['A/cards/0.md', 'A/sources/paper.pdf'];
    for (const path of paths) other.save(path, `newer ${path}`);
    other.save('.conflicts/A/cards/1 (2026-01-01 12345678).md', 'kept aside');
    for (const device of [other, one]) await device.sync();
    // The backup holds just these two files, both with older texts and a time far in the past.
    const files = new Map(paths.map((path) => [path, { text: `old ${path}`, mtime: 1 }]));
    one.restore({ files, bases: new Map(), memory: undefined });
    const asked = await one.sync().catch((error) => error);
    // Eleven is the library without card 0 of A, which the backup does have. The file under
    // `.conflicts` is missing as well, and isn't counted.
    expect(asked).toMatchObject({ where: 'remote', n: 11 });
    await one.sync({ resolve, asked });
    await other.sync();
    expect(other.texts()).toEqual(one.texts());
    const texts = paths.flatMap((path) => [`newer ${path}`, `old ${path}`]);
    // Whatever the answer is, both versions of the two files survive, and so does the copy that
    // lay among the conflicts. Consent to the deletions is no consent to losing these.
    expect(Object.values(one.texts())).toEqual(expect.arrayContaining(['kept aside', ...texts]));
    // The older document must not turn up as a second source beside the newer one. It is a version
    // of the same document.
    expect(Object.keys(one.texts()).filter((path) => path.startsWith('A/sources/'))).toEqual(['A/sources/paper.pdf']);
  },
);

it.each([
  ['nothing', []],
  ['all its files', Object.keys(LIBRARY)],
])(
  'deletes nothing that a backup lacks after a full disk cut its first run off, where others rewrote %s',
  async (_, rewritten) => {
    for (let room = 0; room < 4; room++) {
      // As long as the counter is negative there is room for everything. Set to 0, it makes the
      // disk refuse every question but one, whose number is the loop's.
      let asked = Number.NEGATIVE_INFINITY;
      const { server, one, other } = await inStep({}, { hasRoom: () => asked < 0 || asked++ === room });
      const backup = one.backup();
      for (const path of [...rewritten, 'C/cards/new.md']) other.save(path, `newer ${path}`);
      for (const device of [other, one]) await device.sync();
      const there = [...server.files.keys()];
      // The backup lacks this card, which the server still has. Once the first run has been cut
      // off by the full disk, the second must not take the gap for a deletion.
      backup.files.delete('B/cards/1.md');
      one.restore(backup, 'own');
      // Archives keep the times of their files.
      for (const [path, file] of backup.files) one.files.set(path, file);
      asked = 0;
      await expect(one.sync()).rejects.toThrow('The disk is full');
      // Negative again, so the disk has room for the second run.
      asked = Number.NEGATIVE_INFINITY;
      await one.sync().catch(() => {});
      // Looks at paths only, since in one of the cases the contents were rewritten.
      expect([...server.files.keys()], `with room for file ${room}`).toEqual(expect.arrayContaining(there));
    }
  },
);

it('puts no backup over what was sent while the disk was full', async () => {
  for (let refused = 0; refused < 40; refused++) {
    let asked = Number.NEGATIVE_INFINITY;
    // Adding one to negative infinity changes nothing, so there is room until the counter is set
    // to 0. From then on exactly one question gets a no, and the loop tries each in turn.
    const { server, one } = await inStep({}, { hasRoom: () => asked++ !== refused });
    const backup = one.backup();
    one.save('A/cards/0.md', 'newer');
    one.save('A/cards/new.md', 'new');
    asked = 0;
    await one.sync().catch(() => {});
    const texts = () => Array.from(server.files.values(), ({ bytes }) => new TextDecoder().decode(bytes));
    // Catches both texts, `newer` and `new`, as far as this run has got them to the server.
    const sent = texts().filter((text) => text.startsWith('new'));
    one.restore(backup);
    // Archives keep the times of their files.
    for (const [path, file] of backup.files) one.files.set(path, file);
    await one.sync().catch(() => {});
    expect(texts(), `without room for file ${refused}`).toEqual(expect.arrayContaining(sent));
  }
});

// The edit was never sent to the first server, and both devices join an empty one without records.
// No common version tells which text is the later one.
it('takes the newer text also under another server, and keeps the other', async () => {
  const { one, other } = await inStep();
  one.save('A/cards/1.md', 'newer');
  let time = Date.UTC(2027, 0, 1);
  const elsewhere = simulatedServer({}, () => (time += 1000));
  for (const device of [one, other, one]) {
    // Only on its first visit does a device lose its records. The third run is the second one of
    // the first device, which by then knows this server.
    if (device.server !== elsewhere) forget(device);
    device.server = elsewhere;
    await device.sync();
  }
  expect(one.texts()).toMatchObject({ ...LIBRARY, 'A/cards/1.md': 'newer' });
  // The older text is kept once and not on each visit anew.
  expect(Object.values(one.texts()).filter((text) => text === 'A 1\n')).toHaveLength(1);
});

// The dates on which they were added differ, which shows two documents rather than two versions of
// one. The first device to arrive keeps the name, and the other document gets a number.
it('keeps two documents apart that have one name where a device joins another server', async () => {
  const { one, other } = await inStep();
  const elsewhere = simulatedServer({}, () => Date.UTC(2027, 0, 1));
  for (const [at, device] of [one, other].entries()) {
    device.save('A/sources/paper.md', `paper ${at}`);
    device.save('A/.set.json', `{"name":"A","sourceAdded":{"paper.md":"2026-01-0${at + 1}T00:00:00.000Z"}}`);
    forget(device);
    device.server = elsewhere;
  }
  for (const device of [one, other, one]) await device.sync();
  for (const device of [one, other])
    expect(device.texts()).toMatchObject({ 'A/sources/paper.md': 'paper 0', 'A/sources/paper 2.md': 'paper 1' });
});

// Here the first server knows one of the documents already, and the second device has never seen
// it there. It goes to the other server first, so its own document has the name there.
it('keeps two documents apart of which a device has synced its own elsewhere', async () => {
  const { one, other } = await inStep();
  const note = (device: Device, day: number) => {
    device.save('A/sources/paper.md', `paper ${day}`);
    device.save('A/.set.json', `{"name":"A","sourceAdded":{"paper.md":"2026-01-0${day}T00:00:00.000Z"}}`);
  };
  note(one, 1);
  await one.sync();
  const elsewhere = simulatedServer({}, () => Date.UTC(2027, 0, 1));
  note(other, 2);
  for (const device of [other, one, other]) {
    if (device.server !== elsewhere) forget(device);
    device.server = elsewhere;
    await device.sync();
  }
  // Mind the numbers: the text `paper 2` keeps the plain name, and the file `paper 2.md` holds the
  // text `paper 1`.
  for (const device of [one, other])
    expect(device.texts()).toMatchObject({ 'A/sources/paper.md': 'paper 2', 'A/sources/paper 2.md': 'paper 1' });
});

it.each([1, 2])('knows when documents of one name were added, whichever of them comes first: %i', async (first) => {
  const { one, other } = await inStep();
  const devices = [one, other] as const;
  // The last digit of the text gives the day, so the content of a film tells which date belongs to
  // it.
  const dayOf = (text: string) => `2026-01-0${text.at(-1)}T00:00:00.000Z`;
  for (const [at, device] of devices.entries()) {
    const text = `film ${at + 1}`;
    device.save('A/sources/film.pdf', text);
    device.save('A/.set.json', JSON.stringify({ name: 'A', created: '', sourceAdded: { 'film.pdf': dayOf(text) } }));
  }
  // The set's file arrives, and the film doesn't.
  for (const device of [one, other, one])
    await device.sync({ cut: { after: 0, by: 'network', inLarge: true } }).catch(() => {});
  // Each device must still have the date of its own film under this name. Taking over the date
  // from the other side would make the two films pass for one.
  for (const [at, device] of devices.entries())
    expect(JSON.parse(device.texts()['A/.set.json']!)).toMatchObject({
      sourceAdded: { 'film.pdf': dayOf(`${at + 1}`) },
    });
  for (const device of first === 1 ? [one, other, one, other] : [other, one, other, one]) await device.sync();
  const texts = one.texts();
  expect(other.texts()).toEqual(texts);
  const { sourceAdded, sourceIds } = JSON.parse(texts['A/.set.json']!);
  const films = Object.keys(texts).filter((path) => path.startsWith('A/sources/'));
  // The first ten characters are `A/sources/`, so what is left is the name under which the set
  // file lists the date. Whichever film got a new name, its date has to have gone with it.
  expect(films.map((path) => sourceAdded[path.slice(10)])).toEqual(films.map((path) => dayOf(texts[path]!)));
  // Both films are there, and the set file is left without any `sourceIds`.
  expect([films.length, sourceIds]).toEqual([2, undefined]);
});

// Both sets lie in a folder A, with different names in their set files and one document each.
// Joining the set files has to keep the dates of both.
it('knows the documents of both sides where a device joins a server on which the set has another name', async () => {
  const { one, other } = await inStep();
  const elsewhere = simulatedServer({}, () => Date.UTC(2027, 0, 1));
  const put = (device: Device, name: string, source: string, time: string) => {
    device.save(`A/sources/${source}`, source);
    device.save('A/.set.json', JSON.stringify({ name, sourceAdded: { [source]: time } }));
  };
  put(one, 'Old', 'a.md', '2026-01-01T00:00:00.000Z');
  for (const device of [one, other]) await device.sync();
  // Nothing that is there tells that these libraries were one.
  other.files.clear();
  put(other, 'New', 'b.md', '2026-01-02T00:00:00.000Z');
  for (const device of [other, one]) {
    forget(device);
    device.server = elsewhere;
    await device.sync();
  }
  expect(JSON.parse(one.texts()['A/.set.json']!).sourceAdded).toEqual({
    'a.md': '2026-01-01T00:00:00.000Z',
    'b.md': '2026-01-02T00:00:00.000Z',
  });
});

it.each([
  ['moves', true],
  ['begins', false],
])(
  'keeps a file that moves to a name at which another device begins one, when the device that %s it syncs first',
  async (_, first) => {
    const { one, other } = await inStep();
    // An excerpt that names its source by path. Such a path has to be corrected when the document
    // it means ends up under another name.
    const card = (source: string) => `---\nid: c\nkind: excerpt\nsource: sources/${source}\ncreated: 2026-01-01\n---\n`;
    one.save('A/sources/old.md', 'moved source');
    one.save('A/cards/moved.md', card('old.md'));
    for (const device of [one, other]) await device.sync();
    // Both a plain file and a source are moved, and the other device has just begun files of its
    // own at the new names.
    for (const [from, to] of [
      ['A/cards/1.md', 'A/notes.md'],
      ['A/sources/old.md', 'A/sources/new.md'],
    ] as const) {
      one.files.set(to, one.files.get(from)!);
      one.files.delete(from);
      other.save(to, `begun ${to}`);
    }
    one.save('A/cards/moved.md', card('new.md'));
    other.save('A/cards/begun.md', card('new.md'));
    for (const device of first ? [one, other, one] : [other, one, other]) await device.sync();
    const texts = one.texts();
    expect(other.texts()).toEqual(texts);
    expect(Object.values(texts)).toEqual(expect.arrayContaining(['A 1\n', 'begun A/notes.md']));
    // Looks up the path in the card and returns the text that lies there. Either file may have got
    // another name, so only the content shows whether the card still leads to the right one.
    const citedBy = (name: string) => texts[`A/${/source: (.*)/.exec(texts[`A/cards/${name}.md`]!)![1]}`];
    expect([citedBy('moved'), citedBy('begun')]).toEqual(['moved source', 'begun A/sources/new.md']);
  },
);

it.each([
  ['the one that renames', true],
  ['the one that excerpts', false],
])(
  'has an excerpt follow a source without a date that another device renames, when %s syncs first',
  async (_, first) => {
    const { one, other } = await inStep();
    const card = (source: string) =>
      `---\nid: new\nkind: excerpt\nsource: sources/${source}\ncreated: 2026-01-01\n---\n`;
    one.save('A/sources/paper.md', 'the paper');
    for (const device of [one, other]) await device.sync();
    one.files.set('A/sources/essay.md', one.files.get('A/sources/paper.md')!);
    // The former name goes to a new document at once. The cited path then still exists, so looking
    // whether the file is there would find nothing wrong with the excerpt.
    one.files.delete('A/sources/paper.md');
    // Its name goes to another one, which has a date.
    one.save('A/sources/paper.md', 'something else');
    one.save('A/.set.json', '{"name":"A","sourceAdded":{"paper.md":"2026-01-02T00:00:00.000Z"}}');
    // Written before this device hears of the rename, so `paper.md` means the first document here.
    other.save('A/cards/new.md', card('paper.md'));
    for (const device of first ? [one, other, one] : [other, one, other]) await device.sync();
    for (const device of [one, other])
      expect(device.texts()).toMatchObject({
        'A/cards/new.md': expect.stringContaining('source: sources/essay.md'),
        'A/sources/essay.md': 'the paper',
        'A/sources/paper.md': 'something else',
      });
  },
);

it('has an excerpt follow a source that another device renames before it hears when that was added', async () => {
  const { one, other } = await inStep();
  one.save('A/sources/paper.md', 'the paper');
  for (const device of [one, other]) await device.sync();
  // The date comes after both devices have synced the document, and the rename on the other one
  // was made without knowing it. The date alone therefore can't tie the two names together.
  one.save('A/.set.json', '{"name":"A","sourceAdded":{"paper.md":"2026-01-02T00:00:00.000Z"}}');
  one.save('A/cards/new.md', '---\nid: new\nkind: excerpt\nsource: sources/paper.md\ncreated: 2026-01-01\n---\n');
  other.files.set('A/sources/essay.md', other.files.get('A/sources/paper.md')!);
  other.files.delete('A/sources/paper.md');
  for (const device of [one, other, one]) await device.sync();
  for (const device of [one, other])
    expect(device.texts()).toMatchObject({
      'A/cards/new.md': expect.stringContaining('source: sources/essay.md'),
      'A/sources/essay.md': 'the paper',
    });
});

// Only one letter of the folder differs, while every path below it is another string. The new card
// shows that the rest of the run isn't held up by this.
it('follows sources whose folder was renamed in case only, and syncs all else with them', async () => {
  const { one, other } = await inStep();
  one.save('A/sources/papers/x.md', 'the paper');
  for (const device of [one, other]) await device.sync();
  one.files.set('A/sources/Papers/x.md', one.files.get('A/sources/papers/x.md')!);
  one.files.delete('A/sources/papers/x.md');
  one.save('A/cards/new.md', 'new');
  await one.sync();
  expect((await other.sync()).conflicts).toEqual([]);
  expect(other.texts()).toEqual(one.texts());
});

it('takes the newer version of a file whose name has changed in case only on both devices', async () => {
  const { one, other } = await inStep();
  one.save('A/notes.md', 'old');
  for (const device of [one, other]) await device.sync();
  // Both devices have made the same change of name, and one has written in the file as well. That
  // is one edit and no conflict.
  for (const { files } of [one, other]) {
    files.set('A/Notes.md', files.get('A/notes.md')!);
    files.delete('A/notes.md');
  }
  one.save('A/Notes.md', 'new');
  await one.sync();
  expect((await other.sync()).conflicts).toEqual([]);
  // Exactly one file may be left, under the new name, and no conflict copy.
  expect(other.texts()).toEqual({ ...LIBRARY, 'A/Notes.md': 'new' });
});

// On such a server the old and the new name lead to the same file. Deleting the old one after
// sending the new one would remove the only copy there is.
it('follows a name that changes in case only, where the server takes both for one', async () => {
  const { one, other } = await inStep({ ignoresCase: true });
  one.save('A/notes.md', 'notes');
  for (const device of [one, other]) await device.sync();
  one.files.set('A/Notes.md', one.files.get('A/notes.md')!);
  one.files.delete('A/notes.md');
  for (const device of [one, other]) await device.sync();
  expect(other.texts()).toEqual({ ...LIBRARY, 'A/Notes.md': 'notes' });
});

it.each([
  ['renames', true],
  ['writes', false],
])(
  'follows a set that is renamed in case only while another device writes in it, when the one that %s syncs first',
  async (_, isFirst) => {
    // First nothing ignores case, then only the disks do, then the server as well. The steps of a
    // rename differ in each, but the texts must come out the same.
    for (const [server, disk] of [
      [{}, {}],
      [{}, { ignoresCase: true }],
      [{ ignoresCase: true }, { ignoresCase: true }],
    ]) {
      const { one, other } = await inStep(server, disk);
      one.save('B/.set.json', '{"name":"B"}');
      for (const device of [one, other]) await device.sync();
      for (const [path, file] of [...one.files])
        if (path.startsWith('B/') && one.files.delete(path)) one.files.set(path.replace('B', 'b'), file);
      // Each device adds a line at another end of the same card. The join can thus keep both,
      // which shows that the edits have met in spite of the two paths.
      one.save('b/cards/2.md', 'B 2\nrenamed\n');
      other.save('B/cards/1.md', 'written');
      other.save('B/cards/2.md', 'written\nB 2\n');
      other.save('B/cards/new.md', 'new');
      const devices = isFirst ? [one, other] : [other, one];
      // Two rounds, so that each device also sees what the other has made of its changes. No run
      // may report a conflict.
      for (const device of [...devices, ...devices]) expect((await device.sync()).conflicts).toEqual([]);
      expect(other.texts()).toEqual(one.texts());
      const inSet = Object.entries(one.texts()).filter(([path]) => /^b\//i.test(path));
      // Such a server keeps the letters of a folder that it has.
      const name = 'ignoresCase' in server! ? 'B' : 'b';
      expect(Object.fromEntries(inSet)).toEqual({
        [`${name}/.set.json`]: '{"name":"B"}',
        [`${name}/cards/0.md`]: 'B 0\n',
        [`${name}/cards/1.md`]: 'written',
        [`${name}/cards/2.md`]: 'written\nB 2\nrenamed\n',
        [`${name}/cards/new.md`]: 'new',
      });
    }
  },
);

it('leaves conflict copies of sets that differ in case only in the folders that disks give them', async () => {
  const { one, other } = await inStep({}, { ignoresCase: true });
  // Such a disk has one folder for both spellings, and each device has begun it with its own
  // letters. Paths from the other side then never match by plain comparison.
  one.save('.conflicts/b/cards/1.md', 'one');
  other.save('.conflicts/B/cards/2.md', 'other');
  for (const device of [one, other, one]) await device.sync();
  // A further round has nothing to do. Otherwise the devices would send the same files back and
  // forth for ever.
  for (const device of [other, one])
    expect(await device.sync()).toMatchObject({ uploaded: 0, downloaded: 0, deletedLocal: 0, deletedRemote: 0 });
  // The twelve files of the library and the two copies.
  expect([one, other].map(({ files }) => files.size)).toEqual([14, 14]);
  // This is the copy that the other device made, under the spelling of this disk. Its deletion has
  // to find the file that lies under `B` over there.
  one.files.delete('.conflicts/b/cards/2.md');
  for (const device of [one, other]) await device.sync();
  expect([one, other].map(({ files }) => files.size)).toEqual([13, 13]);
});

it('takes a disk that keeps local time for no restored backup when the clocks change', async () => {
  const { one, other } = await inStep();
  // One hour in milliseconds, added to the time of each file while its content stays the same. All
  // files seem to have changed at once, as after a restored backup.
  for (const [path, file] of [...one.files]) one.files.set(path, { ...file, mtime: file.mtime + 3_600_000 });
  one.files.delete('A/cards/3.md');
  one.save('A/cards/4.md', 'A 4\nedited\n');
  other.save('A/cards/4.md', 'other\nA 4\n');
  for (const device of [other, one, other]) expect((await device.sync()).conflicts).toEqual([]);
  // A run that took this for a backup would ask or bring the deleted card back. It must go on as a
  // deletion.
  for (const { files } of [one, other]) expect(files.has('A/cards/3.md')).toBe(false);
  expect(other.texts()['A/cards/4.md']).toBe('other\nA 4\nedited\n');
});

it('joins two sets that devices began under names that are one on their disks', async () => {
  const { one, other } = await inStep({}, { ignoresCase: true });
  // Both sets have the same date and differ in the first letter only. Each has a set file and
  // three cards of its own.
  for (const [device, set] of [
    [one, 'Biology'],
    [other, 'biology'],
  ] as const) {
    device.save(`${set}/.set.json`, JSON.stringify({ name: set, created: '2026-01-01' }));
    for (const n of [1, 2, 3]) device.save(`${set}/cards/${device === one ? 'one' : 'other'}${n}.md`, set);
  }
  for (const device of [one, other, one, other]) await device.sync();
  const inSet = Object.keys(other.texts()).filter((path) => path.startsWith('Biology/'));
  // Seven files: six cards and one set file, all under the spelling of the device that synced
  // first.
  expect([inSet.length, other.texts()]).toEqual([7, one.texts()]);
  expect(await one.sync()).toMatchObject({ uploaded: 0, downloaded: 0, deletedRemote: 0, conflicts: [] });
});

// Under the new spelling card 1 is missing, which has to be told apart from a file that only
// hasn't been found under its old path.
it('deletes what a device has deleted in a set that it has also renamed in case only', async () => {
  const { one, other } = await inStep({}, { ignoresCase: true });
  one.save('A/cards/new.md', 'new');
  for (const device of [one, other]) await device.sync();
  for (const [path, file] of [...one.files])
    if (path.startsWith('A/') && one.files.delete(path)) one.files.set(path.replace('A', 'a'), file);
  one.files.delete('a/cards/1.md');
  other.files.delete('A/cards/2.md');
  other.save('A/cards/3.md', 'written');
  for (const device of [one, other, one, other]) await device.sync();
  // Of nine cards, 1 was deleted by the device that renamed and 2 by the other. The rest is there
  // on both, and so is what was written in card 3.
  const cards = ['0', '3', '4', '5', '6', '7', 'new'].map((name) => `a/cards/${name}.md`);
  const isIn = (path: string) => path.startsWith('a/cards/');
  expect([one, other].map(({ files }) => [...files.keys()].filter(isIn).sort())).toEqual([cards, cards]);
  expect(one.texts()['a/cards/3.md']).toBe('written');
});

// The devices can hold both names, the server only one file for the two. Sending both would let
// one overwrite the other, so the user is told instead.
it('syncs all else beside two sources whose names a server takes for one', async () => {
  const { one, other } = await inStep({ ignoresCase: true });
  for (const name of ['Paper.md', 'paper.md']) one.save(`A/sources/${name}`, name);
  one.save('A/cards/new.md', 'new');
  expect((await one.sync()).conflicts).toEqual([expect.stringContaining('大小写')]);
  await other.sync();
  expect(other.texts()).toHaveProperty(['A/cards/new.md'], 'new');
});

it.each(['a.pdf', 'a.inkbook'])('spreads no %s that a crash has left empty, and gets it back', async (name) => {
  const { server, one, other } = await inStep();
  const path = `A/sources/${name}`;
  one.save(path, '%PDF');
  for (const device of [one, other]) await device.sync();
  // The file keeps its name and loses its content, as a crash while writing may leave it. Sent on,
  // it would empty the document everywhere.
  one.save(path, '');
  for (const device of [one, other]) await device.sync();
  // Another program may still be writing it.
  expect([one.texts()[path], other.texts()[path]]).toEqual(['', '%PDF']);
  // More than eleven minutes back, so the file no longer looks as if somebody were just writing
  // it. Only then may the run fill it again.
  one.files.get(path)!.mtime -= 700_000;
  await one.sync();
  expect(one.texts()[path]).toBe('%PDF');

  // Now the empty version lies on the server, with a new tag and a later time. Neither device may
  // take it for an edit.
  server.files.set(`library/${path}`, { bytes: new Uint8Array(), mtime: Date.UTC(2026, 1, 1), tag: '"empty"' });
  for (const device of [one, other]) await device.sync();
  expect([one.texts()[path], other.texts()[path]]).toEqual(['%PDF', '%PDF']);
});

it('fills the files that a copy of the library has only empty', async () => {
  const { server, one, other } = await inStep();
  const paths = ['A/sources/paper.pdf', 'A/images/picture.png', 'A/sources/writing.inkcanvas', 'A/table.csv'];
  for (const path of paths) {
    one.save(path, 'content');
    other.save(path, '');
    // Old enough not to count as files that are just being written.
    other.files.get(path)!.mtime -= 700_000;
  }
  for (const device of [one, other, one]) await device.sync();
  const count = countOn(server);
  const filled = [count, ...paths.map(() => 'content')];
  // Besides the contents, the number of files is compared on both devices, so no empty file may
  // have been set aside as a version of its own.
  expect([one, other].map(({ files }) => [files.size, ...paths.map((path) => files.get(path)!.text)])).toEqual([
    filled,
    filled,
  ]);
  expect(count).toBe(Object.keys(LIBRARY).length + paths.length);
});

it('tells both devices of a conflict', async () => {
  const { one, other } = await inStep();
  one.save('A/cards/1.md', 'one');
  other.save('A/cards/1.md', 'other');
  await one.sync();
  // The second device finds the conflict. The first learns of it only in its next run, from what
  // the other has sent, and is told as well.
  for (const device of [other, one])
    expect((await device.sync()).conflicts).toEqual([expect.stringMatching(/^A\/cards\/1\.md/)]);
  // Once told is enough: a further run doesn't repeat it.
  expect((await one.sync()).conflicts).toEqual([]);
});

it('joins another device’s edit with its own, also where it has once failed to send that very text itself', async () => {
  const { server, one, other } = await inStep();
  // The tick and the end of the list are lines apart, so a change to one can be joined with a
  // change to the other.
  const list = (tick: string, ...more: string[]) => [`[${tick}] milk`, 'eggs', 'flour', ...more].join('\n');
  one.save('A/list.md', list(' '));
  for (const device of [one, other]) await device.sync();
  one.save('A/list.md', list('x'));
  server.faults.full = true;
  // The ticked list was not sent, so the last version that both sides agreed on is still the one
  // without the tick.
  await expect(one.sync()).rejects.toThrow('网盘满了');
  server.faults.full = false;
  other.save('A/list.md', list('x'));
  await other.sync();
  // Takes the tick back and adds bread. Measured against the agreed version, this device has only
  // added bread and the other has set the tick, so the join has both. With the failed text as the
  // base, the tick would seem to have been removed here.
  one.save('A/list.md', list(' ', 'bread'));
  await one.sync();
  expect(one.texts()['A/list.md']).toBe(list('x', 'bread'));
});

it('loses nothing to a backup that is unpacked in the place of the library', async () => {
  const { one, other } = await inStep();
  one.save('A/cards/new.md', 'new');
  one.save('A/cards/1.md', 'edited');
  await one.sync();
  // The files are written anew with the present time, so they look later than the versions they
  // replace, and the new card looks deleted.
  one.files.clear();
  for (const [path, text] of Object.entries(LIBRARY)) one.save(path, text);
  for (const device of [one, other]) await device.sync();
  // Where the texts end up is left open, as long as each of them is on the other device somewhere.
  expect(Object.values(other.texts())).toEqual(expect.arrayContaining(['new', 'edited', 'A 1\n']));
});

// A set counts as used only if its content has changed. A new or an edited card keeps all of it,
// while its own file and the index change when it is merely opened, and don't save it.
it.each([
  ['B/cards/0.md', true, 5],
  ['B/cards/new.md', false, 6],
  ['B/.set.json', true, 0],
  ['B/.semantic/shard', false, 0],
])('keeps or deletes a set whole when one device deletes it and the other writes %s', async (path, isFirst, left) => {
  const { one, other } = await inStep();
  // B has five files now: three cards, the set file and a map. An edit leaves 5, a new card 6.
  for (const name of ['.set.json', 'maps/m.map.json']) one.save(`B/${name}`, '{}');
  for (const device of [one, other]) await device.sync();
  const inSet = ({ files }: typeof one) => [...files.keys()].filter((key) => key.startsWith('B/'));
  for (const key of inSet(one)) one.files.delete(key);
  other.save(path, 'written');
  for (const device of isFirst ? [other, one, other] : [one, other, one]) await device.sync();
  expect([inSet(one).length, inSet(other).length]).toEqual([left, left]);
});

// The rename looks like a deletion of x and a new y. The writing on x was changed meanwhile, and
// without its pages nobody could read it, so the source has to come back with it.
it.each([0, 1])('keeps a source that one device renamed while the other wrote over it', async (first) => {
  const { one, other } = await inStep();
  const writing = (text: string) => JSON.stringify({ texts: [{ id: 't', text }] });
  one.save('A/sources/x.pdf', 'pages');
  one.save('A/sources/.x.pdf.ink', writing('old'));
  for (const device of [one, other]) await device.sync();
  for (const name of ['x.pdf', '.x.pdf.ink']) one.files.delete(`A/sources/${name}`);
  one.save('A/sources/y.pdf', 'pages');
  one.save('A/sources/.y.pdf.ink', writing('old'));
  other.save('A/sources/.x.pdf.ink', writing('new'));
  for (const device of first ? [one, other, one] : [other, one, other]) await device.sync();
  expect(one.texts()).toEqual(other.texts());
  expect(one.texts()).toMatchObject({
    'A/sources/x.pdf': 'pages',
    'A/sources/y.pdf': 'pages',
    'A/sources/.x.pdf.ink': writing('new'),
  });
});

it('has cards follow their sources when one of these gets the name that another had', async () => {
  const { one, other } = await inStep();
  // Writes the same two documents under the names given. The dates in the set file stay with the
  // contents and show which document is which.
  function name(former: string, latest: string): void {
    for (const path of one.files.keys()) if (path.startsWith('A/sources/')) one.files.delete(path);
    one.save(`A/sources/${former}`, 'former');
    one.save(`A/sources/${latest}`, 'latest');
    one.save(
      'A/.set.json',
      JSON.stringify({ name: 'A', sourceAdded: { [former]: '2026-01-01', [latest]: '2026-01-02' } }),
    );
  }
  const citing = (source: string) =>
    cardToMarkdown({ id: 'c', set: 'A', kind: 'excerpt', source, note: '', tags: [], created: '2026-01-03' });
  name('paper.pdf', 'paper 2.pdf');
  for (const device of [one, other]) await device.sync();
  other.save('A/cards/c.md', citing('sources/paper 2.pdf'));
  await other.sync();
  // `paper 2.pdf` becomes `paper.pdf`, whose former owner becomes `paper old.pdf`. Following both
  // changes one after the other would lead the card past its source to the wrong document.
  name('paper old.pdf', 'paper.pdf');
  const { conflicts } = await one.sync();
  expect([conflicts, one.texts()['A/cards/c.md']]).toEqual([[], citing('sources/paper.pdf')]);
});

it('has a card that comes late follow a source that another device gave the name of another', async () => {
  const { server, one, other } = await inStep();
  const citing = (source: string) =>
    cardToMarkdown({ id: 'c', set: 'A', kind: 'excerpt', source, note: '', tags: [], created: '2026-01-03' });
  const note = (sourceAdded: Record<string, string>) =>
    one.save('A/.set.json', JSON.stringify({ name: 'A', sourceAdded }));
  // The names pass on as in a chain: b becomes a, and a becomes c. The dates show which document
  // each name now stands for.
  note({ 'b.pdf': '2026-01-01', 'a.pdf': '2026-01-02' });
  // The one that takes the name is known first, and so followed first.
  for (const name of ['b.pdf', 'a.pdf']) {
    one.save(`A/sources/${name}`, name);
    for (const device of [one, other]) await device.sync();
  }
  one.files.delete('A/sources/b.pdf');
  one.save('A/sources/a.pdf', 'b.pdf');
  one.save('A/sources/c.pdf', 'a.pdf');
  note({ 'a.pdf': '2026-01-01', 'c.pdf': '2026-01-02' });
  await one.sync();
  // Put on the server directly, after the renames have been synced, as if by a device that hadn't
  // heard of them. The card means the document that was called b at the time.
  const bytes = new TextEncoder().encode(citing('sources/b.pdf'));
  server.files.set('library/A/cards/c.md', { bytes, mtime: Date.UTC(2026, 0, 2), tag: '"late"' });
  await other.sync();
  // It must stop at `a.pdf`. A second step along the chain would take it to `c.pdf`.
  expect(other.texts()['A/cards/c.md']).toBe(citing('sources/a.pdf'));
});

it('keeps two canvases apart that two devices made under one name', async () => {
  const { one, other } = await inStep();
  const drawn = (id: string) => `${JSON.stringify({ ink: [{ id, pts: [0, 0, 1, 1] }] })}\n`;
  // The name of the device serves as the id of the stroke, so the two drawings share nothing.
  for (const [id, device] of Object.entries({ one, other })) device.save('A/sources/画布.inkcanvas', drawn(id));
  for (const device of [one, other, one]) await device.sync();
  const canvases = Object.entries(one.texts()).filter(([path]) => path.startsWith('A/sources/画布'));
  // Keyed by text, so this asks for exactly the two drawings as they were made. A join of both
  // into one canvas would show up as another text.
  expect(new Map(canvases.map(([path, text]) => [text, path])).keys().toArray().sort()).toEqual(
    ['one', 'other'].map(drawn),
  );
  expect(one.texts()).toEqual(other.texts());
});

/**
 * The smallest project file that the tests need: a list of the order and a table of tracks by
 * their ids.
 */
const songOf = (tracks: Record<string, string>) =>
  JSON.stringify({
    format: 'tessik-project',
    version: 1,
    tables: {
      project: { _: { trackOrder: Object.keys(tracks) } },
      tracks: Object.fromEntries(Object.entries(tracks).map(([id, name]) => [id, { id, name }])),
    },
  });
/**
 * Reads the table and not the order, and gives the names only, so that the expectations stay
 * short.
 */
const tracksIn = (text = '{}') =>
  Object.values<{ name: string }>(JSON.parse(text).tables?.tracks).map(({ name }) => name);

it('joins what two devices did in a song, and keeps two songs apart that have one name', async () => {
  const { server, one, other } = await inStep();
  const path = '.music/Song/Song.tessik.json';
  // Both devices begin a song at this path with no track in common and no earlier version. They
  // are two songs and not two edits of one.
  one.save(path, songOf({ a: 'Bass' }));
  one.save('.music/Song/recordings/take.wav', 'sound');
  other.save(path, songOf({ b: 'Harp' }));
  await one.sync();
  // Or it would be silent wherever it is open.
  expect([...server.files.keys()].at(-1)).toContain('.tessik.json');
  await other.sync();
  await one.sync();
  expect(one.texts()).toEqual(other.texts());
  const songs = Object.entries(one.texts()).filter(([name]) => name.endsWith('.tessik.json'));
  // The suffix of the second song is replaced by a fixed sign, since its exact wording is of no
  // interest here.
  expect(songs.map(([name, text]) => [name.replace(/ \(.*\)/, ' (…)'), tracksIn(text)])).toEqual([
    [path, ['Bass']],
    ['.music/Song/Song (…).tessik.json', ['Harp']],
  ]);

  // By now there is a common version. One device renames a track and the other adds one, which can
  // be joined in a single file.
  one.save(path, songOf({ a: 'Low bass' }));
  // The history differs on both sides as well. It must not lead to a conflict copy, which the last
  // expectation of this test makes sure of.
  one.save(path.replace('json', 'history.json'), 'one');
  other.save(path, songOf({ a: 'Bass', c: 'Bells' }));
  other.save(path.replace('json', 'history.json'), 'other');
  await one.sync();
  await other.sync();
  await one.sync();
  expect(one.texts()).toEqual(other.texts());
  expect(tracksIn(one.texts()[path])).toEqual(['Low bass', 'Bells']);
  expect(Object.keys(one.texts()).filter((name) => name.startsWith('.conflicts'))).toEqual([]);
});

it('keeps a copy of the words typed into a note on a board that the other device has deleted', async () => {
  const { one, other } = await inStep();
  const board = (text: string) => JSON.stringify({ ink: [], items: [{ id: 'n', data: { text } }] });
  one.save('A/b.inkcanvas', board('old'));
  for (const device of [one, other]) await device.sync();
  // The board tells of its deletion in a list of its own, so the missing note isn't simply unknown
  // there. The other device has meanwhile typed into that very note.
  one.save('A/b.inkcanvas', JSON.stringify({ ink: [], items: [], deleted: { n: 1 } }));
  other.save('A/b.inkcanvas', board('typed'));
  for (const device of [one, other, one]) await device.sync();
  // Where the text lies is left open: the deletion may win on the board, as long as a copy keeps
  // the words.
  expect(Object.values(one.texts())).toContain(board('typed'));
});

// The document and the writing on it come back in an older version under a later time. They must
// be taken for versions of what lies there and not for a second document.
it('takes what a restored backup holds for versions of the same sources, also when it is killed', async () => {
  const book = { 'A/sources/x.docx': 'old', 'A/sources/.x.docx.ink': '{"texts":[{"id":"t","text":"note"}]}' };
  for (let after = 20; after < 60; after++) {
    const { one, other } = await inStep();
    for (const [path, text] of Object.entries(book)) one.save(path, text);
    for (const device of [one, other]) await device.sync();
    const backup = other.texts();
    one.save('A/sources/x.docx', 'much newer');
    for (const device of [one, other]) await device.sync();
    // Saved anew, so the times are those of the present, unlike in the tests that keep the times
    // of an archive.
    for (const [path, text] of Object.entries(backup)) other.save(path, text);
    await other.sync({ cut: { after, by: 'kill' } }).catch(() => {});
    for (const device of [other, one]) await device.sync();
    const paths = Object.keys(one.texts()).filter((path) => path.startsWith('A/sources/'));
    // Only the two paths may lie among the sources. The version that gives way is kept elsewhere.
    expect(paths.sort(), `killed after ${after}`).toEqual(Object.keys(book).sort());
    expect(Object.values(one.texts())).toEqual(expect.arrayContaining(['old', 'much newer']));
  }
});

// The cut may come after the conflict copy was written and before that was noted. The user then
// edits the copy, and the next run must neither overwrite it nor get stuck on the file.
it('goes on syncing a file after its conflict copy was corrected, wherever the run was cut off', async () => {
  let corrected = 0;
  for (let after = 10; after < 45; after++) {
    const { one, other } = await inStep();
    one.save('B/cards/0.md', 'one');
    other.save('B/cards/0.md', 'other');
    await one.sync();
    await other.sync({ cut: { after, by: 'network' } }).catch(() => {});
    const copy = [...other.files.keys()].find((path) => path.startsWith('.conflicts/'));
    if (copy) other.save(copy, 'corrected');
    for (const device of [other, one, other]) await device.sync();
    const texts = Object.values(other.texts());
    // If the cut came before there was a copy, there is nothing to correct, and only the two
    // original texts are expected.
    expect(texts).toEqual(expect.arrayContaining(copy ? ['one', 'other', 'corrected'] : ['one', 'other']));
    expect(one.texts()).toEqual(other.texts());
    corrected += copy ? 1 : 0;
  }
  // Makes sure that the loop really met the case it is about, and more than twice.
  expect(corrected).toBeGreaterThan(2);
});

it('gives cards that have lost their collection, or its maps, back a place where people see them', async () => {
  const { one, other } = await inStep();
  const card = (id: string) =>
    cardToMarkdown({ id, set: 'C', kind: 'excerpt', note: 'written', tags: [], created: '2026-01-01' });
  // As after a run that was cut off, beside somebody who has deleted the collection.
  for (const id of ['c1', 'c2']) one.save(`C/cards/${id}.md`, card(id));
  // Lies where a card would, but its text is none. Such a folder belongs to the user and gets no
  // set file.
  one.save('folder/cards/1.md', 'no card');
  // This set has a map and no cards of its own, and the map shows a card of A. It still needs a
  // set file to be seen.
  one.save(
    'D/maps/m.map.json',
    JSON.stringify({ id: 'm', title: 'M', root: { node: 'n', card: 'A/0', children: [] } }),
  );
  // bereft leaves such a set alone for twice its PATIENCE, which is 1,200,000 milliseconds or 120
  // readings of the clock at ten seconds each. The twenty rounds let that time pass.
  for (let run = 0; run < 20; run++) for (const device of [one, other]) await device.sync();
  const texts = other.texts();
  expect(texts).toEqual(one.texts());
  for (const set of ['C', 'D']) expect(JSON.parse(texts[`${set}/.set.json`]!).name).toBe(set);
  // A new map takes the first card as its root and puts the other below it.
  expect(JSON.parse(texts['C/maps/c1.map.json']!).root).toMatchObject({ card: 'c1', children: [{ card: 'c2' }] });
  expect(Object.keys(texts).filter((path) => path.startsWith('folder/'))).toEqual(['folder/cards/1.md']);
  expect(await one.sync()).toMatchObject({ uploaded: 0, changed: [] });
});

it('puts a card into another map when a device was cut off between its map’s deletion and its own', async () => {
  const { one, other } = await inStep();
  const map = (card: string, ...children: object[]) =>
    JSON.stringify({ id: card, title: card, root: { node: card, card, children } });
  // Card 1 has a map of its own, and the first map shows cards 0 and 2.
  one.save('B/maps/0.map.json', map('0', { node: '2', card: '2', children: [] }));
  one.save('B/maps/1.map.json', map('1'));
  const settle = async () => {
    // Many rounds, so that the clock runs on and both devices come to rest.
    for (let run = 0; run < 20; run++) for (const device of [one, other]) await device.sync();
  };
  await settle();
  one.files.delete('B/maps/1.map.json');
  await settle();
  expect(other.texts()).toEqual(one.texts());
  // With its map gone, card 1 joins the map that is left, behind the card already there.
  expect(JSON.parse(one.texts()['B/maps/0.map.json']!).root.children).toMatchObject([{ card: '2' }, { card: '1' }]);
});

it.each(['the one that moves it', 'the one that cuts'])(
  'has a card open its source where that went to another set meanwhile, when %s syncs first',
  async (who) => {
    const { one, other } = await inStep();
    const anchor: CardAnchor = { type: 'pdf', page: 3, rects: [], quote: 'cut' };
    const card: Card = { id: 'new', set: 'A', kind: 'excerpt', note: 'written', tags: [], created: '2026-01-01' };
    for (const name of ['paper', 'copied']) one.save(`A/sources/${name}.pdf`, name);
    // This copy lay in B before. When the one in A goes later, the document hasn't moved, so the
    // old card that cites it has to stay as it is.
    one.save('B/sources/copied.pdf', 'copied');
    one.save('A/cards/old.md', cardToMarkdown({ ...card, id: 'old', source: 'sources/copied.pdf', anchor }));
    for (const device of [one, other]) await device.sync();
    const text = one.texts()['A/cards/old.md'];
    for (const name of ['paper', 'copied']) one.files.delete(`A/sources/${name}.pdf`);
    // The same content as the paper deleted from A, in another set and under another name. Only
    // the content shows where it went.
    one.save('B/sources/paper 2.pdf', 'paper');
    other.save('A/cards/new.md', cardToMarkdown({ ...card, source: 'sources/paper.pdf', anchor }));
    for (const device of who.endsWith('cuts') ? [other, one, other] : [one, other, one]) await device.sync();
    expect(other.texts()).toEqual(one.texts());
    // The card no longer names a source of its own set, but the set and the path where the
    // document lies now, with the same passage.
    const origin = { set: 'B', source: 'sources/paper 2.pdf', anchor };
    expect(one.texts()).toMatchObject({
      'A/cards/new.md': cardToMarkdown({ ...card, origin }),
      'A/cards/old.md': text,
    });
    expect(one.texts()).not.toHaveProperty(['A/sources/paper.pdf']);
  },
);

it('leaves a card the words that come at any moment while it is told where its source went', async () => {
  const paper: Card = { id: 'new', set: 'A', kind: 'excerpt', note: '', tags: [], created: '2026-01-01' };
  const path = 'A/cards/new.md';
  // Each round interrupts the run one step later, until the run has fewer steps than that.
  for (let moment = 1, isOver = false; !isOver; moment++) {
    // Adding one to negative infinity changes nothing, so the pauses of the preparations never
    // match. That matters, since the devices named in the pause don't exist yet while they are
    // being made.
    let steps = Number.NEGATIVE_INFINITY;
    const pause = async () => {
      // The words are appended to whatever the card holds at this moment, be it the text before
      // the change or after it.
      if (++steps === moment) other.save(path, `${other.texts()[path]}words\n`);
    };
    const { one, other } = await inStep({}, { pause });
    one.save('A/sources/paper.pdf', 'paper');
    for (const device of [one, other]) await device.sync();
    one.files.delete('A/sources/paper.pdf');
    one.save('B/sources/paper.pdf', 'paper');
    await one.sync();
    other.save(path, cardToMarkdown({ ...paper, source: 'sources/paper.pdf' }));
    steps = 0;
    await other.sync();
    isOver = steps < moment;
    // Both have to be in the card: the place to which its source went, and the words after it.
    if (!isOver) expect(other.texts()[path], `moment ${moment}`).toMatch(/origin:(?:.|\n)*words/);
  }
});

/**
 * The note has three paragraphs, so two devices can change different ones and the changes can
 * still be joined.
 */
const MOVED: Card = {
  id: 'x',
  set: 'A',
  kind: 'topic',
  note: 'first\n\nmiddle\n\nlast',
  tags: [],
  created: '2026-01-01',
};

/** One device has put a card into another set, and the other has written in it. */
async function crossing(there: Partial<Card>, here: Partial<Card>, copied = false) {
  // The one device moves the card from A to B and changes it as the first argument says. The other
  // leaves it in A and changes it as the second says. Neither has synced when this returns.
  const { one, other } = await inStep();
  const children = [{ node: 'n', card: 'x', children: [] }];
  const mapOf = (...below: object[]) =>
    JSON.stringify({ id: 'm', title: 'M', root: { node: 'r', card: '1', children: below } });
  for (const set of ['A', 'B']) {
    // The creation text differs from set to set, unless the sets are to look like copies: then it
    // is empty in both.
    one.save(`${set}/.set.json`, JSON.stringify({ name: set, created: copied ? '' : set }));
    one.save(`${set}/maps/m.map.json`, mapOf(...(set === 'A' ? children : [])));
  }
  one.save('A/cards/x.md', cardToMarkdown(MOVED));
  for (const device of [one, other]) await device.sync();
  one.files.delete('A/cards/x.md');
  one.save('B/cards/x.md', cardToMarkdown({ ...MOVED, ...there }));
  // The place in the map moves with the card, so that nothing but the other device's words ties it
  // to A.
  for (const set of ['A', 'B']) one.save(`${set}/maps/m.map.json`, mapOf(...(set === 'B' ? children : [])));
  other.save('A/cards/x.md', cardToMarkdown({ ...MOVED, ...here }));
  return { one, other };
}

it.each(['the one that moves it', 'the one that writes'])(
  'has words follow a card to another set, wherever a run is cut off, when %s syncs first',
  async (who) => {
    // The kill comes one step later each time, until a run gets through before it. No number of
    // steps has to be known for that.
    for (let after = 0, isOver = false; !isOver; after++) {
      const { one, other } = await crossing({ tags: ['new'] }, { note: MOVED.note.replace('last', 'last words') });
      const [first, second] = who.endsWith('writes') ? [other, one] : [one, other];
      await first.sync();
      isOver = await second.sync({ cut: { after, by: 'kill' } }).then(
        () => true,
        () => false,
      );
      for (const device of [second, first, second]) expect((await device.sync()).conflicts).toEqual([]);
      expect(first.texts()).toEqual(second.texts());
      expect(one.texts()).not.toHaveProperty(['A/cards/x.md']);
      // The tag comes from the device that moved the card and the words from the one that wrote.
      // Both must be in the card at its new place, and the old place must be empty.
      expect(one.texts()['B/cards/x.md'], `after ${after}`).toMatch(/- new\n(?:.|\n)*last words/);
    }
  },
);

// In each case the words can't simply follow: the passages clash, the picture would be missing in
// the other set, or the sets can't be told from copies.
it.each<[string, Parameters<typeof crossing>]>([
  ['both have changed one passage', [{ note: 'first\n\nmine' }, { note: 'first\n\ntheirs' }]],
  ['it shows a picture of its set', [{}, { note: `${MOVED.note}\n\n![](assets/new.png)` }]],
  ['the other set is a copy', [{}, { note: 'written' }, true]],
])('leaves a card in both sets where %s', async (_, [there, here, copied]) => {
  const { one, other } = await crossing(there, here, copied);
  for (const device of [one, other, one]) await device.sync();
  // Both versions stay exactly as they were written, each in its set.
  for (const device of [one, other])
    expect(device.texts()).toMatchObject({
      'A/cards/x.md': cardToMarkdown({ ...MOVED, ...here }),
      'B/cards/x.md': cardToMarkdown({ ...MOVED, ...there }),
    });
});

it('keeps the words of a card that lies in two sets, and that each device has deleted in another one', async () => {
  const { one, other } = await crossing({}, {});
  // The card goes back into A as well and is synced, so it truly lies in two sets.
  for (const device of [one, other]) device.save('A/cards/x.md', cardToMarkdown(MOVED));
  for (const device of [one, other, one]) await device.sync();
  // Each deletion is sound by itself, since another copy remains. Together they would remove both,
  // and with them the words written last.
  one.files.delete('A/cards/x.md');
  other.files.delete('B/cards/x.md');
  other.save('A/cards/x.md', cardToMarkdown({ ...MOVED, note: 'written' }));
  for (const device of [one, other, one]) await device.sync();
  for (const device of [one, other]) expect(Object.values(device.texts()).join()).toContain('written');
});

it('keeps a card that one device takes back out of the set to which another one is still moving it', async () => {
  const { one, other } = await crossing({}, {});
  const former = other.texts()['B/maps/m.map.json']!;
  // Only B is synced, so the server has the card at its new place while its deletion from A is
  // still to come.
  await one.sync({ only: ['B'] });
  await other.sync();
  // The other device takes the move back and relies on the copy in A, which the first device is
  // about to delete.
  other.files.delete('B/cards/x.md');
  other.save('B/maps/m.map.json', former);
  for (const device of [other, one, other, one]) await device.sync();
  expect(other.texts()).toEqual(one.texts());
  // The middle paragraph was in the card from the start. It shows that one of the two copies has
  // outlived the crossing deletions.
  expect(Object.values(one.texts()).join()).toContain('middle');
});

// The two files have the same content, once in one set and once in two. Either user leaves a copy,
// and neither knows that the other deletes just that one.
it.each(['A', 'B'])('keeps a document of which two devices have each deleted another copy, one in %s', async (set) => {
  const { one, other } = await inStep();
  one.save('B/.set.json', '{"name":"B"}');
  for (const path of ['A/sources/x.md', `${set}/sources/y.md`]) one.save(path, 'the paper');
  for (const device of [one, other]) await device.sync();
  one.files.delete('A/sources/x.md');
  other.files.delete(`${set}/sources/y.md`);
  for (const device of [one, other, one]) await device.sync();
  expect(other.texts()).toEqual(one.texts());
  expect(Object.values(one.texts())).toContain('the paper');
});

it('leaves a map alone whose only card another map shows too', async () => {
  const { one } = await inStep();
  // The root shows card 1 in whichever map this makes. The first map has nothing else, and the
  // second has card 0 below it.
  const map = (node: string, ...children: object[]) =>
    JSON.stringify({ id: node, title: node, root: { node, card: '1', children } });
  one.save('B/maps/1.map.json', map('1'));
  one.save('B/maps/n.map.json', map('n', { node: 'o', card: '0', children: [] }));
  await one.sync();
  // The note claims that card 1 lost its place long ago. Both maps show it, so nothing may be
  // written or sent because of that.
  one.state.homeless = { 'B/cards/1.md': { since: 1 } };
  expect(await one.sync()).toMatchObject({ uploaded: 0, changed: [] });
});
