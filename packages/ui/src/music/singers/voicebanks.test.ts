/*
 * Checks which singer a track's voicebank is matched to, and how a change of singer stays in
 * `pending` until it is heard or given up. The second half runs on fake timers, with a fake
 * project whose `heard` and `tracks` set what the engine reports.
 */
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { useMusicSession } from '../session/index.ts';
import { changeVoicebank } from './change.ts';
import { type BankAsset, type InstalledVoicebank, matchVoicebank, useVoicebankList } from './voicebanks.ts';

const singer = (path: string, packId?: string, also: BankAsset[] = []): InstalledVoicebank => {
  const plain = { name: path, range: '', mine: false, langs: [], group: '', speakers: [], type: 'utau' as const };
  return { ...plain, key: path, asset: { path, ...(packId && { packId }) }, also };
};
const mira = singer('mira', 'choir');
const soft = singer('duo/soft', 'choir');
const loud = singer('duo/loud', 'choir');
const solo = singer('trio/solo', 'choir');
const whole = singer('.', 'whole');
const own = singer('voices/own', undefined, [{ path: '/songs/voices/own' }]);

// An unknown pack falls back to the same path elsewhere. A folder counts only with one singer
// inside: 'trio' gives `solo`, but 'duo' holds two and gives null. The path '.' is read as empty,
// which fits only a whole pack with the same id.
it.each([
  [{ packId: 'choir', path: 'mira/' }, mira],
  [{ path: '/songs/voices/own' }, own],
  [{ packId: 'gone', path: 'mira' }, mira],
  [{ packId: 'choir', path: 'trio' }, solo],
  [{ packId: 'choir', path: 'duo' }, null],
  [{ packId: 'choir', path: '' }, null],
  [{ packId: 'whole', path: '.' }, whole],
  [{ packId: 'gone', path: '.' }, null],
  [undefined, null],
])('finds the singer of %j', (voicebank, found) => {
  const vocal = voicebank && { voicebank };
  expect(matchVoicebank({ vocal }, [mira, soft, loud, solo, own, whole])).toBe(found);
});

/**
 * The edit gives version 5, so 4 means that the old singer is still heard.
 */
let heard = 4;
let tracks: { track: string; done: number; total: number }[] = [];
beforeEach(() => {
  vi.useFakeTimers();
  const project = {
    version: 5,
    whenVersion: async () => {},
    transact: async () => ({ version: 5, commit: { version: 5, issues: [], outputs: [] } }),
    playhead: {
      get latest() {
        return { version: heard };
      },
    },
    // As nothing is being built, only an unfinished entry in `tracks` keeps a poll from counting
    // as a stall.
    transportState: async () => ({ version: 5, prepare: { building: false, tracks }, stats: { late: 0 } }),
  };
  useMusicSession.setState({ project: project as unknown as ProjectClient, conn: 'ready' });
});
afterEach(() => {
  vi.useRealTimers();
  useMusicSession.setState({ project: null });
});

const pending = () => useVoicebankList.getState().pending.v;
const change = () => changeVoicebank({ id: 'v' }, { cmd: 'updateTrack', trackId: 'v', vocal: {} }, mira);

it('follows a new singer until the engine plays what it sings', async () => {
  heard = 4;
  tracks = [{ track: 'v', done: 1, total: 9 }];
  expect(await change()).toBe(true);
  expect(pending()).toMatchObject({ phase: 'synth', version: 5 });
  // Five polls pass, well over the two stalls allowed, but 1 of 9 done means that the track is
  // still being sung.
  await vi.advanceTimersByTimeAsync(5000);
  expect(pending()).toMatchObject({ done: 1, total: 9 });
  heard = 5;
  await vi.advanceTimersByTimeAsync(1000);
  expect(pending()).toBeUndefined();
});

it('gives up on an engine that stands still', async () => {
  heard = 4;
  // Without an entry for the track each poll is a stall: the first leaves `pending` standing, the
  // second ends it.
  tracks = [];
  await change();
  await vi.advanceTimersByTimeAsync(1000);
  expect(pending()).toBeDefined();
  await vi.advanceTimersByTimeAsync(1000);
  expect(pending()).toBeUndefined();
});
