/*
 * Checks singers from end to end on a running engine: taken in from a folder, listed, previewed,
 * put on tracks, credited and missed when gone. Each test gets its own engine, held in a shared
 * variable that the helpers call through. Within a test the steps build on one another, since ids,
 * tracks and files from earlier calls are used later.
 */
import { cp, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { Asset, LibraryReply, ProjectSnapshot } from '@lumivane/core/music';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import { pitchAt, startMusicEngine } from '../../../../tests/harness/music-engine.ts';

/**
 * The tests work on copies of this voice, so deleting a singer's folder leaves the one in the
 * package alone.
 */
const ERITHACUS = join(import.meta.dirname, '..', '..', 'voices', 'erithacus');

/**
 * Set anew before each test; `ask` and `mount` read it when they are called, not when they are
 * defined.
 */
let music: Awaited<ReturnType<typeof startMusicEngine>>;
beforeEach(async () => {
  music = await startMusicEngine();
});
afterEach(() => music.stop());

/**
 * A refusal comes back as an object with `refused` and its code instead of being thrown. The cast
 * is loose so that ids and paths can be taken out of an answer directly.
 */
async function ask(verb: string, args: object = {}) {
  const reply = await music.call<LibraryReply>(`library.${verb}`, { args });
  return (reply.ok ? reply.result : { refused: reply.error.code }) as Record<string, string>;
}
/**
 * Unlike `ask`, this rejects when the tool refuses, which the tests for wrong singers rely on.
 */
const mount = (args: object) => music.call<{ trackId: string }>('project.tool', { name: 'tessik_mount_asset', args });

test('a folder with a voice is one singer, who is heard, hired, named and missed', async () => {
  const folder = join(music.folder, 'somebody');
  await cp(ERITHACUS, folder, { recursive: true });
  const { id } = await ask('ingest', { path: folder });
  // The voice that comes with the engine matches the same search, hence two results with the
  // built-in one first.
  expect(await ask('list', { kinds: ['voicebank'], query: 'erithacus' })).toMatchObject({
    total: 2,
    items: [{ id: 'builtin-voice' }, { id, name: 'Erithacus', languages: ['ja'], license: 'CC BY 4.0' }],
  });
  expect(await ask('details', { pack: id })).toMatchObject({
    licenseDetail: { authors: ['Erithacus Project'], url: 'https://creativecommons.org/licenses/by/4.0/' },
    instruments: [{ type: 'utau', path: '.', range: { low: 37, high: 64 } }],
  });
  const preview = await readFile((await ask('preview', { pack: id })).path);
  // The samples are 16-bit and start after a WAV header of 44 bytes; dividing by 32,768 brings
  // them into the range from -1 to 1.
  const samples = Float32Array.from({ length: 480_000 }, (_, i) => preview.readInt16LE(44 + 2 * i) / 32_768);
  // The sung phrase starts on the middle of the measured voice, so this also checks that
  // measurement. A precision of 0 digits allows a difference of less than 0.5.
  expect(pitchAt(samples, 0.3)).toBeCloseTo(49, 0);

  const { trackId } = await mount({ type: 'utau', path: folder });
  const { tables } = await music.call<ProjectSnapshot>('project.snapshot');
  // Mounted by its full path, the singer is stored relative to the song's folder.
  expect(tables.tracks[trackId]).toMatchObject({ kind: 'vocal', vocal: { voicebank: { path: 'somebody' } } });
  const credit = 'Erithacus (Erithacus Project), CC BY 4.0';
  expect(await ask('credits')).toMatchObject({ text: expect.stringContaining(credit) });
  const { path } = await music.call<{ path: string }>('export.credits', { path: join(music.folder, 'credits.txt') });
  expect(await readFile(path, 'utf8')).toContain(credit);
  // Turned into a recording, it is still this singer's voice.
  const note = { onsetTickInBar: 0, durationTicks: 960, midiPitch: 55, lyric: { text: 'la' } };
  // The track needs a note, so that there is something to sing when it is turned into a recording.
  await music.edit({ cmd: 'writeBarClip', trackId, startBar: 1, endBar: 1, bars: [{ barNumber: 1, notes: [note] }] });
  await music.call('project.tool', { name: 'tessik_freeze_track', args: { trackId, action: 'commit' } });
  expect(await ask('credits')).toMatchObject({ text: expect.stringContaining(credit) });
  expect(await ask('audit')).toMatchObject({ packs: [{ id: 'builtin' }, { tracks: [{ id: trackId }] }] });
  // Takes the recording back, so that the track depends on the singer's folder again before that
  // folder is deleted.
  await music.call('project.undo');

  await rm(folder, { recursive: true });
  expect(await ask('missing')).toMatchObject({ missing: [{ path: 'somebody', tracks: [trackId] }] });
  // The library names the missing singer as the track stores it, while the project gives the full
  // path.
  expect(await music.call('project.missing')).toMatchObject({ instruments: [{ files: [folder] }] });
});

test('a voice comes with the engine, and tells how low and how high it sings', async () => {
  const { assets } = await music.call<{ assets: Asset[] }>('assets.list', { args: { types: ['voicebank'] } });
  expect(assets).toMatchObject([
    { type: 'utau', path: 'builtin', capabilities: { vocal: { modes: expect.anything() } } },
  ]);
  const probe = { name: 'tessik_probe_voicebank', args: { path: 'builtin' } };
  // Paths from agents may be treated differently from a person's, yet "builtin" must lead both to
  // the same voice.
  for (const actor of ['human', 'agent:a'])
    expect(await music.call('project.tool', { ...probe, actor })).toMatchObject({ range: { low: 37, high: 64 } });
  const { trackId } = await mount({ type: 'utau' });
  const { tables } = await music.call<ProjectSnapshot>('project.snapshot');
  // The built-in voice is stored by pack and not by a place on disk.
  expect(tables.tracks[trackId].vocal).toEqual({ voicebank: { packId: 'builtin-voice', path: '.' } });
  // The path is right but the type is not: both have to fit.
  await expect(mount({ type: 'diffsinger', path: 'builtin' })).rejects.toThrow('no such singer');
  expect(await ask('missing')).toMatchObject({ missing: [] });
});

test('an agent puts on whatever its list names, also from folders that the user keeps elsewhere', async () => {
  const own = join(folderWith(), 'my singers');
  await cp(ERITHACUS, join(own, 'mine'), { recursive: true });
  await cp(ERITHACUS, join(music.folder, 'sounds', 'pack'), { recursive: true });
  // Calls a tool in the name of an agent, so the rules for agents' paths apply.
  const agent = <T>(name: string, args: object) =>
    music.call<T>('project.tool', { name: `tessik_${name}`, args, actor: 'agent:a' });
  const { id } = await ask('ingest', { path: own });
  const { assets } = await agent<{ assets: Asset[] }>('list_assets', { types: ['voicebank'], dirs: undefined });
  // The built-in voice, the copy in the user's own folder and the one under the song's sounds.
  expect(assets).toHaveLength(3);
  // Type and path go back exactly as listed, which is the promise that the tools' descriptions
  // make.
  for (const { type, path } of assets) {
    expect(await agent('mount_asset', { type, path })).toHaveProperty('trackId');
    expect(await agent('probe_voicebank', { path })).toMatchObject({ range: { low: 37 } });
  }
  // The files are still there, so the refusal that follows comes from the folder no longer
  // belonging to the library.
  await ask('unmount', { id });
  await expect(agent('mount_asset', { type: 'utau', path: join(own, 'mine') })).rejects.toThrow('sound library');
});
