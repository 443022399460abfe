/*
 * Checks what becomes of a held key: a repeated Tab keeps its normal effect, while a repeated
 * Delete is swallowed.
 */
import type { KeyboardEvent as ReactKeyboardEvent } from 'react';
import { expect, it } from 'vitest';
import { type MapKeys, onMapKey } from './map-keys.ts';

it.each([
  ['Tab', false],
  ['Delete', true],
])('keeps a held %s to itself: %s', (key, isKept) => {
  const stage = document.createElement('div');
  // Neither key gets as far as a command, so an empty scene will do.
  const keys = { surface: { scene: {} } } as MapKeys;
  stage.addEventListener('keydown', (event) => onMapKey(event as unknown as ReactKeyboardEvent, keys));
  const held = new KeyboardEvent('keydown', { key, repeat: true, cancelable: true });
  stage.dispatchEvent(held);
  expect(held.defaultPrevented).toBe(isKept);
});
