/*
 * Sings through a whole engine and judges the result by its sound, its blobs and its events.
 * `start` gives each test that needs one an engine with the same two bars of vocals, eight notes
 * that rise by a semitone from 60 to 67, and the expected pitches and times follow from these. One
 * test asks for a phrase's sound directly, without an engine. Samples are compared with
 * tolerances, as sung pitch is never exact.
 */
import { readdirSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Command } from '@lumivane/core/music';
import { expect, onTestFinished, test, vi } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import { pitchAt, startMusicEngine } from '../../../../tests/harness/music-engine.ts';
import { soundOfPhrase, stopSinging } from './sound.ts';

/**
 * Four characters fill a bar, one to a beat. The last note stops 360 ticks early, which leaves a
 * gap before the next bar. The ids, such as `2-0` for the first note of bar 2, are used by the
 * tests to name a note.
 */
const words = (barNumber: number, texts: string, pitch: number) => ({
  barNumber,
  notes: [...texts].map((text, beat) => ({
    id: `${barNumber}-${beat}`,
    onsetTickInBar: beat * 960,
    durationTicks: beat === 3 ? 600 : 960,
    midiPitch: pitch + beat,
    lyric: { text, lang: 'zh' },
  })),
});
/**
 * The flute is muted so that it doesn't cover the voice in what is measured. Bar 2 starts at 64,
 * right after the 63 that ends bar 1: note n of the song has pitch 60 + n.
 */
const voice: Command[] = [
  { cmd: 'setStrip', stripId: 'flute', mute: true },
  { cmd: 'addTrack', track: { id: 'voice', name: 'Voice', kind: 'vocal' } },
  {
    cmd: 'writeBarClip',
    trackId: 'voice',
    startBar: 1,
    endBar: 2,
    bars: [words(1, '月亮代表', 60), words(2, '我的心啊', 64)],
  },
];

async function start() {
  vi.stubEnv('KQ_MUSIC_NULL_AUDIO', '1');
  const music = await startMusicEngine();
  // Registered before the edit, so that the engine stops even when that fails.
  onTestFinished(async () => {
    vi.unstubAllEnvs();
    await music.stop();
  });
  await music.edit(...voice);
  return music;
}

test('a vocal track is heard in an export, at its pitches and with its words', async () => {
  const { call, folder } = await start();
  const { path } = await call<{ path: string }>('export.mix', {
    path: join(folder, 'Song.wav'),
    options: { bitDepth: '32f' },
  });
  const wav = await readFile(path);
  // The samples begin behind the chunk's name and size, 4 bytes each. The slice copies them to an
  // offset of 0, as a `Float32Array` can't begin at one that is no multiple of 4.
  const samples = new Float32Array(wav.buffer.slice(wav.indexOf('data') + 8));
  for (let beat = 0; beat < 8; beat++) {
    // A beat lasts 0.4 s, and 0.12 s into it the note has left its consonant behind. The last look
    // is at 2.92 s, where 67 is due.
    const heard = pitchAt(samples, beat * 0.4 + 0.12);
    expect(Math.abs(heard - 60 - beat), `note ${beat}`).toBeLessThan(0.1);
  }
});

test('what is sung can be listened to and moved like a recording', async () => {
  const { call } = await start();
  type Heard = { view: { blobs: { id: string; kind: string; centerCents: number; startSeconds: number }[] } };
  const tool = <T>(name: string, args: object) =>
    call<T>('project.tool', { name: `tessik_${name}`, args: { trackId: 'voice', ...args } });
  const notes = async () => {
    const { view } = await tool<Heard>('list_blobs', {});
    return view.blobs.filter(({ kind }) => kind === 'note');
  };
  const heard = await notes();
  const last = heard.at(-1)!;
  // The eighth note has pitch 67, thus 6700 cents, and begins after seven beats of 0.4 s, at 2.8
  // s.
  expect(Math.abs(last.centerCents - 6700)).toBeLessThan(15);
  expect(Math.abs(last.startSeconds - 2.8)).toBeLessThan(0.1);
  await tool('surgery_vocal', { blobEdits: [{ id: last.id, shiftCents: -200 }] });
  const moved = (await notes()).at(-1)!;
  expect(Math.abs(moved.centerCents - 6500)).toBeLessThan(15);
  await tool('surgery_vocal', { blobEdits: [{ id: moved.id, reset: true }] });
  // Compares all notes, so that a reset which left a trace on any of them would fail.
  expect(await notes()).toEqual(heard);
});

