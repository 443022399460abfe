/*
 * Records in real time through running engines and checks what ends up in the song, on the disk
 * and in the events. Tests that record sound call withMicrophone(), which opens a sound card,
 * starts an engine and adds an armed track; the others switch sound off by KQ_MUSIC_NULL_AUDIO
 * before start() and record notes alone. They drive the engine with call() and edit(), wait with
 * until() for positions or recording events, and read the result from the tables or the recorded
 * file. Whatever is opened goes onto the shared list `closing`, which is worked off after each
 * test.
 */
import { execFileSync } from 'node:child_process';
import { cp, readdir, readFile, stat, utimes, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Command, PositionEvent, ProjectSnapshot, RecordingReport, Result, Tables } from '@lumivane/core/music';
import { afterEach, expect, test } from 'vitest';
import { startMusicEngine } from '../../../../tests/harness/music-engine.ts';
import { SOUND_RATE as RATE, type SoundCard, startSoundCard } from '../../../../tests/harness/sound-card.ts';
import type { Session } from './session.ts';

const closing: (() => Promise<void>)[] = [];
afterEach(async () => {
  // splice(0) empties the list before the first closer runs, so none of them runs again after a
  // later test. Going backwards, one at a time, stops an engine before the sound card that was
  // opened for it is closed.
  for (const close of closing.splice(0).reverse()) await close();
  // The variable belongs to the whole process: left set, it would reach the engines of later
  // tests.
  delete process.env.KQ_MUSIC_NULL_AUDIO;
});

type Music = Awaited<ReturnType<typeof startMusicEngine>>;

async function start(): Promise<Music> {
  const music = await startMusicEngine();
  closing.push(music.stop);
  return music;
}

const tablesOf = async (music: Music): Promise<Tables> =>
  (await music.call<ProjectSnapshot>('project.snapshot')).tables;

/**
 * Makes a condition for until(): it holds at the first position reported at or beyond `tick` while
 * the song plays. No event need fall on the tick itself, so checks that build on it leave some
 * room.
 */
const passed = (tick: number) => (event: { ev: string }) =>
  event.ev === 'position' && (event as PositionEvent).playing && (event as PositionEvent).tick >= tick;

/** Whether the playhead has stood still while it played. */
function wasHeldUp(events: readonly { ev: string }[]): boolean {
  // At rate 0 the sample stays while tMs goes on, which would look like a hold-up.
  const heard = events
    .filter((event): event is PositionEvent => event.ev === 'position')
    .filter(({ rate }) => rate > 0);
  // A jump moves the sample without time going by, so positions are compared only within one
  // jumpGen.
  return [...Map.groupBy(heard, ({ jumpGen }) => jumpGen).values()].some((run) => {
    // The moment at which sample 0 would have been heard, which stays the same while the song runs
    // evenly. Sample RATE at 5000 ms gives 4000, and 2 * RATE at 6050 ms gives 4050: the song lost
    // 50 ms, more than the 40 allowed.
    const starts = run.map(({ tMs, sample }) => tMs - (sample * 1000) / RATE);
    return Math.max(...starts) - Math.min(...starts) > 40;
  });
}

/**
 * Prepares a track 'voice' that is armed for the input 'mic'. The card is started before the
 * engine, so that its devices are there when the engine looks for them. The parameter is the
 * context of the calling test, not vitest's test().
 */
async function withMicrophone(test: Parameters<typeof startSoundCard>[0]): Promise<{ card: SoundCard; music: Music }> {
  const card = await startSoundCard(test);
  closing.push(card.close);
  const music = await start();
  const record = { armed: true, inputDevice: 'mic' };
  await music.edit({ cmd: 'addTrack', track: { id: 'voice', name: 'Voice', kind: 'audio', record } });
  return { card, music };
}

/** The longest silence in a stretch of sound, in frames. */
function longestSilence(samples: Float32Array): number {
  let longest = 0;
  let silent = 0;
  for (const sample of samples) {
    // One sample of 0.01 or more ends a silence. A tone has very short ones where it crosses zero,
    // so a caller has to allow a few frames.
    silent = Math.abs(sample) < 0.01 ? silent + 1 : 0;
    longest = Math.max(longest, silent);
  }
  return longest;
}

