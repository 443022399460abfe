/*
 * Runs real engines on a song file in a temporary folder and checks what is on disk after saves,
 * crashes, syncs and changes by other programs. Each call of openSongs makes an engine of its own,
 * but they share one folder, one cache and the two switches that disturb writing: a flag that
 * makes the disk full, and a hook that runs in the middle of a write. Songs are edited with
 * transact, then saved by timer, by save, or by close and shutdown; the tests then read the file
 * itself or open it in another engine. A death is played by failing the last saves and putting the
 * journal back, and in one test by killing a separate process.
 */
import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { mkdir, mkdtemp, readdir, readFile, readlink, rename, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Command, EngineEvent } from '@lumivane/core/music';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { EnginePorts } from '../engine/index.ts';
import { hashOf, historyPathOf } from './file.ts';
import { OpenSongs } from './songs.ts';

let folder: string;
let cache: string;
let path: string;
/**
 * While true, every write through the save port fails with ENOSPC before it touches the disk.
 * Writes made by the tests themselves still work.
 */
let full: boolean;
let events: EngineEvent[];
/**
 * Runs at the start of each write, with the target as its argument. The history and the versions
 * kept beside the song go through the same port, so a hook that is meant for the song must compare
 * the target with its path.
 */
let whileWriting: (target: string) => Promise<void>;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'songs-'));
  // Lies outside the song's folder, so that tests can compare the whole listing of that folder. It
  // therefore has to be removed on its own afterwards.
  cache = `${folder}-cache`;
  path = join(folder, 'Song.tessik.json');
  full = false;
  events = [];
  whileWriting = async () => {};
});
afterEach(() => Promise.all([folder, cache].map((each) => rm(each, { recursive: true, force: true }))));

function openSongs(): OpenSongs {
  const save: EnginePorts['save'] = async (target, content, options) => {
    if (full) throw Object.assign(new Error('ENOSPC'), { code: 'ENOSPC' });
    await whileWriting(target);
    // The partial file lies on the same disk as the target, so that the rename replaces the song
    // in one step and a reader sees either the old content or the new.
    const whole = join(folder, `.${randomUUID()}.partial`);
    await writeFile(whole, content);
    try {
      // May throw when the file has changed meanwhile. The target is then untouched and the
      // partial file is removed below.
      await options?.beforeReplacing();
      await rename(whole, target);
    } finally {
      await rm(whole, { force: true });
    }
  };
  return new OpenSongs({
    options: { nativePath: '', libraryRoot: '', idleExitMs: 0 },
    ports: { emit: (event) => events.push(event), save, cacheFolder: cache, log: () => undefined },
    // Stands still, but this doesn't stop saving, which takes its delays from Date.now and real
    // timers. That is why the tests wait in real time.
    clockMs: () => 0,
    lang: () => 'en',
  });
}

const wanted = { title: 'Song', bpm: 120, timeSignature: [4, 4] as [number, number], bars: 8 };
const titled = (title: string): Command[] => [{ cmd: 'setMetadata', title }];
const titleIn = async (file: string) => JSON.parse(await readFile(file, 'utf8')).tables.project._.metadata.title;
const states = () => events.flatMap((event) => (event.ev === 'project' ? [event.state] : []));

test('a change is saved by itself a second later, and all the time while changes go on', async () => {
  const songs = openSongs();
  const song = await songs.create({ path, new: wanted });
  song.transact(titled('One'));
  await vi.waitFor(async () => expect(await titleIn(path)).toBe('One'), { timeout: 3000 });
  // An edit every 50 ms never leaves the second of rest that a save waits for, so only the limit
  // counted from the first unsaved change lets one through. If the last save took 10 ms, 20 times
  // that is 200 ms, which is raised to 1000; an edit 950 ms after the first one then sets the
  // timer to 50 ms.
  const edits = setInterval(() => song.transact(titled(`${Date.now()}`)), 50);
  await vi.waitFor(async () => expect(await titleIn(path)).not.toBe('One'), { timeout: 5000 });
  clearInterval(edits);
  await songs.shutdown();
});

