/*
 * Moves packs between real folders in a temporary directory and checks that no sound is lost on
 * the way. `root` is the library and `disk` plays the part of another drive. A moved pack leaves a
 * symbolic link in the library, while `.leaving-` and `.arriving-` folders hold the old files and
 * the unfinished copy of a move. Some tests build such a state by hand, as a broken off move would
 * leave it.
 */
import { existsSync } from 'node:fs';
import { lstat, mkdir, mkdtemp, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { HostOptions } from '@lumivane/core/music';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { Locations } from './locations.ts';
import { Refused } from './refused.ts';

let folder: string;
let root: string;
let disk: string;
let onProgress: () => void;
let locations: Locations;
const put = async (path: string, content = 'sound') => {
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, content);
};
/**
 * Each call makes new `Locations` over the same folders, which serves as a restart or as a start
 * with other settings.
 */
const start = (library?: HostOptions['library']) => {
  // `onProgress` is looked up at each event, so a test can replace it after `start` and act in the
  // middle of a move.
  const emit = ({ event }: { event: { event: string } }) => event.event === 'migrateProgress' && onProgress();
  const ports = { emit, save: writeFile, log: console.error };
  return new Locations({ options: { libraryRoot: root, library }, ports } as never);
};
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'packs-'));
  root = join(folder, 'library');
  disk = join(folder, 'disk');
  onProgress = () => undefined;
  await put(join(root, 'strings/a.wav'));
  await put(join(root, 'strings/b.wav'));
  await mkdir(disk);
  locations = start();
});
afterEach(() => rm(folder, { recursive: true, force: true }));

/**
 * Reads by way of the library, so it works for a pack that lies there and for one that is linked
 * from there.
 */
const heard = (file = 'a.wav') => readFile(join(root, 'strings', file), 'utf8');

test('a pack that is moved from two windows at once moves once', async () => {
  const { id } = await locations.add(disk);
  // Neither call is awaited before the other begins, so the second meets a move that is still
  // under way.
  const moves = await Promise.allSettled([locations.move('strings', id), locations.move('strings', id)]);
  expect(moves).toMatchObject([{ status: 'fulfilled' }, { reason: { code: 'conflict' } }]);
  expect([await heard(), await heard('b.wav')]).toEqual(['sound', 'sound']);
});

test('instruments never get into the user’s own library, nor among files that lie in a folder already', async () => {
  const vault = join(folder, 'Notes');
  await mkdir(join(vault, 'Sets'), { recursive: true });
  // Gives a way into the vault whose path doesn't show it; the check has to follow links.
  await symlink(vault, join(disk, 'link'));
  const guarded = start({ locationDirName: 'Instruments', protectedPaths: [vault] });
  // Besides the vault and a folder in it, these are a folder that doesn't exist yet, a way through
  // the link, and the vault's name in other letter case.
  const strays = [
    vault,
    join(vault, 'Sets'),
    join(vault, 'instruments'),
    join(disk, 'link/Sets'),
    join(folder, 'NOTES'),
  ];
  for (const stray of strays) await expect(guarded.add(stray), stray).rejects.toBeInstanceOf(Refused);
  expect(await readdir(join(vault, 'Sets'))).toEqual([]);
  // `disk` already holds the link, so the instruments get a folder of their own in it. Adding that
  // folder itself must not nest a second one.
  expect((await guarded.add(disk)).path).toBe(join(disk, 'Instruments'));
  expect((await guarded.add(join(disk, 'Instruments'))).path).toBe(join(disk, 'Instruments'));
  // It was no part of the library when it was added.
  const { id } = await locations.add(join(vault, 'Sets'));
  // The location is already known by its id, so protection has to be checked again when a pack
  // moves, not only when a folder is added.
  const later = start({ protectedPaths: [vault] });
  await expect(later.move('strings', id)).rejects.toMatchObject({ code: 'protected' });
});

