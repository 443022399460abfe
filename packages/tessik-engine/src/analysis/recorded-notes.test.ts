/*
 * Tests edits to the notes inside recorded voices, against a running engine. Each test writes
 * made-up voices of known pitch into the project folder, adds them as clips and calls the tools.
 * It then measures pitch, onsets or colour in an exported mix, or reads the clips back from a
 * snapshot. The helpers share the `music` that is started anew before each test, so they work only
 * inside one.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { AudioClipRow, ProjectSnapshot } from '@lumivane/core/music';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { startMusicEngine } from '../../../../tests/harness/music-engine.ts';
import { decodeWhole } from '../material/index.ts';
import { encodeWav, findOnsets, findPitch } from '../signal/index.ts';

const RATE = 48_000;

let music: Awaited<ReturnType<typeof startMusicEngine>>;
beforeEach(async () => {
  music = await startMusicEngine();
  await music.edit(
    { cmd: 'removeTrack', trackId: 'flute' },
    { cmd: 'addTrack', track: { id: 'voice', kind: 'audio' } },
  );
});
afterEach(() => music.stop());

const tool = <T = Record<string, never>>(name: string, args: object) =>
  music.call<T>('project.tool', { name: `tessik_${name}`, args });

/**
 * Times are in seconds and `pitch` is a MIDI note number, where 57.3 means 30 cents above 57.
 */
interface Syllable {
  at: number;
  seconds: number;
  pitch: number;
}

/** Pulses through the resonances of an open mouth. */
function voice(name: string, seconds: number, syllables: readonly Syllable[]): void {
  const sound = new Float32Array(seconds * RATE);
  for (const { at, seconds: length, pitch } of syllables) {
    // Note 69 is 440 Hz, so 57 gives 220 Hz.
    const hz = 440 * 2 ** ((pitch - 69) / 12);
    for (let harmonic = 1; harmonic * hz < 5000; harmonic++) {
      const near = (formant: number) => Math.exp(-(((harmonic * hz - formant) / 130) ** 2));
      // The resonances stay at the same frequencies whatever the pitch, which the test of the
      // voice's colour relies on. The small constant keeps harmonics between them from vanishing.
      const level = 0.02 + 0.3 * near(800) + 0.25 * near(1250) + 0.1 * near(2900);
      for (let i = 0; i < length * RATE; i++) {
        const second = i / RATE;
        // Fades in over 10 ms and out over 30 ms, so that the edges don't click.
        const edge = Math.min(1, second / 0.01, (length - second) / 0.03);
        // The harmonic's number also serves as its phase, so that the harmonics don't all peak at
        // once.
        sound[Math.round(at * RATE) + i] += level * edge * Math.sin(2 * Math.PI * harmonic * hz * second + harmonic);
      }
    }
  }
  writeFileSync(
    join(music.folder, name),
    encodeWav(
      sound.map((one) => one * 0.4),
      { sampleRate: RATE, channels: 1 },
    ),
  );
}

async function mix(): Promise<Float32Array> {
  const { path } = await music.call<{ path: string }>('export.mix', { path: join(music.folder, 'mix.wav') });
  return (await decodeWhole(path)).channelData[0];
}
/**
 * The middle value of the pitches within a tenth of a second on either side, to a tenth of a
 * semitone: 5704 cents give 57. An earlier `second` than 0.1 would make the start negative, which
 * `subarray` counts from the end.
 */
const pitchIn = (sound: Float32Array, second: number) => {
  const { cents } = findPitch(sound.subarray((second - 0.1) * RATE, (second + 0.1) * RATE), RATE);
  return Math.round(cents.slice().sort()[cents.length >> 1] / 10) / 10;
};
/**
 * Sorted by start, so that tests can pick clips by their order in time.
 */
const clips = async () =>
  Object.values((await music.call<ProjectSnapshot>('project.snapshot')).tables.audioClips).sort(
    (a, b) => a.startTick - b.startTick,
  );