test('on a full disk the song stays open and whole, says so once, and is saved when there is room', async () => {
  const songs = openSongs();
  const song = await songs.create({ path, new: wanted });
  song.transact(titled('Two'));
  full = true;
  await expect(songs.save(song.id)).rejects.toMatchObject({ code: 'disk.full' });
  await expect(songs.close(song.id)).rejects.toMatchObject({ code: 'disk.full' });
  expect(songs.get(song.id)).toBe(song);
  // The failed saves left the former file in place, since the new content never got as far as the
  // rename.
  expect(await titleIn(path)).toBe('Song');
  full = false;
  await songs.close(song.id);
  expect(await titleIn(path)).toBe('Two');
  // Two saves failed, but saveFailed is told just for the first. The flag behind it is reset by
  // the save that succeeds within close, which is also what makes that save tell saved.
  expect(states()).toEqual(['saveFailed', 'saved', 'closed']);
});

test('what a sync brings while the song is open is kept beside it', async () => {
  const songs = openSongs();
  const song = await songs.create({ path, new: wanted });
  const other = (await readFile(path, 'utf8')).replace('"title":"Song"', '"title":"Elsewhere"');
  // At once, or the song would take in the other version before its own edit.
  writeFileSync(path, other);
  song.transact(titled('Here'));
  await songs.save(song.id);
  song.transact(titled('Here too'));
  // The first save noted the hash of what it wrote, so this one finds nothing foreign and makes no
  // second copy.
  await songs.save(song.id);
  const beside = (await readdir(folder)).filter((name) =>
    /^Song \(\d{4}-\d\d-\d\d \d\d-\d\d\)\.tessik\.json$/.test(name),
  );
  expect(beside).toHaveLength(1);
  expect(await readFile(join(folder, beside[0]), 'utf8')).toBe(other);
  expect(await titleIn(path)).toBe('Here too');
  expect(states()).toEqual(['conflict']);
  await songs.shutdown();
});

test('two programs with one song open follow each other, and leave no copies', async () => {
  const [one, other] = [openSongs(), openSongs()];
  const first = await one.create({ path, new: wanted });
  const second = await other.open(path);
  const named = (song: typeof first) => Object.values(song.tables.tracks).map((track) => track.name);
  const add = (name: string): Command[] => [{ cmd: 'addTrack', track: { name, kind: 'audio' } }];
  first.transact(add('Bass'));
  await one.save(first.id);
  await vi.waitFor(() => expect(named(second)).toEqual(['Bass']), { timeout: 10_000 });
  for (let round = 0; round < 5; round++) {
    first.transact(add(`One ${round}`));
    second.transact(add(`Other ${round}`));
    // Both may look at the file before either has replaced it, so one version can overwrite the
    // other unseen. The engine whose edit was lost notices when the file it finds lacks it, goes
    // back to the content it had replaced, joins again and saves.
    await Promise.all([one.save(first.id), other.save(second.id)]);
  }
  // Bass and five rounds of two tracks make 11.
  await vi.waitFor(() => expect(named(first)).toHaveLength(11), { timeout: 10_000 });
  await vi.waitFor(() => expect(second.tables).toEqual(first.tables), { timeout: 10_000 });
  // The user's next undo takes back their own edit.
  second.undo();
  expect(named(second)).not.toContain('Other 4');
  expect(named(second)).toHaveLength(10);
  await other.shutdown();
  await one.shutdown();
  // The exact listing also shows that no partial file and no version named after a date was left.
  expect((await readdir(folder)).sort()).toEqual(['Song.tessik.history.json', 'Song.tessik.json']);
});

