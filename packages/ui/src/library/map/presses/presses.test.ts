/*
 * Drives the press watcher with synthetic events and fake timers, and the click counter with plain
 * times. A fresh stage is built before each test, and its own click listener shows which clicks
 * the watcher lets through.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { clickCounter } from './click-count.ts';
import { watchPresses } from './presses.ts';

let stage: HTMLElement;
let stop: () => void;
let busy = false;
const tapped = vi.fn();
const pressed = vi.fn();
const clicked = vi.fn();

beforeEach(() => {
  vi.useFakeTimers();
  document.body.innerHTML = '<main><div data-node="n"><p></p><button></button></div></main>';
  stage = document.querySelector('main')!;
  stage.addEventListener('click', clicked);
  stop = watchPresses(stage, {
    nodeOf: (target) => (target as Element).closest<HTMLElement>('[data-node]')?.dataset.node,
    busy: () => busy,
    onTap: tapped,
    onLongPress: pressed,
  });
  // The long press test leaves this true, which would suppress the presses of later tests.
  busy = false;
  vi.clearAllMocks();
});
afterEach(() => {
  stop();
  vi.useRealTimers();
});

function fire(type: string, selector: string, clientX = 0, at = 0, pointerType = 'touch'): void {
  const event = new MouseEvent(type, { bubbles: true, clientX, cancelable: true });
  // A MouseEvent has no pointer fields, and its `timeStamp` is read-only, so they are defined on
  // the instance.
  Object.defineProperties(event, {
    pointerId: { value: 1 },
    isPrimary: { value: true },
    pointerType: { value: pointerType },
    timeStamp: { value: at },
  });
  // `querySelector` searches below the stage only, hence the special case for the stage itself.
  (selector === 'main' ? stage : stage.querySelector(selector)!).dispatchEvent(event);
}

// The limits belong to the tap: 10 pixels and 500 ms still count, 11 or 501 don't.
it.each([
  ['a tap', 'p', 10, 500, 'touch', 1],
  ['a tap with the pen', 'p', 0, 80, 'pen', 1],
  ['a movement', 'p', 11, 80, 'touch', 0],
  ['a slow press', 'p', 0, 501, 'touch', 0],
  ['a tap on a button', 'button', 0, 80, 'touch', 0],
  ['a mouse', 'p', 0, 80, 'mouse', 0],
  ['a tap on the canvas', 'main', 0, 80, 'touch', 0],
])('takes %s for what it is', (_, where, moved, time, pointer, taps) => {
  fire('pointerdown', where, 0, 0, pointer);
  fire('pointerup', where, moved, time, pointer);
  expect(tapped).toHaveBeenCalledTimes(taps);
  // A tap swallows one click that follows it; the second gets through.
  fire('click', where);
  expect(clicked).toHaveBeenCalledTimes(1 - taps);
  fire('click', where);
  expect(clicked).toHaveBeenCalledTimes(2 - taps);
});

it('opens the menu after a long press that stays in place, and then takes no click for a while', () => {
  fire('pointerdown', 'main', 5);
  vi.advanceTimersByTime(519);
  expect(pressed).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(pressed).toHaveBeenCalledExactlyOnceWith(undefined, { x: 5, y: 0 });
  fire('click', 'p');
  expect(clicked).not.toHaveBeenCalled();

  // Moving 11 pixels cancels the first timer. The second runs out, but finds `busy` true, so the
  // count stays at one.
  fire('pointerdown', 'p');
  fire('pointermove', 'p', 11);
  vi.advanceTimersByTime(600);
  busy = true;
  fire('pointerdown', 'p');
  vi.advanceTimersByTime(600);
  expect(pressed).toHaveBeenCalledTimes(1);
});

it('counts four quick clicks on one spot', () => {
  const { click, reset } = clickCounter();
  const at = (time: number, x = 0) => click({ x, y: 0 }, time);
  expect([at(0), at(400), at(800), at(1200)]).toEqual([false, false, false, true]);
  // The click at 1951 comes 451 ms after the last and starts a new series, which is complete at
  // 2200.
  expect([at(1300), at(1400), at(1500), at(1951), at(2000), at(2100), at(2200)].indexOf(true)).toBe(6);
  // The step of 17 pixels exceeds the reach, so only three clicks count at the new place.
  expect([at(2300), at(2310), at(2320), at(2330, 17), at(2340, 17), at(2350, 17)].includes(true)).toBe(false);
  reset();
  // Without the reset, the click at 2360 would already be the fourth.
  expect([at(2360, 17), at(2370, 17), at(2380, 17), at(2390, 17)]).toEqual([false, false, false, true]);
});
