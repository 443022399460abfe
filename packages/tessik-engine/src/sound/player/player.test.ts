import { expect, it, onTestFinished, vi } from 'vitest';
import { Planner } from '../plan/index.ts';
import { testSong } from '../test-song.ts';
import { Banks } from '../tracks/index.ts';
import type { FromPlayer, Position } from './messages.ts';
import { planChange } from './plan-changes.ts';
import { Player } from './player.ts';
import { silentSink } from './sink.ts';

it('stays at rest while a stopped song is edited, and tells soon that the newest version would play', () => {
  vi.useFakeTimers({ toFake: ['performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const said: FromPlayer[] = [];
  const player = new Player(48_000, new Banks(), silentSink(48_000), (message) => said.push(message));
  const planner = new Planner();
  const edit = (version: number) =>
    player.hear({ do: 'plan', change: planChange(undefined, planner.plan(testSong({}), version).song) });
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
  expect(pass(500) - before).toBeLessThan(1);
});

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
