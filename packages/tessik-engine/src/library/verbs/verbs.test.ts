/*
 * Sends library verbs to a running engine and checks answers, events and the folders on the disk,
 * from mounting a user's folder to moving a pack between disks and the limits of an agent. Every
 * test has its own engine, whose music.folder holds the library in sounds. put lays out the files,
 * ask sends the verb, and a separate Shelf over the same folder shows what a restart would find.
 */
import { lstat, mkdir, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { LibraryReply } from '@lumivane/core/music';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { pitchAt, startMusicEngine } from '../../../../../tests/harness/music-engine.ts';
import { Shelf } from '../shelf.ts';

let music: Awaited<ReturnType<typeof startMusicEngine>>;
beforeEach(async () => {
  music = await startMusicEngine();
});
afterEach(() => music.stop());

/**
 * Of a refusal only the code is kept, so toEqual can compare it whole. With never as the value
 * type a field fits wherever it is passed on, without a cast.
 */
const ask = async (verb: string, args: object = {}, actor = 'human') => {
  const reply = await music.call<LibraryReply>(`library.${verb}`, { args, actor });
  return (reply.ok ? reply.result : { refused: reply.error.code }) as Record<string, never>;
};
const put = async (path: string, content = '') => {
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, content);
};

test('the user’s own folders join the library where they lie, also after a restart', async () => {
  // The folder lies outside sounds, so the library knows of it only through the mount.
  const own = join(music.folder, 'My sounds');
  await put(join(own, 'Warm pad.sfz'), '<region> sample=pad.wav');
  expect(await ask('ingest', { path: join(music.folder, 'Scale.tessik.json') })).toEqual({ refused: 'not_in_catalog' });
  const mounted = await ask('ingest', { path: own });
  expect(mounted).toMatchObject({ result: 'user-library', instruments: [{ name: 'Warm pad' }] });
  expect(music.events).toContainEqual({
    ev: 'library',
    event: { event: 'libraryChanged', pack: mounted.id, change: 'mounted' },
  });
  const query = { level: 'instrument', query: 'warm pad', families: ['synth'] };
  expect(await ask('list', query)).toMatchObject({ total: 1, items: [{ pack: mounted.id, type: 'sfz' }] });
  await ask('favorite', { pack: mounted.id });
  expect(await ask('list', { favoritesOnly: true })).toMatchObject({ items: [{ userSupplied: true, path: own }] });

  const file = join(music.folder, 'sounds/library.json');
  // Reads library.json anew instead of asking the engine, which may still have the state in
  // memory. The root and save are all that it is given, hence as never.
  const restarted = () => new Shelf({ options: { libraryRoot: dirname(file) }, ports: { save: writeFile } } as never);
  expect((await restarted().read()).mounts).toMatchObject([{ path: own }]);
  expect(await ask('unmount', { id: mounted.id })).toEqual({ unmounted: true });
  expect(await ask('unmount', { id: mounted.id })).toEqual({ refused: 'not_found' });
  // Unmounting drops the entry only, and the user's folder stays on the disk.
  expect((await stat(own)).isDirectory()).toBe(true);

  // What can't be read is not lost.
  await writeFile(file, '{"mounts": [');
  // Mounting has to write the file. The unreadable one is put aside under another name before
  // that, with its content unchanged.
  await restarted().mount(own);
  const kept = (await readdir(dirname(file))).find((name) => name.startsWith('library (damaged'));
  expect(await readFile(join(dirname(file), kept!), 'utf8')).toBe('{"mounts": [');
});

test('what a song misses is named with its tracks', async () => {
  // The folder under sounds gives the pack its id, strings, and the rest of the path is the entry,
  // Viola.sfz. The answer below names both.
  const path = join(music.folder, 'sounds/strings/Viola.sfz');
  await put(path, '<region> sample=a.wav');
  const args = { trackId: 'flute', type: 'sfz', path };
  await music.call('project.tool', { name: 'tessik_mount_asset', args });
  expect(await ask('missing')).toMatchObject({ missing: [] });
  await rm(path);
  expect(await ask('missing')).toMatchObject({
    missing: [{ pack: 'strings', path: 'Viola.sfz', reason: 'instrument-missing', tracks: ['flute'] }],
  });
});

