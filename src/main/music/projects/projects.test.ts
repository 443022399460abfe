/*
 * Runs createProjects on real temporary folders, with a fake clock and a fake for closing projects
 * in the engine. Each test gets its own library and data folder from `computer`, puts files where
 * the engine or the user would, and then compares both the returned lists and what lies on disk.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { requireFolder } from '../../library/index.ts';
import { neverMakeAnew } from '../../save/index.ts';
import { createProjects } from './index.ts';
import { slug } from './names.ts';

function computer() {
  const folder = mkdtempSync(join(tmpdir(), 'music-projects-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const [library, data] = [join(folder, 'library'), join(folder, 'data')];
  for (const path of [library, data]) mkdirSync(path);
  // Each reading of the clock is one later, 1001 first, so the order of the list never depends on
  // how fast the test runs.
  let time = 1000;
  const closeProject = vi.fn(async (_: string) => {});
  const projects = createProjects({
    vaultRoot: () => library,
    userData: () => data,
    untitled: () => '未命名工程',
    closeProject,
    now: () => ++time,
  });
  // Writes the files with the folders above them and returns the first path, which lets a test
  // create and name a file in one step.
  const put = (...paths: string[]) => {
    for (const path of paths) {
      mkdirSync(dirname(path), { recursive: true });
      writeFileSync(path, '{}');
    }
    return paths[0]!;
  };
  return { folder, library, data, projects, closeProject, put, music: join(library, '.music') };
}

// A name is cut to 80 characters and then to 180 bytes. 夜 takes 3 bytes, so 80 of them shrink to
// 60; in the last row the 80 characters are reached before the 夜 comes up. A lone surrogate
// becomes the replacement character.
it.each([
  ['夏夜', '夏夜'],
  ['a/b\\c:d*e?f"g<h>i|j', 'abcdefghij'],
  ['  ..歌.. ', '歌'],
  ['../..', '-'],
  ['', '-'],
  ['x\ud800', 'x\ufffd'],
  ['夜'.repeat(80), '夜'.repeat(60)],
  [`${'a'.repeat(179)}夜`, 'a'.repeat(80)],
])('names the folder of %j', (title, name) => expect(slug(title, '-')).toBe(name));

it('gives every new project a folder of its own inside the library', async () => {
  const { projects, music, data } = computer();
  const titles = [];
  // '../../逃' loses its slashes and then its leading dots, so it can't climb out of the library.
  // The empty title takes the untitled name.
  for (const title of ['夏夜', '夏夜', '夏夜', '../../逃', '']) titles.push((await projects.reserve(title)).title);
  expect(titles).toEqual(['夏夜', '夏夜 2', '夏夜 3', '逃', '未命名工程']);
  expect(readdirSync(music).sort()).toEqual([...titles].sort());
  const path = join(music, '夏夜', '夏夜.tessik.json');
  expect(projects.open(path)).toEqual({
    path,
    cacheDir: expect.stringMatching(/\/[0-9a-f]{16}$/),
    assetRoots: [join(music, '夏夜')],
  });
  expect(dirname(projects.open(path).cacheDir)).toBe(join(data, 'tessik', 'cache'));
  // 60 characters of 3 bytes and the 20 bytes of '.tessik.history.json' make 200, so the longest
  // name must still be writable.
  const long = (await projects.reserve('夜'.repeat(80))).path;
  writeFileSync(long.replace(/json$/, 'history.json'), '{}');
});

it('lists what was opened, what lies in the library and what the user has picked, the latest first', async () => {
  const { folder, projects, music, put } = computer();
  const found = put(join(music, 'Other', 'Found.TESSIK.json'));
  // Neither may show up in the list: one lies in a hidden folder, the other in no project folder
  // of its own.
  put(join(music, '.hidden', 'x.tessik.json'), join(music, 'direct.tessik.json'));
  // The file's last change is set to half a second, 500 ms, which is earlier than the fake clock's
  // 1001 and puts Found last.
  utimesSync(found, 1, 0.5);
  const { path } = await projects.reserve('New');
  const outside = put(join(folder, 'Mine.tessik.json'));
  projects.adopt(outside);
  const row = (path: string, title: string, more = {}) => ({ path, title, external: false, missing: false, ...more });
  // New is missing because reserving writes no file.
  const rows = [row(outside, 'Mine', { external: true }), row(path, 'New', { missing: true }), row(found, 'Found')];
  expect(await projects.list()).toEqual(rows.map((row) => ({ ...row, opened: expect.any(Number) })));
  // Found was known from the scan alone; touching it puts it into the stored list with the newest
  // time.
  projects.touch(found, '  Renamed ');
  expect((await projects.list())[0]).toMatchObject({ path: found, title: 'Renamed' });
});

it('knows no path that it has not given or found itself', async () => {
  const { folder, library, projects, music, put } = computer();
  // Among these are a path that leaves the music folder through '..', one that lies a folder too
  // deep and one with the wrong ending. That the file exists doesn't help.
  const strange = [
    '/etc/passwd',
    `${music}/a/../../x.tessik.json`,
    put(join(library, 'x.tessik.json')),
    put(join(music, 'a', 'b', 'x.tessik.json')),
    put(join(music, 'a', 'x.json')),
    put(join(folder, 'x.tessik.json')),
    '',
    7,
  ];
  for (const path of strange) {
    expect(projects.known(path)).toBe(false);
    // These three throw at once, while trash is async and rejects.
    for (const use of [projects.open, projects.touch, projects.dirOf]) {
      expect(() => use(path)).toThrow('not a known music project');
    }
    await expect(projects.trash(path)).rejects.toThrow('not a known music project');
  }
  for (const path of ['/etc/passwd', join(folder, 'missing.tessik.json'), folder]) {
    expect(() => projects.adopt(path)).toThrow('not a music project file');
  }
  // Inside a project folder of the library the place is enough, as the engine may not have written
  // the file yet.
  expect(projects.known(join(music, 'a', 'not-yet.tessik.json'))).toBe(true);
});

it('moves a project into the trash once the engine has let go of it', async () => {
  const { library, projects, closeProject, put } = computer();
  const { path } = await projects.reserve('Song');
  put(path, join(dirname(path), 'recordings', 'a.wav'));
  // Fails if the file has been moved before the engine was told to close it.
  closeProject.mockImplementation(async () => expect(existsSync(path)).toBe(true));
  const to = await projects.trash(path);
  expect(closeProject).toHaveBeenCalledWith(path);
  expect(dirname(to!)).toBe(join(library, '.trash'));
  // The project was alone in its folder, so the folder moved whole and the recordings went with
  // it.
  expect(readdirSync(to!).sort()).toEqual(['Song.tessik.json', 'recordings']);
  expect(existsSync(dirname(path))).toBe(false);
  expect(await projects.list()).toEqual([]);
});

it('leaves the other arrangements of a song their recordings', async () => {
  const { projects, put } = computer();
  const { path } = await projects.reserve('Song');
  const folder = dirname(path);
  // Slow.tessik.json makes the folder shared. The history file doesn't count as another
  // arrangement and has to follow its project.
  put(path, join(folder, 'Song.tessik.history.json'), join(folder, 'Slow.tessik.json'), join(folder, 'take.wav'));
  const to = await projects.trash(path);
  expect(readdirSync(to!).sort()).toEqual(['Song.tessik.history.json', 'Song.tessik.json']);
  expect(readdirSync(folder).sort()).toEqual(['Slow.tessik.json', 'take.wav']);
});

it('only forgets a project from elsewhere, and removes the empty folder of one that was never made', async () => {
  const { folder, projects, closeProject, put, music } = computer();
  const outside = put(join(folder, 'Mine.tessik.json'));
  projects.adopt(outside);
  expect(await projects.trash(outside)).toBeNull();
  expect(existsSync(outside)).toBe(true);
  expect(closeProject).not.toHaveBeenCalled();

  const made = put((await projects.reserve('Made')).path);
  // Both leave the stored list, but Made has a file, so its folder stays and the scan finds it
  // again. The folder of Never is empty and goes.
  for (const path of [made, (await projects.reserve('Never')).path]) projects.forget(path);
  expect(readdirSync(music)).toEqual(['Made']);
  expect((await projects.list()).map(({ path }) => path)).toEqual([made]);
});

it('keeps a copy of a list that it cannot read', async () => {
  const { data, projects } = computer();
  const file = join(data, 'music.json');
  // Broken off in the middle, as by an interrupted write. Listing shows nothing, and the next
  // change must set the old text aside before it writes a new list.
  writeFileSync(file, '{"projects": [{"path": "/a/Song.tessik.json"');
  expect(await projects.list()).toEqual([]);
  const { path } = await projects.reserve('New');
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({ projects: [{ path, title: 'New', opened: 1001 }] });
  expect(readFileSync(`${file}.broken`, 'utf8')).toContain('Song');

  // Only the last of the four has a usable path; its title comes from the file name.
  writeFileSync(file, JSON.stringify({ projects: [null, {}, { path: 3 }, { path: '/a/Song.tessik.json' }] }));
  expect(await projects.list()).toContainEqual(expect.objectContaining({ title: 'Song', opened: 0, missing: true }));
});

it('reserves nothing that it cannot note, nor in a library that has gone away', async () => {
  const { data, library, music, projects } = computer();
  // Without the data folder the list can't be saved, so the folder just made for the project has
  // to go again.
  rmSync(data, { recursive: true });
  await expect(projects.reserve('New')).rejects.toThrow('ENOENT');
  expect(readdirSync(music)).toEqual([]);
  // From here on a library that is gone must be reported by its path and not be created empty in
  // its old place.
  neverMakeAnew(library, requireFolder);
  renameSync(library, `${library}-renamed`);
  await expect(projects.reserve('New')).rejects.toThrow(library);
  expect(existsSync(library)).toBe(false);
});
