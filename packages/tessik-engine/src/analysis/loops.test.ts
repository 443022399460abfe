/*
 * Tries the loop, slicing, sampler and reference tools through a running music engine, the way a
 * client calls them. The sounds are made on the spot: fluidsynth plays a few notes and sox trims
 * them to whole bars, so tempo, key and length are known beforehand. Results are checked in the
 * tools' answers and in the project's tables, and for preview length and loudness against sox and
 * ffmpeg. Each test has its own engine and its own folder outside the project.
 */
import { execFileSync } from 'node:child_process';
import { mkdtemp, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { ProjectSnapshot } from '@lumivane/core/music';
import { afterEach, beforeEach, expect, type TestContext, test } from 'vitest';
import { startMusicEngine } from '../../../../tests/harness/music-engine.ts';
import { needPeer } from '../../../../tests/harness/peers.ts';
import { drumBeat, type Player, played } from './testing.ts';

let music: Awaited<ReturnType<typeof startMusicEngine>>;
let outside: string;
beforeEach(async () => {
  music = await startMusicEngine();
  outside = await mkdtemp(join(tmpdir(), 'loops-'));
});
afterEach(async () => {
  // The engine stops first, so that it is no longer at work on files in the folder when that is
  // removed.
  await music.stop();
  await rm(outside, { recursive: true });
});

/**
 * Adds the common prefix to the name and calls as a human unless told otherwise; the actor matters
 * for paths outside the project.
 */
const tool = <T = Record<string, unknown>>(name: string, args: object, actor = 'human') =>
  music.call<T>('project.tool', { name: `tessik_${name}`, args, actor });
const tables = async () => (await music.call<ProjectSnapshot>('project.snapshot')).tables;

/** Music cut on the beat, as loops are. */
function cut(test: TestContext, name: string, bpm: number, bars: number, players: Player[]): string {
  const wav = played(needPeer(test, 'fluidsynth'), outside, `${name} whole`, bpm, players);
  const loop = join(outside, `${name}.wav`);
  // A bar of four beats lasts 240 / bpm seconds, so four bars at 97 are cut to about 9.9 s.
  execFileSync(needPeer(test, 'sox'), [wav, loop, 'trim', '0', String((bars * 240) / bpm)]);
  return loop;
}

/**
 * Four chords of three notes, starting at 0, 2, 4 and 6, which fill two bars of four beats. A
 * minor, E major, A minor and D minor together make the key of A minor that the first test
 * expects.
 */
const CHORDS: Player = {
  program: 0,
  notes: [57, 60, 64, 52, 56, 59, 57, 60, 64, 62, 65, 69].map((pitch, i) => [Math.floor(i / 3) * 2, 1.9, pitch]),
};

test('a loop follows the song, a take keeps its speed, and both are copied into the project', async (context) => {
  const drums = cut(context, 'drums', 97, 4, [drumBeat(4)]);
  const keys = cut(context, 'keys', 110, 2, [CHORDS]);
  expect(await tool('analyze_loop', { path: keys })).toMatchObject({ kind: 'loop', key: 'A minor', bars: 2 });

  const placed = await tool('set_loop_mode', { path: drums, startBar: 2 });
  // Four bars from bar 2 on fill bars 2 to 5.
  expect(placed).toMatchObject({ analysis: { kind: 'loop', bars: 4, percussive: true }, endBar: 5 });
  const { audioClips, tracks } = await tables();
  const clip = audioClips[placed.audioClipId as string];
  // Bar 2 starts after four beats of 960 ticks. The source is a path within the project, no longer
  // the one that was given.
  expect(clip).toMatchObject({ startTick: 3840, source: { path: 'audio/drums.wav' }, loopMode: { followTempo: true } });
  // One digit means within 0.05 of a beat a minute.
  expect(clip.loopMode!.sourceBpm).toBeCloseTo(97, 1);
  expect(tracks[placed.trackId as string]).toMatchObject({ kind: 'audio', name: 'drums' });

  // Not cut on the beat: somebody's playing, not a loop.
  const take = join(outside, 'take.wav');
  // 7.3 s at 97 are about 11.8 beats, which is no whole number of bars.
  execFileSync('sox', [drums, take, 'trim', '0', '7.3']);
  // Placed at bar 6 of the same track, right behind the four bars of drums.
  const other = await tool('set_loop_mode', { path: take, trackId: placed.trackId, startBar: 6 });
  expect((await tables()).audioClips[other.audioClipId as string].loopMode).toBeUndefined();
  // The same file that a human could place is refused to an agent, because it lies outside the
  // project.
  await expect(tool('set_loop_mode', { path: drums }, 'agent:1')).rejects.toThrow('path.refused');
});

test('finds loops by their tempo, and plays them at that of the song', async (context) => {
  const drums = cut(context, 'drums', 97, 4, [drumBeat(4)]);
  cut(context, 'keys', 110, 2, [CHORDS]);
  const find = () =>
    tool<{ loops: { name: string }[]; pending: number }>('find_loops', { dirs: [outside], kind: 'loop', bpm: 111 });
  // On a busy computer the first answer comes before all was heard.
  await expect.poll(async () => (await find()).pending, { timeout: 60_000 }).toBe(0);
  const { loops } = await find();
  // Against 111, the keys at 110 need far less bending than the drums at 97, so they come first
  // although both fit.
  expect(loops.map(({ name }) => name)).toEqual(['keys', 'drums']);
  const { previewPath } = await tool<{ previewPath: string }>('preview_loop', { path: drums });
  // Nobody but the owner may enter the folder for previews.
  expect((await stat(dirname(previewPath))).mode & 0o777).toBe(0o700);
  // The song has 150 beats a minute.
  const seconds = execFileSync('sox', ['--i', '-D', previewPath], { encoding: 'utf8' });
  // Four bars at 150 last 6.4 s, while the file itself has about 9.9 s, so this holds only if the
  // preview was really bent.
  expect(Number(seconds)).toBeCloseTo((4 * 240) / 150, 2);
});

test('slices play like the clip that they come from', async (context) => {
  // At 150, the tempo of the song, nothing is stretched: the bar lasts 1.6 s and its eighths lie
  // 0.2 s apart.
  const drums = cut(context, 'drums', 150, 1, [drumBeat(1)]);
  const { audioClipId: clipId } = await tool('set_loop_mode', { path: drums });
  const found = await tool<{ slices: { startSeconds: number }[] }>('slice_audio', { clipId, dryRun: true });
  const starts = found.slices.map(({ startSeconds }) => startSeconds);
  expect(starts.length).toBe(8);
  for (const [index, start] of starts.entries()) expect(start).toBeCloseTo(index * 0.2, 1);
  // Four beats in two divisions each give the same count as the slices found by listening.
  const beats = await tool<{ slices: unknown[] }>('slice_audio', { clipId, by: 'beat', gridDivision: 2, dryRun: true });
  expect(beats.slices).toHaveLength(8);

  const { trackId } = await tool<{ trackId: string }>('slice_audio', { clipId, writeClip: true });
  const { clips, notes } = await tables();
  const clip = Object.values(clips).find((one) => one.trackId === trackId);
  const own = Object.values(notes).filter((note) => note.clipId === clip?.id);
  // One key for each slice, upwards from 36. The plain sort compares as text, which is right here
  // only because all pitches have two digits.
  expect(own.map(({ midiPitch }) => midiPitch).sort()).toEqual([36, 37, 38, 39, 40, 41, 42, 43]);
  expect(
    own.every(({ onsetTickInBar }) => Math.abs(onsetTickInBar - Math.round(onsetTickInBar / 480) * 480) < 40),
  ).toBe(true);
});

test('the sampler finds the key of a held note and where it can go round', async (context) => {
  // One violin note on pitch 69 that sounds for the whole bar of four seconds, long enough to have
  // a steady middle.
  const wav = cut(context, 'violin', 60, 1, [{ program: 40, notes: [[0, 4, 69]] }]);
  const { audioClipId: clipId } = await tool('set_loop_mode', { path: wav });
  // The dry run gives the settings to look at; the second call, without it, makes the track.
  const { sampler } = await tool<{ sampler: Record<string, never> }>('quick_sampler', { clipId, dryRun: true });
  expect(sampler).toMatchObject({ rootKey: 69, pitchTrack: true, loopPoints: { endSeconds: expect.any(Number) } });
  // The tuning is what remains beside the root key, so a note played in tune must leave little of
  // it.
  expect(Math.abs(sampler.tuneCents)).toBeLessThan(12);
  const { trackId } = await tool<{ trackId: string }>('quick_sampler', { clipId, name: 'Fiddle' });
  expect((await tables()).tracks[trackId]).toMatchObject({ name: 'Fiddle', instrument: { engine: 'sampler' } });
});

test('a reference is measured as ffmpeg does, and compared with the mix', async (context) => {
  const ffmpeg = needPeer(context, 'ffmpeg');
  const wav = cut(context, 'song', 110, 2, [CHORDS, drumBeat(2)]);
  const { references } = await tool<{ references: { id: string; loudness: number }[] }>('set_references', {
    references: [{ path: wav }],
  });
  // The program and the file are passed as $0 and $1, so their paths need no quoting in the
  // script. ffmpeg reports on standard error, which has to be joined to the output that
  // execFileSync returns.
  const told = execFileSync('sh', ['-c', '"$0" -nostdin -i "$1" -af ebur128 -f null - 2>&1', ffmpeg, wav], {
    encoding: 'utf8',
  });
  // The filter also prints running values while it measures; only what follows the last Summary is
  // the result for the whole file.
  const [, loudness] = /I:\s+(-[\d.]+) LUFS\s+Threshold/.exec(told.slice(told.lastIndexOf('Summary'))) ?? [];
  // No digits means within half a unit of loudness.
  expect(references[0].loudness).toBeCloseTo(Number(loudness), 0);

  // Kept by its id, without a path.
  const again = await tool<{ references: { name: string }[] }>(
    'set_references',
    {
      references: [{ id: references[0].id, name: 'Aim' }],
    },
    'agent:1',
  );
  // The new name is taken over while the path stays, and the agent is not refused since it gave
  // only the id.
  expect(again.references).toMatchObject([{ name: 'Aim', path: wav }]);
  const compared = await tool<{ bands: { name: string; mixDb: number; refDb: number }[] }>('compare_reference', {
    referenceId: references[0].id,
  });
  // A flute has no bass.
  const low = compared.bands.find(({ name }) => name === 'low')!;
  // The reference has drums and low chords, so its low band must stand more than 10 dB above that
  // of the mix.
  expect(low.refDb - low.mixDb).toBeGreaterThan(10);
});
