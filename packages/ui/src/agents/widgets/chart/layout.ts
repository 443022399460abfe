import { formatWidgetValue } from '@lumivane/ai/widgets';
import { type AxisRange, axisScale, type Scale } from './scale.ts';
import type { Series } from './series.ts';

export interface Axis extends Pick<AxisRange, 'min' | 'max' | 'log'> {
  label: string;
  format?: string;
  ticks?: AxisRange['ticks'];
}

/** A coordinate that the mark does not have is NaN. */
export interface Mark {
  x: number;
  y: number;
  label: string;
}

export interface PlotContent {
  series: Series[];
  categories?: string[];
  x: Axis;
  y: Axis;
  marks: Mark[];
  stack: boolean;
  height: number;
}

export interface Layer extends Series {
  /** For each point, what it stands on; absent where that is the axis. */
  bases?: number[];
}

export interface Tick {
  at: number;
  label: string;
}

/** Pixels are counted from the top left corner of the area inside the axes. */
export interface PlotLayout {
  left: number;
  top: number;
  width: number;
  height: number;
  layers: Layer[];
  /** The width that the bars at one x share. */
  band: number;
  xTicks: Tick[];
  yTicks: Tick[];
  toX: (x: number) => number;
  toY: (y: number) => number;
}

const TICK_GAP = 10;
/** The browser fails to draw a path that reaches very far out. */
const FARTHEST = 100_000;

/** Each kind has its own pile, upwards and downwards. Dots are never piled. */
function stacked(series: Series[]): Layer[] {
  const piles = new Map<string, Map<number, number>>();
  return series.map((one) => {
    if (one.kind === 'scatter') return one;
    const [down, up] = ['-', '+'].map(
      (sign) => piles.get(sign + one.kind) ?? piles.set(sign + one.kind, new Map()).get(sign + one.kind)!,
    );
    const bases = one.xs.map((x, at) => {
      const y = one.ys[at]!;
      const pile = y < 0 ? down! : up!;
      const base = pile.get(x) ?? 0;
      if (Number.isFinite(y)) pile.set(x, base + y);
      return base;
    });
    return { ...one, bases };
  });
}

class Extent {
  low = Number.POSITIVE_INFINITY;
  high = Number.NEGATIVE_INFINITY;
  whole = true;
  readonly #floor: number;

  constructor({ log }: Axis) {
    this.#floor = log ? 0 : Number.NEGATIVE_INFINITY;
  }

  add(value: number): void {
    if (!(value > this.#floor && value < Number.POSITIVE_INFINITY)) return;
    if (value < this.low) this.low = value;
    if (value > this.high) this.high = value;
    this.whole &&= Number.isInteger(value);
  }
}

function smallestGap(bars: Layer[]): number {
  const xs = Float64Array.from(new Set(bars.flatMap((bar) => bar.xs))).sort();
  let gap = Number.POSITIVE_INFINITY;
  for (let at = 1; at < xs.length; at++) if (xs[at]! - xs[at - 1]! < gap) gap = xs[at]! - xs[at - 1]!;
  return Number.isFinite(gap) ? gap : 1;
}

/** Halves are left out where all values are whole, or where the format would show them as their neighbours. */
function labelled({ ticks }: Scale, { format }: Axis, whole: boolean): Tick[] {
  const all = ticks.map((at) => ({ at, label: formatWidgetValue(at, format) }));
  const repeats = new Set(all.map(({ label }) => label)).size < all.length;
  const wholes = all.filter(({ at }) => Number.isInteger(at));
  return (whole || repeats) && wholes.length > 1 ? wholes : all;
}

export function layOutPlot(content: PlotContent, outerWidth: number, widthOf: (text: string) => number): PlotLayout {
  const { categories, x, y, marks } = content;
  const layers: Layer[] = content.stack ? stacked(content.series) : content.series;
  const [xs, ys] = [new Extent(x), new Extent(y)];
  for (const layer of layers) {
    if (layer.kind === 'bar' || layer.kind === 'area') ys.add(0);
    for (let at = 0; at < layer.xs.length; at++) {
      const place = layer.xs[at]!;
      xs.add(place);
      if (!(place < x.min || place > x.max)) ys.add(layer.ys[at]! + (layer.bases?.[at] ?? 0));
    }
  }
  const wholeXs = xs.whole;
  for (const mark of marks) {
    xs.add(mark.x);
    ys.add(mark.y);
  }

  const top = y.label ? 26 : 8;
  const height = content.height - top - (x.label ? 40 : 22);
  const yScale = axisScale({
    ...y,
    low: ys.low,
    high: ys.high,
    ticks: y.ticks ?? Math.min(5, Math.floor(height / 30)),
  });
  const yTicks = labelled(yScale, y, ys.whole);
  const left = Math.min(outerWidth / 3, Math.max(0, ...yTicks.map(({ label }) => widthOf(label))) + TICK_GAP);
  const width = Math.max(1, outerWidth - left - TICK_GAP);

  const bars = layers.filter(({ kind }) => kind === 'bar');
  const gap = categories ? 1 : bars.length > 0 && !x.log ? smallestGap(bars) : 0;
  const xScale = categories
    ? axisScale({ low: 0, high: 0, min: -0.5, max: categories.length - 0.5, log: false, ticks: [] })
    : axisScale({
        ...x,
        low: xs.low,
        high: xs.high,
        ticks: x.ticks ?? Math.max(3, Math.min(8, Math.floor(width / 70))),
      });
  // A bar at an end of a numeric axis needs room for its outer half.
  const gapShare = categories || gap === 0 ? 0 : Math.min(1, gap / (xScale.hi - xScale.lo));
  const near = (pixel: number) => Math.max(-FARTHEST, Math.min(FARTHEST, pixel));
  const toX = (value: number) => near(((xScale.share(value) + gapShare / 2) / (1 + gapShare)) * width);
  const toY = (value: number) => near((1 - yScale.share(value)) * height);
  const band = gap === 0 ? 8 : toX(xScale.lo + gap) - toX(xScale.lo);

  const placed = (ticks: Tick[], to: (value: number) => number) =>
    ticks.map(({ at, label }) => ({ at: to(at), label }));
  const xTicks = placed(categories?.map((label, at) => ({ at, label })) ?? labelled(xScale, x, wholeXs), toX);
  return {
    left,
    top,
    width,
    height,
    layers,
    band,
    toX,
    toY,
    xTicks: fitted(xTicks, width, Boolean(categories), widthOf),
    yTicks: placed(yTicks, toY),
  };
}

/** Names are cut to the room between them, as long as something is left; otherwise only every n-th label shows. */
function fitted(ticks: Tick[], width: number, areNames: boolean, widthOf: (text: string) => number): Tick[] {
  const room = ticks.length > 1 ? Math.abs(ticks[1]!.at - ticks[0]!.at) : width;
  const widest = Math.max(0, ...ticks.slice(0, 100).map(({ label }) => widthOf(label))) + 6;
  const every = Math.max(1, Math.ceil((areNames ? Math.min(widest, 36) : widest) / (room || 1)));
  return ticks
    .filter((_, index) => index % every === 0)
    .map(({ at, label }) => {
      const characters = [...label];
      const kept = Math.floor((characters.length * (room * every - 4)) / widthOf(label));
      return {
        at,
        label: kept < characters.length ? `${characters.slice(0, Math.max(1, kept - 1)).join('')}…` : label,
      };
    });
}