/** The left side of a recorded file. */
async function recorded(music: Music, path: string): Promise<Float32Array> {
  const bytes = await readFile(join(music.folder, path));
  // Byte 22 of a WAV header holds the number of channels. The samples are read as 32-bit floats
  // from byte 58 on.
  const channels = bytes.readUInt16LE(22);
  // The copy gives the samples a buffer of their own that starts at 0: a Float32Array can only
  // begin at a multiple of 4 bytes, which 58 is not.
  const samples = new Float32Array(Uint8Array.from(bytes.subarray(58)).buffer);
  return Float32Array.from({ length: samples.length / channels }, (_, i) => samples[i * channels]);
}

/** How much of the song a recording would keep if the engine died now. */
async function secondsOnDisk({ folder }: Music): Promise<number> {
  const recordings = join(folder, 'recordings');
  const names = await readdir(recordings);
  // While the notes are being written their name ends in `.part`, so only a complete file is found
  // here.
  const noted = names.find((name) => name.startsWith('.') && name.endsWith('.json'));
  if (!noted) return 0;
  const { passes, files } = JSON.parse(await readFile(join(recordings, noted), 'utf8')) as Session;
  const last = passes.at(-1);
  if (!last) return 0;
  const { size } = await stat(join(folder, files[0].path));
  // The file begins before the song does, and that part is taken off. With one channel, 12 * RATE
  // bytes are 3 seconds; if sample 0 was heard 800 ms after the file began, 2.2 seconds of the
  // song are written. The few bytes of the header don't matter here.
  const written = size / 4 / files[0].channels / RATE - (last.zeroMs - files[0].startMs) / 1000;
  // Recovery needs both the sound and the note of how far the pass went, so the shorter one
  // counts.
  return Math.min(written, last.to / RATE);
}

/** A recording in real time: a moment in which the computer is busy elsewhere is no fault of it. */
const inRealTime = { retry: 3, timeout: 60_000 };

test('ten seconds from a microphone arrive without a gap', inRealTime, async (context) => {
  const { card, music } = await withMicrophone(context);
  // Forty seconds of 500 Hz in two interleaved channels: i >> 1 gives both samples of a frame the
  // same phase. The tone has to outlast the ten seconds recorded and the waiting around them.
  const tone = Float32Array.from(
    { length: 2 * 40 * RATE },
    (_, i) => 0.5 * Math.sin((2 * Math.PI * 500 * (i >> 1)) / RATE),
  );
  // Not awaited, as the tone has to go on while the recording runs.
  void card.play(tone);
  await new Promise((done) => setTimeout(done, 500));
  await music.call('record.start', { args: {} });
  // This song has 2400 ticks to a second.
  await music.until(passed(10 * 2400));
  const report = await music.call<RecordingReport>('record.stop', { args: {} });
  // toEqual() leaves no room for a list of errors beside `ok`.
  expect(report).toEqual({ sessionId: expect.any(String), ok: true });
  const [clip] = Object.values((await tablesOf(music)).audioClips);
  expect(clip).toMatchObject({ trackId: 'voice', startTick: 0 });
  expect(clip.lengthSamples).toBeGreaterThan(10 * RATE);
  // The clip starts offsetSamples into the file; sound from before the song is left out.
  const sound = (await recorded(music, clip.source.path)).subarray(clip.offsetSamples, clip.offsetSamples + 10 * RATE);
  expect(longestSilence(sound)).toBeLessThan(5);
  // In a steady tone each sample follows from the two before it.
  const turn = 2 * Math.cos((2 * Math.PI * 500) / RATE);
  // The rule holds at any phase and level, so the recording needn't be lined up with the tone
  // first. A lost or repeated frame breaks it at the joint, even where no silence is left.
  let breaks = 0;
  for (let i = 2; i < sound.length; i++) if (Math.abs(sound[i] - turn * sound[i - 1] + sound[i - 2]) > 0.01) breaks++;
  expect(breaks).toBe(0);
});