test('what a sync brings while the song is being written is kept too, and a link stays one', async () => {
  const songs = openSongs();
  await songs.close((await songs.create({ path, new: wanted })).id);
  const link = join(folder, 'Link.tessik.json');
  await symlink(path, link);
  const song = await songs.open(link);
  song.transact(titled('Here'));
  const other = (await readFile(path, 'utf8')).replace('"title":"Song"', '"title":"Elsewhere"');
  // The foreign version arrives after the save has looked for one and before the rename. The
  // second look, in beforeReplacing, finds it and throws; the save then starts over, keeps that
  // version beside the song and writes its own. The hook clears itself first, so it strikes once.
  whileWriting = async (target) => {
    if (target !== path) return;
    whileWriting = async () => {};
    await writeFile(path, other);
  };
  await songs.close(song.id);
  // The pattern takes in the song and the version beside it, but neither the link nor the history,
  // whose name ends in history.json.
  const titles = await Promise.all(
    (await readdir(folder))
      .filter((name) => /^Song.*tessik\.json$/.test(name))
      .map((name) => titleIn(join(folder, name))),
  );
  expect(titles.sort()).toEqual(['Elsewhere', 'Here']);
  // A rename onto the link itself would have put a plain file in its place, so the save has to go
  // to the file it points to.
  expect(await readlink(link)).toBe(path);
});

test.each([
  ['is no list', { done: 'x' }],
  ['holds no step', { done: [null], undone: [] }],
  ['deletes the song', { patch: { table: 'project', id: '_', op: 'delete' } }],
  ['has no such table', { patch: { table: 'constructor', id: 'a', op: 'insert', row: { id: 'a' } } }],
  ['makes nonsense', { patch: { table: 'project', id: '_', op: 'set', field: 'trackOrder', value: 5 } }],
  ['makes a note of nothing', { patch: { table: 'notes', id: 'a', op: 'set', field: 'bar', value: 1 } }],
])('a history that %s is left out, and the song opens', async (_, { patch, ...stored }: Record<string, unknown>) => {
  const songs = openSongs();
  await songs.close((await songs.create({ path, new: wanted })).id);
  const step = { label: 'Edit', actor: 'human', time: 1, undo: [patch], redo: [] };
  // The history carries the hash of the very file it lies beside, so that a mismatch can't be the
  // reason why it is left out.
  const hash = hashOf(await readFile(path));
  // A row with a patch becomes the undo of one otherwise sound step. A row without one is stored
  // as it stands, so the first case has a done that is a string and no undone at all.
  await writeFile(historyPathOf(path), JSON.stringify({ hash, ...(patch ? { done: [step], undone: [] } : stored) }));
  const song = await songs.open(path);
  expect(song.flags).toEqual({ canUndo: false, canRedo: false });
  await songs.close(song.id);
});

test('saving never brings back a folder that was moved away', async () => {
  const songs = openSongs();
  const inside = join(folder, 'song');
  await mkdir(inside);
  const song = await songs.create({ path: join(inside, 'Song.tessik.json'), new: wanted });
  await rename(inside, join(folder, 'trash'));
  song.transact(titled('Lost'));
  await expect(songs.save(song.id)).rejects.toMatchObject({ code: 'file.missing' });
  expect(await readdir(folder)).toEqual(['trash']);
  await rename(join(folder, 'trash'), inside);
  // The failed save left the change pending, so shutdown can still write it now that the folder is
  // back.
  await songs.shutdown();
  expect(await titleIn(join(inside, 'Song.tessik.json'))).toBe('Lost');
});

