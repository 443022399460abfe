/*
 * Runs peaks and transients through a started engine: each test writes a sound file into the
 * project's folder, puts it on a track by edit commands and asks for results as a client would.
 * `steps` gives sound whose level is known at every frame, so the expected numbers can be worked
 * out by hand. Each test starts an engine of its own and stops it at the end.
 */
import { readdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { PeakTile, Reply, Result } from '@lumivane/core/music';
import { expect, it } from 'vitest';
import { startMusicEngine } from '../../../../tests/harness/music-engine.ts';
import { soundFile } from '../../../../tests/harness/sound-file.ts';
import { encodeWav } from '../delivery/index.ts';

const RATE = 48_000;
/**
 * 192 steps of 256 frames, so the borders between parts, and the halves of parts, fall on edges of
 * the overview's entries.
 */
const PART = 49_152;

/** A part in silence, a loud one, and one half as loud. */
const steps = () => {
  const levels = [0, 1, 0.5];
  // The sign changes with every frame, so even a short bin meets both extremes. The added half
  // frame keeps rounding errors from putting a part's first frame into the part before.
  const sound = (second: number) =>
    levels[Math.floor((second * RATE + 0.5) / PART)] * (Math.round(second * RATE) % 2 ? -1 : 1);
  return soundFile((3 * PART) / RATE, sound, RATE);
};

it('draws a recording as it sounds in the song: trimmed, at its gain, near and from afar', async () => {
  const { engine, folder, call, edit, stop } = await startMusicEngine();
  await writeFile(join(folder, 'steps.wav'), steps());
  const project = (await call<{ project: string }>('project.info')).project;
  await edit(
    { cmd: 'addTrack', track: { id: 'voice', kind: 'audio' } },
    { cmd: 'addAudioClip', trackId: 'voice', id: 'take', startTick: 2400, path: 'steps.wav', gainDb: -6.0206 },
  );
  const peaks = async (start: number, end: number, samplesPerPixel: number) => {
    const params = { project, audioClip: 'take', start, end, samplesPerPixel };
    const reply = await new Promise<Reply>((done) => engine.request('peaks.audioClip', params, done));
    if (!reply.ok) throw new Error(reply.error.message);
    const { tiles } = reply.result as { tiles: PeakTile[] };
    const bytes = reply.bin!;
    // The bytes may be a view into a larger buffer, so their offset goes along. Two bytes make one
    // value.
    const values = new Int16Array(bytes.buffer, bytes.byteOffset, bytes.byteLength / 2);
    return { tiles, highest: [...values].filter((_, index) => index % 2 === 1).map((high) => Math.round(high / 1000)) };
  };

  const far = await peaks(0, 10 * PART, PART / 2);
  // Ten parts are asked for, but the clip ends after three: 3 * PART at PART / 2 per bin gives 6
  // bins.
  expect(far.tiles).toMatchObject([{ start: 0, frames: 3 * PART, bins: 6, samplesPerBin: PART / 2 }]);
  // -6.0206 dB halves the sound: 32767 becomes about 16384, which is 16 in thousands, and the part
  // at half level gives 8.
  expect(far.highest).toEqual([0, 0, 16, 16, 8, 8]);
  // 64 samples a pixel is finer than the overview, so this reads the samples themselves, one bin
  // on each side of the border between silence and sound.
  expect((await peaks(PART - 64, PART + 64, 64)).highest).toEqual([0, 16]);

  await edit({ cmd: 'updateAudioClip', audioClipId: 'take', offsetSamples: PART, lengthSamples: PART });
  const trimmed = await peaks(0, 10 * PART, PART / 2);
  // Only the loud part is left, two bins long.
  expect(trimmed.highest).toEqual([16, 16]);
  await edit({ cmd: 'updateAudioClip', audioClipId: 'take', startTick: 0 });
  const [moved] = (await peaks(0, 10 * PART, PART / 2)).tiles;
  // Moving the clip in the song doesn't change its picture, so the tile has to keep its key.
  expect(moved.key).toBe(trimmed.tiles[0].key);
  await stop();
});

it('finds a recording whose name has come from another computer', async () => {
  const { folder, call, edit, stop } = await startMusicEngine();
  // On disk the accent is a character of its own; the clip's path has it joined to the letter. The
  // two names look alike but are different strings.
  await writeFile(join(folder, 'Café.wav'.normalize('NFD')), steps());
  const sound = { path: 'Café.wav'.normalize('NFC'), sampleRate: RATE, lengthSamples: 3 * PART };
  await edit({ cmd: 'addTrack', track: { id: 'voice', kind: 'audio' } });
  await edit({ cmd: 'addAudioClip', trackId: 'voice', id: 'take', startTick: 0, ...sound });
  const range = { start: 0, end: PART, samplesPerPixel: 512 };
  expect((await call<{ tiles: PeakTile[] }>('peaks.audioClip', { audioClip: 'take', ...range })).tiles).toHaveLength(1);
  await expect(call('export.dawproject', { path: join(folder, 'Song.dawproject') })).resolves.toBeTruthy();
  await stop();
});

it('keeps only the latest versions of a voice that is retuned again and again', async () => {
  const { folder, call, edit, stop } = await startMusicEngine();
  await writeFile(join(folder, 'voice.wav'), steps());
  await edit({ cmd: 'addTrack', track: { id: 'voice', kind: 'audio' } });
  await edit({ cmd: 'addAudioClip', trackId: 'voice', id: 'take', startTick: 0, path: 'voice.wav' });
  // The second argument is the index, so the tunings run from 1 to 14 cents and no two are equal.
  const tunings = Array.from({ length: 14 }, (_, cents) => [{ startSeconds: 0, endSeconds: 0.1, cents: cents + 1 }]);
  for (const tuning of tunings) {
    await edit({ cmd: 'updateAudioClip', audioClipId: 'take', tuning });
    const peaks = await call<{ tiles: PeakTile[] }>('peaks.audioClip', {
      audioClip: 'take',
      start: 0,
      end: PART,
      samplesPerPixel: 512,
    });
    expect(peaks.tiles).toHaveLength(1);
  }
  const kept = async () => (await readdir(join(folder, 'sound'))).filter((name) => name.endsWith('.f32')).length;
  // Polls, so the folder may take a moment to settle at ten files after the last reply.
  await expect.poll(kept).toBe(1 + 1 + 8);
  await stop();
});

it('finds where sounds begin, and how loud they are', async () => {
  const hits = [
    [0.25, 0.9],
    [1, 0.4],
    [1.4, 0.8],
  ];
  const samples = new Float32Array(2 * RATE);
  // Each hit is a 1000 Hz tone of 0.2 seconds that starts at its full level and fades, so its
  // first sample is also its peak.
  for (const [second, level] of hits)
    for (let i = 0; i < 9600; i++)
      samples[second * RATE + i] = level * Math.exp(-i / 1500) * Math.cos((2 * Math.PI * 1000 * i) / RATE);
  const { folder, call, edit, stop } = await startMusicEngine();
  await writeFile(join(folder, 'hits.wav'), encodeWav(samples, { sampleRate: RATE, channels: 1 }));
  await edit({ cmd: 'addTrack', track: { id: 'drums', kind: 'audio' } });
  await edit({ cmd: 'addAudioClip', trackId: 'drums', startTick: 960, path: 'hits.wav' });

  const found = await call<Result<'project.audioTransients'>>('project.audioTransients');
  expect(found).toMatchObject({ skipped: [], tracks: [{ trackId: 'drums' }] });
  const [{ hits: heard }] = found.tracks;
  // 150 beats a minute: 2400 ticks a second.
  expect(heard.map(({ tick }) => Math.round((tick - 960) / 24) / 100)).toEqual(hits.map(([second]) => second));
  // One digit means within 0.05 of the level written.
  for (const [index, { peak }] of heard.entries()) expect(peak).toBeCloseTo(hits[index][1], 1);
  await stop();
});