test(
  'a microphone is heard through its track or past it, and only while that is wished',
  inRealTime,
  async (context) => {
    const { card, music } = await withMicrophone(context);
    const tone = Float32Array.from({ length: 2 * 60 * RATE }, (_, i) => 0.5 * Math.sin((i >> 1) / 15));
    void card.play(tone);
    await music.call('audio.start');
    const monitor = (mode: 'off' | 'direct' | 'fx') =>
      music.edit({ cmd: 'setTrackRecord', trackId: 'voice', monitor: mode });
    // The peak of half a second of output. The polls below listen anew each time, because a
    // changed setting may take a while to be heard.
    const loudest = async () => {
      const hearing = await card.listen();
      await new Promise((done) => setTimeout(done, 500));
      const { samples } = await hearing.stop();
      return samples.reduce((most, sample) => Math.max(most, Math.abs(sample)), 0);
    };
    // The track is armed and the tone plays, but no monitor mode has been set yet.
    expect(await loudest()).toBeLessThan(0.01);
    await monitor('fx');
    await expect.poll(loudest, { timeout: 15_000 }).toBeGreaterThan(0.3);
    // With 'fx' the microphone goes through the track's strip, so muting the strip silences it.
    await music.edit({ cmd: 'setStrip', stripId: 'voice', mute: true });
    await expect.poll(loudest, { timeout: 15_000 }).toBeLessThan(0.01);
    // The strip is still muted: 'direct' goes past it and is heard all the same.
    await monitor('direct');
    await expect.poll(loudest, { timeout: 15_000 }).toBeGreaterThan(0.3);
    await monitor('off');
    await expect.poll(loudest, { timeout: 15_000 }).toBeLessThan(0.01);
  },
);

test('a voice lies on the beat that it was sung to, and each time round is a take', inRealTime, async (context) => {
  const { music } = await withMicrophone(context);
  await music.call('audio.start', { deviceId: 'second' });
  await music.call('record.calibrate');
  let measured: Result<'record.calibrationResult'>['result'] = null;
  // The result is null until the measurement is done. Sixty tries of 250 ms give it about 15
  // seconds.
  for (let tries = 0; !measured && tries < 60; tries++) {
    await new Promise((done) => setTimeout(done, 250));
    measured = (await music.call<Result<'record.calibrationResult'>>('record.calibrationResult')).result;
  }
  expect(measured).toMatchObject({ latencyMs: expect.any(Number) });

  // The microphone hears the flute: what it records must lie where the flute plays.
  const { path } = await music.call<{ path: string }>('export.mix', {
    path: join(music.folder, 'Flute.wav'),
    options: { bitDepth: '32f' },
  });
  // The export holds 32-bit floats in two interleaved channels, so the left sample of frame n is
  // at 2 * n.
  const played = new Float32Array(Uint8Array.from((await readFile(path)).subarray(58)).buffer);
  await music.call('transport.waitLive', { timeoutMs: 20_000 });
  await music.call('record.start', { args: { loopTicks: [0, 3840], countInBars: 1 } });
  // Collects the jumpGen of each time round. passed(0) leaves out positions before tick 0 and
  // those that don't play. The wait ends in the third round, once 2000 of its 3840 ticks are over.
  const rounds = new Set<number>();
  await music.until((event) => {
    if (passed(0)(event)) rounds.add((event as PositionEvent).jumpGen);
    return rounds.size === 3 && passed(2000)(event);
  });
  expect(await music.call('record.stop', { args: {} })).toMatchObject({ ok: true });
  const [clip, ...others] = Object.values((await tablesOf(music)).audioClips);
  expect(others).toEqual([]);
  expect(clip.startTick).toBe(0);
  expect(clip.comp!.every(({ tick }) => tick < 3840)).toBe(true);
  // More than three on a computer so busy that the song was held up.
  expect(clip.takes!.length).toBeGreaterThanOrEqual(3);
  const sound = await recorded(music, clip.source.path);
  // A hold-up shifts the sound against the song, so its place can't be measured after one. The
  // checks above don't depend on that.
  context.skip(wasHeldUp(music.events), 'this computer is too busy to play a song without a break');
  // The comparison takes a full second of sound. A whole round lasts 3840 / 2400 = 1.6 seconds,
  // but the third may be stopped after 2000 / 2400 = 0.83 and then drops out, so two long takes
  // are enough.
  const long = clip.takes!.filter(({ lengthSamples }) => lengthSamples > RATE);
  expect(long.length).toBeGreaterThan(1);
  for (const { offsetSamples, startTick } of long) {
    const from = startTick * (RATE / 2400);
    let best = { lag: 0, likeness: 0 };
    // Slides the take along the exported flute and keeps the lag at which the products add up
    // highest. Only every eighth lag and every seventh frame are tried, which cuts the work to
    // about a 56th. A lag may reach past either end of the file, where `?? 0` counts as silence.
    for (let lag = -4800; lag <= 4800; lag += 8) {
      let likeness = 0;
      for (let i = 0; i < RATE; i += 7) likeness += played[(from + i) * 2] * (sound[offsetSamples + i + lag] ?? 0);
      if (likeness > best.likeness) best = { lag, likeness };
    }
    // At most 20 ms either way may be left once the measured latency has been taken into account.
    expect(Math.abs(best.lag)).toBeLessThan(0.02 * RATE);
  }
  // One undo takes back the whole recording, the clip with all its takes.
  await music.call('project.undo');
  expect((await tablesOf(music)).audioClips).toEqual({});
});

