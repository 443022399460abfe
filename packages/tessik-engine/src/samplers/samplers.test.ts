/*
 * Plays small sample instruments through a started engine and checks the exported sound by its
 * pitch. A test writes sine tones as WAV files into the engine's folder, beside an SFZ text or in
 * a folder of sounds, then `heard` puts the instrument on the flute track and returns the exported
 * samples. `pitchesOf` measures one pitch per beat of the scale, so a wrong region, loop or root
 * key shows up as a wrong number. The engine in `music` is started anew before each test, and
 * files have to be written before `heard` is called.
 */
import { appendFile, mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { InstrumentSetting } from '@lumivane/core/music';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { pitchAt, SCALE, SCALE_BEAT, startMusicEngine } from '../../../../tests/harness/music-engine.ts';
import { encodeWav } from '../signal/index.ts';

let music: Awaited<ReturnType<typeof startMusicEngine>>;
beforeEach(async () => {
  music = await startMusicEngine();
});
// Returned, so that vitest waits if stopping takes time, before the next test starts another
// engine.
afterEach(() => music.stop());

/** Tones one after the other, of a second each; the last may be shorter. */
async function writeTones(
  name: string,
  pitches: number[],
  { channels = 1, sampleRate = 44_100, seconds = pitches.length } = {},
): Promise<void> {
  // Channels are interleaved, so the length is rounded to whole frames before it is multiplied:
  // 0.38 s of mono make 16,758 samples.
  const samples = new Float32Array(Math.round(seconds * sampleRate) * channels);
  for (const [index, pitch] of pitches.entries()) {
    // Phase per frame from the key number: 69 is 440 Hz, and 57, an octave below, is 220 Hz.
    const step = (2 * Math.PI * 440 * 2 ** ((pitch - 69) / 12)) / sampleRate;
    const start = index * sampleRate * channels;
    // The second condition cuts the last tone short where `seconds` ends before it.
    for (let i = 0; i < sampleRate * channels && start + i < samples.length; i++)
      samples[start + i] = 0.5 * Math.sin(step * Math.floor(i / channels));
  }
  await writeFile(join(music.folder, name), encodeWav(samples, { sampleRate, channels }));
}

/**
 * Gives the export as interleaved 32-bit floats, without the 58 bytes that precede them.
 * `Uint8Array.from` copies the rest into memory of its own: a float view has to start at a
 * multiple of 4, and a Buffer may lie inside a larger block.
 */
async function heard(instrument: InstrumentSetting): Promise<Float32Array> {
  await music.edit({ cmd: 'updateTrack', trackId: 'flute', instrument });
  const options = { bitDepth: '32f' };
  const { path } = await music.call<{ path: string }>('export.mix', { path: join(music.folder, 'Out.wav'), options });
  return new Float32Array(Uint8Array.from((await readFile(path)).subarray(58)).buffer);
}

const chance: InstrumentSetting = { engine: 'sfz', asset: { path: 'chance.sfz' } };

/**
 * Rounding to whole keys hides detuning of less than half a semitone.
 */
const pitchesOf = (samples: Float32Array) =>
  SCALE.map((_, beat) => Math.round(pitchAt(samples, beat * SCALE_BEAT + 0.15)));

test('an SFZ instrument plays every key from its samples', async () => {
  await mkdir(join(music.folder, 'my samples'));
  await writeTones('my samples/low a.wav', [57]);
  await writeTones('my samples/high.wav', [81], { channels: 2, sampleRate: 48_000 });
  // low a.wav holds a3, which is 57, and serves the keys up to 66; high.wav holds 81 and serves 67
  // to c5, which is 72. The last region overlaps the one before, but its switch 1 isn't the
  // default 2. Were it to sound, it would be five semitones off.
  const text = `
    <control> default_path=my samples/ // with a space
    #define $TOP c5
    <global> ampeg_release=0.05
    <group> hikey=66 pitch_keycenter=a3
    <region> sample=low a.wav loop_mode=loop_continuous loop_start=441 loop_end=40000
    <group> sample=high.wav pitch_keycenter=81
    <region> lokey=67 hikey=$TOP
    <region> lokey=67 hikey=72 sw_last=1 sw_default=2 transpose=5`;
  await writeFile(join(music.folder, 'tones.sfz'), text);
  expect(pitchesOf(await heard({ engine: 'sfz', asset: { path: 'tones.sfz' } }))).toEqual(SCALE);
});

test('chance falls alike in each export', async () => {
  await writeTones('low.wav', [57, 60, 64]);
  await writeTones('high.wav', [81, 84]);
  const text = `<global> offset_random=60000 pitch_random=50 lfo1_wave=12 lfo1_freq=9 lfo1_pitch=20
    <region> sample=low.wav hirand=0.5 <region> sample=high.wav lorand=0.5`;
  await writeFile(join(music.folder, 'chance.sfz'), text);
  // The awaits run in order, so the second export begins when the first has been read.
  const [first, second] = [await heard(chance), await heard(chance)];
  // Two silent exports would be equal as well, so different pitches are asked for first.
  expect(new Set(pitchesOf(first)).size).toBeGreaterThan(4);
  expect(Buffer.from(first.buffer).equals(Buffer.from(second.buffer))).toBe(true);
});

test('an SFZ instrument is read as it is written: variables where they stand, and files by whatever case', async () => {
  await mkdir(join(music.folder, 'Samples'));
  for (const [name, pitch] of [
    ['One', 60],
    ['Two', 62],
    ['三', 64],
  ] as const)
    await writeTones(`Samples/${name}.wav`, [pitch]);
  // `$KEY` begins with `$K`, so the longer name has to win. The included file is read twice, with
  // other values each time. On key 65, five thousand regions that wait for a second turn come
  // before the one that sounds, and they must not use up the room for it.
  const text = `
    #define $K 60
    #define $KEY 62
    #define $DIR samples
    <group> ampeg_release=0.05
    <region> sample=$DIR\\one.WAV key=$K
    #define $FILE Two
    #include "PARTS/$DIR.sfz"
    #define $KEY 64
    #define $FILE 三
    #include "PARTS/$DIR.sfz"
    ${'<region> sample=Samples/Two.wav key=65 seq_position=2\n'.repeat(5000)}
    <region> sample=Samples/One.wav key=65 sw_last=24
    <region> sample=Samples/Two.wav key=65 sw_last=25
    <region> sample=Samples/Two.wav key=65 end=-1
    <region> sample=looped.wav lokey=67 hikey=69 pitch_keytrack=0 pitch_keycenter=67 offset=40000`;
  // A short tone at another pitch than what follows it, and the loop in the file itself.
  await writeTones('looped.wav', [69, 40]);
  // A WAV `smpl` chunk: 8 bytes of header, then the 60 that it counts, with one loop at 36, its
  // start at 52 and its last frame at 56. Frames 40,000 to 44,008 are 4009, almost exactly 40
  // periods of 440 Hz. Without the loop, the low tone would begin 4100 frames after the offset,
  // before the pitch is measured.
  const sampler = Buffer.alloc(68);
  sampler.write('smpl', 'latin1');
  for (const [at, value] of [
    [4, 60],
    [36, 1],
    [52, 40_000],
    [56, 44_008],
  ])
    sampler.writeUInt32LE(value, at);
  await appendFile(join(music.folder, 'looped.wav'), sampler);
  await mkdir(join(music.folder, 'parts'));
  await writeFile(
    join(music.folder, 'parts/samples.sfz'),
    '<region> sample=Samples/$FILE.wav lokey=$KEY hikey=$KEY pitch_keycenter=$KEY',
  );
  // 三 as older Chinese systems write it.
  const bytes = Buffer.concat(
    text.split('三').flatMap((part, index) => [Buffer.from(index > 0 ? [0xc8, 0xfd] : []), Buffer.from(part)]),
  );
  await writeFile(join(music.folder, 'variables.sfz'), bytes);
  const pitches = pitchesOf(await heard({ engine: 'sfz', asset: { path: 'variables.sfz' } }));
  // The fourth note gives 60 since `key=65` is the root as well, so One.wav keeps its own pitch.
  // The last two are alike because key tracking is off.
  expect(pitches.slice(0, 6)).toEqual([60, 62, 64, 60, 69, 69]);
});

test('one sound becomes an instrument, slices lie on their keys, and a folder becomes a drum kit', async () => {
  await writeTones('pluck.wav', [60], { seconds: 0.38 });
  const plucked = await heard({ engine: 'one_shot', asset: { path: 'pluck.wav' } });
  expect(pitchesOf(plucked)).toEqual(SCALE);
  // As loud as its file, by the square of the velocity.
  expect(Math.max(...plucked.subarray(0, 20_000))).toBeCloseTo(0.5 * (100 / 127) ** 2, 2);
  await writeTones('tones.wav', [60, 67]);

  const slice = (key: number, startSeconds: number) => ({
    path: 'tones.wav',
    startSeconds,
    endSeconds: startSeconds + 1,
    rootKey: key,
    lowKey: key,
    highKey: key,
  });
  // The root is the slice's own key, so key 62 gives the 67 of the second tone, not transposed.
  const sliced = await heard({ engine: 'sampler', sampler: { zones: [slice(60, 0), slice(62, 1)] } });
  expect(pitchesOf(sliced).slice(0, 2)).toEqual([60, 67]);
  // The middle of the third note, which no zone covers. Rounding comes before the factor for two
  // channels, so that the place is the start of a frame.
  const third = Math.round(2.5 * SCALE_BEAT * 48_000) * 2;
  expect(sliced.subarray(third, third + 1000).every((sample) => sample === 0)).toBe(true);

  await mkdir(join(music.folder, 'kit'));
  for (const [name, pitch] of [
    ['Kick_01', 40],
    ['Snare', 64],
    ['Closed Hat', 90],
    ['Zap', 71],
  ] as const)
    await writeTones(`kit/${name}.wav`, [pitch]);
  const { assets } = await music.call<{ assets: object[] }>('assets.list', { args: { builtin: false } });
  expect(assets).toContainEqual(expect.objectContaining({ name: 'kit', type: 'one_shot', path: 'kit' }));
  const drums = await heard({ engine: 'one_shot', asset: { path: 'kit' } });
  // Asked for after the export, since `heard` is what gives the track this kit. Zap fits no usual
  // drum key and lands on 60, the first note of the scale.
  expect(await music.call('instrument.noteNames', { track: 'flute' })).toEqual({
    names: { 36: 'Kick_01', 38: 'Snare', 42: 'Closed Hat', 60: 'Zap' },
  });
  expect(Math.round(pitchAt(drums, 0.15))).toBe(71);
});
