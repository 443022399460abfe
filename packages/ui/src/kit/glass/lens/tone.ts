// How each kind of glass tones what lies behind it. Text on it must stay readable over black as over white.
import { clamp, mix } from '../motion/index.ts';

export type LensKind = 'panel' | 'sheet' | 'dock' | 'pill' | 'tint';

/** What the `LEVELS` of brightness become, and the share of the backdrop's colour that stays. */
export interface Tone {
  y: number[];
  k: number;
}

export interface ToneParams {
  tone: Tone;
  /** The brightness of the rim's light. */
  L: number;
  /** From 0 for sharp to 1 for frosted, and the blur of either in pixels. */
  N: number;
  sharp: number;
  fill: number;
  bend: number;
  /** The rim's gain and lift. */
  rim: number[];
  gloss: number;
}

const LEVELS = [0, 64, 128, 192, 255];
const WEIGHTS = [0.2126, 0.7152, 0.0722];

type Schemes = [light: Tone, dark: Tone];

const OPEN: Schemes = [
  { y: [200, 217, 232, 244, 253], k: 0.42 },
  { y: [26, 38, 50, 61, 70], k: 0.36 },
];
const THICK: Schemes = [
  { y: [236, 241, 246, 250, 254], k: 0.2 },
  { y: [35, 39, 44, 48, 52], k: 0.16 },
];
/** Bars hold icons and little text, so they may show more. */
const CLEAR: Schemes = [
  { y: [168, 194, 219, 239, 254], k: 0.6 },
  { y: [28, 45, 62, 78, 90], k: 0.5 },
];

/** Each pair runs from the clearest to the most tinted. */
const KINDS: Record<LensKind, { clear: Schemes; frost: number[]; sharp: number; fill: number[]; bend: number[] }> = {
  panel: { clear: OPEN, frost: [0.5, 1], sharp: 2, fill: [8, 12], bend: [1, 0.6] },
  sheet: { clear: OPEN, frost: [0.8, 1], sharp: 4, fill: [16, 22], bend: [1, 0.5] },
  dock: { clear: OPEN, frost: [0.5, 1], sharp: 2, fill: [7, 11], bend: [1, 0.6] },
  pill: { clear: CLEAR, frost: [0.25, 1], sharp: 1, fill: [6, 9], bend: [1, 0.7] },
  tint: { clear: CLEAR, frost: [1, 1], sharp: 2, fill: [3, 3], bend: [1, 1] },
};

const inputs = { clarity: 0.3, frost: 0, still: false };
const known = new Map<string, ToneParams>();

export function setToneInputs(changed: Partial<typeof inputs>): void {
  Object.assign(inputs, changed);
  known.clear();
}

export const isDarkScheme = (): boolean => matchMedia('(prefers-color-scheme: dark)').matches;

function alongStops(stops: number[], at: number): number {
  const place = clamp(at) * (stops.length - 1);
  return mix(stops[Math.floor(place)]!, stops[Math.ceil(place)]!, place % 1);
}

export const mixLists = (from: number[], to: number[], share: number): number[] =>
  from.map((value, at) => mix(value, to[at]!, share));

export const mixTones = (from: Tone, to: Tone, share: number): Tone => ({
  y: mixLists(from.y, to.y, share),
  k: mix(from.k, to.k, share),
});

function toneParams(kind: LensKind, dark: boolean): ToneParams {
  const { clear, frost, sharp, fill, bend } = KINDS[kind];
  const [c, h] = [inputs.clarity, kind === 'tint' ? 0 : clamp(inputs.frost)];
  const thick = THICK[Number(dark)]!;
  const N = alongStops(frost, c);
  return {
    tone: mixTones(mixTones(clear[Number(dark)]!, thick, c), thick, h),
    L: alongStops([0.675, 0.7875, 0.9, 0.9, 0.9], c),
    N: mix(N, Math.max(N, 0.4), h),
    sharp: mix(sharp, 6, h),
    fill: alongStops(fill, c),
    bend: inputs.still ? 0 : alongStops(bend, c) * mix(1, 0.65, h),
    rim: mixLists([1.15, 0.45], dark ? [1.1, 0.28] : [1, 0.5], clamp((c - 0.4) / 0.6)),
    gloss: 1 - h,
  };
}

