/*
 * Walks one set of panels through `keepRoom`; each step builds on the order and the waiting panels
 * that the last one left.
 */
import { expect, it } from 'vitest';
import { keepRoom } from './panel-room.ts';

it('lets panels give way to the one that was asked for last, and brings them back', () => {
  const widths = { list: 250, details: 320, chat: 300 };
  const panels = ['list', 'details', 'chat'] as const;
  const open = { list: true, details: false, chat: false };
  let room = 600;
  const settle = keepRoom({
    panels,
    room: () => room,
    width: (panel) => widths[panel],
    isOpen: (panel) => open[panel],
    // Settling again from within must find nothing more to change, or this would not end.
    setOpen(changed) {
      Object.assign(open, changed);
      settle();
    },
  });
  const after = (change: Partial<typeof open>, now = room) => {
    room = now;
    Object.assign(open, change);
    settle();
    return panels.filter((panel) => open[panel]).join(' ');
  };
  expect(after({ details: true })).toBe('list details');
  // 300 + 320 exceeds 600, so details waits; 300 + 250 fits.
  expect(after({ chat: true })).toBe('list chat');
  expect(after({}, 900)).toBe('list details chat');
  // The first in line stays even where it is too wide alone.
  expect(after({}, 200)).toBe('chat');
  expect(after({ list: true })).toBe('list');
  expect(after({ list: false })).toBe('chat');
  expect(after({ chat: false })).toBe('details');
  widths.details = 0;
  expect(after({ list: true }, 260)).toBe('list details');
});
