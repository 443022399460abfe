/*
 * Checks that a preference outlives its object through `localStorage`, keeps a value that can't be
 * stored, and reports each change with its origin.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import { preference } from './index.ts';

/** What another window's write looks like from here. */
function writeElsewhere(key: string, text: string | null): void {
  if (text === null) localStorage.removeItem(key);
  else localStorage.setItem(key, text);
  // Browsers send this event only to the other windows, so it's dispatched by hand; the key is
  // enough, since the preference reads the storage again.
  window.dispatchEvent(new StorageEvent('storage', { key }));
}

afterEach(() => vi.restoreAllMocks());

describe('preference', () => {
  it('survives a restart, and counts what is broken or of another make as none', () => {
    preference('a', 3).set(4);
    expect(preference('a', 3).get()).toBe(4);
    // The first doesn't parse; the other two do, but a string and null fail the default check
    // against a number.
    for (const [index, stored] of ['{', '"four"', 'null'].entries()) {
      localStorage.setItem(`kq:b${index}`, stored);
      expect(preference(`b${index}`, 3).get()).toBe(3);
    }
  });

  it('holds a value whose write fails until the page is closed', () => {
    vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
      throw new DOMException('full', 'QuotaExceededError');
    });
    const choice = preference('full', 'a');
    choice.set('b');
    expect(choice.get()).toBe('b');
  });

  it('follows other windows, and tells their changes from its own', () => {
    const choice = preference('shared', 'a');
    const changes: [string, boolean][] = [];
    choice.subscribe((elsewhere) => changes.push([choice.get(), elsewhere]));
    choice.set('b');
    // Gives the same JSON text as before, so `set` returns early and `changes` gets no second
    // entry.
    choice.set('b');
    writeElsewhere(choice.key, '"c"');
    writeElsewhere(choice.key, null);
    expect(changes).toEqual([
      ['b', false],
      ['c', true],
      ['a', true],
    ]);
  });
});
