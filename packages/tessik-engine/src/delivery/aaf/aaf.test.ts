/*
 * Exports songs to AAF through a running engine and checks the files by playing them back. Noise
 * recordings are laid on tracks, the export tool is called, and `play` rebuilds a stereo mix from
 * the objects in the written file, which is compared sample by sample with the engine's own mix.
 * Further tests look at fades, at tracks that are left out, and at the folder after failed or
 * cancelled exports. The engine starts anew for each test, and names such as `Scale (2)` depend on
 * how many exports came before in that test.
 */
import { existsSync } from 'node:fs';
import { readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { startMusicEngine } from '../../../../../tests/harness/music-engine.ts';
import { decodeWhole } from '../../material/index.ts';
import { encodeWav } from '../../signal/index.ts';
import { AMPLITUDE, PAN } from './dictionary.ts';
import { type Found, numberOf, readAaf, textOf } from './test-reader.ts';
import { auid } from './values.ts';

let music: Awaited<ReturnType<typeof startMusicEngine>>;
beforeEach(async () => {
  music = await startMusicEngine();
});
afterEach(() => music.stop());

const RATE = 48_000;

/** Noise: any sample at a wrong place shows. */
async function record(name: string, frames: number, channels: number): Promise<string> {
  // The frame count seeds the generator, so recordings of different lengths differ while a rerun
  // gets the same noise. The product stays near 1e14, far below 2^53, so the remainder is exact.
  // Samples keep within 0.125 of zero, which leaves room to add up tracks.
  let state = frames;
  const samples = Float32Array.from({ length: frames * channels }, () => {
    state = (state * 48_271) % 0x7fffffff;
    return state / 0x7fffffff / 4 - 0.125;
  });
  await writeFile(join(music.folder, name), encodeWav(samples, { sampleRate: RATE, channels }, { bitDepth: 24 }));
  return name;
}

interface Reply {
  path: string;
  tracks: { name: string; mode: string; why?: string }[];
  notCarried: string[];
}

const exportAaf = (args: object) => music.call<Reply>('project.tool', { name: 'tessik_export_aaf', args });

/** Resolves when an export has begun to write. */
const written = (name: string) =>
  vi.waitUntil(() => existsSync(join(music.folder, 'exports', name)), { interval: 1, timeout: 20_000 });

const audioTrack = (id: string, name: string) => ({ cmd: 'addTrack', track: { id, name, kind: 'audio' } }) as const;
const clip = (trackId: string, startTick: number, path: string, gainDb = 0) =>
  ({ cmd: 'addAudioClip', trackId, startTick, path, gainDb }) as const;

/** Plays the file as a program would that knows only what stands in it. */
async function play(path: string) {
  const header = readAaf(await readFile(path));
  const { Mobs, EssenceData } = header.one.Content.many;
  // Ids are buffers, which a Map would compare by identity; as hex text, equal ids find each
  // other.
  const mobs = new Map(Mobs.map((mob) => [mob.fields.MobID.toString('hex'), mob]));
  const embedded = new Map(EssenceData.map(({ fields }) => [fields.MobID.toString('hex'), fields.Data]));
  const song = Mobs.find(({ is }) => is === 'CompositionMob')!;
  // Interleaved stereo with room for 20 seconds. Writes past the end vanish silently, and reads
  // there give undefined, which makes the comparison NaN and the test fail.
  const mix = new Float32Array(RATE * 40);
  const names: string[] = [];
  const fades: number[] = [];
  let copies = 0;

  const soundOf = async (source: Found): Promise<Float32Array> => {
    // Slot ids of the master count channels from 1, hence the `channel - 1` below.
    const channel = source.fields.SourceMobSlotID.readUInt32LE();
    const master = mobs.get(source.fields.SourceID.toString('hex'))!;
    // The way to the sound goes from the clip to its master and from there to the mob that has the
    // description. With a locator there the sound lies in a file of its own, otherwise in the
    // essence data under the same id.
    const id = master.many.Slots[0].one.Segment.fields.SourceID.toString('hex');
    const [locator] = mobs.get(id)!.one.EssenceDescription.many.Locator ?? [];
    const copy = join(music.folder, `embedded-${copies++}.wav`);
    if (!locator) await writeFile(copy, embedded.get(id)!);
    const { channelData } = await decodeWhole(locator ? fileURLToPath(textOf(locator.fields.URLString)) : copy);
    return channelData[channel - 1];
  };
  /** Goes through the effects around a segment, down to its clips. */
  const add = async (segment: Found, at: number, gain: number, pan: number): Promise<void> => {
    if (segment.is === 'Sequence') {
      let start = at;
      for (const part of segment.many.Components) {
        const length = numberOf(part.fields.Length);
        // A transition overlaps both neighbours, so time steps back by its length. After a clip of
        // 30,000 frames, a transition of 10,000 notes a fade at 20,000, and the next clip starts
        // there too. The fade is noted but not applied to the mix.
        if (part.is === 'Transition') fades.push(start - length, length);
        else await add(part, start, gain, pan);
        start += part.is === 'Transition' ? -length : length;
      }
      return;
    }
    if (segment.is === 'OperationGroup') {
      const [parameter] = segment.many.Parameters ?? [];
      // Two 32-bit integers behind the first 17 bytes form a fraction. Without a parameter the
      // value stays undefined, and neither `sets` test below holds.
      const value = parameter && parameter.fields.Value.readInt32LE(17) / parameter.fields.Value.readInt32LE(21);
      const sets = (id: string) => parameter?.fields.Definition.equals(auid(id));
      const inner = segment.many.InputSegments;
      for (const [side, input] of inner.entries()) {
        // Two inputs are the channels of a stereo sound: the first goes hard left, the second hard
        // right. A pan effect replaces the place handed down, while gains multiply on the way in.
        const place = inner.length === 2 ? side : sets(PAN) ? value : pan;
        await add(input, at, sets(AMPLITUDE) ? gain * value : gain, place);
      }
      return;
    }
    // Other segments are silent, but their length has already moved `start` on in the sequence
    // around them.
    if (segment.is !== 'SourceClip') return;
    const sound = await soundOf(segment);
    const from = numberOf(segment.fields.StartTime);
    // In between, the levels follow a constant-power curve scaled so that the middle gives 1 on
    // both sides: √2 · cos 45° = 1. At the edges that curve would give √2, so hard left and right
    // are set to plain 1 and 0.
    const levels =
      pan === 0 || pan === 1 ? [1 - pan, pan] : [Math.cos, Math.sin].map((of) => Math.SQRT2 * of((pan * Math.PI) / 2));
    for (let i = 0; i < numberOf(segment.fields.Length); i++)
      for (const side of [0, 1]) mix[(at + i) * 2 + side] += sound[from + i] * gain * levels[side];
  };
  // The first slot holds the timecode, which `add` passes over; its name is cut off below.
  for (const slot of song.many.Slots) {
    names.push(textOf(slot.fields.SlotName));
    await add(slot.one.Segment, 0, 1, 0.5);
  }
  const { Start, FPS, Drop } = song.many.Slots[0].one.Segment.fields;
  return { mix, names: names.slice(1), fades, clock: [numberOf(Start), FPS.readUInt16LE(), Drop[0]] };
}

test('a song sounds from its AAF file as it does here, with sounds beside it and within', async () => {
  // The name with a space, a question mark and letters beyond ASCII must survive the trip through
  // the locator's URL.
  const [voice, guitar] = [await record('声 ü?.wav', 30_001, 1), await record('guitar.wav', 20_000, 2)];
  // Fixed levels and pans can stand in the file as effects, so those tracks keep their source. The
  // automated fader on `faded` makes that track a rendered one.
  await music.edit(
    audioTrack('voice', 'A/B'),
    audioTrack('guitar', 'a/b'),
    audioTrack('faded', 'Faded'),
    clip('voice', 960, voice, -6),
    clip('voice', 4800, voice),
    clip('guitar', 100, guitar),
    clip('faded', 0, voice),
    { cmd: 'setStrip', stripId: 'voice', faderDb: 3, pan: -0.5 },
    { cmd: 'setStrip', stripId: 'flute', faderDb: -4, pan: 0.3 },
    {
      cmd: 'addPoints',
      target: { kind: 'strip', stripId: 'faded', param: 'fader_db' },
      points: [
        { tick: 0, value: -30, interp: 'linear' },
        { tick: 960, value: 0, interp: 'linear' },
      ],
    },
  );
  // The reference is written as 32-bit float so that rounding to whole numbers adds no error to
  // the comparison.
  const { path } = await music.call<{ path: string }>('export.mix', {
    path: join(music.folder, 'mix.wav'),
    options: { bitDepth: '32f' },
  });
  const { channelData: mix } = await decodeWhole(path);

  const time = { timecodeStart: '01:00:00:00', fps: 29.97, dropFrame: true };
  const ways = [
    { out: 'aaf/beside.AAF', stereo: 'split', bitDepth: '32f', ...time },
    { out: 'aaf/within.aaf', stereo: 'interleaved', bitDepth: '32f', embed: true, ...time },
  ];
  for (const args of ways) {
    const { tracks, path: file } = await exportAaf(args);
    expect(tracks.map(({ name, mode }) => [name, mode])).toEqual([
      ['Flute', 'render'],
      ['A/B', 'source'],
      ['a/b', 'source'],
      ['Faded', 'render'],
    ]);
    const played = await play(file);
    // Drop-frame skips two numbers a minute except in every tenth: an hour has 30 · 3600 = 108,000
    // numbers less 2 · 54, which makes 107,892.
    expect(played.clock).toEqual([107_892, 30, 1]);
    expect(played.names).toContain(args.stereo === 'split' ? 'a/b.R' : 'a/b');
    let worst = 0;
    for (const [side, samples] of mix.entries())
      for (const [i, sample] of samples.entries()) worst = Math.max(worst, Math.abs(sample - played.mix[i * 2 + side]));
    expect(worst).toBeLessThan(1e-5);
  }
  // The ending `.AAF` comes out in lower case, and the file with embedded sounds has no media
  // folder.
  expect((await readdir(join(music.folder, 'aaf'))).sort()).toEqual(['beside Media', 'beside.aaf', 'within.aaf']);
});

test('clips that overlap crossfade, and what does not fit is told', async () => {
  const voice = await record('voice.wav', 30_000, 1);
  await music.edit(
    audioTrack('voice', 'Voice'),
    audioTrack('silent', 'Nothing'),
    audioTrack('off', 'Off'),
    clip('voice', 0, voice),
    clip('voice', 1000, voice),
    clip('off', 0, voice),
    { cmd: 'setStrip', stripId: 'off', mute: true },
    { cmd: 'setStrip', stripId: 'flute', mute: true },
  );
  const { path, tracks, notCarried } = await exportAaf({});
  expect(tracks).toEqual([{ trackId: 'voice', name: 'Voice', mode: 'source' }]);
  // Tick 1000 falls on frame 20,000, where the first clip still has 10,000 frames to go.
  expect((await play(path)).fades).toEqual([20_000, 10_000]);
  // Texts with a colon end in the names of the tracks concerned; the rest are ignored here.
  expect(notCarried.filter((text) => text.includes(':')).map((text) => text.split(': ').at(-1))).toEqual([
    'Voice',
    'Nothing',
    'Flute, Off',
  ]);

  // A third clip in the same place leaves no room for fades.
  await music.edit(clip('voice', 1100, voice));
  const rendered = await exportAaf({ tracks: ['voice'] });
  expect(rendered.tracks[0]).toMatchObject({ mode: 'render', why: expect.stringContaining('on top') });

  // Not awaited, so that the project can change while the export runs. The removed track must
  // still be in the result, and the order is the song's, not that of the request.
  const exporting = exportAaf({ tracks: ['voice', 'flute'] });
  // Without this wait the edit could come before the export has read the project.
  await written('Scale (3) Media');
  await music.edit({ cmd: 'removeTrack', trackId: 'voice' });
  expect((await exporting).tracks.map(({ name }) => name)).toEqual(['Flute', 'Voice']);
});

test('an export that fails or is cancelled leaves all as it was', async () => {
  const voice = await record('voice.wav', 30_000, 2);
  await music.edit(audioTrack('voice', 'Voice'), clip('voice', 0, voice));
  const folder = join(music.folder, 'exports');
  const { path } = await exportAaf({ tracks: ['voice'] });
  const before = await readFile(path);

  // In turn: a number that drop-frame skips, an hour past the day's end, a rate that has no
  // drop-frame, and an empty choice of tracks.
  for (const wrong of [
    { timecodeStart: '00:01:00:00', fps: 29.97, dropFrame: true },
    { timecodeStart: '24:00:00:00' },
    { fps: 25, dropFrame: true },
    { tracks: [] },
  ])
    await expect(exportAaf(wrong)).rejects.toThrow(/no such timecode|no track/);

  const stopped = Promise.withResolvers<unknown>();
  // Goes to the engine directly, because cancelling needs the handle of the request.
  const handle = music.engine.request(
    'project.tool',
    {
      project: (
        await music.call<{ project: string }>('project.open', { path: join(music.folder, 'Scale.tessik.json') })
      ).project,
      name: 'tessik_export_aaf',
      args: {},
    },
    stopped.resolve,
  );
  await written('Scale (2) Media');
  music.engine.cancel(handle);
  expect(await stopped.promise).toMatchObject({ ok: false });

  await rm(join(music.folder, voice));
  await expect(exportAaf({})).rejects.toThrow('Recordings are missing: voice.wav');
  // The media folder of the cancelled export, `Scale (2) Media`, must be gone again.
  expect((await readdir(folder)).sort()).toEqual(['Scale Media', 'Scale.aaf']);
  expect(await readFile(path)).toEqual(before);
});
