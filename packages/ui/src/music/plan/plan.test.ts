/*
 * Tests the plan's logic without drawing it, from the pure helpers for fields and typed text up to
 * the brief and voice probe stores. The brief tests run against `scriptedSong`, an engine in
 * memory that can be killed, revived and written to by somebody else. Each opens a song through
 * the session store, loads its brief, changes it and then compares the draft with what reached the
 * engine's disk. The songs have different paths, because unsaved edits are kept by path.
 */
import { ENGINE_ERRORS, TessikError } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { useAppStore } from '../../frame/app/index.ts';
import { type Fields, useMusicSession } from '../session/index.ts';
import { vocalAssetsOf } from '../singers/index.ts';
import { readTyped } from './BriefControls.tsx';
import { editBrief, importReferenceSeed, loadBrief, saveBrief, useBriefStore } from './brief.ts';
import { applyEdits, editsOf, withValue } from './fields.ts';
import { isBlocking } from './stages.ts';
import { rememberTyping } from './unsaved.ts';
import { cancelProbe, probeKey, probeVoicebank, shownRange, useVoicebankProbe } from './voicebanks.ts';

// Null removes a field and then the records it leaves empty: in the second case `a` becomes `{}`
// and goes, so only `d` is left. A text that stands where a record is needed gives way to one.
// False is a value like any other and stays.
it.each([
  [{ a: { b: 1, c: 2 } }, 'a.b', null, { a: { c: 2 } }],
  [{ a: { b: 1 }, d: 0 }, 'a.b', null, { d: 0 }],
  [{ a: 'text' }, 'a.b', 5, { a: { b: 5 } }],
  [{}, 'a.b.c', false, { a: { b: { c: false } } }],
])('changes %j at %s to %j', (record, path, value, changed) => {
  expect(withValue(record, path, value)).toEqual(changed);
});

// The record passes through dotted paths, such as `vocal.voicebank.assetId`, and the list under
// `mood` must survive as one value.
it('takes a record apart and puts it together again', () => {
  const record = { mood: ['sad'], vocal: { voicebank: { assetId: 'x' }, age: 'old' } };
  expect(applyEdits({}, editsOf(record))).toEqual(record);
});

// Undefined stands for typing that can't be read as a number, and null for a blank field, which as
// an edit takes the field away. The minus in the third case is the typographic sign, not a hyphen.
it.each([
  ['texts', ' rain、 night,,', ['rain', 'night']],
  ['whole', '3.6', 4],
  ['number', '−2', -2],
  ['number', '0,5', 0.5],
  ['number', 'fast', undefined],
  ['text', '  ', null],
] as const)('reads a %s field from “%s”', (kind, typed, value) => {
  expect(readTyped({ kind }, typed)).toEqual(value);
});

it('takes few short notes for a fault only with the rhythm', () => {
  expect(isBlocking('sing.few_short_notes', [])).toBe(false);
  expect(isBlocking('sing.few_short_notes', ['sing.rhythm'])).toBe(true);
});

it('shows the voice’s range for a speaker whose own is unknown', () => {
  const [bank] = vocalAssetsOf({
    assets: [
      {
        name: 'Mei',
        path: 'voices/Mei',
        type: 'voicebank',
        capabilities: {
          vocal: { range: { low: 48, high: 72, source: 'declared' } },
          speakers: [
            { name: 'soft', range: { low: 0, high: 1, source: 'unknown' } },
            { name: 'loud', range: { low: 50, high: 70, source: 'measured' } },
          ],
        },
      },
    ],
  });
  // The range of `soft` has the source `unknown`, so its 0 is ignored for the voice's 48. `loud`
  // has a measured 50, which counts only while the speaker's range is asked for.
  const lowOf = (speaker: string, ofSpeaker = true) => shownRange(bank!, speaker, ofSpeaker)?.low;
  expect([lowOf('soft'), lowOf('loud'), lowOf('loud', false)]).toEqual([48, 50, 48]);
});

