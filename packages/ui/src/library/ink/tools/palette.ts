import { tx } from '@lumivane/core/i18n';

/** Each ink has a shade for light paper and one for dark paper. */
const INKS: Record<string, [onLight: string, onDark: string, label: () => string]> = {
  black: ['#1d1d1f', '#ececf0', () => tx('墨色')],
  blue: ['#1f5fd6', '#6fa5ff', () => tx('蓝')],
  red: ['#d92d20', '#ff7b70', () => tx('红')],
  green: ['#16a34a', '#52d98a', () => tx('绿')],
  purple: ['#8b3fd9', '#c193ff', () => tx('紫')],
  orange: ['#f97316', '#ffa45c', () => tx('橙')],
  yellow: ['#fcd000', '#ffe14d', () => tx('黄')],
  pink: ['#f0509b', '#ff8fc4', () => tx('粉')],
  teal: ['#0bb4d0', '#4fd8ee', () => tx('青')],
};

const byReference = new Map(Object.entries(INKS).map(([key, ink]) => [`c:${key}`, ink]));
const inkOf = (color: string) => byReference.get(color);

export const PEN_COLORS = ['c:black', 'c:blue', 'c:red', 'c:green', 'c:purple'];
export const MARKER_COLORS = ['c:yellow', 'c:green', 'c:teal', 'c:pink', 'c:orange'];

/** Colours come from files and end in markup: only what is a colour and nothing else passes. */
export const isPlainColor = (color: unknown): color is string =>
  typeof color === 'string' && /^(?:#[\da-f]{3,8}|[a-z]+|(?:rgb|hsl|oklch|oklab)a?\([\w\s.,%/-]*\))$/i.test(color);

/** The lightness that keeps an ink legible on dark paper. */
const LEGIBLE = 0.65;

/** A stroke's colour for pictures and exports, which know the paper under it. */
export function inkColor(color: string, onDark = false): string {
  const ink = inkOf(color) ?? (isPlainColor(color) ? undefined : INKS.black);
  if (ink) return ink[onDark ? 1 : 0];
  return onDark ? `oklch(from ${color} max(l, ${LEGIBLE}) c h)` : color;
}

/** A stroke's colour on the screen, where it follows the `color-scheme` of its paper. */
export const inkCss = (color: string): string => `light-dark(${inkColor(color)}, ${inkColor(color, true)})`;

export const inkName = (color: string): string => inkOf(color)?.[2]() ?? color;

/** A colour that the palette knows by its value, as a reference to it. */
export function normalizeColor(color: string): string {
  const value = color.toLowerCase();
  const known = Object.entries(INKS).find(([, [onLight, onDark]]) => value === onLight || value === onDark);
  return known ? `c:${known[0]}` : color;
}
