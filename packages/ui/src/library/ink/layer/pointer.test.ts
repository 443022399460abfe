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
  for (const way of [10, 20, 30]) for (const page of [0, 1]) touch('touchmove', page, 100 - way, 300 - way);
  expect(scrollBy.mock.calls.reduce((sum, [{ top }]) => sum + top, 0)).toBe(30);
  for (const end of ends) end();
});