test('an edit is heard while the song plays, which tells of it, and keys sound at once', async () => {
  const { call, until, events } = await start();
  await call('transport.play');
  const { version } = await call<{ version: number }>('project.transact', {
    commands: [{ cmd: 'moveNotes', noteIds: ['2-0'], deltaTicks: 0, deltaPitch: 3 }],
  });
  await until((event) => event.ev === 'position' && event.version === version);
  const singing = events.filter(
    (event) => event.ev === 'prepare' && event.tracks.some(({ track }) => track === 'voice'),
  );
  expect(singing.length).toBeGreaterThan(0);
  await call('transport.stop');

  await call('transport.audition', { track: 'voice', midiPitch: 60, durationMs: 500 });
  await until((event) => {
    if (event.ev !== 'meters') return false;
    // Not every meters event names its strips, so the order comes from the latest that did. Each
    // strip has four values: the second strip's begin at index 4.
    const named = events.findLast((one) => one.ev === 'meters' && one.strips !== undefined) as typeof event;
    const levels = new Float32Array(event.bin!.slice().buffer);
    return levels[named.strips!.indexOf('voice') * 4] > 0.01;
  });
});

test('nothing is kept of what should be sung by a voice that has gone meanwhile', async () => {
  const folder = folderWith();
  const notes = [{ on: 0, off: 0.5, pitch: 60, text: 'la', velocity: 96, mode: 'normal' as const }];
  const phrase = { notes, lanes: {}, room: 0, bank: join(folder, 'gone') };
  const stem = join(folder, 'sound');
  // It is wanted throughout, so the missing voice alone accounts for the undefined result. The
  // empty folder below shows that no sound was left at the stem.
  expect(await soundOfPhrase(phrase, 'place', 48_000).make(stem, () => true)).toBeUndefined();
  expect(readdirSync(folder)).toEqual([]);
  // No engine is there to end the singing thread, which may idle for ten minutes.
  await stopSinging();
});

test('the first word that is sung swells in from its own echo', async () => {
  const { call, edit, folder } = await start();
  await edit(
    { cmd: 'setStrip', stripId: 'voice', mute: true },
    { cmd: 'addTrack', track: { id: 'late', kind: 'vocal' } },
    { cmd: 'writeBarClip', trackId: 'late', startBar: 3, endBar: 3, bars: [words(3, '月亮代表', 60)] },
  );
  const args = { reverseVocalReverb: true, vocalTrackId: 'late' };
  expect(await call('project.tool', { name: 'tessik_place_transitions', args })).toMatchObject({
    placed: [{ atBar: 3, type: 'reverse_vocal' }],
  });
  // Now every singer and the flute are mute, and what remains in the export is the echo.
  await edit({ cmd: 'setStrip', stripId: 'late', mute: true });
  const options = { bitDepth: '32f' };
  const { path } = await call<{ path: string }>('export.mix', { path: join(folder, 'Echo.wav'), options });
  const wav = await readFile(path);
  const samples = new Float32Array(wav.buffer.slice(wav.indexOf('data') + 8));
  // A second is 96,000 values here, so the window from 0 to 1.5 ends before value 144,000.
  const loudest = (from: number, to: number) =>
    samples.subarray(from * 96_000, to * 96_000).reduce((most, value) => Math.max(most, Math.abs(value)), 0);
  // Bar 3 begins at eight beats, 3.2 s. The echo rises through bar 2, from 1.6 s, and has to be
  // gone by 3.3 s.
  const [before, begins, swells, after] = [loudest(0, 1.5), loudest(1.6, 1.8), loudest(2.9, 3.1), loudest(3.3, 4)];
  expect([before, after]).toEqual([0, 0]);
  expect(swells).toBeGreaterThan(0.01);
  expect(swells).toBeGreaterThan(4 * begins);
});
