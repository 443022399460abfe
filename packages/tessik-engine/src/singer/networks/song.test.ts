/*
 * Takes singers of networks through the whole music engine: they are mounted on a track, edited,
 * played and exported, and their folder is changed in between. `start` gives each test its own
 * engine with two bars of three notes, and returns helpers bound to that engine and track.
 * `pitchesIn` turns an exported mix into six pitches. The singer's network adds a semitone to what
 * is written, so 60 is expected as 61 unless the expression is 0.
 */
import { cpSync, renameSync, rmSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Asset, Command, Issue, ProjectSnapshot } from '@lumivane/core/music';
import { expect, onTestFinished, test, vi } from 'vitest';
import { pitchAt, startMusicEngine } from '../../../../../tests/harness/music-engine.ts';
import { writeSinger } from '../../../../../tests/harness/network-singer.ts';

/**
 * Three notes of one beat, each a semitone above the last, with the fourth beat left empty.
 * `words(2, 64)` gives 64, 65 and 66 under the ids 2-0, 2-1 and 2-2, by which a test can move one.
 */
const words = (barNumber: number, pitch: number) => ({
  barNumber,
  notes: ['la', 'mi', '好'].map((text, beat) => ({
    id: `${barNumber}-${beat}`,
    onsetTickInBar: beat * 960,
    durationTicks: 960,
    midiPitch: pitch + beat,
    lyric: { text, lang: 'zh' },
  })),
});

async function start(changes?: Parameters<typeof writeSinger>[1]) {
  vi.stubEnv('KQ_MUSIC_NULL_AUDIO', '1');
  const music = await startMusicEngine();
  // Registered as soon as the engine runs, so that it is stopped even if a later step of `start`
  // throws.
  onTestFinished(async () => {
    vi.unstubAllEnvs();
    await music.stop();
  });
  const bank = writeSinger(join(music.folder, 'mira'), changes);
  const tool = <T>(name: string, args: object) => music.call<T>('project.tool', { name: `tessik_${name}`, args });
  // `args` comes last, so a test can replace the path. With a `trackId` the call changes that
  // track.
  const mount = (args: object) =>
    tool<{ trackId: string; issues?: Issue[] }>('mount_asset', { type: 'diffsinger', path: 'mira', ...args });
  const { trackId, issues } = await mount({});
  const write: Command = { cmd: 'writeBarClip', trackId, startBar: 1, endBar: 2, bars: [words(1, 60), words(2, 64)] };
  // The flute is muted so that `pitchesIn` measures the voice.
  await music.edit({ cmd: 'setStrip', stripId: 'flute', mute: true }, write);
  const exported = async () => {
    const options = { bitDepth: '32f' };
    const { path } = await music.call<{ path: string }>('export.mix', { path: join(music.folder, 'Mix.wav'), options });
    return readFile(path);
  };
  // Filters the events anew at each call, so a later call also counts the errors that have come
  // since.
  const told = () =>
    music.events.flatMap((event) => (event.ev === 'recording' && event.kind === 'error' ? [event.data] : []));
  return { ...music, bank, tool, mount, trackId, issues, exported, told };
}

function pitchesIn(wav: Buffer): number[] {
  // The samples follow the four letters of `data` and four bytes of length. `slice` copies them,
  // because a Float32Array can't begin at an offset that is no multiple of 4.
  const samples = new Float32Array(wav.buffer.slice(wav.indexOf('data') + 8));
  // A beat lasts 0.4 seconds, and 0.12 seconds into it the vowel is sounding. Beat 4, the first of
  // the second bar, is measured at 1.72 seconds; beat 3 is skipped because nothing is sung there.
  return [0, 1, 2, 4, 5, 6].map((beat) => Math.round(pitchAt(samples, beat * 0.4 + 0.12)));
}

