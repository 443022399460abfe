/*
 * Holds the basic questions about one screen element: which flags it has, what it is called, how
 * large it is and what lies in it. Bounds are left, top, right, bottom in pixels, while the model
 * works on a 0 to 999 scale, so points pass through scaledPoint on the way out and pixelPoint on
 * the way back.
 */
import type { PhoneEl, PhonePoint } from '../native.ts';

/** Each flag letter with the name that the model sees. */
export const ELEMENT_FLAGS = {
  c: 'tap',
  l: 'long',
  e: 'input',
  s: 'scroll',
  K: 'checked',
  k: 'unchecked',
  x: 'selected',
  f: 'focused',
  p: 'password',
  d: 'disabled',
  o: 'ocr',
} as const;
export type PhoneFlag = keyof typeof ELEMENT_FLAGS;

/** The model gives and reads points on a scale from 0 to this, whatever the phone's resolution. */
export const PHONE_COORD_MAX = 999;

export interface ScreenSize {
  width: number;
  height: number;
}
export type Bounds = PhoneEl['b'];

/**
 * One matching flag is enough, and an element without flags has none. Case matters: "K" is
 * checked, "k" unchecked.
 */
export const hasFlag = ({ f }: PhoneEl, ...flags: PhoneFlag[]): boolean => flags.some((flag) => f?.includes(flag));
export const isActionable = (element: PhoneEl): boolean => hasFlag(element, 'c', 'l', 'e', 's', 'K', 'k');
export const isPressable = (element: PhoneEl): boolean => hasFlag(element, 'c', 'l');

/**
 * Uses || so that an empty text falls through to the description, then to the label.
 */
export const labelOf = ({ text, desc, label }: PhoneEl): string => text || desc || label || '';
export const nameOf = (element: PhoneEl): string => labelOf(element) || element.id || '';
export const onOneLine = (text: string): string => text.replace(/\s+/g, ' ').trim();
export const inBrackets = (text: string): string => `「${onOneLine(text)}」`;

/**
 * Inverted bounds give 0 rather than a negative or falsely positive area.
 */
export const areaOf = ({ b: [left, top, right, bottom] }: PhoneEl): number =>
  Math.max(0, right - left) * Math.max(0, bottom - top);
export const centreOf = ({ b: [left, top, right, bottom] }: PhoneEl): PhonePoint => [
  (left + right) / 2,
  (top + bottom) / 2,
];
/**
 * Edges count as inside, so neighbours that share an edge both hold a point on it.
 */
export const holdsPoint = ({ b: [left, top, right, bottom] }: PhoneEl, [x, y]: PhonePoint): boolean =>
  x >= left && x <= right && y >= top && y <= bottom;
export const holdsElement = (outer: PhoneEl, { b: [left, top, right, bottom] }: PhoneEl): boolean =>
  holdsPoint(outer, [left, top]) && holdsPoint(outer, [right, bottom]);

/**
 * Rounding makes the way there and back inexact: on a width of 1080, pixel 540 becomes 500, and
 * 500 becomes pixel 541.
 */
const toScale = (pixels: number, length: number) => Math.round((pixels / length) * PHONE_COORD_MAX);
const toPixels = (scaled: number, length: number) =>
  Math.round((Math.min(PHONE_COORD_MAX, Math.max(0, scaled)) / PHONE_COORD_MAX) * length);

export const scaledPoint = ([x, y]: PhonePoint, { width, height }: ScreenSize): PhonePoint => [
  toScale(x, width),
  toScale(y, height),
];
export const pixelPoint = ([x, y]: PhonePoint, { width, height }: ScreenSize): PhonePoint => [
  toPixels(x, width),
  toPixels(y, height),
];

/**
 * Takes "e12" as 12, with blanks around it allowed; "12", "E12" or a non-string gives null.
 */
export function phoneRefNumber(ref: unknown): number | null {
  const digits = typeof ref === 'string' ? /^e(\d+)$/.exec(ref.trim())?.[1] : undefined;
  return digits === undefined ? null : Number(digits);
}