test(
  'says while it records that a device gives nothing any more, and keeps what there was',
  inRealTime,
  async (context) => {
    const { music } = await withMicrophone(context);
    await music.edit({ cmd: 'setTrackRecord', trackId: 'voice', inputDevice: 'unplugged' });
    // The wait begins before the start, as the error may come while that call is still running.
    const other = music.until((event) => event.ev === 'recording' && event.kind === 'error');
    await music.call('record.start', { args: {} });
    expect(await other).toMatchObject({ data: { error: expect.stringContaining('“mic” is recorded instead') } });
    await music.until(passed(2400));
    const told = music.until((event) => event.ev === 'recording' && event.kind === 'error');
    // A suspended source stays in the list of devices but delivers no more samples.
    execFileSync('pactl', ['suspend-source', 'mic', '1']);
    expect(await told).toMatchObject({ data: { error: expect.stringContaining('The input device is gone: Voice') } });
    await music.call('record.stop', { args: {} });
    const [clip] = Object.values((await tablesOf(music)).audioClips);
    // About a second of the song had played by then, and half of it is the least that must be
    // kept.
    expect(clip.lengthSamples).toBeGreaterThan(0.5 * RATE);
  },
);

test('two tracks of one name record from two devices', inRealTime, async (context) => {
  const { music } = await withMicrophone(context);
  // Adds a second input, 'line', which carries what the output 'out' plays.
  execFileSync('pactl', ['load-module', 'module-remap-source', 'master=out.monitor', 'source_name=line']);
  const record = { armed: true, inputDevice: 'line' };
  await music.edit({ cmd: 'addTrack', track: { id: 'other', name: 'Voice', kind: 'audio', record } });
  await music.call('record.start', { args: {} });
  await music.until(passed(2400));
  expect(await music.call('record.stop', { args: {} })).toMatchObject({ ok: true });
  const clips = Object.values((await tablesOf(music)).audioClips);
  expect(clips.map(({ trackId }) => trackId).sort()).toEqual(['other', 'voice']);
  // The tracks share the name 'Voice', so files named after it alone would collide.
  expect(new Set(clips.map(({ source }) => source.path)).size).toBe(2);
});

