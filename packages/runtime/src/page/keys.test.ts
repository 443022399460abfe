// @vitest-environment jsdom
import { expect, it } from 'vitest';
import { keepBrowserOut } from './keys.ts';

const press = (fields: KeyboardEventInit) => {
  const event = new KeyboardEvent('keydown', { bubbles: true, cancelable: true, ...fields });
  document.body.dispatchEvent(event);
  return event.defaultPrevented;
};

it('swallows the browser’s own keys only after the page has seen them untouched', () => {
  keepBrowserOut(false);
  const seen: boolean[] = [];
  addEventListener('keydown', (event) => seen.push(event.defaultPrevented));
  expect(press({ key: 'R', ctrlKey: true, shiftKey: true })).toBe(true);
  expect(press({ key: 'F5' })).toBe(true);
  expect(press({ key: 'c', ctrlKey: true })).toBe(false);
  expect(press({ key: 'r' })).toBe(false);
  expect(seen).toEqual([false, false, false, false]);
});

it('swallows them also where the page keeps its keys to itself', async () => {
  keepBrowserOut(false);
  document.body.addEventListener('keydown', (event) => event.stopPropagation(), { once: true });
  const event = new KeyboardEvent('keydown', { key: 'n', ctrlKey: true, bubbles: true, cancelable: true });
  document.body.dispatchEvent(event);
  await Promise.resolve();
  expect(event.defaultPrevented).toBe(true);
});
