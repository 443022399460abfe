/*
 * Tests the shortcuts from key press to binding, display, conflicts and the lists for embedded
 * pages. The tests share the page's system mark and the stored bindings, so both are reset before
 * each one.
 */
import { beforeEach, describe, expect, it } from 'vitest';
import {
  comboOf,
  findShortcutConflict,
  formatShortcut,
  guestKeyLists,
  matchShortcut,
  ownBindings,
  SHORTCUT_CATALOG,
  setBinding,
  withKeys,
} from './index.ts';

/**
 * `isMac` reads this mark at every call, so a test can switch systems without loading the modules
 * again.
 */
const system = (os: string) => {
  document.documentElement.dataset.os = os;
};
/**
 * `held` has a letter for each modifier: s, a, c and m for Shift, Alt, Control and Meta. `comboOf`
 * knows a lone modifier by `key`, not `code`, so the `ShiftLeft` row must pass `Shift` too.
 */
const press = (code: string, held = '', key = code) =>
  new KeyboardEvent('keydown', {
    code,
    key,
    shiftKey: held.includes('s'),
    altKey: held.includes('a'),
    ctrlKey: held.includes('c'),
    metaKey: held.includes('m'),
  });

beforeEach(() => {
  ownBindings.set({});
  system('win');
});

it.each([
  ['mac', press('Digit4', 'a', '$'), 'Alt+4'],
  ['mac', press('KeyA', 'c'), 'Ctrl+A'],
  ['mac', press('KeyZ', 'sm', 'Я'), 'Shift+Mod+Z'],
  ['win', press('KeyA', 'c'), 'Mod+A'],
  ['win', press('KeyA', 'm'), 'Meta+A'],
  ['win', press('Numpad7', 'a'), 'Alt+7'],
  ['win', press('Delete'), 'Backspace'],
  ['win', press('', '', 'é'), 'É'],
  ['win', press('ShiftLeft', 's', 'Shift'), ''],
])('on %s a key has its binding: %#', (os, event, expected) => {
  system(os);
  expect(comboOf(event)).toBe(expected);
});

// In `Mod+Ctrl+K` both modifiers become `Ctrl` outside macOS and are shown once. The last row
// contains a space, so it counts as words and stays as it is.
it.each([
  ['mac', 'Shift+Mod+Z', '⇧⌘Z'],
  ['mac', 'Mod+Ctrl+Alt+Backspace', '⌃⌥⌘⌫'],
  ['win', 'Shift+Mod+Z', 'Ctrl+Shift+Z'],
  ['win', 'Mod+Ctrl+K', 'Ctrl+K'],
  ['win', 'Meta+Backspace', 'Win+Delete'],
  ['win', '两次 Shift', '两次 Shift'],
])('on %s, %s shows as %s', (os, binding, expected) => {
  system(os);
  expect(formatShortcut(binding)).toBe(expected);
});

it('acts by the new keys at once, also after another window chose them', () => {
  expect(matchShortcut(press('KeyK', 'c'), 'search')).toBe(true);
  // Outside macOS `Ctrl+J` is compared as `Mod+J`, the form that `comboOf` gives for the press.
  setBinding('search', 'Ctrl+J');
  expect([press('KeyK', 'c'), press('KeyJ', 'c')].map((event) => matchShortcut(event, 'search'))).toEqual([
    false,
    true,
  ]);
  expect(withKeys('搜索（⌘K）', 'search')).toBe('搜索（Ctrl+J）');

  localStorage.setItem(ownBindings.key, '{"search":""}');
  // Without the event `ownBindings` would go on returning its cached value, and Ctrl+J would still
  // match.
  window.dispatchEvent(new StorageEvent('storage', { key: ownBindings.key }));
  expect(matchShortcut(press('KeyJ', 'c'), 'search')).toBe(false);
  expect(withKeys('Search (⌘K)', 'search')).toBe('Search');
  setBinding('search', null);
  expect(matchShortcut(press('KeyK', 'c'), 'search')).toBe(true);
});

describe('findShortcutConflict', () => {
  // Music must be on here: by default the search leaves its entries out, and clashes among them
  // would go unseen.
  const music = { bot: true, music: true };

  it.each(['mac', 'win'])('finds none among the defaults on %s', (os) => {
    system(os);
    const clashes = SHORTCUT_CATALOG.flatMap((entry) => {
      const other = findShortcutConflict(os === 'mac' ? entry.mac : entry.other, entry.id, music);
      return other ? [`${entry.id} and ${other.id}`] : [];
    });
    expect(clashes).toEqual([]);
  });

  // `Mod+1` is free for a music key because the reading view that holds it never shows together
  // with the music editor, while `Mod+K` is general and clashes. `S` belongs to another music
  // scope. `W` plays a note, so `music.typing` is named as its holder although its own binding is
  // `Shift+Mod+K`.
  it.each([
    ['Ctrl+K', 'sidebar', music, 'search'],
    ['Alt+4', 'sidebar', { bot: false, music: false }, undefined],
    ['Mod+1', 'music.roll.up', music, undefined],
    ['Mod+K', 'music.roll.up', music, 'search'],
    ['Q', 'music.roll.up', music, 'music.roll.quantize'],
    ['S', 'music.roll.up', music, undefined],
    ['Shift+Mod+K', 'sidebar', undefined, undefined],
    ['W', 'music.typing.velUp', music, 'music.typing'],
    ['Mod+R', 'sidebar', { ...music, browser: false }, undefined],
  ])('%s for %s', (binding, id, features, owner) => {
    expect(findShortcutConflict(binding, id, features)?.id).toBe(owner);
  });
});

it('tells embedded pages which keys to hand back', () => {
  // Outside macOS a binding with `Ctrl+` is listed in both spellings, so this one gives `Ctrl+1`
  // and `Mod+1`.
  setBinding('home.reading', 'Ctrl+1');
  setBinding('home.zarize', '');
  const lists = guestKeyLists(true, false, false);
  expect(lists.all).toEqual(expect.arrayContaining(['Ctrl+1', 'Mod+1', 'Alt+3', 'Alt+4']));
  for (const unused of ['Alt+1', 'Alt+2', 'Alt+5', 'Mod+K']) expect(lists.all).not.toContain(unused);
  expect(lists.soft).toEqual(['Alt+4']);
  expect(lists.web).toEqual(expect.arrayContaining(['Mod+L', 'F10']));
});
