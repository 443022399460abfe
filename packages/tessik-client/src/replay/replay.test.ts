/*
 * Tests the replay and the recorder with one small fixture made by hand: a song of one track, a
 * second of events and a few answers. The first three tests open it through a shared client, and
 * move its time on with advance, so that they can name the exact positions to expect. Messages
 * need a moment to cross the ports, hence the short wait after each advance. The recorder is then
 * put between a client and a replay, and at last fed with single messages.
 */
import {
  type Command,
  type EngineEvent,
  type PositionEvent,
  type ProjectSnapshot,
  packTables,
  TABLES,
  type Tables,
} from '@lumivane/core/music';
import { afterEach, expect, it, vi } from 'vitest';
import { EngineClient } from '../client/index.ts';
import { createPortPair } from '../wire/index.ts';
import { createReplay, type Fixture, Recorder, type Replay, type ReplayOptions, toBase64 } from './index.ts';

const RATE = 48_000;
const flags = { canUndo: false, canRedo: false };
const project = {
  metadata: { title: 'Song', ppq: 960, sampleRate: RATE },
  // Two bars of two seconds each.
  timelineMap: { totalBars: 2, meterChanges: [], tempoAutomation: [{ position: { bar: 1 }, bpm: 120 }] },
  trackOrder: ['a'],
};
const snapshot = {
  ...{ version: 4, ...flags },
  tables: { project: { _: project }, tracks: { a: { id: 'a', name: 'A' } } },
} as unknown as ProjectSnapshot;

const rename = (name: string): Command => ({ cmd: 'updateTrack', trackId: 'a', name });
/**
 * The base is one version lower, so a patch to version 5 fits the snapshot, which has version 4.
 */
const patch = (version: number, name: string): EngineEvent => ({
  ...{ ev: 'patch', project: 'replay', version, baseVersion: version - 1, kind: 'edit', ...flags },
  actor: { kind: 'human', user: null },
  patches: [{ table: 'tracks', id: 'a', op: 'set', field: 'name', value: name }],
});
/**
 * At 120 beats a minute a second has 2 beats of 960 ticks, thus 1920 ticks for 48,000 samples: 25
 * samples a tick.
 */
const position = (sample: number, playing: boolean): EngineEvent => ({
  ...{
    ev: 'position',
    project: 'replay',
    tMs: 0,
    sample,
    tick: sample / 25,
    jumpGen: 0,
    playing,
    rate: playing ? 1 : 0,
  },
  ...{ sampleRate: RATE, loop: null, loopTicks: null, version: 4, realtime: true, lateMaxMs: 0 },
});
/** Of one strip, with a frame's seven values or only the four that are kept. */
const meters = (level: number, count: number, strips?: string[]) => ({
  ev: { ev: 'meters', project: 'replay', layout: 1, tMs: 0, ...(count === 7 && { extra: 3 }), strips } as EngineEvent,
  bin: toBase64(new Uint8Array(new Float32Array(count).fill(level).buffer)),
});
/**
 * The key tells the tests which recorded answer a tile came from.
 */
const peaks = (start: number, end: number, samplesPerPixel: number, key: string) => ({
  method: 'peaks.track',
  params: { track: 'a', start, end, samplesPerPixel },
  result: { tiles: [{ start, frames: end - start, samplesPerBin: samplesPerPixel, key, offset: 0, bins: 1 }] },
});
const tool = (name: string, args: object, result: string) => ({
  method: 'project.tool',
  params: { name, args },
  result,
});

/**
 * The patch at 600 and the recorded edit both make version 5, but with different names, so the
 * track's name shows which of them was applied. Only the first meters frame names its strips.
 */
const fixture: Fixture = {
  ...{ format: 1, name: 'test', description: '', startClockMs: 0, durationMs: 1000, snapshot },
  engine: { methods: ['project.view'] },
  project: { project: 'replay', path: '/song', ...flags },
  events: [
    { at: 0, ev: position(0, true) },
    { at: 500, ev: position(24_000, true) },
    { at: 510, ...meters(1, 7, ['a']) },
    { at: 550, ...meters(0.5, 7) },
    { at: 600, ev: patch(5, 'by an agent') },
    { at: 900, ev: position(30_000, false) },
  ],
  replies: [
    { method: 'engine.toolSpecs', params: {}, result: { tools: [], categories: { read: ['look'] } } },
    tool('look', { at: 1 }, 'one'),
    tool('look', { at: 2 }, 'two'),
    tool('change', { dryRun: true }, 'would change'),
    peaks(0, 1000, 16, 'fine'),
    peaks(0, 1000, 256, 'coarse'),
    {
      method: 'project.transact',
      params: { commands: [rename('B')] },
      result: { commit: { version: 5 }, version: 5, ...flags },
      emits: [{ ev: patch(5, 'B') }],
    },
  ],
};

