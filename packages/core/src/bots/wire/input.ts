/*
 * Turns one value that a client sent into a fresh input event for a bot's screen, or into null.
 * The parser picks a branch by `t` and copies only the fields it knows, so extra ones never get
 * through. A bad required field rejects the whole event, while a bad optional one is merely left
 * out. The types are derived from the same constant lists that the checks search, so a kind or
 * button added there reaches both.
 */
import { isRecord } from '../../formats/index.ts';

const MODIFIERS = ['alt', 'control', 'meta', 'shift'] as const;
const BUTTONS = ['left', 'right', 'middle'] as const;
const MOUSE_KINDS = ['move', 'down', 'up', 'wheel'] as const;
const KEY_KINDS = ['down', 'up'] as const;

type Modifier = (typeof MODIFIERS)[number];
export type MouseKind = (typeof MOUSE_KINDS)[number];

/** What a person does on a bot's screen that they have taken over. Places are fractions of its width and height. */
export type InputEvent =
  | {
      t: 'mouse';
      kind: MouseKind;
      x: number;
      y: number;
      button?: (typeof BUTTONS)[number];
      clicks?: number;
      dx?: number;
      dy?: number;
      mods?: Modifier[];
    }
  | { t: 'key'; kind: (typeof KEY_KINDS)[number]; key: string; code?: string; mods?: Modifier[] }
  | { t: 'text'; text: string };

/** How many events one message may carry; the rest of a longer one is dropped. */
export const MAX_INPUT_EVENTS = 200;

const oneOf = <T extends string>(list: readonly T[], value: unknown): T | undefined =>
  list.find((member) => member === value);
/**
 * Converts nothing: the string '1' counts as absent, and so does NaN, which `clamp` would
 * otherwise pass on.
 */
const numberOf = (value: unknown): number | undefined =>
  typeof value === 'number' && Number.isFinite(value) ? value : undefined;
const clamp = (value: number, from: number, to: number): number => Math.min(to, Math.max(from, value));
const isText = (value: unknown, longest: number): value is string =>
  typeof value === 'string' && value.length > 0 && value.length <= longest;

/** A clean copy of what a client sent, or null when it is no event. */
export function parseInputEvent(value: unknown): InputEvent | null {
  if (!isRecord(value)) return null;
  const sent = value.mods;
  // Filtering the fixed list instead of the sent one drops unknown names and duplicates and
  // settles the order: ['shift', 'alt', 'alt'] becomes ['alt', 'shift'].
  const held = Array.isArray(sent) ? MODIFIERS.filter((modifier) => sent.includes(modifier)) : [];
  const mods = held.length ? { mods: held } : {};
  if (value.t === 'mouse') {
    const kind = oneOf(MOUSE_KINDS, value.kind);
    const x = numberOf(value.x);
    const y = numberOf(value.y);
    // Places are compared with undefined because 0, the left or top edge, is valid but falsy.
    if (!kind || x === undefined || y === undefined) return null;
    const button = oneOf(BUTTONS, value.button);
    const clicks = numberOf(value.clicks);
    const dx = numberOf(value.dx);
    const dy = numberOf(value.dy);
    return {
      t: 'mouse',
      kind,
      x: clamp(x, 0, 1),
      y: clamp(y, 0, 1),
      ...(button && { button }),
      ...(clicks !== undefined && { clicks: clamp(Math.round(clicks), 1, 3) }),
      ...(dx !== undefined && { dx }),
      ...(dy !== undefined && { dy }),
      ...mods,
    };
  }
  if (value.t === 'key') {
    const kind = oneOf(KEY_KINDS, value.kind);
    if (!kind || !isText(value.key, 32)) return null;
    return { t: 'key', kind, key: value.key, ...(isText(value.code, 32) && { code: value.code }), ...mods };
  }
  return value.t === 'text' && isText(value.text, 10_000) ? { t: 'text', text: value.text } : null;
}
