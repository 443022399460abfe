/*
 * Moves the focus with the keyboard through the elements a selector finds, in document order. In a
 * plain list the up and down arrows step by one; in a grid they go by the measured places on
 * screen, since the number of columns isn't known.
 */
import type { KeyboardEvent } from 'react';

/** The nearest element in the next line above (-1) or below (1) that has one. */
function inNextLine(items: HTMLElement[], from: HTMLElement, way: 1 | -1): HTMLElement | undefined {
  const { left, top } = from.getBoundingClientRect();
  // Reversed for the way up, so that the nearest line comes first and the loop can stop as soon as
  // the line after it begins.
  const rest = way === 1 ? items.slice(items.indexOf(from) + 1) : items.slice(0, items.indexOf(from)).reverse();
  let best: { item: HTMLElement; top: number; off: number } | undefined;
  for (const item of rest) {
    const box = item.getBoundingClientRect();
    if (Math.abs(box.top - top) < 4) continue;
    if (best && Math.abs(box.top - best.top) > 4) break;
    // From a left edge of 200, items at 0, 120 and 240 are off by 200, 80 and 40, so the third
    // wins.
    const off = Math.abs(box.left - left);
    if (!best || off < best.off) best = { item, top: box.top, off };
  }
  return best?.item;
}

/** Moves the focus by arrow keys, Home and End among what the selector finds in the element that handles the event. */
export function moveFocus(event: KeyboardEvent<HTMLElement>, selector: string, grid = false): boolean {
  const items = [...event.currentTarget.querySelectorAll<HTMLElement>(selector)];
  const from = items.find((item) => item === document.activeElement);
  if (!from || event.altKey || event.ctrlKey || event.metaKey) return false;
  const at = items.indexOf(from);
  const next = () => {
    switch (event.key) {
      case 'ArrowDown':
        return grid ? inNextLine(items, from, 1) : items[at + 1];
      case 'ArrowUp':
        return grid ? inNextLine(items, from, -1) : items[at - 1];
      case 'ArrowRight':
        return grid ? items[at + 1] : null;
      case 'ArrowLeft':
        return grid ? items[at - 1] : null;
      case 'Home':
        return items[0];
      case 'End':
        return items.at(-1);
      default:
        return null;
    }
  };
  const target = next();
  // Null means the key isn't for this list. Undefined means there is nothing further that way: the
  // key still counts as handled, and the focus stays.
  if (target === null) return false;
  event.preventDefault();
  target?.focus();
  return true;
}
