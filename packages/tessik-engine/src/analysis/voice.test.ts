/*
 * Drives the voice and audio tools through a running engine and checks the sound that comes out
 * with other programs: fluidsynth plays the material, sox changes and measures it, aubio hears its
 * pitch. That way a mistake in the engine's own listening can't confirm itself. Every test gets a
 * fresh engine with an empty audio track called voice.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { join } from 'node:path';
import type { ProjectSnapshot } from '@lumivane/core/music';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { startMusicEngine } from '../../../../tests/harness/music-engine.ts';
import { needPeer } from '../../../../tests/harness/peers.ts';
import { type Player, played } from './testing.ts';

let music: Awaited<ReturnType<typeof startMusicEngine>>;
// The flute is removed first, so that it can't sound in the mixes that are measured later.
beforeEach(async () => {
  music = await startMusicEngine();
  await music.edit(
    { cmd: 'removeTrack', trackId: 'flute' },
    { cmd: 'addTrack', track: { id: 'voice', kind: 'audio' } },
  );
});
afterEach(() => music.stop());

/**
 * T only describes the expected answer to the compiler; nothing checks it at run time.
 */
const tool = <T = Record<string, never>>(name: string, args: object) =>
  music.call<T>('project.tool', { name: `tessik_${name}`, args });

/**
 * MIDI pitches, one to a beat. They serve both as the notes that are played and as what the tests
 * expect to hear.
 */
const PITCHES = [62, 64, 66, 67, 69, 66];

/** In cents, as another program hears the mix in the middle of each note. */
async function heard(aubio: string): Promise<number[]> {
  const { path } = await music.call<{ path: string }>('export.mix', { path: join(music.folder, 'mix.wav') });
  // aubio prints a second and a frequency on each line; a hop of 256 samples puts many of them
  // into one note.
  const lines = execFileSync(aubio, ['pitch', '-m', 'yinfft', '-H', '256', path], { encoding: 'utf8' }).split('\n');
  // Drops the steps without a pitch, and the blank last line, whose second value is undefined.
  const steps = lines.map((line) => line.split(/\s+/).map(Number)).filter(([, hz]) => hz > 0);
  // Notes start every half second, so the third is read around 1.25 s. Taking the median of 0.1 s
  // to each side keeps a few wrong octaves from counting.
  return PITCHES.map((_, index) => {
    const near = steps.filter(([second]) => Math.abs(second - (index * 0.5 + 0.25)) < 0.1).map(([, hz]) => hz);
    const middle = near.sort((a, b) => a - b)[near.length >> 1];
    // 440 Hz give 6900 and 880 Hz give 8100, the scale of the tools.
    return 6900 + 1200 * Math.log2(middle / 440);
  });
}

test('a voice that sings too high is put right, and single notes are moved', async (context) => {
  const aubio = needPeer(context, 'aubio');
  const notes = PITCHES.map((pitch, beat): Player['notes'][number] => [beat, 0.95, pitch]);
  const wav = played(needPeer(context, 'fluidsynth'), music.folder, 'violin', 120, [{ program: 40, notes }]);
  const high = join(music.folder, 'high.wav');
  // sox counts in cents: all notes are now 35 too high, so pitch 62 lies at 6235.
  execFileSync(needPeer(context, 'sox'), [wav, high, 'pitch', '35']);
  await music.edit({ cmd: 'addAudioClip', trackId: 'voice', id: 'take', startTick: 0, path: 'high.wav' });

  type Blobs = { view: { blobs: { id: string; kind: string; centerCents: number }[] } };
  const { view } = await tool<Blobs>('list_blobs', { trackId: 'voice', every: 2 });
  const sung = view.blobs.filter(({ kind }) => kind === 'note');
  expect(sung).toHaveLength(PITCHES.length);
  for (const [index, { centerCents }] of sung.entries())
    expect(Math.abs(centerCents - PITCHES[index] * 100 - 35)).toBeLessThan(10);

  // A dry run writes nothing, so the runs after it still meet the uncorrected voice.
  const plan = await tool('correct_pitch', { trackId: 'voice', dryRun: true });
  expect(plan).toMatchObject({ changed: 6, key: { name: 'D major' }, by: 'detect' });
  // Nothing is written where this is sung.
  expect(await tool('correct_pitch', { trackId: 'voice', dryRun: true, scale: 'score' })).toMatchObject({
    by: 'detect',
  });
  // B minor has the same notes as D major, which is why the section's key is reported as relative
  // to the one detected.
  const keySignature = { root: 'B', scale: 'minor' };
  await music.edit({ cmd: 'addSection', section: { id: 's', type: 'verse', startBar: 1, endBar: 2, keySignature } });
  expect(await tool('correct_pitch', { trackId: 'voice', dryRun: true })).toMatchObject({
    by: 'blueprint',
    blueprint: { agreement: 'relative' },
  });
  // Without the section the real correction goes by the detected key again.
  await music.edit({ cmd: 'deleteSection', sectionId: 's' });
  await tool('correct_pitch', { trackId: 'voice' });
  for (const [index, cents] of (await heard(aubio)).entries())
    expect(Math.abs(cents - PITCHES[index] * 100)).toBeLessThan(12);

  // The ids come from the list made before the correction and still hold. The shift adds to the
  // correction, so the third note goes from 66 to 65, and the unknown id brings a remark without
  // stopping the other edit.
  const [, , third] = sung;
  const moved = await tool('surgery_vocal', {
    trackId: 'voice',
    blobEdits: [
      { id: third.id, shiftCents: -100 },
      { id: 'gone', shiftCents: 5 },
    ],
  });
  expect(moved.issues).toMatchObject([{ code: 'surgery.unknown_blobs' }]);
  const after = await heard(aubio);
  expect(after.map((cents) => Math.round(cents / 100))).toEqual([62, 64, 65, 67, 69, 66]);

  // The file is what it was, and without edits so is the sound.
  const blobEdits = sung.map(({ id }) => ({ id, reset: true }));
  await tool('surgery_vocal', { trackId: 'voice', blobEdits });
  const { tables } = await music.call<ProjectSnapshot>('project.snapshot');
  expect(tables.audioClips.take).not.toHaveProperty('tuning');
  // 6200 as written and the 35 cents from sox.
  expect(Math.abs((await heard(aubio))[0] - 6235)).toBeLessThan(12);
});