test('a pack never moves into itself', async () => {
  const { id } = await locations.add(disk);
  await locations.move('strings', id);
  // Adding a folder inside the moved pack may be refused or not; if it is accepted, the move into
  // it has to fail.
  const inside = await locations.add(join(disk, 'strings')).catch(() => undefined);
  if (inside) await expect(locations.move('strings', inside.id)).rejects.toMatchObject({ code: 'conflict' });
  expect(await heard()).toBe('sound');
  // A link to the library counts as the library itself.
  await symlink(root, join(folder, 'way in'));
  await expect(locations.add(join(folder, 'way in'))).rejects.toMatchObject({ code: 'conflict' });
});

test('a folder that the user has linked into the library stays where it is', async () => {
  const own = join(folder, 'Music/Choir');
  await put(join(own, 'a.wav'));
  await symlink(own, join(root, 'choir'));
  const { id } = await locations.add(disk);
  // The files are copied to the disk, but the user's originals behind the link must not be
  // deleted.
  await locations.move('choir', id);
  expect(existsSync(join(disk, 'choir/a.wav'))).toBe(true);
  expect(existsSync(join(own, 'a.wav'))).toBe(true);
});

test('what comes into a pack while it moves is not deleted with the old files', async () => {
  const { id } = await locations.add(disk);
  let late: Promise<void> | undefined;
  onProgress = () => {
    // `??=` writes the file at the first progress event only, while the move is running.
    late ??= put(join(root, 'strings/new.wav'));
  };
  // The move may succeed or fail here; what counts is that the late file can still be heard.
  await locations.move('strings', id).catch(() => undefined);
  await late;
  expect(await heard('new.wav')).toBe('sound');
});

test('a broken off move ends when its disk is back, or is taken back', async () => {
  const { id } = await locations.add(disk);
  // Sets the old files aside and links the library to a place on the disk where nothing lies, as
  // if the disk were gone. The folder has to go before the link can take its name.
  const breakOff = async () => {
    await put(join(root, '.leaving-strings/a.wav'));
    await rm(join(root, 'strings'), { recursive: true });
    await symlink(join(disk, 'strings'), join(root, 'strings'));
  };
  await breakOff();
  expect(await locations.unfinished()).toEqual([{ pack: 'strings', to: id }]);
  // The link leads nowhere, so `recover` leaves the move open, and `abort` puts the old folder
  // back in place of the link.
  expect(await locations.recover()).toEqual([{ pack: 'strings', to: id, done: false }]);
  expect(await locations.abort()).toEqual(['strings']);
  expect((await lstat(join(root, 'strings'))).isDirectory()).toBe(true);
  expect([await heard(), await locations.unfinished()]).toEqual(['sound', []]);

  await breakOff();
  // With a copy at the new place the same state can be finished. The text `moved` proves that the
  // new file is heard and not the old one.
  await put(join(disk, 'strings/a.wav'), 'moved');
  expect(await locations.recover()).toEqual([{ pack: 'strings', to: id, done: true }]);
  expect([await heard(), existsSync(join(root, '.leaving-strings'))]).toEqual(['moved', false]);
});

test('after a kill the old files stay until the new ones can be reached', async () => {
  await locations.add(disk);
  await put(join(disk, '.arriving-strings/a.wav'));
  await put(join(root, '.leaving-strings/a.wav'));
  await rm(join(root, 'strings'), { recursive: true });
  await symlink(join(disk, 'strings'), join(root, 'strings'));
  // The half-arrived copy can go, but the `.leaving-` folder holds the only whole files as long as
  // the link leads nowhere.
  await locations.tidy();
  expect(existsSync(join(root, '.leaving-strings/a.wav'))).toBe(true);
  expect(existsSync(join(disk, '.arriving-strings'))).toBe(false);
  await put(join(disk, 'strings/a.wav'));
  // Now the link reaches the files, so the old ones go and the link stays.
  await start().tidy();
  expect(existsSync(join(root, '.leaving-strings'))).toBe(false);
  expect((await lstat(join(root, 'strings'))).isSymbolicLink()).toBe(true);
});