test('what was recorded outlives the engine, and a full disk ends a take without losing it', async (context) => {
  const { music } = await withMicrophone(context);
  await music.call('record.start', { args: {} });
  // Waits for more than two seconds that are both written and noted. The recording then goes on,
  // so the copy below is taken in the middle of it.
  while ((await secondsOnDisk(music)) <= 2) await new Promise((done) => setTimeout(done, 200));
  // What a kill would leave behind.
  const rest = await start();
  await cp(join(music.folder, 'recordings'), join(rest.folder, 'recordings'), { recursive: true });
  const [hidden] = (await readdir(join(rest.folder, 'recordings'))).filter((name) => name.startsWith('.'));
  const session = join(rest.folder, 'recordings', hidden);
  const written = JSON.parse(await readFile(session, 'utf8')) as object;
  // The number of the engine that died belongs to another program by now.
  await writeFile(session, JSON.stringify({ ...written, pid: process.ppid }));
  // lostSessions() passes over a session whose process is alive and whose notes are at most 15
  // seconds old. The parent process is alive, so only the old time of the file shows that nobody
  // records into it now.
  await utimes(session, 1, 1);
  // The recorded file names its track by id, so the second song needs a 'voice' before anything is
  // restored.
  await rest.edit({ cmd: 'addTrack', track: { id: 'voice', kind: 'audio' } });
  expect(await rest.call('record.status')).toMatchObject({ phase: 'off', recover: { count: 1 } });
  expect(await rest.call('record.recover', { restore: true })).toEqual({ restored: 1, left: 0 });
  const [clip] = Object.values((await tablesOf(rest)).audioClips);
  expect(clip.startTick).toBe(0);
  expect(clip.lengthSamples).toBeGreaterThan(RATE);
  expect(await rest.call('record.status')).toMatchObject({ recover: { count: 0 } });
  // The first take has to be in the song before another disk is mounted over its folder.
  await music.call('record.stop', { args: {} });

  const folder = join(music.folder, 'recordings');
  try {
    execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=64m', 'tmpfs', folder], { stdio: 'ignore' });
  } catch {
    context.skip('only root can make a small disk');
  }
  // Pushed last and so run first, before the engines stop. With -l the folder is let go even if a
  // file in it is still open.
  closing.push(async () => void execFileSync('umount', ['-l', folder]));
  // Back to the start, so that the second take lies over the first.
  await music.call('transport.seekTick', { tick: 0 });
  await music.call('record.start', { args: {} });
  // The microphone is on before the song begins, on a busy computer for long.
  while ((await secondsOnDisk(music)) <= 1) await new Promise((done) => setTimeout(done, 200));
  const problem = music.until((event) => event.ev === 'recording' && event.kind === 'error');
  // The disk holds 64 MiB and the recording already has some of them, so 64 << 20 bytes can't fit.
  // The write uses up what is left before it fails, and the recording then runs out of room too.
  await expect(writeFile(join(folder, 'something else'), new Uint8Array(64 << 20))).rejects.toThrow('ENOSPC');
  const told = await problem;
  expect(told).toMatchObject({
    data: { code: 'disk.full', error: expect.stringContaining('Voice is recorded up to here') },
  });
  const report = await music.call<RecordingReport>('record.stop', { args: {} });
  // `ok` stays true beside the error: the take ended early, but the song has got it.
  expect(report).toMatchObject({ ok: true, errors: [expect.stringContaining('disk is full')] });
  // Both takes are there, and the new one as far as it went.
  const cut = Object.values((await tablesOf(music)).audioClips).find(({ startTick }) => startTick === 0)!;
  // Names are counted, not takes, because a song that was held up has several takes of one name in
  // a round. The older take is '1', and the new one is 1 + round 1, so '2'.
  expect(new Set(cut.takes!.map(({ name }) => name)).size).toBe(2);
  expect(cut.lengthSamples).toBeGreaterThan(RATE / 2);
}, 180_000);

/**
 * Notes refer to their clip, not to their track, so the track is looked up through the clip.
 */
const notesOf = ({ clips, notes }: Tables, trackId: string) =>
  Object.values(notes)
    .filter(({ clipId }) => clips[clipId].trackId === trackId)
    .map(({ midiPitch, bar }) => [midiPitch, bar]);