test('transitions lead into the sections, once, and go with one undo', async (context) => {
  const sox = needPeer(context, 'sox');
  await music.edit(
    { cmd: 'setTotalBars', totalBars: 16 },
    { cmd: 'addSection', section: { type: 'verse', startBar: 1, endBar: 8 } },
    { cmd: 'addSection', section: { type: 'chorus', startBar: 9, endBar: 16 } },
  );
  // Only the chorus gets a transition; the verse at bar 1 has nothing before it and isn't listed
  // as skipped either.
  const placed = await tool('place_transitions', { atSections: {} });
  expect(placed).toMatchObject({ placed: [{ atBar: 9, type: 'chorus', style: 'riser+impact' }], skipped: [] });
  const { tables } = await music.call<ProjectSnapshot>('project.snapshot');
  // A bar of four beats has 3840 ticks, so bar 9 starts at 8 * 3840 and the clip at bar 8.
  const [row] = Object.values(tables.fxTransitions);
  // It begins a bar earlier.
  expect(tables.audioClips[row.audioClipId!].startTick).toBe(7 * 3840);
  expect(await tool('place_transitions', { atBar: 9 })).toMatchObject({ placed: [], skipped: [{ reason: 'exists' }] });

  const { path } = await music.call<{ path: string }>('export.mix', { path: join(music.folder, 'fx.wav') });
  // sox writes its statistics to stderr. If the line is missing the result is NaN, and the
  // comparison fails.
  const levelAt = (from: number) => {
    const { stderr } = spawnSync(sox, [path, '-n', 'trim', String(from), '0.2', 'stat'], { encoding: 'utf8' });
    return Number(/RMS\s+amplitude:\s+([\d.]+)/.exec(stderr)?.[1]);
  };
  // Seconds to a bar, so the clip starts at 11.2 s; the riser must be over four times as loud at
  // 12.55 s as at 11.3 s.
  const bar = 1.6;
  expect(levelAt(7 * bar + 1.35)).toBeGreaterThan(4 * levelAt(7 * bar + 0.1));
  // One undo removes both the transition and its clip, so the skipped second call can't have left
  // a step of its own.
  await music.call('project.undo');
  const { tables: before } = await music.call<ProjectSnapshot>('project.snapshot');
  expect([before.fxTransitions, before.audioClips]).toEqual([{}, {}]);
});

test('a file is stretched and transposed without touching it', async (context) => {
  const [aubio, sox] = [needPeer(context, 'aubio'), needPeer(context, 'sox')];
  // Three beats at 60 a minute: three seconds of A at 440 Hz.
  played(needPeer(context, 'fluidsynth'), music.folder, 'tone', 60, [{ program: 40, notes: [[0, 3, 69]] }]);
  const pitchOf = (path: string) => {
    const lines = execFileSync(aubio, ['pitch', '-m', 'yinfft', path], { encoding: 'utf8' }).split('\n');
    // A quarter of the way in, past the attack and well before the tail.
    return Number(lines[Math.floor(lines.length / 4)].split(/\s+/)[1]);
  };
  const secondsOf = (path: string) => Number(execFileSync(sox, ['--i', '-D', path], { encoding: 'utf8' }));
  const whole = secondsOf(join(music.folder, 'tone.wav'));
  const slow = await tool<{ path: string }>('audio_tool', { tool: 'time_stretch', inputs: ['tone.wav'], rate: 0.5 });
  expect(secondsOf(slow.path)).toBeCloseTo(2 * whole, 2);
  // With 1.5 digits the ratio may be off by about 0.016, some 27 cents.
  expect(pitchOf(slow.path) / 440).toBeCloseTo(1, 1.5);
  const up = await tool<{ path: string }>('audio_tool', { tool: 'change_pitch', inputs: ['tone.wav'], semitones: 7 });
  expect(secondsOf(up.path)).toBeCloseTo(whole, 2);
  // Seven semitones up are a ratio of about 1.498.
  expect(pitchOf(up.path) / 440).toBeCloseTo(2 ** (7 / 12), 1.5);
});
