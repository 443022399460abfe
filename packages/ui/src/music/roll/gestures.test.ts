/*
 * Checks gestures and the requests made of them without a screen: `song` loads a small project
 * into a ProjectMirror and hands out gesture contexts, and `at` turns a tick and a pitch into a
 * pointer. Cases start a gesture, may update it with a second pointer, and compare the gesture,
 * its intent or the built request. The numbers rest on 960 ticks per quarter, bars of 3840 ticks,
 * a clip from tick 0 to 7680 and a grid of 240, so changing the fixture shifts expected values.
 */
import { barStartTick, buildBarMap, type Tables } from '@lumivane/core/music';
import { ProjectMirror } from '@lumivane/tessik-client/mirror';
import { expect, it } from 'vitest';
import { readColumns } from './columns.ts';
import { rowTop } from './geometry.ts';
import {
  type GestureContext,
  type Pointer,
  type RollGesture,
  startInNotes,
  startInVelocity,
  updateGesture,
  velocityEdits,
} from './gestures.ts';
import { barFormOf, buildRequest, gestureIntent } from './intents.ts';

const timelineMap = { totalBars: 4, meterChanges: [], tempoAutomation: [] };
const map = buildBarMap(timelineMap, 960);
/**
 * The onset is held from the start of its bar: tick 7190 becomes bar 2, onset 3350. Without a
 * pitch the key is left out rather than set to undefined.
 */
const note = (id: string, tick: number, midiPitch?: number, velocity = 100) => ({
  id,
  clipId: 'clip',
  bar: Math.floor(tick / 3840) + 1,
  onsetTickInBar: tick % 3840,
  durationTicks: 480,
  velocity,
  ...(midiPitch !== undefined && { midiPitch }),
});

function song(...notes: ReturnType<typeof note>[]) {
  const mirror = new ProjectMirror();
  const tables = {
    project: { _: { metadata: { ppq: 960 }, timelineMap, trackOrder: ['lead'] } },
    tracks: { lead: { id: 'lead', kind: 'instrument' } },
    clips: { clip: { id: 'clip', trackId: 'lead', startBar: 1, endBar: 2 } },
    notes: Object.fromEntries(notes.map((one) => [one.id, one])),
  } as unknown as Tables;
  mirror.load({ version: 1, tables, canUndo: false, canRedo: false });
  const { cols, rooms } = readColumns(mirror, 'lead', map);
  // The mask is worked out from the selection that a case asks for, so that the two agree; `more`
  // is spread last and can replace what stands above it.
  const context = (more: Partial<GestureContext> = {}): GestureContext => {
    const selected = more.selected ?? [];
    return {
      cols,
      view: { pxPerTick: 0.1, originTick: 0, width: 2000 },
      rows: { keyH: 10, scrollY: 600, height: 400 },
      map,
      snap: { ticks: 240 },
      tool: 'pointer',
      selected,
      mask: Uint8Array.from(cols.id, (id) => Number(selected.includes(id))),
      trackId: 'lead',
      rooms,
      roomOf: (clip) => rooms[clip],
      totalTicks: barStartTick(map, 5),
      defDur: 480,
      defVel: 90,
      laneH: 72,
      canEdit: true,
      speaks: false,
      ...more,
    };
  };
  return { cols, rooms, context };
}

const NONE = { shift: false, alt: false, ctrl: false, meta: false };
/**
 * Divides by 10 to match 0.1 pixels a tick, and aims 5 pixels into a row 10 high, away from the
 * borders between pitches. Row height and scroll must match those in the context.
 */
const at = (tick: number, pitch: number, mods: Partial<typeof NONE> = {}): Pointer => ({
  x: tick / 10,
  y: rowTop({ keyH: 10, scrollY: 600 }, pitch) + 5,
  mods: { ...NONE, ...mods },
});

const melody = () => song(note('a', 0, 60), note('b', 480, 62), note('c', 1000, 64));