test('notes are recorded where they are played, over or in place of the others; no sound input is needed', async () => {
  process.env.KQ_MUSIC_NULL_AUDIO = '1';
  const music = await start();
  const arm = (trackId: string, armed: boolean): Command => ({ cmd: 'setTrackRecord', trackId, armed });
  await music.edit({ cmd: 'addTrack', track: { id: 'voice', kind: 'audio' } }, arm('voice', true));
  await expect(music.call('record.start', { args: {} })).rejects.toThrow('Sound is switched off');
  await music.edit(arm('voice', false));
  await expect(music.call('record.start', { args: {} })).rejects.toThrow('Arm a track first');
  await music.edit(arm('flute', true));
  const before = await tablesOf(music);

  // Records one key into the bar that starts at tick 3840: down at about 4300, up at about 5300.
  // The count-in leaves time to see that phase before any note is due.
  const record = async (midiMode: string, key: string) => {
    await music.call('transport.seekTick', { tick: 3840 });
    await music.call('record.start', { args: { midiMode, countInBars: 1 } });
    expect(await music.call('record.status')).toMatchObject({
      phase: 'count_in',
      engine: { liveTracks: [{ trackId: 'flute' }] },
    });
    await music.until(passed(4300));
    await music.call('midi.key', { key, down: true, velocity: 0.5 });
    await music.until(passed(5300));
    await music.call('midi.key', { key, down: false });
    expect(await music.call('record.stop', { args: {} })).toMatchObject({ ok: true });
    return tablesOf(music);
  };
  const over = await record('overdub', 'KeyA');
  // Eight notes were there before, and the new one makes nine.
  expect(notesOf(over, 'flute')).toHaveLength(9);
  // Half of 127 is 63.5, which is kept as 64; this picks out the new note.
  const note = Object.values(over.notes).find(({ velocity }) => velocity === 64)!;
  expect(note).toMatchObject({ midiPitch: 60, bar: 2 });
  // The key went down 4300 - 3840 = 460 ticks into the bar and was held for about 1000. The room
  // of 300 and 400 ticks, 125 and 167 ms, is for events and calls that arrive late.
  expect(Math.abs(note.onsetTickInBar - 460)).toBeLessThan(300);
  expect(Math.abs(note.durationTicks - 1000)).toBeLessThan(400);
  await music.call('project.undo');
  expect((await tablesOf(music)).notes).toEqual(before.notes);

  const replaced = await record('replace', 'KeyS');
  // Recording stops soon after tick 5300, and the bar lasts until 7680. Notes near its end may
  // stay, so the count has a limit and no exact value.
  const inSecondBar = notesOf(replaced, 'flute').filter(([, bar]) => bar === 2);
  expect(inSecondBar.length).toBeLessThan(4);
  expect(inSecondBar).toContainEqual([62, 2]);
  // Without this the replaced notes would be missing from the sum of nine below.
  await music.call('project.undo');

  const takes = await record('takes', 'KeyD');
  const [other] = Object.values(takes.tracks).filter(({ name }) => name === 'Flute (1)');
  expect(takes.strips[other.id].mute).toBe(true);
  expect(notesOf(takes, 'flute').length + notesOf(takes, other.id).length).toBe(9);
});

test('punching in ends with its range, and the loop is as it was', async () => {
  process.env.KQ_MUSIC_NULL_AUDIO = '1';
  const music = await start();
  await music.edit({ cmd: 'setTrackRecord', trackId: 'flute', armed: true });
  await music.call('transport.seekTick', { tick: 3840 });
  const finished = music.until((event) => event.ev === 'recording' && event.kind === 'finished');
  // Nobody calls record.stop here: the recording has to end by itself at tick 7680. Until 4800 the
  // song only leads up to the range, which the status shows as a count-in.
  await music.call('record.start', { args: { punchTicks: [4800, 7680] } });
  expect(await music.call('record.status')).toMatchObject({ phase: 'count_in' });
  await finished;
  // The song has nothing more to play there.
  await music.until((event) => event.ev === 'position' && !(event as PositionEvent).playing);

  await music.call('record.start', { args: { loopTicks: [0, 3840] } });
  await music.until(passed(100));
  await music.call('record.stop', { args: {} });
  // The loop was set for the recording alone and is gone after it.
  expect(await music.call('transport.state')).toMatchObject({ loopTicks: null });
}, 60_000);