export function lensToneParams(kind: LensKind, dark: boolean): ToneParams {
  const key = `${kind}${dark}`;
  if (!known.has(key)) known.set(key, toneParams(kind, dark));
  return known.get(key)!;
}

export const blurOf = ({ sharp, N, fill }: ToneParams): number => mix(sharp, fill, N);

/** The straight line that fits a tone curve best. */
export function lineOf({ y }: Tone): { slope: number; intercept: number } {
  const mean = (values: number[]) => values.reduce((sum, value) => sum + value) / values.length;
  const [meanX, meanY] = [mean(LEVELS), mean(y)];
  const slope = mean(LEVELS.map((x, at) => (x - meanX) * (y[at]! - meanY))) / mean(LEVELS.map((x) => (x - meanX) ** 2));
  return { slope, intercept: (meanY - slope * meanX) / 255 };
}

/** Rows that weigh the brightness by `bright`, keep `own` of their channel, and end in `last`. */
const colourRows = (row: (channel: number) => { bright: number; own: number; last: number[] }) =>
  [0, 1, 2]
    .flatMap((channel) => {
      const { bright, own, last } = row(channel);
      return [...WEIGHTS.map((weight, at) => bright * weight + (at === channel ? own : 0)), ...last];
    })
    .map((value) => value.toFixed(4))
    .join(' ');

/** Opaque: a blur thins out towards the edge, and would let the sharp backdrop through there. */
export function liteToneMatrix(tone: Tone): string {
  const { slope, intercept } = lineOf(tone);
  return `${colourRows(() => ({ bright: slope - tone.k, own: tone.k, last: [0, intercept] }))} 0 0 0 0 1`;
}

export const saturationMatrix = (by: number): string =>
  `${colourRows(() => ({ bright: 1 - by, own: by, last: [0, 0] }))} 0 0 0 0 1`;

const luminance = (colour: number[]) =>
  colour.reduce(
    (sum, value, at) => sum + WEIGHTS[at]! * (value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4),
    0,
  );

export function contrast(one: number[], other: number[]): number {
  const ratio = (luminance(one) + 0.05) / (luminance(other) + 0.05);
  return Math.max(ratio, 1 / ratio);
}

/** Lays the backdrop's brightness on a ramp of the tint. `spec` is the tint, the text's colour, a strength and the least contrast. */
export function tintMatrix(spec: string, dark: boolean): string {
  const numbers = spec.split(' ').map(Number);
  const [text, [strength = 1, least = 1]] = [numbers.slice(3, 6), numbers.slice(6)];
  let tint = numbers.slice(0, 3);
  for (let step = 0; step < 60 && contrast(tint, text) < least; step++)
    tint = tint.map((value) => mix(value, luminance(text) > 0.4 ? 0 : 1, 0.03));

  const warmer = [1, 0.8, 0.6, 0.4, 0.2].map((p) => [0.2, 0.09, -0.04].map((by, at) => clamp(tint[at]! + p * by)));
  const lightEnd = (dark && warmer.find((end) => contrast(end, text) >= least)) || tint;
  const darkEnd = dark ? tint : tint.map((value) => Math.max(0, value - 0.16 - (1 - strength) * 0.12));
  const own = 0.05 + (1 - strength) * 0.12;
  const rows = colourRows((channel) => {
    const [high, low] = [lightEnd[channel]!, darkEnd[channel]!];
    return { bright: high - low - own, own, last: [low - high, high] };
  });
  return `${rows} 0 0 0 0 1`;
}