/**
 * The `x` among the unmapped is no record and must be dropped, and the missing `notes` must become
 * an empty list. The brief is nested, but provenance goes by dotted path.
 */
const seedReply = {
  ok: true,
  seed: {
    brief: { summary: 'wide and slow', rhythm: { bpm: 92 } },
    provenance: { summary: 'described', 'rhythm.bpm': 'measured' },
    unmapped: [{ from: 'weird', reason: 'no field' }, 'x'],
  },
};

/** An engine that keeps a brief in memory until it is saved, and loses the rest when it dies. */
function scriptedSong(path: string) {
  const disk = { userWritten: {} as Fields, rev: 0 };
  // Replaced as a whole on each change and never altered in place, so nothing unsaved reaches
  // `disk` early.
  let memory = { ...disk };
  let alive = true;
  const reply = () => ({
    hasBrief: true,
    started: false,
    briefRev: memory.rev,
    userWritten: memory.userWritten,
    brief: memory.userWritten,
    provenance: {},
  });
  // Whether the engine lives is checked before the work runs, so a call to a dead one changes
  // nothing.
  const answer = <T>(work: () => T) =>
    alive ? Promise.resolve(work()) : Promise.reject(new TessikError(ENGINE_ERRORS.disconnected, 'gone'));
  const stage = vi.fn((args: Fields) =>
    answer(() => {
      // The brief sent replaces the former one entirely. Merging is therefore up to the caller,
      // which has to send others' fields along.
      if (args.action === 'set_brief') memory = { userWritten: args.brief as Fields, rev: memory.rev + 1 };
      return reply();
    }),
  );
  const project = {
    path,
    stage,
    supports: () => true,
    call: (method: string) => answer(() => (method === 'agent.briefSeed' ? seedReply : {})),
    // Copies into the same `disk` object, because the tests hold on to it for their assertions.
    save: () => answer(() => Object.assign(disk, memory)),
  } as unknown as ProjectClient;
  return {
    project,
    stage,
    disk,
    /** Somebody else changes the brief in the engine. */
    write: (edits: Fields) => {
      memory = { userWritten: applyEdits(memory.userWritten, edits), rev: memory.rev + 1 };
    },
    // Memory falls back to the last save, its revision included, as after a real restart.
    kill: () => {
      alive = false;
      memory = { ...disk };
      useMusicSession.setState({ conn: 'restarting' });
    },
    revive: () => {
      alive = true;
      useMusicSession.setState({ conn: 'ready' });
    },
  };
}

const open = (song: ReturnType<typeof scriptedSong>) =>
  useMusicSession.setState({ project: song.project, conn: 'ready' });
const draft = () => useBriefStore.getState().draft;

// No test advances the clock, so work waiting for a timer doesn't run by itself, while promises
// still settle.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  useMusicSession.setState({ project: null });
  localStorage.clear();
});

it('keeps every word while the engine is gone, and merges what others have written', async () => {
  const song = scriptedSong('/a');
  open(song);
  await loadBrief();
  editBrief({ summary: 'rain at night', 'harmony.root': 'D' });
  song.kill();
  editBrief({ mood: ['blue'] });
  // Reading fails twice, which must not make the next reading replace the draft.
  await loadBrief();
  await loadBrief();
  expect(draft()).toEqual({ summary: 'rain at night', harmony: { root: 'D' }, mood: ['blue'] });
  song.revive();
  // Written to another field of the same record. Edits are kept per dotted path, so `harmony.root`
  // must join `harmony.scale` and not replace the whole `harmony`.
  song.write({ 'harmony.scale': 'minor' });
  await loadBrief();
  await saveBrief();
  const whole = { summary: 'rain at night', harmony: { root: 'D', scale: 'minor' }, mood: ['blue'] };
  expect([draft(), song.disk.userWritten]).toEqual([whole, whole]);
  // What is saved is the engine's: another's later word is not overwritten.
  song.write({ summary: 'snow' });
  await loadBrief();
  expect(draft()).toMatchObject({ summary: 'snow' });
});