interface Heard {
  view: { blobs: { id: string; kind: string; startSeconds: number; endSeconds: number }[] };
}
async function notes({ id, trackId }: Pick<AudioClipRow, 'id' | 'trackId'>) {
  const { view } = await tool<Heard>('list_blobs', { trackId, audioClipId: id });
  return view.blobs.filter(({ kind }) => kind === 'note');
}
const surgery = (...blobEdits: object[]) => tool('surgery_vocal', { trackId: 'voice', audioClipId: 'take', blobEdits });

test('notes are cut and joined, and stay so wherever their recording goes', async () => {
  voice('voice.wav', 4, [
    { at: 0, seconds: 2, pitch: 57 },
    { at: 2.1, seconds: 1.5, pitch: 59 },
  ]);
  await music.edit({ cmd: 'addAudioClip', trackId: 'voice', id: 'take', startTick: 0, path: 'voice.wav' });
  const take = { id: 'take', trackId: 'voice' };
  const [long, last] = await notes(take);
  // Splits the first note, which lasts from 0 to 2 seconds, in its middle.
  await surgery({ id: long.id, cutSeconds: 1 });
  const [first, second] = await notes(take);
  expect([first.endSeconds, second.startSeconds]).toEqual([1, 1]);
  await surgery({ id: second.id, shiftCents: 300, glideMs: 10 });
  const changed = await mix();
  // One place in each note: only the second half of the first is raised, from 57 to 60.
  expect([0.6, 1.5, 2.8].map((at) => pitchIn(changed, at))).toEqual([57, 60, 59]);

  // Half a bar later, in another tempo and cut in the middle of a note.
  await music.edit(
    { cmd: 'setTempo', points: [{ position: { bar: 1 }, bpm: 60 }] },
    { cmd: 'duplicateAudioClips', audioClipIds: ['take'], deltaTicks: 9600 },
  );
  const [, copy] = await clips();
  // One and a half beats into the copy, which is 1.5 seconds at this tempo and so inside the
  // raised note from 1 to 2. The last note, at 2.1, then starts 0.6 seconds into the rest.
  await music.edit({ cmd: 'splitAudioClip', audioClipId: copy.id, atTick: 9600 + 960 + 480 });
  const [, , rest] = await clips();
  expect((await notes(rest)).map(({ startSeconds }) => startSeconds)).toEqual([0, expect.closeTo(0.6, 1)]);
  const moved = await mix();
  // The copy starts at 10 seconds and is split at 11.5, so the two middle places lie on either
  // side of the split and must both keep the raised pitch.
  expect([10.6, 11.3, 11.7, 12.8].map((at) => pitchIn(moved, at))).toEqual([57, 60, 60, 59]);

  await surgery({ id: second.id, join: true }, { id: last.id, join: true });
  expect(await notes(take)).toHaveLength(1);
  // Joining at a cut only takes the cut away; the seam between the two sung notes is what has to
  // be marked.
  expect((await clips())[0].noteMarks).toEqual({ joins: [last.startSeconds] });
  await music.call('project.undo');
  // One undo takes back both joins, as they were made in one call.
  expect(await notes(take)).toHaveLength(3);
  // The note starts at 1, so its first part would last a hundredth of a second.
  expect(await surgery({ id: second.id, cutSeconds: 1.01 })).toMatchObject({ issues: [{ code: 'surgery.too_short' }] });
});

