// @vitest-environment jsdom
import { expect, it, vi } from 'vitest';
import { keepBrowserOut } from './keys.ts';

const quit = vi.fn();
const press = (fields: KeyboardEventInit) => {
  // Without `cancelable`, `preventDefault` would have no effect and `press` would return false for
  // swallowed keys too.
  const event = new KeyboardEvent('keydown', { bubbles: true, cancelable: true, ...fields });
  document.body.dispatchEvent(event);
  return event.defaultPrevented;
};

it('swallows the browser’s own keys only after the page has seen them untouched', () => {
  keepBrowserOut(false, quit);
  const seen: boolean[] = [];
  // Although registered after `keepBrowserOut`, this listener still runs first: the swallowing one
  // is taken off and put back at the end of the window's list while the event is captured.
  addEventListener('keydown', (event) => seen.push(event.defaultPrevented));
  expect(press({ key: 'R', ctrlKey: true, shiftKey: true })).toBe(true);
  expect(press({ key: 'F5' })).toBe(true);
  expect(press({ key: 'c', ctrlKey: true })).toBe(false);
  expect(press({ key: 'r' })).toBe(false);
  expect(seen).toEqual([false, false, false, false]);
});

it('swallows them also where the page keeps its keys to itself', async () => {
  keepBrowserOut(false, quit);
  document.body.addEventListener('keydown', (event) => event.stopPropagation(), { once: true });
  const event = new KeyboardEvent('keydown', { key: 'n', ctrlKey: true, bubbles: true, cancelable: true });
  document.body.dispatchEvent(event);
  // The stopped event never bubbles up to the window, so the check runs in a microtask queued by
  // the replaced `stopPropagation`.
  await Promise.resolve();
  expect(event.defaultPrevented).toBe(true);
});

it('tells the application on a Mac that it is to quit, where the browser would ask only the pages', () => {
  // On a French keyboard, where Americans have A.
  keepBrowserOut(false, quit);
  // `nameOf` takes the letter from `keyCode`, where 81 gives `q`, and ignores `code`.
  const key = { code: 'KeyA', key: 'q', keyCode: 81, metaKey: true };
  press(key);
  expect(quit).not.toHaveBeenCalled();
  vi.spyOn(navigator, 'platform', 'get').mockReturnValue('MacIntel');
  expect(press(key)).toBe(true);
  // Registrations from the earlier tests still listen with the same `quit`; the first to run
  // prevents the default and the others then return early.
  expect(quit).toHaveBeenCalledOnce();
});
