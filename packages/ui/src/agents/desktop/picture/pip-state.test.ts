/*
 * Checks the rules of the picture view without drawing anything: when it shows itself, how calls
 * are counted, and how a stored place turns into a rectangle and back. State tests replay a list
 * of actions from a closed screen and compare the final state. Geometry tests use an aspect of 2,
 * so the numbers are easy to follow.
 */
import { expect, it } from 'vitest';
import {
  DEFAULT_POS,
  type PipAction,
  type PipState,
  pipRect,
  pipReducer,
  posOf,
  readPipPos,
  resizedPos,
} from './pip-state.ts';

const start: PipState = { open: false, mode: 'hidden', running: 0, dismissed: false, pos: DEFAULT_POS };
/**
 * Plain strings stand for actions that carry only a type.
 */
const after = (...actions: (PipAction | 'focus' | 'close' | 'show' | 'collapse' | 'restore' | 'expand')[]) =>
  actions.reduce<PipState>(
    (state, action) => pipReducer(state, typeof action === 'string' ? { type: action } : action),
    start,
  );
/**
 * Leaves out `mayPop`, which the reducer treats as permission: only an explicit false holds the
 * view back.
 */
const opened: PipAction = { type: 'screen', open: true };
const closed: PipAction = { type: 'screen', open: false };
const begin: PipAction = { type: 'activity', phase: 'start' };
const end: PipAction = { type: 'activity', phase: 'end' };

it('shows itself when something happens on the work screen, unless the user wants no picture', () => {
  // Each pair is the expected mode and the state reached. A dismissal outlasts closing and
  // reopening the screen, and only 'show' ends it; a dot stays a dot when work begins.
  const modes: [PipState['mode'], PipState][] = [
    ['pip', after(opened)],
    ['hidden', after({ ...opened, mayPop: false })],
    ['pip', after({ ...opened, mayPop: false }, 'focus')],
    ['pip', after({ ...opened, mayPop: false }, begin)],
    ['hidden', after({ ...opened, mayPop: false }, { ...begin, mayPop: false })],
    ['hidden', after(begin)],
    ['hidden', after(opened, 'close', opened, begin, 'focus')],
    ['hidden', after(opened, 'close', closed, opened)],
    ['pip', after(opened, 'close', closed, opened, 'show')],
    ['hidden', after('show')],
    ['hidden', after(opened, 'close', 'collapse', 'restore', 'expand')],
    ['dot', after(opened, 'collapse', opened, begin)],
    ['expanded', after(opened, 'collapse', 'expand')],
    ['pip', after(opened, 'expand', 'expand')],
    ['hidden', after(opened, 'expand', closed)],
  ];
  for (const [mode, state] of modes) expect(state.mode).toBe(mode);
  // The early end can't take the count below zero: 0, then 1, 2 and 1.
  expect(after(opened, end, begin, begin, end).running).toBe(1);
  expect(after(opened, begin, closed).running).toBe(0);
});

it('keeps to the corner where it was left, and inside the window', () => {
  const view = { width: 1000, height: 800 };
  // Each field is wrong in its own way except `side` and `dy`, which must survive: bad fields are
  // replaced one by one.
  const far = { side: 'left', vside: 'middle', dx: -5, dy: 12, w: 9999 };
  expect(readPipPos(far)).toEqual({ side: 'left', vside: 'bottom', dx: DEFAULT_POS.dx, dy: 12, w: 960 });
  for (const nothing of [null, 7, 'x', {}]) expect(readPipPos(nothing)).toEqual(DEFAULT_POS);
  const rect = pipRect(DEFAULT_POS, view, 2);
  // Height is 36 for the bar plus 360 / 2, so 216. x is 1000 - 16 - 360 = 624 and y is 800 - 16 -
  // 216 = 568.
  expect(rect).toEqual({ x: 624, y: 568, width: 360, height: 216 });
  // 30 from the left is nearer than 610 from the right, and 40 from the top nearer than 544 from
  // the bottom.
  expect(posOf({ ...rect, x: 30, y: 40 }, view, 360)).toEqual({ side: 'left', vside: 'top', dx: 30, dy: 40, w: 360 });
  expect(posOf(rect, view, 360)).toEqual(DEFAULT_POS);
  // A window smaller than the view: the width shrinks to 300, and both coordinates stop at 0
  // although the height of 186 doesn't fit.
  expect(pipRect({ ...DEFAULT_POS, dx: 900 }, { width: 300, height: 100 }, 2)).toMatchObject({
    x: 0,
    y: 0,
    width: 300,
  });
  expect(resizedPos(DEFAULT_POS, 360, -100, 1000).w).toBe(460);
  // The room ends at 800 - 16 = 784, below the general limit of 960.
  expect(resizedPos(DEFAULT_POS, 360, -5000, 800).w).toBe(784);
  // On the left side the free edge is the right one, so drawing it left narrows the view, down to
  // 240.
  expect(resizedPos({ ...DEFAULT_POS, side: 'left' }, 360, -5000, 1000).w).toBe(240);
});