// The first case drags 51 pixels, which is 510 ticks, and 480 is the nearest grid line. The second
// drags 50 ticks from 1000: the line at 960 lies 90 from 1050, farther than the way itself, so the
// time stays. With a and b selected, a already lies at tick 0, where the clip begins, so both stay
// and no intent is left.
it.each([
  ['moves on the grid', {}, at(240, 60), at(750, 67), { deltaTicks: 480, deltaPitch: 7, copy: false }],
  [
    'keeps a note off the grid while it only changes its pitch',
    {},
    at(1200, 64),
    at(1250, 65),
    { deltaTicks: 0, deltaPitch: 1 },
  ],
  ['lifts the grid with Ctrl', {}, at(240, 60), at(307, 60, { ctrl: true }), { deltaTicks: 67 }],
  ['keeps to one axis with Shift', {}, at(240, 60), at(750, 62, { shift: true }), { deltaTicks: 480, deltaPitch: 0 }],
  [
    'takes the whole selection, and stops where its first note would leave the clip',
    { selected: ['a', 'b'] },
    at(700, 62),
    at(10, 62),
    null,
  ],
  [
    'copies with Alt, also beyond the clip',
    {},
    at(240, 60),
    at(9840, 60, { alt: true }),
    { deltaTicks: 9600, copy: true },
  ],
  ['does nothing without a way', {}, at(240, 60), at(260, 60), null],
] as const)('a pressed note %s', (_, more, from, to, expected) => {
  const { cols, context } = melody();
  const ctx = context(more as Partial<GestureContext>);
  const { gesture } = startInNotes(ctx, from);
  const { intent } = gestureIntent(updateGesture(gesture as RollGesture, ctx, to) as RollGesture, cols);
  if (expected) expect(intent).toMatchObject({ kind: 'move', ...expected });
  else expect(intent).toBeNull();
});

it('draws a note of the last length in the cell under the pencil, and only within a clip', () => {
  const { cols, context } = melody();
  const ctx = context({ tool: 'pencil' });
  // 2110 lies in the cell from 1920 to 2160, so the note starts at 1920, before the pointer.
  const { gesture } = startInNotes(ctx, at(2110, 70));
  expect(gestureIntent(gesture as RollGesture, cols).intent).toEqual({
    kind: 'draw',
    trackId: 'lead',
    clipId: 'clip',
    startTick: 1920,
    durationTicks: 480,
    pitch: 70,
    velocity: 90,
  });
  expect(updateGesture(gesture as RollGesture, ctx, at(3100, 70))).toMatchObject({ dur: 1200 });
  expect(startInNotes(ctx, at(8000, 70))).toEqual({ gesture: null, refused: 'noClip' });
  expect(startInNotes(context({ tool: 'pencil', canEdit: false }), at(2110, 70)).gesture).toBeNull();
  expect(startInNotes(context({ tool: 'pencil' }), at(2110, 70, { meta: true })).gesture?.kind).toBe('marquee');
});

it('adds to the selection with Shift, by press and by box', () => {
  const { cols, context } = melody();
  expect(startInNotes(context({ selected: ['a'] }), at(700, 62, { shift: true })).select).toEqual(['a', 'b']);
  const ctx = context({ selected: ['c'] });
  const { gesture } = startInNotes(ctx, at(2000, 70, { shift: true }));
  // The box spans ticks 600 to 2000 and pitches 62 to 70. It meets b, which starts before it at
  // 480 but lasts to 960, and c, which was selected already and is listed once.
  const box = updateGesture(gesture as RollGesture, ctx, at(600, 62)) as RollGesture;
  expect(gestureIntent(box, cols)).toEqual({ intent: null, sel: ['c', 'b'] });
});

it('ends a drag whose notes somebody else has deleted, and goes on with those that are left', () => {
  const before = melody().context({ selected: ['a', 'b'] });
  const { gesture } = startInNotes(before, at(240, 60));
  const one = song(note('b', 480, 62)).context();
  expect(updateGesture(gesture as RollGesture, one, at(720, 60))).toMatchObject({ ids: ['b'], grab: 'b' });
  expect(updateGesture(gesture as RollGesture, song().context(), at(720, 60))).toBeNull();
});