test('a song that is closed while it records gets the take first', async () => {
  process.env.KQ_MUSIC_NULL_AUDIO = '1';
  const music = await start();
  await music.edit({ cmd: 'setTrackRecord', trackId: 'flute', armed: true });
  await music.call('record.start', { args: {} });
  await music.until(passed(100));
  // The key is never let go, so closing the song has to end the note as well.
  await music.call('midi.key', { key: 'KeyA', down: true });
  await music.until(passed(900));
  await music.call('project.close');
  const { project } = await music.call<{ project: string }>('project.open', {
    path: join(music.folder, 'Scale.tessik.json'),
  });
  const { tables } = await music.call<ProjectSnapshot>('project.snapshot', { project });
  expect(notesOf(tables, 'flute')).toHaveLength(9);
}, 60_000);

test('two starts are one recording, and a stop right after the start ends it', async () => {
  process.env.KQ_MUSIC_NULL_AUDIO = '1';
  const music = await start();
  await music.edit({ cmd: 'setTrackRecord', trackId: 'flute', armed: true });
  const record = () => music.call('record.start', { args: {} });
  // The second call is sent before the first has answered, and must be refused although the
  // recording is only just starting.
  const starts = await Promise.allSettled([record(), record()]);
  expect(starts.map(({ status }) => status)).toEqual(['fulfilled', 'rejected']);
  await music.call('record.stop', { args: {} });
  // The stop is sent while the start is still under way. Awaiting `last` afterwards shows that the
  // start didn't fail because of it.
  const last = record();
  await music.call('record.stop', { args: {} });
  await last;
  expect(await music.call('record.status')).toMatchObject({ phase: 'off' });
}, 60_000);

test('whatever stops the song ends its recording, also while it is counted in', async () => {
  process.env.KQ_MUSIC_NULL_AUDIO = '1';
  const music = await start();
  await music.edit({ cmd: 'setTrackRecord', trackId: 'flute', armed: true });
  for (const stop of ['transport.stop', 'audio.stop'] as const) {
    const finished = music.until((event) => event.ev === 'recording' && event.kind === 'finished');
    // Four bars of count-in last over six seconds, so the stop comes well before the recording
    // proper. The second time through also shows that a new recording can begin after the first
    // was broken off.
    await music.call('record.start', { args: { countInBars: 4 } });
    await music.call(stop);
    await finished;
    expect(await music.call('record.status')).toMatchObject({ phase: 'off' });
  }
}, 60_000);

test('what was played on a track that was deleted meanwhile comes back with it', async () => {
  process.env.KQ_MUSIC_NULL_AUDIO = '1';
  const music = await start();
  const piano: Command = { cmd: 'addTrack', track: { id: 'piano', kind: 'instrument', record: { armed: true } } };
  await music.edit({ cmd: 'setTrackRecord', trackId: 'flute', armed: true }, piano);
  await music.call('record.start', { args: {} });
  await music.until(passed(100));
  await music.call('midi.key', { key: 'KeyA', down: true });
  await music.until(passed(900));
  // The piano's notes have nowhere to go at the stop, so the session is kept for recovery and the
  // report isn't ok.
  await music.edit({ cmd: 'removeTrack', trackId: 'piano' });
  expect(await music.call('record.stop', { args: {} })).toMatchObject({ ok: false });
  expect(await music.call('record.status')).toMatchObject({ recover: { count: 1 } });
  // The same command brings the track back under the same id, by which the session finds it.
  await music.edit(piano);
  expect(await music.call('record.recover', { restore: true })).toEqual({ restored: 1, left: 0 });
  const tables = await tablesOf(music);
  // Nine on the flute means that its new note was written once, not again by the recovery.
  expect([notesOf(tables, 'flute').length, notesOf(tables, 'piano').length]).toEqual([9, 1]);
}, 60_000);