test('a singer of networks is found, put on a track, heard twice alike, and named', async () => {
  const { call, folder, mount, tool, trackId, exported, bank, issues } = await start();
  expect(issues).toBeUndefined();
  const { assets } = await call<{ assets: Asset[] }>('assets.list', { args: { types: ['voicebank'], builtin: false } });
  const speakers = [
    { name: 'soft', label: 'Soft', isDefault: true },
    { name: 'loud', label: 'Loud' },
  ];
  const vocal = { modes: ['normal'], params: { tension: true, gender: false } };
  expect(assets).toMatchObject([
    { name: 'Mira', type: 'diffsinger', languages: ['zh'], capabilities: { speakers, vocal } },
  ]);
  expect(await call('project.view')).toMatchObject({ json: { tracks: { [trackId]: { capabilities: vocal } } } });

  const first = await exported();
  expect(pitchesIn(first)).toEqual([61, 62, 63, 65, 66, 67]);
  // Equal to the byte, which needs the kept pitch: the networks could find another one for the
  // same phrase.
  expect((await exported()).equals(first)).toBe(true);
  // The inspector changes one number, and names the singer as the track does.
  await mount({ trackId, speaker: 'loud' });
  // No speaker is given here, so `loud` must survive from the call before, and the full path must
  // be stored as `mira` again.
  await mount({ trackId, path: bank, pitchExpr: 0 });
  const { tables } = await call<ProjectSnapshot>('project.snapshot');
  expect(tables.tracks[trackId]).toMatchObject({
    ...{ kind: 'vocal', vocalBackend: 'diffsinger' },
    vocal: { voicebank: { path: 'mira' }, speaker: 'loud', diffsinger: { pitchExpr: 0 } },
  });
  expect(pitchesIn(await exported())).toEqual([60, 61, 62, 64, 65, 66]);
  await expect(mount({ trackId, speaker: 'nobody' })).rejects.toThrow('nobody');

  const { path } = await call<{ path: string }>('export.credits', { path: join(folder, 'Credits.txt') });
  expect(await readFile(path, 'utf8')).toContain('Mira (Somebody), CC BY-NC 4.0');
  // Two bars of four beats at 960 ticks end at 7680. `cachedOnly` reports what is already known,
  // so nothing pending means the exports have left their pitches behind.
  const curve = { trackId, startTick: 0, endTick: 7680, cachedOnly: true };
  expect(await tool('pitch_curve', curve)).toMatchObject({ cache: { pending: 0 } });
  renameSync(bank, `${bank}.away`);
  expect(await call('project.missing')).toMatchObject({ instruments: [{ files: [bank] }] });
});

test('a damaged singer is found, too, and says what is wrong with it', async () => {
  const { call, issues } = await start({ 'dsconfig.yaml': 'phonemes: [' });
  expect(issues).toMatchObject([{ message: 'dsconfig.yaml is damaged' }]);
  const { assets } = await call<{ assets: Asset[] }>('assets.list', { args: { types: ['diffsinger'] } });
  // The name is still known although the config can't be read; languages and speakers are empty.
  expect(assets).toMatchObject([{ name: 'Mira', languages: [], capabilities: { speakers: [] } }]);
});

test('a changed note is sung anew while the song plays, and its pitch is known before', async () => {
  const { call, tool, until, trackId } = await start();
  const curve = (cachedOnly: boolean) =>
    tool<{ cache: { pending: number }; segments: { model: number[] }[] }>('pitch_curve', {
      ...{ trackId, startTick: 0, endTick: 7680, cachedOnly },
    });
  // The empty beat parts the bars into two phrases, and neither has a pitch yet.
  expect((await curve(true)).cache.pending).toBe(2);
  const { cache, segments } = await curve(false);
  expect([cache.pending, Math.round(segments[0].model[1])]).toEqual([0, 61]);
  await call('transport.play');
  // The wait is set up before the edit, since the event may come before that call returns.
  const singing = until((event) => event.ev === 'prepare' && event.tracks.some(({ track }) => track === trackId));
  const { version } = await call<{ version: number }>('project.transact', {
    commands: [{ cmd: 'moveNotes', noteIds: ['2-0'], deltaTicks: 0, deltaPitch: 3 }],
  });
  await singing;
  // A position with the edit's version shows that playback has gone over to the changed song.
  await until((event) => event.ev === 'position' && event.version === version);
});

test('a singer who lacks something says so once, and sings when it is there', async () => {
  const { call, until, issues, exported, told, bank } = await start({ 'dsvocoder/vocoder.yaml': null });
  const lack = 'vocoder “sine” is missing';
  expect(issues).toMatchObject([{ severity: 'warn', message: expect.stringContaining(lack) }]);
  const failure = until((event) => event.ev === 'recording' && event.kind === 'error');
  await call('transport.play');
  await failure;
  await call('transport.stop');
  expect(told()).toMatchObject([{ error: expect.stringContaining(`The singer “Mira” can’t sing: Its ${lack}`) }]);
  await expect(exported()).rejects.toThrow(lack);
  // The failed export rejects to its caller and adds no second event.
  expect(told()).toHaveLength(1);

  // A whole singer is written beside the first just to take its vocoder, then removed, so the bank
  // gains only the part it lacked.
  const whole = writeSinger(join(bank, '..', 'whole'));
  cpSync(join(whole, 'dsvocoder'), join(bank, 'dsvocoder'), { recursive: true });
  rmSync(whole, { recursive: true });
  // A phrase that was begun before that still fails.
  const heard = () => exported().then(pitchesIn, () => []);
  // While an export still fails, `heard` gives an empty list and the polling goes on, for 20
  // seconds at most.
  await expect.poll(heard, { timeout: 20_000 }).toEqual([61, 62, 63, 65, 66, 67]);
});
