/*
 * Checks hit testing, clamping and the layout of dragged notes against small hand-made columns.
 * The tests share one view, one set of rows and one clip range, so the expected pixels and ticks
 * can be worked out by hand.
 */
import { expect, it } from 'vitest';
import { noteColumns } from './columns.ts';
import { clampMove, clampResize, hitNote, hitVelocity, layoutDragRects, rowTop, velocityY } from './geometry.ts';
import { NoteSelection } from './selection.ts';

type Note = [id: string, tick: number, dur: number, pitch: number, vel?: number];

/**
 * Notes must be given in order of their ticks, because the code under test finds them by binary
 * search. `maxDur` has to be kept as well: it sets how far back `hitNote` looks for long notes.
 */
function columns(...notes: Note[]) {
  const cols = noteColumns(notes.length, 'lead');
  for (const [i, [id, tick, dur, pitch, vel = 100]] of notes.entries()) {
    cols.id[i] = id;
    cols.tick[i] = tick;
    cols.dur[i] = dur;
    cols.pitch[i] = pitch;
    cols.vel[i] = vel;
    cols.index.set(id, i);
    cols.maxDur = Math.max(cols.maxDur, dur);
  }
  cols.clips = ['clip'];
  return cols;
}

const view = { pxPerTick: 0.1, originTick: 0, width: 1000 };
/**
 * With these rows pitch 60 has its top at (127 - 60) * 10 - 600 = 70.
 */
const rows = { keyH: 10, scrollY: 600, height: 300 };
const yOf = (pitch: number) => rowTop(rows, pitch) + 5;
const room = () => ({ first: 0, last: 3840 });

it('hits what is drawn: short notes at their drawn width, and a selected note before those above it', () => {
  const cols = columns(['long', 0, 1000, 60], ['dot', 500, 1, 60], ['late', 900, 400, 60]);
  const hit = (x: number, pitch = 60, mask?: Uint8Array) => {
    const found = hitNote(cols, view, rows, x, yOf(pitch), mask);
    return found.kind === 'note' ? `${cols.id[found.i]} ${found.part}` : found.kind;
  };
  const select = (id: string) => {
    const selection = new NoteSelection();
    selection.set([id]);
    return selection.mask(cols);
  };
  // "long" covers 0 to 100 px, "dot" 50 to 55 by its minimum width, "late" 90 to 130. The right
  // side is exclusive, so 55 falls to "long" and 130 is empty; "dot" is too narrow for handles.
  expect([2, 30, 50, 54.9, 55, 95, 128, 130, 30].map((x, at) => hit(x, at === 8 ? 61 : 60))).toEqual([
    'long start',
    'long body',
    'dot body',
    'dot body',
    'long body',
    'late start',
    'late end',
    'empty',
    'empty',
  ]);
  // "dot" doesn't reach x = 95, so selecting it changes nothing.
  expect([hit(95, 60, select('long')), hit(95, 60, select('late')), hit(95, 60, select('dot'))]).toEqual([
    'long end',
    'late start',
    'late start',
  ]);
});

it('takes the nearest stem, of two at one place the selected one, then the higher note', () => {
  const cols = columns(['low', 1000, 10, 50, 64], ['high', 1000, 10, 70, 64], ['next', 1100, 10, 60, 20]);
  const hit = (x: number, y: number, selected?: string) => {
    const mask = Uint8Array.from(cols.id, (id) => Number(id === selected));
    const found = hitVelocity(cols, mask, view, x, y, 72);
    return found && cols.id[found.i];
  };
  const top = velocityY(64, 72);
  // At 107 the pair is 7 px away, beyond the reach of 6, and "next" only 3. Above a stem's top, 5
  // px still hit and 7 don't.
  expect([hit(101, 70), hit(101, 70, 'low'), hit(107, 70), hit(100, top - 5), hit(100, top - 7), hit(50, 70)]).toEqual([
    'high',
    'low',
    'next',
    'high',
    null,
    null,
  ]);
});

it('keeps notes within their clip, and no shorter than they may be', () => {
  const cols = columns(['a', 480, 480, 60], ['b', 1920, 60, 127], ['past', 3600, 960, -1]);
  const resize = (i: number[], edge: 'start' | 'end', by: number) => clampResize(cols, i, edge, by, 120, room);
  // "a" may shrink from 480 to 120 ticks, hence -360; "b" is already below the minimum and can't
  // shrink. Together they grow by 3840 - 1980 = 1860, the room that "b" has.
  expect([
    resize([0], 'end', -1000),
    resize([1], 'end', -40),
    resize([0, 1], 'end', 5000),
    resize([0], 'start', -1000),
    resize([0], 'start', 1000),
    resize([], 'end', 100),
  ]).toEqual([-360, 0, 1860, -480, 360, 0]);
  const move = (i: number[], ticks: number, pitch: number) => Object.values(clampMove(cols, i, { ticks, pitch }, room));
  // "b" at 127 keeps both from rising. "past" ends at 4560, beyond 3840, so it moves only left;
  // being unpitched, it doesn't limit the pitch.
  expect([move([0], -9999, 3), move([0, 1], 9999, 3), move([2], 100, -5), move([2], -100, 0)]).toEqual([
    [-480, 3],
    [1860, 0],
    [0, -5],
    [-100, 0],
  ]);
});

it('draws dragged notes where they go, as far as they can be seen', () => {
  const cols = columns(['a', 0, 480, 60], ['b', 480, 480, -1], ['far', 20_000, 480, 60]);
  const out = new Float32Array(12);
  const count = layoutDragRects(cols, [0, 1, 2], 3, { dStart: 100, dEnd: 100, dPitch: 2 }, view, rows, out);
  // "b" lies below the rows on screen and "far" beyond the right edge, so only "a" is written.
  expect([count, [...out.slice(0, 4)]]).toEqual([1, [10, rowTop(rows, 62), 48, 10]]);
  const low = { ...rows, scrollY: 1100 };
  layoutDragRects(cols, [1], 1, { dStart: 0, dEnd: -479, dPitch: 2 }, view, low, out);
  // One tick is left, drawn 5 px wide, and the unpitched note stays in its row despite `dPitch`.
  expect([...out.slice(0, 4)]).toEqual([48, rowTop(low, -1), 5, 10]);
});