test('a file keeps what this version does not know, and one of a later version is left alone', async () => {
  const songs = openSongs();
  const first = await songs.create({ path, new: wanted });
  await songs.close(first.id);
  const file = JSON.parse(await readFile(path, 'utf8'));
  file.brief = { mood: 'blue' };
  file.tables.stickers = { s1: { at: 3 } };
  file.tables.project._.theme = 'dark';
  file.tables.notes = { stray: { id: 'stray', clipId: 'gone' } };
  file.tables.project._.timelineMap.totalBars = 1e12;
  file.tables.project._.timelineMap.meterChanges.push({ bar: 2, numerator: 'x' });
  const written = JSON.stringify(file);
  await writeFile(path, written);

  // Opening and closing without an edit must not pile up copies, however often it happens.
  for (let times = 0; times < 3; times++) await songs.close((await songs.open(path)).id);
  const song = await songs.open(path);
  song.transact(titled('Known'));
  await songs.close(song.id);
  // A row that belongs to nothing is left out, but the file that held it stays, once.
  const besides = (await readdir(folder)).filter((name) => name.startsWith('Song ('));
  // A file that can't be read whole leaves no known content and no hash. The first save with a
  // change of its own therefore takes it for a foreign version and sets it aside, byte for byte,
  // before writing over it.
  expect(besides).toHaveLength(1);
  expect(await readFile(join(folder, besides[0]), 'utf8')).toBe(written);
  const saved = JSON.parse(await readFile(path, 'utf8'));
  expect(saved).toMatchObject({ brief: { mood: 'blue' }, tables: { stickers: { s1: { at: 3 } }, notes: {} } });
  expect(saved.tables.project._).toMatchObject({ theme: 'dark', metadata: { title: 'Known' } });

  await writeFile(path, JSON.stringify({ ...saved, version: 2 }));
  await expect(songs.open(path)).rejects.toMatchObject({ code: 'project.newer' });
  await writeFile(path, '{"format":');
  await expect(songs.open(path)).rejects.toMatchObject({ code: 'file.format' });
});

test('one file is one song, and a copy elsewhere still finds its sound', async () => {
  const songs = openSongs();
  await songs.close((await songs.create({ path, new: wanted })).id);
  // Both calls start before either has finished, so the second must be given the song that the
  // first is still opening.
  const [song, again] = await Promise.all([songs.open(path), songs.open(path)]);
  expect(again).toBe(song);
  await expect(songs.create({ path, new: wanted })).rejects.toMatchObject({ code: 'path.refused' });
  // A bpm of 0 is outside 20 to 400. The refusal must come before the open song is closed or
  // replaced, although overwrite is allowed.
  const slow = songs.create({ path, new: { ...wanted, bpm: 0 }, overwrite: true });
  await expect(slow).rejects.toThrow('new.bpm must be num 20..400');
  expect(songs.get(song.id)).toBe(song);
  const sound = { startTick: 0, path: 'audio/a.wav', sampleRate: 48_000, lengthSamples: 480 };
  song.transact([
    { cmd: 'addTrack', track: { id: 'tape', kind: 'audio' } },
    { cmd: 'addAudioClip', id: 'a', trackId: 'tape', ...sound },
  ]);
  await mkdir(join(folder, 'copies'));
  const copy = join(folder, 'copies', 'Copy.tessik.json');
  expect(await songs.saveCopy(song.id, copy)).toBe(copy);
  expect(await songs.saveCopy(song.id, copy)).toBe(join(folder, 'copies', 'Copy (2).tessik.json'));
  const { tables } = JSON.parse(await readFile(copy, 'utf8'));
  // The song names its sound relative to its own folder. From the copies folder that path would
  // lead nowhere, so the copy holds the full one.
  expect(tables.audioClips.a.source.path).toBe(join(folder, 'audio/a.wav'));
  await songs.shutdown();
});

test('after a crash between the song and its history, undo goes on from what was saved', async () => {
  const songs = openSongs();
  const song = await songs.create({ path, new: wanted });
  song.transact(titled('One'));
  await songs.save(song.id);
  const saved = await readFile(path);
  song.transact(titled('Two'));
  await songs.close(song.id);
  // A save writes the history first and the song second. Putting the former song back beside the
  // newer history gives what a crash between the two leaves behind.
  await writeFile(path, saved);

  const again = await openSongs().open(path);
  // The stored history also carries the hash of the song before that save and the number of steps
  // it had. The old file matches that hash, so one step counts and the step to Two is dropped.
  expect(again.items().map((item) => item.undone)).toEqual([false]);
  again.undo();
  expect(again.tables.project._.metadata.title).toBe('Song');
});

/** As after a kill: nothing of the former engine is written any more, and its last line may be cut. */
async function afterDeathOf(songs: OpenSongs): Promise<OpenSongs> {
  const [journal] = await readdir(join(cache, 'unsaved'));
  // Read before the shutdown, which may still change the journal, and written back after it.
  const text = await readFile(join(cache, 'unsaved', journal), 'utf8');
  // The shutdown would otherwise save the pending edits, and there would be nothing left to
  // recover.
  full = true;
  await songs.shutdown();
  full = false;
  await writeFile(join(cache, 'unsaved', journal), `${text}{"kind":"ed`);
  return openSongs();
}

