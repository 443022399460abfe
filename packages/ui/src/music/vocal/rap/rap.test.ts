/*
 * Pins down how rap flow data is read, shown as text and written back. The readers in
 * `patterns.ts` are fed broken engine answers and must return defaults or drop entries instead of
 * throwing. The text and bar functions are then run as a round trip: notes become cells and words,
 * these become a bar spec, and the spec becomes commands that must address the same notes. The
 * last table covers moving a single syllable between slots.
 */
import type { NoteRow } from '@lumivane/core/music';
import { expect, it } from 'vitest';
import { barSpecOfCells, flowCellsOfNotes, flowTextOf, moveRapNote, parseFlowText } from './flow-text.ts';
import { flowApplyArgs, type MicroTiming, readFlowPatterns, readFlowPlan, readRapAnalysis } from './patterns.ts';
import { writeBarCommands } from './write-bar.ts';

/**
 * The id is built from the onset, which is why the expectations below can name notes as `n0`,
 * `n120` or `n510`. `more` is spread last, so it can override a default such as `vocalMode`.
 */
const rapped = (onsetTickInBar: number, more: Partial<NoteRow> = {}): NoteRow => ({
  id: `n${onsetTickInBar}`,
  clipId: 'c',
  bar: 2,
  onsetTickInBar,
  durationTicks: 240,
  velocity: 90,
  vocalMode: 'rap',
  ...more,
});

// Without a usable `cycleBars` the length comes from the slots: three slot lists give 3 bars, none
// give 1. An unknown grid falls back to `16th`. In the third case the hit `7` becomes a plain hit
// on slot 0 and the bar `'x'` an empty bar.
it.each([
  [
    { id: 'a', cycleBars: 0, slots: [[], [], []], grid: 'swing' },
    { cycleBars: 3, grid: '16th', slotsPerBar: 16 },
  ],
  [
    { id: 'a', cycleBars: 0, grid: 'triplet' },
    { cycleBars: 1, grid: 'triplet', slots: [] },
  ],
  [
    { id: 'a', slots: [[{ slot: 2, roll: 1 }, 7], 'x'] },
    {
      slots: [
        [
          { slot: 2, stress: 0, roll: false },
          { slot: 0, stress: 0, roll: false },
        ],
        [],
      ],
    },
  ],
])('reads the flow pattern %j', (given, expected) => {
  // The entry without an id and the `null` must both vanish, since exactly one pattern is
  // expected.
  expect(readFlowPatterns({ patterns: [given, { name: {} }, null] })).toEqual([expect.objectContaining(expected)]);
});

it('reads what the engine says of rap, whatever it looks like', () => {
  expect(readFlowPatterns({ patterns: 3 })).toEqual([]);
  expect(readRapAnalysis('no')).toBeNull();
  // `density: 4` has to come out as null rather than as a number, and `'1'` as stress 0, since a
  // numeric string is not converted. The issue `1` is dropped, while the empty issue `{}` survives
  // with defaults.
  const analysis = readRapAnalysis({ rapNotes: 3, density: 4, stress: { weak: '1' }, issues: [1, {}], grid: 'x' });
  expect(analysis).toMatchObject({ rapNotes: 3, drumHits: 0, density: null, grid: null });
  expect(analysis).toMatchObject({ stress: { weak: 0, strong: 0 }, issues: [{ code: '', severity: null }] });
});

it.each([
  ['nothing', { notes: 0, planned: [] }],
  [{ planned: [{ bar: 2, slot: 'x', text: '我' }, null] }, { notes: 1, planned: [{ bar: 2, slot: 0, text: '我' }] }],
  [
    { notes: 7, planned: 3 },
    { notes: 7, planned: [] },
  ],
])('reads the plan %j', (given, expected) => {
  expect(readFlowPlan(given)).toMatchObject(expected);
});

// A negative or fractional seed is left out, yet seed 0 must be sent, so a truthiness test would
// break the third case. Swing 3 is limited to 1, pocket -7.6 is rounded to -8 and jitter 500 is
// limited to 60.
it.each<[Partial<MicroTiming>, object]>([
  [{ seed: -1 }, {}],
  [{ seed: 2.5 }, {}],
  [
    { seed: 0, groove: 'late' },
    { seed: 0, groove: 'late' },
  ],
  [
    { swing: 3, pocket: -7.6, jitter: 500 },
    { swing: 1, pocket: -8, jitter: 60 },
  ],
])('sends the timing %j as %j', (timing, sent) => {
  const micro = { swing: null, pocket: null, jitter: null, seed: null, ...timing };
  const range = { patternId: 'p', trackId: 'v', startBar: 1, endBar: 2 };
  const args = flowApplyArgs({ ...range, replace: false, dryRun: true, micro });
  expect(args).toEqual({ action: 'apply', ...range, dryRun: true, ...sent });
});