test('a voice that is built anew keeps its colour', async () => {
  voice('voice.wav', 2, [{ at: 0.2, seconds: 1.5, pitch: 52 }]);
  await music.edit({ cmd: 'addAudioClip', trackId: 'voice', id: 'take', startTick: 0, path: 'voice.wav' });
  const [{ id }] = await notes({ id: 'take', trackId: 'voice' });
  /** How much stronger the mouth's own resonance is than what lies where it would be moved to. */
  const colour = async () => {
    const sound = await mix();
    const powerAt = (hz: number) => {
      let [re, im] = [0, 0];
      // Half a second from 0.5 on, well inside the note that sounds from 0.2 to 1.7.
      for (let i = 0; i < RATE / 2; i++) {
        const phase = (2 * Math.PI * hz * i) / RATE;
        re += sound[RATE / 2 + i] * Math.cos(phase);
        im += sound[RATE / 2 + i] * Math.sin(phase);
      }
      return Math.hypot(re, im);
    };
    const base = 440 * 2 ** ((pitchIn(sound, 0.8) - 69) / 12);
    // A voice has power only at multiples of its base, so this adds up the harmonic nearest to the
    // resonance and its two neighbours.
    const around = (formant: number) =>
      [-1, 0, 1].reduce((sum, away) => sum + powerAt((Math.round(formant / base) + away) * base), 0);
    expect(pitchIn(sound, 0.8)).toBe(59);
    // Seven semitones up, the resonance at 2900 Hz would land near 4345 Hz. Below 1 it has moved
    // along with the pitch, above 1 it has stayed.
    return around(2900) / around(2900 * 2 ** (7 / 12));
  };
  await surgery({ id, shiftCents: 700 });
  expect(await colour()).toBeLessThan(0.5);
  // The shift stays in place, as `colour` checks the pitch of 59 again; only the way the note is
  // made differs.
  await tool('surgery_vocal', { trackId: 'voice', blobEdits: [{ id }], resynth: true });
  expect(await colour()).toBeGreaterThan(2);
});

test('a harmony sings together with the leading voice', async () => {
  // Seconds by which each harmony note starts after the lead, or before it where negative. Their
  // sizes average 0.065, the 65 ms expected below.
  const late = [0.07, -0.06, 0.09, -0.08, 0.05, -0.09, 0.08, 0];
  const lead = late.map((_, beat) => ({ at: 0.5 + beat * 0.5, seconds: 0.4, pitch: 60 + (beat % 3) }));
  voice('lead.wav', 5, lead);
  // Shortened so that shifted notes don't overlap: one that is 0.09 late would end at 0.49 after
  // its beat, while the next may start at 0.42.
  voice(
    'harmony.wav',
    5,
    lead.map(({ at, seconds, pitch }, beat) => ({ at: at + late[beat], seconds: seconds - 0.12, pitch: pitch - 5 })),
  );
  // The lead is muted, so the mix holds the harmony alone.
  await music.edit(
    { cmd: 'addTrack', track: { id: 'lead', kind: 'audio' } },
    { cmd: 'addAudioClip', trackId: 'lead', startTick: 0, path: 'lead.wav' },
    { cmd: 'addAudioClip', trackId: 'voice', id: 'take', startTick: 0, path: 'harmony.wav' },
    { cmd: 'setStrip', stripId: 'lead', mute: true },
  );
  const aligned = await tool('align_harmony', { trackId: 'voice', toTrackId: 'lead' });
  expect(aligned).toMatchObject({ aligned: 8, movedMs: expect.closeTo(65, -1) });
  const expectTogether = async (slower = 1) => {
    const sound = await mix();
    const onsets = findOnsets(sound, RATE).map(({ frame }) => frame / RATE);
    for (const { at, pitch } of lead) {
      expect(Math.min(...onsets.map((onset) => Math.abs(onset - at * slower)))).toBeLessThan(0.006);
      // In the middle of the lead's note, five semitones below it.
      expect(pitchIn(sound, (at + 0.2) * slower)).toBeCloseTo(pitch - 5, 0);
    }
  };
  await expectTogether();
  // A recording at 150 beats played at 120 takes 1.25 times as long: the note at 0.5 is due at
  // 0.625, at the same pitch.
  await music.edit(
    { cmd: 'updateAudioClip', audioClipId: 'take', loopMode: { sourceBpm: 150, followTempo: true } },
    { cmd: 'setTempo', points: [{ position: { bar: 1 }, bpm: 120 }] },
  );
  await expectTogether(150 / 120);
  await tool('align_harmony', { trackId: 'voice', reset: true });
  expect((await clips()).every(({ timing }) => timing === undefined)).toBe(true);
});

