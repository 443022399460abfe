/*
 * Checks that text typed before a field has loaded goes into the field it was meant for, and is
 * dropped otherwise. Each test opens a box with `typeAhead`, fills it, moves the focus, and looks
 * at what was handed to `execCommand`.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import { endTypingAhead, typeAhead } from './typing-ahead.ts';

/**
 * The box hands over in a microtask, which has run by the time this timeout fires.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve));
const landed = vi.fn(() => true);
const field = (name: string) => document.querySelector<HTMLElement>(`.${name}`)!;
const type = (text: string) => {
  (document.activeElement as HTMLTextAreaElement).value = text;
};

beforeEach(() => {
  landed.mockClear();
  // Stands in for the browser's command, so the calls are counted and no field changes.
  document.execCommand = landed;
  document.body.innerHTML =
    '<textarea class="vibe-text"></textarea><div class="xterm"><textarea class="shell"></textarea></div><input class="search">';
});

it.each([
  ['message', 'vibe-text', true],
  ['message', 'search', false],
  ['message', 'shell', false],
  ['terminal', 'shell', true],
] as const)('hands what is typed for a %s to a field .%s: %s', async (writing, taker, takes) => {
  typeAhead(writing);
  type('early');
  field(taker).focus();
  await settled();
  expect(landed.mock.calls).toEqual(takes ? [['insertText', false, 'early']] : []);
  expect(document.querySelector('.typed-ahead')).toBeNull();
});

it('keeps what was typed for one place from the next that is opened', async () => {
  typeAhead('message');
  type('early');
  // The second box takes the focus from the first, whose text finds no message field and is lost.
  typeAhead('terminal');
  await settled();
  field('shell').focus();
  typeAhead('message');
  type('late');
  endTypingAhead();
  await settled();
  field('vibe-text').focus();
  await settled();
  expect(landed).not.toHaveBeenCalled();
});

it('hands it over once the user is back, when the field has come while the window was left', async () => {
  typeAhead('message');
  type('early');
  // Capturing on the window comes before the box's own listener, so the box never learns that it
  // lost the focus.
  const keepQuiet = (event: Event) => event.stopImmediatePropagation();
  window.addEventListener('blur', keepQuiet, true);
  field('vibe-text').focus();
  window.removeEventListener('blur', keepQuiet, true);
  await settled();
  expect(landed).not.toHaveBeenCalled();
  window.dispatchEvent(new Event('focus'));
  await settled();
  expect(landed).toHaveBeenCalledOnce();
});