test('an engine that dies before it has saved takes no edit along', async () => {
  let songs = openSongs();
  const made = await songs.create({ path, new: wanted });
  made.transact(titled('Saved'));
  await songs.save(made.id);
  const dieAndOpen = async () => {
    songs = await afterDeathOf(songs);
    return songs.open(path);
  };
  made.transact([{ cmd: 'addTrack', track: { id: 'a', kind: 'audio' } }], { label: 'New track' });
  made.transact(titled('Two'));
  made.undo();
  made.keep('brief', { mood: 'blue' });

  const song = await dieAndOpen();
  expect(Object.keys(song.tables.tracks)).toEqual(['a']);
  expect(song.items()).toMatchObject([{ undone: false }, { label: 'New track', undone: false }, { undone: true }]);
  // The file still says Saved, so the track, the undone step and the brief can only have come from
  // the journal.
  expect([song.record('brief'), await titleIn(path)]).toEqual([{ mood: 'blue' }, 'Saved']);
  song.redo();

  // Killed between a save and the next edit, and again after both.
  whileWriting = async (target) => {
    if (target !== path) return;
    whileWriting = async () => {};
    // This edit comes after the content and the journal's count were taken, so the file being
    // written lacks it. The journal goes on from that count and must keep the edit for the next
    // engine.
    song.transact([{ cmd: 'addTrack', track: { id: 'b', kind: 'audio' } }]);
  };
  await songs.save(song.id);
  const last = await dieAndOpen();
  expect([Object.keys(last.tables.tracks), last.tables.project._.metadata.title]).toEqual([['a', 'b'], 'Two']);
  await songs.close(last.id);
  expect(await readdir(join(cache, 'unsaved'))).toEqual([]);
  await songs.shutdown();
});

test('an engine that dies again at once takes no edit along, whoever else has written the file', async () => {
  let songs = openSongs();
  let song = await songs.create({ path, new: wanted });
  song.transact(titled('Two'));
  await songs.save(song.id);
  const writeElsewhere = async (id: string) => {
    const file = JSON.parse(await readFile(path, 'utf8'));
    file.tables.tracks[id] = { id, kind: 'audio', name: id };
    await writeFile(path, JSON.stringify(file));
  };
  await writeElsewhere('a');
  await vi.waitFor(() => expect(Object.keys(song.tables.tracks)).toEqual(['a']), { timeout: 5000 });
  // The steps that are stored belong to another file now.
  song.undo();
  for (const id of ['b', 'c']) {
    songs = await afterDeathOf(songs);
    song = await songs.open(path);
    expect(song.tables.project._.metadata.title).toBe('Song');
    song.transact([{ cmd: 'addTrack', track: { id, kind: 'audio' } }]);
  }
  await writeElsewhere('d');
  full = true;
  // The save joins the foreign track d before it tries to write. It then fails, so the journal
  // must hold b and c on top of a file that already has a and d.
  await expect(songs.save(song.id)).rejects.toMatchObject({ code: 'disk.full' });
  songs = await afterDeathOf(songs);
  song = await songs.open(path);
  expect(Object.keys(song.tables.tracks).sort()).toEqual(['a', 'b', 'c', 'd']);
  expect(song.tables.project._.metadata.title).toBe('Song');
  await songs.shutdown();
});

/** An engine that edits as fast as it can, with the application's own way to save. */
const EDITOR = `
import { createEngine } from ${JSON.stringify(new URL('../index.ts', import.meta.url).href)};
import { saveFile } from ${JSON.stringify(new URL('../../../../src/main/save/index.ts', import.meta.url).href)};
const [path] = process.argv.slice(1);
const engine = createEngine({ nativePath: '', libraryRoot: '', idleExitMs: 0 },
  { emit() {}, save: saveFile, cacheFolder: path + '-cache', log() {} });
const call = (method, params) => new Promise((done) => engine.request(method, params, done));
const { result: { project } } = await call('project.open', { path });
for (let number = 1; ; number++) {
  await call('project.transact', { project, commands: [{ cmd: 'addTrack', track: { id: 't' + number, kind: 'audio' } }] });
  await call('project.save', { project });
  process.stdout.write(number + '\\n');
}`;