test('a pack moves to another disk and back, and songs go on playing it', async () => {
  const pack = join(music.folder, 'sounds/strings');
  // The folder on the disk is only made for the packs.
  const disk = join(music.folder, 'Other disk/Instruments');
  await put(join(pack, 'Viola.sfz'), '<region> sample=a.wav');
  await put(join(pack, 'samples/a.wav'), 'sound');
  // The folder above is still missing, as with a disk that isn't plugged in. A location makes its
  // own last folder, but not its parent.
  expect(await ask('addLocation', { path: disk })).toEqual({ refused: 'not_found' });
  await mkdir(dirname(disk));
  const args = { trackId: 'flute', type: 'sfz', path: join(pack, 'Viola.sfz') };
  await music.call('project.tool', { name: 'tessik_mount_asset', args });
  const { id: to } = await ask('addLocation', { path: disk });
  expect(await ask('addLocation', { path: pack })).toEqual({ refused: 'conflict' });
  expect(await ask('migrate', { pack: 'builtin', to })).toEqual({ refused: 'not_in_catalog' });

  // Viola.sfz has 21 bytes and the sample 5, which makes 26.
  expect(await ask('migrate', { pack: 'strings', to })).toMatchObject({ bytes: 26 });
  expect(await readFile(join(disk, 'strings/samples/a.wav'), 'utf8')).toBe('sound');
  // A link takes the folder's place, so paths stored in songs stay valid. lstat looks at the link
  // itself, where stat would follow it.
  expect((await lstat(pack)).isSymbolicLink()).toBe(true);
  expect(await ask('missing')).toMatchObject({ missing: [] });
  expect(await ask('usage')).toMatchObject({ locations: [{ packs: [] }, { id: to, packs: [{ id: 'strings' }] }] });
  const { assets } = await music.call<{ assets: object[] }>('assets.list', { args: { builtin: false } });
  expect(assets).toContainEqual(
    expect.objectContaining({ name: 'Viola', pack: { id: 'strings', entry: 'Viola.sfz' } }),
  );
  // args still has the path from before the move, and it leads to the instrument through the link.
  const agents = { name: 'tessik_mount_asset', args, actor: 'agent:1' };
  expect(await music.call('project.tool', agents)).toEqual({ trackId: 'flute' });
  // A location that still has packs can't be taken away. After the way back it can.
  expect(await ask('removeLocation', { id: to })).toEqual({ refused: 'conflict' });

  // main is the library folder itself. The real folder returns to the place of the link, and
  // nothing stays behind on the disk.
  await ask('migrate', { pack: 'strings', to: 'main' });
  expect((await lstat(pack)).isDirectory()).toBe(true);
  expect(await readdir(disk)).toEqual([]);
  expect(await ask('removeLocation', { id: to })).toMatchObject({ locations: [{ id: 'main' }] });
});

test('a sound is heard before it is chosen', async () => {
  const { path } = await ask('preview', { pack: 'builtin', entry: '0-73' });
  expect(path).toContain(join(music.folder, 'sounds/previews'));
  const bytes = await readFile(path);
  // After a WAV header of 44 bytes come 16-bit samples, two bytes each, scaled to between -1 and
  // 1. A beat at 110 lasts 60 / 110 = 0.55 seconds, so 0.8 lies within the second one, which ends
  // at 1.09.
  const samples = Float32Array.from(
    { length: (bytes.length - 44) / 2 },
    (_, i) => bytes.readInt16LE(44 + i * 2) / 2 ** 15,
  );
  // The second of its notes, at 110 beats a minute.
  expect(Math.round(pitchAt(samples, 0.8))).toBe(64);
  expect(await ask('preview', { pack: 'builtin', entry: '0-73' })).toMatchObject({ cached: true });
});

test('an agent only asks', async () => {
  expect(await ask('mount', { path: music.folder }, 'agent:1')).toEqual({ refused: 'needs_user' });
  // This one is sent as the user, so the answer is about the pack and not about who asks.
  expect(await ask('install', { pack: 'x' })).toEqual({ refused: 'not_in_catalog' });
  const args = { op: 'list', level: 'instrument', query: 'flute', limit: 1 };
  // Looking around is open to an agent, in contrast to the mount above.
  const found = await music.call('project.tool', { name: 'tessik_library', args, actor: 'agent:1' });
  expect(found).toMatchObject({ ok: true, result: { items: [{ pack: 'builtin' }] } });
});
