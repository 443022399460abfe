/*
 * Runs `shareShortcuts` against a fake bridge: `set` records the lists sent out, and `on` keeps
 * the handler so that the test can play a key coming back.
 */
import { expect, it, vi } from 'vitest';
import type { Platform } from '../../kit/platform/index.ts';
import { setBinding } from '../../kit/shortcuts/index.ts';
import { registerMode, useAppStore } from '../app/index.ts';
import { shareShortcuts } from './share.ts';

it('tells the main process of every change once pages can be embedded, and takes the keys they hand back', () => {
  const set = vi.fn(async (_lists: { web: string[] }) => {});
  let forward = (_key: object) => {};
  const on = (handler: typeof forward) => {
    forward = handler;
    return () => {};
  };
  const stop = shareShortcuts({ guestKeys: { set, on } } as unknown as Platform);
  // Neither 'browser' nor 'zarize' is available yet, so the first send returns early.
  expect(set).not.toHaveBeenCalled();

  registerMode({ id: 'browser', label: () => '', icon: () => null });
  useAppStore.getState().patch({ mode: 'browser' });
  setBinding('sidebar', 'Mod+J');
  // The same binding again gives the same JSON as the lists last sent, so `set` is called twice in
  // all, not three times.
  setBinding('sidebar', 'Mod+J');
  expect(set.mock.calls.map(([{ web }]) => web[0])).toEqual(['Mod+\\', 'Mod+J']);

  // The key is dispatched on the body and bubbles up to the window, with `control` turned into
  // `ctrlKey`.
  const pressed = vi.fn();
  window.addEventListener('keydown', ({ code, ctrlKey, repeat }) => pressed(code, ctrlKey, repeat));
  forward({ code: 'KeyJ', key: 'j', alt: false, shift: false, meta: false, control: true, repeat: false });
  expect(pressed).toHaveBeenCalledWith('KeyJ', true, false);
  stop?.();
});
