/*
 * Plays taps, drags and clicks by hand on a bare page and checks what the controls let through:
 * clicks, closes, commits, pulses and picks. Each test starts from a fresh body with one button
 * and one checkbox, and `pointer` gives its events a chosen place and time. Delays are skipped by
 * moving the faked timers on, so a test can stop one millisecond past a limit.
 */
import { act, createElement, useRef } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { useActionSheet } from './action-sheet.ts';
import { installHaptics, openSelectSheet, RangeSlider, swallowNextClick, useOutsideClick } from './index.ts';

// React expects this flag where `act` is used, and warns of updates without it.
(globalThis as { IS_REACT_ACT_ENVIRONMENT?: boolean }).IS_REACT_ACT_ENVIRONMENT = true;

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  // New content drops the listeners of the old button with it; those on the body or window outlive
  // a test.
  document.body.innerHTML = '<button id="under">under</button><input type="checkbox">';
});
afterEach(() => vi.useRealTimers());

const under = () => document.getElementById('under') as HTMLElement;

/** jsdom knows no time stamps of pointers that a test could set. */
function pointer(type: string, at: { time?: number; x?: number } = {}, target: Element = under()): void {
  const event = new PointerEvent(type, { bubbles: true, isPrimary: true, pointerId: 1, clientX: at.x ?? 0 });
  // `timeStamp` can only be read on an event, so an own property hides the inherited one.
  Object.defineProperty(event, 'timeStamp', { value: at.time ?? 0 });
  target.dispatchEvent(event);
}

describe('swallowNextClick', () => {
  // Gives 0 when the click was swallowed and 1 when it reached the button. The swallowing begins
  // before `between` runs.
  const clicksAfter = (between: () => void): number => {
    const clicked = vi.fn();
    under().addEventListener('click', clicked);
    swallowNextClick();
    between();
    under().click();
    return clicked.mock.calls.length;
  };
  it('takes one click', () => expect(clicksAfter(() => {})).toBe(0));
  it('takes none of a new press', () => expect(clicksAfter(() => pointer('pointerdown'))).toBe(1));
  it('gives up 400 ms after the pointer was lifted', () =>
    expect(
      clicksAfter(() => {
        // 401 ms is just past the limit that begins with the lift, and far below the 3 s that hold
        // without one.
        pointer('pointerup');
        vi.advanceTimersByTime(401);
      }),
    ).toBe(1));
  it('gives up after 3 s', () => expect(clicksAfter(() => vi.advanceTimersByTime(3001))).toBe(1));
});

function Popover({ onOutside }: { onOutside: () => void }) {
  const box = useRef<HTMLDivElement>(null);
  useOutsideClick(box, true, onOutside);
  // The box is empty and the button lies beside it, so a press on the button is outside.
  return createElement('div', { ref: box });
}

describe('useOutsideClick', () => {
  // The press is at x 0 and time 0. A release 10 px and 600 ms later still closes; 11 px or 601 ms
  // doesn't. After a tap the button hears a cancel instead of the lift and the click.
  it.each([
    ['a tap beside it', { x: 10, time: 600 }, 1, ['pointerdown', 'pointercancel']],
    ['a drag', { x: 11, time: 600 }, 0, ['pointerdown', 'pointerup', 'click']],
    ['a long press', { x: 0, time: 601 }, 0, ['pointerdown', 'pointerup', 'click']],
  ])('%s', (_, release, closes, reach) => {
    const closed = [vi.fn(), vi.fn()];
    const root = createRoot(document.body.appendChild(document.createElement('div')));
    // Two are open at once: what one does with the tap must not keep the other from closing.
    act(() => root.render(closed.map((onOutside, key) => createElement(Popover, { key, onOutside }))));
    // A set keeps the order of first hearing, so the comparison checks the order too.
    const heard = new Set<string>();
    for (const type of ['pointerdown', 'pointerup', 'pointercancel', 'click'])
      under().addEventListener(type, () => heard.add(type));
    pointer('pointerdown');
    pointer('pointerup', release);
    under().click();
    expect(closed.map(({ mock }) => mock.calls.length)).toEqual([closes, closes]);
    expect([...heard]).toEqual(reach);
    // Timers still waiting would be dropped with the faked clock, so they run out here.
    vi.runAllTimers();
    act(() => root.unmount());
  });
});

it('a slider keeps what it shows when the browser takes the finger away to scroll', () => {
  const committed = vi.fn();
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  act(() => root.render(createElement(RangeSlider, { value: 3, min: 0, max: 9, onChange() {}, onCommit: committed })));
  // No move came before, so the value to commit is the 3 it was given.
  act(() => pointer('pointercancel', {}, document.querySelector('input[type=range]')!));
  expect(committed).toHaveBeenCalledExactlyOnceWith(3);
  act(() => root.unmount());
});

describe('haptics', () => {
  it('gives one pulse for a tap on a checkbox', () => {
    const fire = vi.fn();
    installHaptics(fire);
    const box = document.querySelector('input') as HTMLInputElement;
    box.dataset.haptic = 'select';
    pointer('pointerdown', { time: 0 }, box);
    pointer('pointerup', { time: 80 }, box);
    // The change comes 10 ms after the lift, as part of the same tap, and must not add a second
    // pulse.
    const change = new Event('change', { bubbles: true });
    Object.defineProperty(change, 'timeStamp', { value: 90 });
    box.dispatchEvent(change);
    expect(fire.mock.calls).toEqual([['select']]);
  });
});

describe('openSelectSheet', () => {
  it('lists what can be chosen, and chooses as a user would', () => {
    // The chosen entry is disabled and has no value: its trimmed text becomes the title, and
    // `current` is -1. The hidden one is left out, and B is disabled through its group.
    document.body.innerHTML = `<select>
      <option value="" disabled selected> 选一个 </option><option value="a">A</option><option hidden>no</option>
      <optgroup label="G" disabled><option value="b">B</option></optgroup></select>`;
    const select = document.querySelector('select') as HTMLSelectElement;
    const events: string[] = [];
    // Heard on the body, so the events have to bubble from the select.
    for (const type of ['input', 'change']) document.body.addEventListener(type, () => events.push(type));
    openSelectSheet(select);
    const { sheet } = useActionSheet.getState();
    expect(sheet).toMatchObject({
      title: '选一个',
      current: -1,
      options: [
        { label: 'A', disabled: false },
        { label: 'B', group: 'G', disabled: true },
      ],
    });
    // Only the first pick has an effect: the second repeats it, and 7 is beyond the two options.
    sheet?.pick(0);
    sheet?.pick(0);
    sheet?.pick(7);
    expect([select.value, ...events]).toEqual(['a', 'input', 'change']);
  });
});
