/*
 * Checks that `followComposing` stops a composing Enter before the body hears it, except inside an
 * editor. Each result pairs how often the body heard the key with whether its default was
 * prevented.
 */
import { expect, it, vi } from 'vitest';
import { followComposing } from './index.ts';

it('keeps the Enter that ends a composed word from every field, but not from editors', () => {
  followComposing();
  document.body.innerHTML = '<input><div class="cm-editor"><p></p></div>';
  const heard = vi.fn();
  // It listens while the event bubbles, after the capturing listener on the window has had its
  // turn.
  document.body.addEventListener('keydown', heard);
  const press = (place: string, more: KeyboardEventInit) => {
    heard.mockClear();
    const event = new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true, ...more });
    document.querySelector(place)!.dispatchEvent(event);
    return [heard.mock.calls.length, event.defaultPrevented];
  };
  expect(press('input', { isComposing: true })).toEqual([0, true]);
  // Safari ends the composition first.
  expect(press('input', { keyCode: 229 })).toEqual([0, true]);
  expect(press('input', { keyCode: 13 })).toEqual([1, false]);
  expect(press('p', { isComposing: true })).toEqual([1, false]);
});
