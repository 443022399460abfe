/*
 * Drives a Player in the test's own process: messages go in through `hear`, time is moved by hand,
 * and `pump` makes the sound. The first tests fake the clock of `performance`, which also times
 * the reports, and look at the positions and meters that the player tells. The later group brings
 * a device with its own frame counter and looks at the loudest sample written to it. Plans are
 * sent whole, as changes from nothing.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { StripRow } from '@lumivane/core/music';
import { beforeAll, describe, expect, it, onTestFinished, vi } from 'vitest';
import { Planner } from '../plan/index.ts';
import { testSong } from '../test-song.ts';
import { Banks } from '../tracks/index.ts';
import type { FromPlayer, Position, ToPlayer } from './messages.ts';
import { planChange } from './plan-changes.ts';
import { Player } from './player.ts';
import { type Sink, silentSink } from './sink.ts';

it('stays at rest while a stopped song is edited, and tells soon that the newest version would play', () => {
  vi.useFakeTimers({ toFake: ['performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const said: FromPlayer[] = [];
  const player = new Player(48_000, new Banks(), silentSink(48_000), (message) => said.push(message));
  const planner = new Planner();
  const edit = (version: number) =>
    player.hear({ do: 'plan', change: planChange(undefined, planner.plan(testSong({}), version).song) });
  // Empties the same array that the player fills, so what the edit itself brought is gone and only
  // this stretch counts.
  const pass = (ms: number) => {
    said.length = 0;
    for (let gone = 0; gone < ms; gone += 20) {
      vi.advanceTimersByTime(20);
      player.pump();
    }
    return said.filter(({ is }) => is === 'meters').length;
  };
  edit(1);
  pass(2500);
  expect(player.resting).toBe(true);

  edit(2);
  // Levels are due every 500 ms at rest, so 200 ms hold one report at most; awake there would be
  // about six.
  expect(pass(200)).toBeLessThan(2);
  expect(said.findLast((message) => message.is === 'position')?.at.version).toBe(2);
  expect(player.resting).toBe(true);
});

it('shows the playhead where the song is heard also after the computer was late', () => {
  vi.useFakeTimers({ toFake: ['performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const heard: number[] = [];
  const player = new Player(48_000, new Banks(), silentSink(48_000), (message) => {
    if (message.is === 'position') heard.push(message.at.sample);
  });
  player.hear({ do: 'plan', change: planChange(undefined, new Planner().plan(testSong({}), 1).song) });
  player.hear({ do: 'play', command: 1 });
  const pass = (ms: number) => {
    for (let gone = 0; gone < ms; gone += 10) {
      vi.advanceTimersByTime(10);
      player.pump();
    }
    return heard.at(-1)! / 48_000;
  };
  const before = pass(500);
  vi.advanceTimersByTime(2000);
  // The clock went on by 2.5 seconds, but only about half a second was made into sound, and the
  // playhead follows the sound.
  expect(pass(500) - before).toBeLessThan(1);
});

// At 25 samples a tick the second loop is 96,000 to 144,000, just the range expected. The 3500 ms
// are 168,000 frames, so the first case has time to reach the song's end near 192,000. The third
// starts behind the end and must stay where it was put. The small margins allow for work in whole
// blocks.
it.each([
  ['ends at the song’s end when the loop lies behind the playhead', 96_000, [0, 1920], false, [191_900, 192_200]],
  ['turns at a loop that lies ahead', 96_000, [3840, 5760], true, [96_000, 144_000]],
  ['ends when it is put behind the song', 240_000, null, false, [240_000, 240_200]],
] as const)('%s', (_, from, loop, plays, [first, last]) => {
  vi.useFakeTimers({ toFake: ['performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const heard: Position[] = [];
  const player = new Player(48_000, new Banks(), silentSink(48_000), (message) => {
    if (message.is === 'position') heard.push(message.at);
  });
  player.hear({ do: 'plan', change: planChange(undefined, new Planner().plan(testSong({}), 1).song) });
  player.hear({ do: 'loop', ticks: loop && [...loop], command: 1 });
  player.hear({ do: 'seek', sample: from, jump: 1, command: 2 });
  player.hear({ do: 'play', command: 3 });
  for (let gone = 0; gone < 3500; gone += 10) {
    vi.advanceTimersByTime(10);
    player.pump();
  }
  const { playing, sample } = heard.at(-1)!;
  expect(playing).toBe(plays);
  expect(sample).toBeGreaterThanOrEqual(first);
  expect(sample).toBeLessThanOrEqual(last);
});

describe('what was chosen a moment before holds from the first sample', () => {
  const organ = { engine: 'synth', program: 16 } as const;
  const planOf = (strip: Partial<StripRow> = {}, bpm = 120) => {
    const song = testSong({ bpm, tracks: [{ id: 'organ', instrument: organ, notes: [[0, 4, 60]], strip }] });
    return planChange(undefined, new Planner().plan(song).song);
  };

  // The clock moves only in `loudest`: 480 frames a pump, 9600 in all, or 0.2 seconds. `peak` is
  // never reset, so it also holds what was written while messages were heard.
  function device() {
    let now = 0;
    let peak = 0;
    const write = (left: Float32Array) => {
      peak = Math.max(peak, ...left.map(Math.abs));
    };
    const sink: Sink = { now: () => now, latency: 0, write, stillMs: () => 0, close: async () => undefined };
    const loudest = (player: Player) => {
      for (const end = now + 9600; now < end; now += 480) player.pump();
      return peak;
    };
    return { sink, loudest };
  }

  // `hear` pumps by itself, so quiet chunks are already written when `play` comes.
  function start(...messages: ToPlayer[]) {
    const { sink, loudest } = device();
    const player = new Player(48_000, new Banks(), sink, () => undefined);
    onTestFinished(() => player.close());
    for (const message of [{ do: 'plan', change: planOf() } as const, ...messages]) player.hear(message);
    player.hear({ do: 'play', command: 1 });
    return { player, peak: loudest(player) };
  }

  beforeAll(Banks.ready);

  it('the volume', () => {
    expect(start().peak).toBeGreaterThan(0.01);
    expect(start({ do: 'gain', db: Number.NEGATIVE_INFINITY }).peak).toBe(0);
  });

  it('a reference, at its bar in the newest tempo', () => {
    const folder = mkdtempSync(join(tmpdir(), 'player-'));
    onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
    const material = { file: join(folder, 'steady.f32'), channels: 1, frames: 48_000, sampleRate: 48_000 } as const;
    writeFileSync(material.file, new Float32Array(material.frames).fill(0.5));
    const late: ToPlayer = { do: 'reference', reference: { material, frame: 0, tick: 960, gain: 1 } };
    // Tick 960 lies 24,000 frames in at 120 bpm, beyond what is played here; at 960 bpm it is
    // 3000. The organ plays as well, so the low peak also shows that a reference takes the song's
    // place.
    expect(start(late).peak).toBeLessThan(0.001);
    expect(start(late, { do: 'plan', change: planOf({}, 960) }).peak).toBeCloseTo(0.5);
  });

  it('a muted track on another device', () => {
    const { player } = start();
    player.hear({ do: 'plan', change: planOf({ mute: true }) });
    const next = device();
    player.use(next.sink);
    // The note is still held, so exactly 0 means that the fade was over before this device got its
    // first chunk.
    expect(next.loudest(player)).toBe(0);
  });
});