test('a note that was made another one is put right where it is now', async () => {
  voice('voice.wav', 2, [{ at: 0.2, seconds: 1.5, pitch: 57.3 }]);
  await music.edit({ cmd: 'addAudioClip', trackId: 'voice', id: 'take', startTick: 0, path: 'voice.wav' });
  const [{ id }] = await notes({ id: 'take', trackId: 'voice' });
  const correct = async (strength: number) => {
    await tool('correct_pitch', { trackId: 'voice', scale: 'chromatic', strength });
    return (await clips())[0].tuning![0].cents;
  };
  expect(await correct(100)).toBeCloseTo(-30, -1);
  // Half of the 30 cents the recording is off, not half of what the first correction left.
  expect(await correct(50)).toBeCloseTo(-15, -1);
  await surgery({ id, centerCents: 5930 });
  // The note now lies at 59.3, so 59 is nearest: 200 cents up from the recording, less the 30 it
  // is off.
  expect(await correct(100)).toBeCloseTo(170, -1);
});

test('slices of a voice whose notes were changed sound as it does', async () => {
  voice('voice.wav', 3, [
    { at: 0.5, seconds: 0.9, pitch: 57 },
    { at: 1.5, seconds: 0.9, pitch: 57 },
  ]);
  // Raises only the second note, from 57 to 62.
  const tuning = [{ startSeconds: 1.5, endSeconds: 2.4, cents: 500 }];
  // Each pair is a second in the recording and the second at which it is heard, so the first note
  // starts at 0.7 instead of 0.5.
  const timing: [number, number][] = [
    [0.4, 0.4],
    [0.5, 0.7],
    [1.4, 1.5],
    [1.5, 1.5],
  ];
  const clip = { cmd: 'addAudioClip', trackId: 'voice', id: 'take', startTick: 0, path: 'voice.wav' } as const;
  await music.edit({ ...clip, tuning, timing });
  const before = await mix();
  await tool('slice_audio', { clipId: 'take', by: 'beat', writeClip: true });
  // With the first clip's track silent, the second mix holds the slices only.
  await music.edit({ cmd: 'setStrip', stripId: 'voice', mute: true });
  const after = await mix();
  for (const sound of [before, after]) {
    expect([1.1, 2].map((at) => pitchIn(sound, at))).toEqual([57, 62]);
    expect(sound.findIndex((one) => Math.abs(one) > 0.05) / RATE).toBeCloseTo(0.7, 1);
  }
  const { sampler } = await tool<{ sampler: object }>('quick_sampler', {
    clipId: 'take',
    startSeconds: 1.6,
    endSeconds: 2.3,
    dryRun: true,
  });
  // The range lies in the raised note, so the key is the one heard, not the 57 that was recorded.
  expect(sampler).toMatchObject({ rootKey: 62 });
});

test('takes become one recording that sounds the same, whose notes can be edited', async () => {
  voice('one.wav', 3, [{ at: 0, seconds: 2.9, pitch: 57 }]);
  voice('two.wav', 3, [{ at: 0, seconds: 2.9, pitch: 62 }]);
  // Each take leaves out the first half second of its file and lasts two.
  const take = (id: string) => ({
    id,
    path: `${id}.wav`,
    sampleRate: RATE,
    offsetSamples: RATE / 2,
    lengthSamples: 2 * RATE,
    startTick: 960,
  });
  await music.edit({
    cmd: 'addAudioClip',
    trackId: 'voice',
    id: 'take',
    startTick: 960,
    path: 'one.wav',
    sampleRate: RATE,
    offsetSamples: RATE / 2,
    lengthSamples: 2 * RATE,
    gainDb: -6,
    takes: [take('one'), take('two')],
    comp: [
      { tick: 960, takeId: 'one' },
      { tick: 960 + 2400, takeId: 'two' },
    ],
  });
  const clip = { id: 'take', trackId: 'voice' };
  // While the clip still has takes, its notes can't be listed.
  await expect(notes(clip)).rejects.toThrow('takes');
  const before = await mix();
  await tool('join_takes', { audioClipId: 'take' });
  const after = await mix();
  // The largest difference between any two samples of the mixes.
  expect(after.reduce((most, one, i) => Math.max(most, Math.abs(one - before[i])), 0)).toBeLessThan(1e-4);
  expect(await notes(clip)).toHaveLength(2);
  await music.call('project.undo');
  // Undo brings back both parts of the comp.
  expect((await clips())[0].comp).toHaveLength(2);
});