let replay: Replay;
const client = new EngineClient({ clockResyncMs: 0 });
afterEach(() => replay.close());

/**
 * Gives a song whose mirror is filled, and a list that grows with each position heard. The
 * listener is there before the subscription, so that the first position isn't missed.
 */
async function open(options: ReplayOptions = { autoplay: false }) {
  replay = createReplay(fixture, options);
  await client.attachPort(replay.port, 1);
  const song = await client.openProject({ path: '/song' });
  await song.resync();
  const positions: PositionEvent[] = [];
  client.onEvent((event) => event.ev === 'position' && positions.push(event));
  await song.call('host.subscribe', { topics: ['position'] });
  return { song, positions };
}
/**
 * Real time, unlike that of the replay: what was posted arrives meanwhile.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve, 5));

it('answers with what fits best, and refuses what would change the song', async () => {
  const { song } = await open();
  const look = (name: string, args: object) => song.tool(name, { ...args }).catch(({ code }) => code);
  const asked = [
    look('look', { at: 1 }),
    look('look', { at: 9 }),
    look('change', { dryRun: true }),
    look('change', {}),
    song.call('project.history', {}).catch(({ code }) => code),
    song.undo().catch(({ code }) => code),
  ];
  // Nothing was recorded for 9, and the answer for 2 stands in. The change without dryRun has no
  // such luck: a dry run's answer must not pass for a real edit.
  expect(await Promise.all(asked)).toEqual([
    ...['one', 'two', 'would change', 'fixture.read_only', 'fixture.unsupported', 'fixture.read_only'],
  ]);
  const tiles = async (start: number, samplesPerPixel: number) => {
    const range = { start, end: start + 500, samplesPerPixel };
    return (await song.call('peaks.track', { track: 'a', ...range })).tiles.map(({ key }) => key);
  };
  // For 200 samples a pixel the recording with 256 is taken rather than that with 16, and for 1
  // the one with 16. From 1000 on there is nothing, as both recordings end there.
  expect([await tiles(0, 200), await tiles(500, 1), await tiles(1000, 1)]).toEqual([['coarse'], ['fine'], []]);
});

it('makes a recorded edit once, and only on the version that it was made on', async () => {
  const { song } = await open();
  const edit = (name: string) =>
    song.transact([rename(name)]).then(
      ({ version }) => version,
      ({ code }) => code,
    );
  // No edit to C was recorded. The one to B was made on version 4 and leads to 5, so it no longer
  // fits the second time.
  expect([await edit('C'), await edit('B'), await edit('B')]).toEqual(['fixture.read_only', 5, 'fixture.read_only']);
  await song.whenVersion(5);
  await song.resync();
  await vi.waitFor(() => expect(song.mirror.getRow('tracks', 'a')?.name).toBe('B'));
});

it('plays what was recorded until somebody plays, stops or seeks, and then the song itself', async () => {
  const { song, positions } = await open({ autoplay: false, loop: true });
  replay.advance(700);
  await settled();
  // Of the first 700 ms only the positions at 0 and 500 are due; the patch at 600 shows in the
  // mirror.
  expect(positions.map(({ sample }) => sample)).toEqual([0, 24_000]);
  expect(song.mirror.getRow('tracks', 'a')?.name).toBe('by an agent');
  replay.advance(900);
  await settled();
  // 700 and 900 ms make 1600, so the recording of 1000 ms starts over and gets to 600. The
  // position at 900 comes first, then those at 0 and 500 again, with a higher jumpGen because the
  // playhead went back.
  expect(positions.map(({ sample, jumpGen }) => [sample, jumpGen])).toEqual([
    ...[
      [0, 0],
      [24_000, 0],
      [30_000, 0],
    ],
    ...[
      [0, 1],
      [24_000, 1],
    ],
  ]);

  await song.call('host.subscribe', { topics: ['meters'] });
  await song.seekTick(1920);
  await song.play();
  positions.length = 0;
  replay.advance(500);
  await settled();
  // Far more than the recording holds: these positions are computed, at least one in 20 ms.
  expect(positions.length).toBeGreaterThan(25);
  // Tick 1920 is at one second, and half a second has been played since.
  expect(positions.at(-1)!.sample / RATE).toBeCloseTo(1.5, 1);

  // A level of 1 is 0 dB.
  expect(song.meters.read('a').holdDb[0]).toBe(0);

  // Round and round the second bar.
  await song.setLoopTicks([3840, 5760]);
  // The loop goes from 2 to 3 seconds. Playing 1.7 seconds from 1.5 on would reach 3.2, so the
  // playhead jumps back once and stands near 2.2.
  const before = positions.at(-1)!.jumpGen;
  replay.advance(1700);
  await settled();
  expect(positions.at(-1)).toMatchObject({ jumpGen: before + 1, playing: true });
  expect(positions.at(-1)!.sample).toBeLessThan(2.5 * RATE);

  await song.setLoopTicks(null);
  replay.advance(3000);
  await settled();
  // Without the loop, 3 more seconds would lead past the end, so the song stops at its full length
  // of 4 seconds.
  expect(positions.at(-1)).toMatchObject({ sample: 4 * RATE, playing: false });
  positions.length = 0;
  replay.advance(1100);
  await settled();
  // A song at rest still tells its position, but only twice in 1100 ms.
  expect(positions).toHaveLength(2);
});

it('records what a client and its engine say, so that the replay says it again', async () => {
  replay = createReplay(fixture, { autoplay: false });
  const recorder = new Recorder();
  let now = 0;
  const [port, end] = createPortPair();
  // The recorder sees each message on its way through, in both directions, stamped with a time
  // that the test sets by hand.
  end.onMessage((message) => {
    recorder.heard(message, now);
    replay.port.post(message);
  });
  replay.port.onMessage((message) => {
    recorder.heard(message, now);
    end.post(message);
  });
  const listener = new EngineClient({ clockResyncMs: 0 });
  await listener.attachPort(port);
  const song = await listener.openProject({ path: '/song' });
  await song.resync();
  await song.call('host.subscribe', { topics: ['position', 'meters'] });
  await song.tool('look', { at: 1 });
  await song.transact([rename('B')]);
  replay.advance(540);
  await settled();
  // What came before was heard at 0 and lies outside the window from 100 to 200. The events from
  // 540 on fall into it.
  now = 100;
  replay.advance(460);
  await settled();
  const recorded = recorder.fixture({ name: 'again', description: '', from: 100, until: 200 });
  listener.close();
  expect(recorded.snapshot).toEqual(snapshot);
  // The frame had seven floats, 28 bytes, of which the recorder keeps the first 16. Its strips
  // come from the frame at 510, which was heard before the window.
  const { ev: heard, bin } = meters(0.5, 4);
  expect(recorded.events).toMatchObject([
    { ev: { ...heard, tMs: expect.any(Number), strips: ['a'] }, bin },
    { ev: { playing: false } },
  ]);
  // Answers are kept whenever they came, but not those to opening, snapshot and subscribing, which
  // a replay gives by itself. The edit carries the one patch that it caused.
  const again = recorded.replies.map(({ method, params, emits }) => ({ method, params, emits: emits?.length }));
  expect(again).toEqual([
    { method: 'project.tool', params: { name: 'look', args: { at: 1 } }, emits: undefined },
    { method: 'project.transact', params: { commands: [rename('B')] }, emits: 1 },
  ]);
});

it('records a song whole whose notes were read after its lanes', () => {
  const recorder = new Recorder();
  const { tables, ...others } = snapshot;
  const empty = Object.fromEntries(TABLES.map((table) => [table, {}])) as Tables;
  const notes = { n: { id: 'n', clipId: 'c', bar: 1, onsetTickInBar: 0, durationTicks: 1, velocity: 1 } };
  const opened = { project: 'p', path: '/song', title: '', ...others };
  // The outline has everything but the notes, and the later snapshot nothing but the notes. The
  // recorder must join them.
  const outline = { ...opened, packed: packTables({ ...empty, ...tables }) };
  // The request has to be heard first, since an answer bears only its id and not the method.
  recorder.heard({ t: 'req', id: 1, method: 'project.open', params: {} }, 0);
  recorder.heard({ t: 'ev', ev: 'progress', id: 1, fraction: 0, outline }, 0);
  recorder.heard({ t: 'res', id: 1, ok: true, result: opened }, 0);
  recorder.heard({ t: 'req', id: 2, method: 'project.snapshot', params: { notes: true } }, 0);
  recorder.heard({ t: 'res', id: 2, ok: true, result: { ...others, packed: packTables({ ...empty, notes }) } }, 0);
  const recorded = recorder.fixture({ name: '', description: '', from: 0, until: 1 });
  expect(recorded.snapshot).toEqual({ ...others, tables: { ...empty, ...tables, notes } });
});
