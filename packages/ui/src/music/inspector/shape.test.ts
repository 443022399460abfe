/*
 * Pins down which form states yield tool arguments and how loosely typed replies are reduced to an
 * outcome.
 */
import { expect, test } from 'vitest';
import { readShapeResult, SHAPE_DEFAULTS, shapeArgs } from './shape.ts';

/**
 * Two notes share bar 3, so the expected bars 3 to 5 come from the lowest and highest bar rather
 * than from the number of notes.
 */
const notes = [
  { id: 'a', bar: 3 },
  { id: 'b', bar: 3 },
  { id: 'c', bar: 5 },
];
const byNotes = { ...SHAPE_DEFAULTS, scope: 'notes' as const, bendRange: 400 };
const inBars = (start: number, end: number) => ({ ...SHAPE_DEFAULTS, range: { bars: { on: true, start, end } } });

test('only what can run has arguments', () => {
  expect(shapeArgs('t', 'portamento', byNotes, true, notes)).toEqual({
    trackId: 't',
    startBar: 3,
    endBar: 5,
    ops: [
      {
        op: 'portamento',
        timeMs: 80,
        pairs: [
          ['a', 'b'],
          ['b', 'c'],
        ],
      },
    ],
    bendRangeCents: 400,
    dryRun: true,
  });
  // Legato takes no bend range, and a run that isn't dry leaves the flag out altogether instead of
  // sending false.
  expect(shapeArgs('t', 'legato', inBars(2, 4), false, [])).toEqual({
    trackId: 't',
    startBar: 2,
    endBar: 4,
    ops: [{ op: 'legatoSoften', amount: 0.2, gapMs: 30, select: { bars: { startBar: 2, endBar: 4 } } }],
  });
  // The slice leaves just note b, and a glide needs a pair.
  expect(shapeArgs('t', 'portamento', byNotes, true, notes.slice(1, 2))).toBeNull();
  expect(shapeArgs('t', 'vibrato', inBars(5, 4), true, [])).toBeNull();
});

test('a reply that did not work has no result', () => {
  expect(readShapeResult({ ok: false, planned: [] })).toBeNull();
  // The bare string is dropped, missing skips count as 0, and the second written record adds
  // nothing to the 4 points.
  const planned = [
    { op: 'vibrato', notes: ['a'], skipped: [{}, {}] },
    { op: 'portamento', pairs: [['a', 'b']] },
    'odd',
  ];
  expect(readShapeResult({ ok: true, planned, written: [{ points: 4 }, {}], issues: [{ code: 'x' }] })).toEqual({
    dryRun: false,
    ops: [
      { op: 'vibrato', n: 1, skipped: 2 },
      { op: 'portamento', n: 1, skipped: 0 },
    ],
    points: 4,
    issues: [{ code: 'x', message: '', severity: 'warn' }],
  });
});
