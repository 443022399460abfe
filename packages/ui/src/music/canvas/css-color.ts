/** Red, green and blue from 0 to 255, alpha from 0 to 1. */
export type Rgba = [number, number, number, number];

/** Reads a colour as `getComputedStyle` gives it, or a hex one. */
export function parseCssColor(text: string): Rgba {
  const color = text.trim();
  if (color.startsWith('#')) {
    const digits = color.slice(1);
    const hex = color.length < 6 ? [...digits].map((digit) => digit + digit).join('') : digits;
    const part = (at: number) => Number.parseInt(hex.slice(at, at + 2), 16);
    return [part(0), part(2), part(4), 1];
  }
  const numbers = [...color.matchAll(/([-+]?(?:\d*\.\d+|\d+\.?)(?:e[-+]?\d+)?)(%?)/gi)].map(
    ([, number, percent]) => Number(number) / (percent ? 100 : 1),
  );
  if (numbers.length < 3) return [0, 0, 0, color === 'transparent' ? 0 : 1];
  const [red, green, blue, alpha = 1] = numbers;
  return color.startsWith('color(') ? [red * 255, green * 255, blue * 255, alpha] : [red, green, blue, alpha];
}

export const cssColor = ([red, green, blue, alpha]: Rgba): string =>
  `rgba(${Math.round(red)}, ${Math.round(green)}, ${Math.round(blue)}, ${alpha})`;

/** Relative luminance after WCAG. */
function luminance([red, green, blue]: Rgba): number {
  const linear = (value: number) => {
    const share = value / 255;
    return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
  };
  return 0.2126 * linear(red) + 0.7152 * linear(green) + 0.0722 * linear(blue);
}

/** What a translucent colour looks like on another. */
export function over([red, green, blue, alpha]: Rgba, ground: Rgba): Rgba {
  const mix = (front: number, back: number) => front * alpha + back * (1 - alpha);
  return [mix(red, ground[0]), mix(green, ground[1]), mix(blue, ground[2]), 1];
}

/** From 1, the same, to 21. */
export function contrast(a: string, b: string): number {
  const ground = parseCssColor(b);
  const light = luminance(over(parseCssColor(a), ground));
  const dark = luminance(ground);
  return (Math.max(light, dark) + 0.05) / (Math.min(light, dark) + 0.05);
}

/** The colour, moved towards `fallback` as far as it needs to stand out from its ground. */
export function readable(color: string, ground: string, fallback: string, least: number): string {
  const from = parseCssColor(color);
  const to = parseCssColor(fallback);
  for (let share = 0; share < 1; share += 0.125) {
    const mixed = from.map((value, index) => value + (to[index] - value) * share) as Rgba;
    const text = share === 0 ? color : cssColor(mixed);
    if (contrast(text, ground) >= least) return text;
  }
  return fallback;
}
