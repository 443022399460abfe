/*
 * Sends made-up touch and pointer events to plain elements, to check how writing shares them with
 * scrolling and with typing in a field. Each test sets the ink store before the events, since
 * handlers read it on each press or touch, and finally calls the function that detaches the
 * listeners.
 */
import { expect, it, vi } from 'vitest';
import { useInkStore } from '../tools/store.ts';
import { writeWithPointer } from './pointer.ts';
import type { InkTarget } from './targets.ts';

it('scrolls as far as two fingers go, also when they lie on two pages', () => {
  useInkStore.setState({ finger: true });
  document.body.innerHTML = '<div class="read-view"><p></p><p></p></div>';
  const scrollBy = vi.fn();
  document.querySelector('div')!.scrollBy = scrollBy;
  const pages = [...document.querySelectorAll('p')];
  const ends = pages.map((page) => writeWithPointer(page, { target: {} as InkTarget, placeText() {} }));
  const touch = (type: string, page: number, ...heights: number[]) => {
    const touches = heights.map((clientY) => ({ clientX: 0, clientY }));
    pages[page]!.dispatchEvent(Object.assign(new Event(type, { bubbles: true }), { touches }));
  };
  touch('touchstart', 0, 100);
  touch('touchstart', 1, 100, 300);
  // The middle goes from 200 to 190, 180 and 170. Both pages hear each step but share the last
  // middle, so the second one adds 0 and the sum is 30, not 60.
  for (const way of [10, 20, 30]) for (const page of [0, 1]) touch('touchmove', page, 100 - way, 300 - way);
  expect(scrollBy.mock.calls.reduce((sum, [{ top }]) => sum + top, 0)).toBe(30);
  for (const end of ends) end();
});

it.each([
  ['a tap beside the field only ends the typing', 2, true, 0],
  ['a stroke ends it too, and is written', 40, true, 1],
  ['a tap leaves a dot when nobody types', 2, false, 1],
])('%s', (_, way, types, strokes) => {
  useInkStore.setState({ active: true, tool: 'pen' });
  document.body.innerHTML = '<textarea></textarea><p></p>';
  const [field, page] = [document.querySelector('textarea')!, document.querySelector('p')!];
  // A press captures its pointer, and a made-up event has no active pointer to capture.
  page.setPointerCapture = () => {};
  if (types) field.focus();
  const edit = vi.fn();
  const target = { element: page, sizeFactor: 1, edit, preview() {}, select() {} } as unknown as InkTarget;
  const end = writeWithPointer(page, { target, placeText() {} });
  const send = (type: string, clientX: number) =>
    page.dispatchEvent(new PointerEvent(type, { pointerType: 'mouse', clientX, bubbles: true, cancelable: true }));
  // While a field has focus, 2 pixels stay below the 8 that a tap may slip, so no point reaches
  // the gesture and nothing is stored; 40 pass it. Without focus the limit is 0, and the press
  // itself already writes.
  send('pointerdown', 0);
  send('pointermove', way);
  send('pointerup', way);
  // No ancestor has a `tabindex` to take the focus, so the field is blurred and the body becomes
  // active.
  expect([edit.mock.calls.length, document.activeElement]).toEqual([strokes, document.body]);
  end();
});