it('looks the notes of a drag up only once', () => {
  const ctx = melody().context({ selected: ['a', 'b'] });
  const { gesture, select } = startInNotes(ctx, at(240, 60));
  const { ids } = updateGesture(gesture as RollGesture, ctx, at(720, 60)) as RollGesture & { kind: 'move' };
  // `toBe` compares identity: an equal copy of the list would fail here.
  expect(ids).toBe(select);
});

it('sets velocities by bars and by lines, in either direction, and lists only what changes', () => {
  const { cols, context } = song(note('a', 0, 60, 120), note('b', 480, 60, 127), note('c', 960, 60, 40));
  // b is at 127 already, so 20 more changes nothing and it is left out; a stops at 127 rather than
  // 140. The id that no note has is passed over.
  const bar = (dVel: number) => velocityEdits({ kind: 'velBar', ids: ['a', 'b', 'gone'], dVel, y0: 0 }, cols);
  expect([[...bar(20)], [...bar(-200)]]).toEqual([
    [['a', 127]],
    [
      ['a', 1],
      ['b', 1],
    ],
  ]);
  const line = { kind: 'velLine', only: null, x0: 0, moved: true } as const;
  // The line is drawn backwards, from 100 at tick 960 to 20 at tick 0; b at 480 lies halfway and
  // gets 60.
  const drawn = { ...line, t0: 960, v0: 100, t1: 0, v1: 20 };
  expect([...velocityEdits(drawn, cols)]).toEqual([
    ['a', 20],
    ['b', 60],
    ['c', 100],
  ]);
  expect([...velocityEdits({ ...drawn, t1: 960 }, cols)]).toEqual([['c', 100]]);
  expect(velocityEdits({ ...drawn, moved: false }, cols).size).toBe(0);
  expect(startInVelocity(context({ selected: ['a', 'c'] }), { x: 1, y: 70, mods: NONE }).gesture).toMatchObject({
    kind: 'velBar',
    ids: ['a', 'c'],
  });
});

it('quantises by strength against the version it has read, and lets no note leave its clip', () => {
  const { cols, rooms, context } = song(note('a', 100, 60), note('b', 240, 60), note('end', 7190, 60));
  const quantize = (strength: number) =>
    buildRequest(
      { kind: 'quantize', ids: ['a', 'b', 'end'], grid: { div: 8, triplet: false }, strength },
      { cols, rooms, map, view: context().view, version: 7, isVocal: false },
    );
  const edits = (...places: [string, number][]) => [
    { cmd: 'setNotes', edits: places.map(([noteId, tick]) => ({ noteId, tick })) },
  ];
  // A `div` of 8 is 480 ticks. b at 240 lies midway between two lines and goes up to 480; the last
  // note goes to 7200, where its 480 ticks finish exactly at the clip's end, 7680.
  expect(quantize(1)).toMatchObject({ expectedVersion: 7, commands: edits(['a', 0], ['b', 480], ['end', 7200]) });
  expect(quantize(0.5)?.commands).toEqual(edits(['a', 50], ['b', 360], ['end', 7195]));
});

it('ties the pieces of a note that crosses bar lines, and gives its words to the first', () => {
  const lyric = { text: '啊' };
  // The note runs to 8400: 240 ticks up to the first bar line, a whole bar of 3840, and 720 in the
  // third, 4800 together.
  const form = barFormOf([{ start: 3600, dur: 4800, pitch: 60, vel: 90, lyric }], map);
  expect(form).toMatchObject({ startBar: 1, endBar: 3 });
  expect(form?.bars.map(({ notes: [piece] }) => piece)).toEqual([
    { onsetTickInBar: 3600, durationTicks: 240, velocity: 90, midiPitch: 60, lyric, tie: 't1' },
    { onsetTickInBar: 0, durationTicks: 3840, velocity: 90, midiPitch: 60, tie: 't1' },
    { onsetTickInBar: 0, durationTicks: 720, velocity: 90, midiPitch: 60, tie: 't1' },
  ]);
});
