/*
 * Drives `followDrag` with pointer events sent by hand and compares the calls it makes, in order,
 * with those expected. `told` collects the calls, while `captured` plays the browser's part in
 * pointer capture. Frames are faked, so the scrolling at an edge goes on one step at a time.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { cancelDrags, followDrag, isDraggedOver, isDragging } from './index.ts';

let element: HTMLElement;
/** Who has captured each pointer, as the browser keeps it. */
let captured: Map<number, Element>;
/** What the drag has told, in order. */
let told: string[];

beforeEach(() => {
  // Promises and microtasks stay real: the removal of an element is noticed through them.
  vi.useFakeTimers({ toFake: ['requestAnimationFrame', 'cancelAnimationFrame', 'performance', 'setTimeout'] });
  document.body.innerHTML = '<button></button><p></p>';
  element = document.querySelector('button')!;
  captured = new Map();
  told = [];
  Object.assign(Element.prototype, {
    setPointerCapture(this: Element, id: number) {
      captured.set(id, this);
    },
    hasPointerCapture(this: Element, id: number) {
      return captured.get(id) === this;
    },
  });
});
afterEach(() => {
  // Running drags are kept by the module and listen on the window, so one left over would reach
  // into the next test.
  cancelDrags();
  vi.useRealTimers();
});

function point(type: string, x = 0, { id = 1, y = 0, buttons = 1 } = {}): void {
  const options = { bubbles: true, pointerId: id, clientX: x, clientY: y, buttons, isPrimary: id === 1 };
  element.dispatchEvent(new PointerEvent(type, options));
}
/**
 * Handed to `followDrag` and not dispatched: a primary press heard by a running drag cancels it.
 */
const press = () => new PointerEvent('pointerdown', { pointerId: 1, clientX: 0, clientY: 0 });
const steps = {
  move: ({ clientX }: PointerEvent) => void told.push(`move ${clientX}`),
  done: () => void told.push('done'),
  click: () => void told.push('click'),
  cancel: () => void told.push('cancel'),
};

it('takes a press for a click until it has gone far enough, and captures nothing before', () => {
  followDrag(press(), { element, threshold: 4, axis: 'x', ...steps });
  // Only x counts on this axis: 3 is below the threshold of 4, however far y has gone.
  point('pointermove', 3, { y: 50 });
  expect(captured.size).toBe(0);
  point('pointerup', 3);
  expect(told).toEqual(['click']);

  followDrag(press(), { element, threshold: 4, axis: 'x', ...steps });
  // Exactly the threshold is enough, since only a shorter way is still a click.
  point('pointermove', 4);
  expect(captured.get(1)).toBe(element);
  const clicked = vi.fn();
  element.addEventListener('click', clicked);
  // The lift is at 9 and the last move was at 4, so a move to 9 is told before `done`.
  point('pointerup', 9);
  element.click();
  expect(told).toEqual(['click', 'move 4', 'move 9', 'done']);
  expect(clicked).not.toHaveBeenCalled();
});

it.each<[string, () => unknown]>([
  ['Escape', () => window.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }))],
  ['cancelDrags', cancelDrags],
  ['the system', () => point('pointercancel')],
  [
    'whoever captures the pointer',
    () => {
      // The capture has to be gone first: while the element still holds it, the event is ignored.
      captured.clear();
      point('lostpointercapture');
    },
  ],
  ['a button that was let go elsewhere', () => point('pointermove', 9, { buttons: 0 })],
  ['the next press, when the end of this one was lost', () => point('pointerdown')],
  [
    'the end of its view',
    async () => {
      element.remove();
      // A mutation observer reports in a microtask, so the drag hears of the removal only after
      // this.
      await Promise.resolve();
    },
  ],
])('is cancelled once by %s', async (_, end) => {
  followDrag(press(), { element, ...steps });
  point('pointermove', 5);
  await end();
  // Back in the page, the element's events reach the window again; otherwise the silence after the
  // end would prove nothing.
  document.body.append(element);
  point('pointermove', 6);
  point('pointerup', 7);
  expect(told).toEqual(['move 5', 'cancel']);
  expect(isDragging()).toBe(false);
});

it('lets neither a second finger nor another button do anything', () => {
  const pressed = vi.fn();
  for (const type of ['pointerdown', 'contextmenu']) element.addEventListener(type, pressed);
  followDrag(press(), { element, ...steps });
  point('pointerdown', 40, { id: 2 });
  point('pointermove', 50, { id: 2 });
  point('pointerup', 50, { id: 2 });
  // These 5 px pass the 4 after which the drag holds the context menu back; before that it would
  // get through.
  point('pointermove', 5);
  point('contextmenu', 5);
  expect(pressed).not.toHaveBeenCalled();
  point('pointerup', 5);
  expect(told).toEqual(['move 5', 'done']);
});

it('scrolls for what was taken near an edge only on its way there', () => {
  // The view reaches from -10 to 290 and its left zone 32 px inwards, to 22, so the press at 0 is
  // within it.
  const view = { box: () => new DOMRect(-10, 0, 300, 100), scrollBy: vi.fn(() => true) };
  followDrag(press(), { element, axis: 'x', scroll: view, ...steps });
  point('pointermove', 5);
  vi.advanceTimersToNextFrame();
  expect(view.scrollBy).not.toHaveBeenCalled();
  // The pointer has been at 5 at most, so the zone ends there: -5 is 10 px into it, which gives
  // 250 px a second to the left.
  point('pointermove', -5);
  vi.advanceTimersToNextFrame();
  expect(view.scrollBy).toHaveBeenCalled();
});

it('scrolls a view at its edge along its axis, and tells the place anew, until it ends', () => {
  const box = () => new DOMRect(0, 0, 300, 100);
  const view = { box, scrollBy: vi.fn((dx: number, _dy: number) => dx > 0) };
  followDrag(press(), { element, axis: 'x', scroll: view, ...steps });
  // y 99 is in the lower zone, but with the axis x the view doesn't scroll down.
  point('pointermove', 150, { y: 99 });
  vi.advanceTimersToNextFrame();
  expect(view.scrollBy).not.toHaveBeenCalled();
  expect(isDraggedOver(view)).toBe(true);
  // The right zone begins at 268, so 290 is 22 px into it: 550 px a second.
  point('pointermove', 290);
  vi.advanceTimersToNextFrame();
  vi.advanceTimersToNextFrame();
  // One move is told for each event, and one more for each of the two frames in which the view
  // scrolled.
  expect(told).toEqual(['move 150', 'move 290', 'move 290', 'move 290']);
  expect(view.scrollBy.mock.calls.every(([dx, dy]) => dx > 0 && dy === 0)).toBe(true);
  point('pointerup', 290);
  vi.advanceTimersToNextFrame();
  expect(view.scrollBy).toHaveBeenCalledTimes(2);
  expect(isDraggedOver(view)).toBe(false);
});