test('killed while it saves, a song is whole, has all that was saved, and can be undone', async () => {
  const songs = openSongs();
  const made = await songs.create({ path, new: wanted });
  await songs.close(made.id);
  let known = 0;
  for (let round = 0; round < 3; round++) {
    // Each round puts its own prefix into the track ids, such as r0_1 and r1_1, so that a later
    // editor doesn't add an id the song already has. The editor's cache is a different folder from
    // the one used here, so the tracks counted below come from the song's file and not from a
    // journal.
    const editor = spawn(process.execPath, [
      '--input-type=module',
      '-e',
      EDITOR.replaceAll("'t'", `'r${round}_'`),
      path,
    ]);
    let saved = 0;
    editor.stdout.on('data', (data: Buffer) => {
      // One chunk can bring several numbers, and the last is the highest. A number is printed once
      // its save is done, so it is a lower bound for what the file must hold.
      saved = Number(data.toString().trim().split('\n').at(-1));
    });
    const faults: string[] = [];
    editor.stderr.on('data', (data: Buffer) => faults.push(data.toString()));
    await vi.waitFor(() => expect(saved, faults.join('')).toBeGreaterThan(2), { timeout: 20_000 });
    // Waits of 0, 7 and 14 ms let the kill fall at different points of a save.
    await sleep(7 * round);
    editor.kill('SIGKILL');
    // Close comes after the output has ended, so every number the editor got out is counted.
    await new Promise((done) => editor.on('close', done));
    const song = await songs.open(path);
    const count = song.tables.project._.trackOrder.length;
    expect(count).toBeGreaterThanOrEqual(known + saved);
    // A track can be saved before its number is printed, so a little more than was reported is
    // allowed. With 5 tracks known and 3 reported, the song may have 8 to 10.
    expect(count).toBeLessThanOrEqual(known + saved + 2);
    known = count;
    song.undo();
    expect(song.tables.project._.trackOrder).toHaveLength(count - 1);
    song.redo();
    await songs.close(song.id);
  }
});

test('shows a song before its notes, and as another version if its file has changed until they are read', async () => {
  const notes = Array.from({ length: 4000 }, (_, at) => ({
    onsetTickInBar: at % 3440,
    durationTicks: 400,
    midiPitch: 60,
  }));
  const first = await openSongs().create({ path, new: wanted });
  first.transact([
    { cmd: 'addTrack', track: { id: 't', name: 'Lead', kind: 'instrument' } },
    { cmd: 'writeBarClip', trackId: 't', startBar: 1, endBar: 1, clipId: 'c', bars: [{ barNumber: 1, notes }] },
  ]);
  // Nobody asks for a save here: the test waits for the timer, so that the engines below find the
  // notes in the file.
  await vi.waitFor(async () => expect(await readFile(path, 'utf8')).toContain('Lead'), { timeout: 3000 });
  const shown: unknown[] = [];
  const open = async (meanwhile = () => {}) => {
    const song = await openSongs().open(path, ({ version, packed }) => {
      shown.push([version, packed.clips[0]?.ids, packed.notes]);
      // Runs once the song is shown and before its notes are read, which is the gap in which the
      // second opening changes the file.
      meanwhile();
    });
    return [song.version, Object.keys(song.tables.notes).length];
  };
  const whole = await readFile(path, 'utf8');
  // The first opening is finished before the second begins. Only the second finds another file
  // when it comes to the notes, so its version goes from 1 to 2, and all 4000 notes are there both
  // times.
  expect([await open(), await open(() => writeFileSync(path, whole.replace('Lead', 'Bass')))]).toEqual([
    [1, 4000],
    [2, 4000],
  ]);
  expect(shown).toEqual([
    [1, ['c'], []],
    [1, ['c'], []],
  ]);
});