it('brings what was typed last into the right song after its window has closed', async () => {
  const one = scriptedSong('/one');
  const other = scriptedSong('/other');
  open(one);
  await loadBrief();
  // Left as typing, not as an edit, which is the state a closed window leaves behind. Opening
  // another song must neither show it nor lose it.
  rememberTyping('/one', { path: 'summary', value: 'half a sen' });
  open(other);
  await loadBrief();
  expect(draft()).toEqual({});
  open(one);
  await loadBrief();
  await saveBrief();
  expect([one.disk.userWritten, other.disk.userWritten]).toEqual([{ summary: 'half a sen' }, {}]);
});

it('fills with a reference only what the user has left open, and says where that comes from', async () => {
  const song = scriptedSong('/c');
  open(song);
  // The first pick fails and each later one succeeds, which also shows that a failure doesn't
  // block the next import.
  const pickReference = vi
    .fn()
    .mockResolvedValueOnce({ error: 'no_analysis' })
    .mockResolvedValue({ name: 'ref', analysis: {} });
  useAppStore.setState({ platform: { music: { deliver: { pickReference } } } as never });
  await loadBrief();
  editBrief({ summary: 'mine' });
  await importReferenceSeed();
  expect(useBriefStore.getState()).toMatchObject({ seed: { error: 'no_analysis' }, seedBusy: false });
  await importReferenceSeed();
  expect(useBriefStore.getState().seed).toMatchObject({ name: 'ref', unmapped: [{ from: 'weird' }], notes: [] });
  await saveBrief();
  expect(song.disk.userWritten).toEqual({ summary: 'mine', rhythm: { bpm: 92 } });
  // Reading goes through `stage` too, so the last call that wrote is picked. `summary` has no
  // mark, since the user's own text won over the seed's.
  const { provenance } = song.stage.mock.calls.findLast(([{ action }]) => action === 'set_brief')![0];
  expect(provenance).toEqual({ 'rhythm.bpm': 'measured' });
});

it('measures a voice once at a time, and tells a cancelled measurement from a failed one', async () => {
  // One reply for each expected measurement, settled by hand so that the test decides when it
  // ends.
  const replies = [Promise.withResolvers(), Promise.withResolvers(), Promise.withResolvers()];
  const tool = vi.fn((_name: string, _args: object, { signal }: { signal: AbortSignal }) => {
    // The mock has already recorded the present call here, so the first call finds a length of 1
    // and takes reply 0.
    const reply = replies[tool.mock.calls.length - 1]!;
    signal.addEventListener('abort', () => reply.reject(new TessikError('cancelled', 'x')));
    return reply.promise;
  });
  useMusicSession.setState({ project: { path: '/d', tool } as unknown as ProjectClient, conn: 'ready' });
  const probe = () => useVoicebankProbe.getState().by[probeKey('/mei', 'soft')];
  const outcomes = [];
  for (const end of [
    () => replies[0]!.resolve({ range: { low: 50, high: 74 }, seconds: 3 }),
    () => replies[1]!.resolve({ range: {}, warnings: ['quiet'] }),
    () => cancelProbe(probeKey('/mei', 'soft')),
  ]) {
    const done = probeVoicebank('/mei', 'soft');
    // Must return at once while the first is still running. If it waited for the same reply, the
    // test would hang, as `end` comes only afterwards.
    await probeVoicebank('/mei', 'soft');
    end();
    await done;
    outcomes.push([probe()?.range?.low, probe()?.error, probe()?.busy]);
  }
  // Six requests in three rounds, of which the second in each round must not reach the tool.
  expect(tool).toHaveBeenCalledTimes(3);
  // A reply without a range is the error `none`, while a cancelled one leaves no error. Both end
  // with `busy` false, so the voice can be measured again.
  expect(outcomes).toEqual([
    [50, null, false],
    [undefined, 'none', false],
    [undefined, null, false],
  ]);
});