// A comma puts a breath on the hit before it and does nothing after a rest; a space takes no cell.
// In `x ?xxxx` the `?` is read as a rest and `bad` equals its offset in the text, 2. The four
// cells are then full after two more hits, which leaves 2 `extra`.
it.each([
  ['x.m, X', { cells: [{ k: 'x' }, { k: '.' }, { k: 'm', breath: true }, { k: 'X' }], extra: 0 }],
  ['.,', { cells: [{ k: '.' }, { k: '.' }, { k: '.' }, { k: '.' }], extra: 0 }],
  ['x ?xxxx', { cells: [{ k: 'x' }, { k: '.' }, { k: 'x' }, { k: 'x' }], bad: 2, extra: 2 }],
])('parses %j', (text, expected) => {
  expect(parseFlowText(text, 4)).toEqual(expected);
});

it('reads a bar from its notes and writes the same notes again', () => {
  // With 240 ticks a slot, the notes at 0 and 120 share slot 0 and read as one `R`. The note at
  // 510 belongs to slot 2 once its nudge of 30 is taken off. The `normal` note must not show up,
  // so slot 3 reads as a rest.
  const notes = [
    rapped(0, { flow: { stress: 2 }, lyric: { text: '我', lang: 'zh' }, midiPitch: 50 }),
    rapped(120, { flow: { sub: 1 }, durationTicks: 120, lyric: { text: '们' } }),
    rapped(510, { flow: { stress: 1, nudge: 30 }, lyric: { text: 'go', breathAfter: true } }),
    rapped(720, { vocalMode: 'normal' }),
  ];
  const { cells, text } = flowCellsOfNotes(notes, 4, 240);
  expect([flowTextOf(cells), text]).toEqual(['R.m,.', '我 们 go']);
  const spec = barSpecOfCells(2, { cells, text });
  expect(spec?.breaths).toEqual([2]);
  const bar = { trackId: 'v', bar: 2, startTick: 960, ticksPerSlot: 240 };
  // `n0` is shortened from 240 to 120 ticks because `n120` starts 120 later. Ticks are absolute
  // here: 960 + 510 = 1470.
  const [same, ...others] = writeBarCommands(spec, { ...bar, notes });
  expect([same, others]).toMatchObject([
    {
      cmd: 'setNotes',
      edits: [
        {
          noteId: 'n0',
          tick: 960,
          durationTicks: 120,
          flow: { stress: 2, slot: 0 },
          lyric: { text: '我', lang: 'zh' },
        },
        { noteId: 'n120', tick: 1080, durationTicks: 120, flow: { sub: 1, slot: 0 } },
        { noteId: 'n510', tick: 1470, flow: { nudge: 30, stress: 1 }, lyric: { text: 'go', breathAfter: true } },
      ],
    },
    [],
  ]);
  // The first two cells need two syllables, so the third rapped note is surplus and its deletion
  // comes first.
  const shorter = barSpecOfCells(2, { cells: cells.slice(0, 2), text });
  expect(writeBarCommands(shorter, { ...bar, notes })[0]).toEqual({ cmd: 'deleteNotes', noteIds: ['n510'] });
  // Two notes are there for three syllables, so the third is added at 2 × 240 + 30 = 510.
  const longer = writeBarCommands(spec, { ...bar, notes: notes.slice(0, 2) }).at(-1);
  expect(longer).toMatchObject({ cmd: 'addNotes', bars: [{ notes: [{ onsetTickInBar: 510, vocalMode: 'rap' }] }] });
  expect(barSpecOfCells(2, { cells: [{ k: '.' }], text: 'a' })).toBeNull();
});

// The arguments after the note are the wanted slot, the ticks per slot and the slots per bar, so
// slot 4 of 4 is already outside. In the last case the target is 240 + 250 = 490, and the note at
// 0 moves by all of it.
it.each([
  ['stays where it is', rapped(240, { flow: { slot: 1 } }), 1, []],
  ['learns its slot', rapped(240), 1, [{ slot: 1, stress: 0, nudge: 0, sub: 0 }]],
  ['leaves the bar alone', rapped(240), 4, []],
  ['takes its nudge along', rapped(0, { flow: { nudge: 250 } }), 1, [490, { stress: 0, nudge: 250, sub: 0 }]],
])('%s', (_, note, slot, expected) => {
  // Reduces each command to what matters here: the distance of a move, or the flow that is set.
  const said = moveRapNote(note, slot, 240, 4).map((command) =>
    command.cmd === 'moveNotes' ? command.deltaTicks : 'flow' in command && command.flow,
  );
  expect(said).toEqual(expected);
});
