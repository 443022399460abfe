/*
 * Drives a running engine through its commands to check how sounds are listed, mounted and
 * refused; the last test calls `readPack` and `sourceOf` directly. Each test gets an engine of its
 * own and lays out files below `music.folder`, which relative paths start from. Audio files are
 * written empty or not at all, as these tests depend only on their names and places.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Asset, ProjectSnapshot } from '@lumivane/core/music';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { startMusicEngine } from '../../../../tests/harness/music-engine.ts';
import { readPack } from './packs.ts';
import { sourceOf } from './phrase.ts';

let music: Awaited<ReturnType<typeof startMusicEngine>>;
beforeEach(async () => {
  music = await startMusicEngine();
});
afterEach(() => music.stop());

const list = async (args: object = {}) => (await music.call<{ assets: Asset[] }>('assets.list', { args })).assets;

test('lists the built-in sounds by family, and the files of the project and the library', async () => {
  const builtIn = await list({ types: ['synth'] });
  // Families have eight programs each: 73 >> 3 is 9, which is `pipe` when counted from 0. Bank 0
  // keeps drum kits out of the search.
  expect(builtIn.find(({ program, bank }) => program === 73 && bank === 0)).toMatchObject({ family: 'pipe' });
  expect(builtIn.filter(({ family }) => family === 'drums').length).toBeGreaterThan(5);

  // The first two folders are searched for sounds. What lies in `audio` and `export` must not turn
  // up.
  for (const folder of ['samples', 'sounds/strings/soft', 'audio', 'export'])
    await mkdir(join(music.folder, folder), { recursive: true });
  await writeFile(join(music.folder, 'samples/Kick.WAV'), '');
  await writeFile(join(music.folder, 'audio/take.wav'), '');
  await writeFile(join(music.folder, 'export/Song.wav'), '');
  await writeFile(join(music.folder, 'sounds/strings/soft/Viola.sfz'), '<region> sample=a.wav');
  // The expected array also fixes the length, so `take.wav` or `Song.wav` in the list would fail
  // the test.
  const own = await list({ builtin: false });
  expect(own).toMatchObject([
    { name: 'Kick', type: 'one_shot', path: 'samples/Kick.WAV' },
    { name: 'Viola', type: 'sfz', path: 'soft/Viola.sfz', pack: { id: 'strings', entry: 'soft/Viola.sfz' } },
  ]);

  // Mounted by its absolute path, the instrument is still kept as a pack and a path within it, so
  // the song doesn't depend on where the library lies.
  const args = { type: 'sfz', path: own[1].absolutePath };
  const { trackId } = await music.call<{ trackId: string }>('project.tool', { name: 'tessik_mount_asset', args });
  const { tables } = await music.call<ProjectSnapshot>('project.snapshot');
  expect(tables.tracks[trackId]).toMatchObject({
    name: 'Viola',
    instrument: { engine: 'sfz', asset: { packId: 'strings', path: 'soft/Viola.sfz' } },
  });
});

test('an instrument in which nothing can sound is refused, whoever mounts it', async () => {
  // The region names a sample but starts only when controller 64 comes into the range 1 to 127, so
  // no key can play it.
  await writeFile(join(music.folder, 'Silent.sfz'), '<region> sample=noise.wav on_locc64=1 on_hicc64=127');
  const args = { trackId: 'flute', type: 'sfz', path: 'Silent.sfz' };
  await expect(music.call('project.tool', { name: 'tessik_mount_asset', args })).rejects.toThrow('No sample');
  // The same file now goes in through a plain edit of the track, which must not get round the
  // check in the mounting tool.
  const instrument = { engine: 'sfz', asset: { path: 'Silent.sfz' } } as const;
  await expect(music.edit({ cmd: 'updateTrack', trackId: 'flute', instrument })).rejects.toThrow('No sample');
});

test('an instrument of which a part is to be generated says so', async () => {
  const { folder } = music;
  // One region plays a file, one a generated wave and one silence. Only `*sine` is to be reported;
  // `*silence` loses nothing when it isn't generated.
  await writeFile(
    join(folder, 'Organ.sfz'),
    '<region> sample=a.wav key=60 <region>sample=*sine <region> sample=*silence',
  );
  const args = { trackId: 'flute', type: 'sfz', path: 'Organ.sfz' };
  const mounted = await music.call('project.tool', { name: 'tessik_mount_asset', args });
  expect(mounted).toEqual({ trackId: 'flute', warnings: [expect.stringMatching(/: \*sine$/)] });
  expect(await music.call('project.missing')).toMatchObject({ unmade: [{ track: 'Flute', sounds: ['*sine'] }] });
});

test('a drum kit names its keys', async () => {
  const args = { trackId: 'flute', type: 'synth', bank: 128 };
  // Asked before the kit is mounted, to show that the names come from the kit and not from the
  // track.
  expect(await music.call('instrument.noteNames', { track: 'flute' })).toEqual({ names: {} });
  await music.call('project.tool', { name: 'tessik_mount_asset', args });
  expect(await music.call('instrument.noteNames', { track: 'flute' })).toMatchObject({
    names: { 36: 'Bass drum 1', 38: 'Snare 1', 42: 'Closed hi-hat' },
  });
});

test('finds a kit in a folder that is called like its pack, and a sound that is the whole pack', async () => {
  const folder = join(music.folder, 'Drums');
  const kit = join(folder, 'Drums');
  await mkdir(kit, { recursive: true });
  for (const name of ['kick', 'snare', 'hat', 'tom']) await writeFile(join(kit, `${name}.wav`), '');
  const pad = join(music.folder, 'Pad.sfz');
  await writeFile(pad, '<region> sample=pad.wav');
  // The outer folder, the inner one and a single file are each read as a pack. Both folders have
  // to lead to the inner `Drums`, where the samples lie, and the file to itself.
  const places = [folder, kit, pad].map(async (root) => {
    const pack = await readPack('pack', 'Pack', root, true);
    return pack.instruments.map((one) => sourceOf(pack, one).instrument?.asset?.path);
  });
  expect(await Promise.all(places)).toEqual([[kit], [kit], [pad]]);
});
