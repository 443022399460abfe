import type { Layer, PlotLayout } from './layout.ts';

/** Path data is in tenths of a pixel, since whole numbers are written and parsed much faster. */
export const PATH_SCALE = 10;
const unit = (pixel: number) => Math.round(pixel * PATH_SCALE);

/** How far a point may lie off the line, in pixels, and still be left out. */
const TOLERANCE = 0.15;
const WIDEST_BAR = 56;

/** x and y by turns. */
type Run = Float64Array;

/** Kept from layer to layer, since a dragged slider would otherwise leave megabytes behind. */
let room = { tops: new Float64Array(), bottoms: new Float64Array() };

/** The stretches between gaps, in pixels. They hold until the next layer's. */
function runsOf({ xs, ys, bases }: Layer, { toX, toY }: PlotLayout, floor?: number): { tops: Run; bottoms: Run }[] {
  const size = xs.length * 2;
  if (room.tops.length < size) room = { tops: new Float64Array(size), bottoms: new Float64Array(size) };
  const { tops, bottoms } = room;
  const runs: { tops: Run; bottoms: Run }[] = [];
  let [begin, end] = [0, 0];
  const finish = () => {
    if (end > begin) runs.push({ tops: tops.subarray(begin, end), bottoms: bottoms.subarray(begin, end) });
    begin = end;
  };
  for (let at = 0; at < xs.length; at++) {
    const base = bases?.[at] ?? 0;
    const x = toX(xs[at]!);
    const y = toY(ys[at]! + base);
    if (!Number.isFinite(xs[at]! + ys[at]! + x + y)) finish();
    else {
      tops[end] = x;
      tops[end + 1] = y;
      if (floor !== undefined) {
        bottoms[end] = x;
        bottoms[end + 1] = base === 0 ? floor : toY(base) || 0;
      }
      end += 2;
    }
  }
  finish();
  return runs;
}

/** The corners of a run that can be seen (sleeve fitting): a dense curve keeps some dozens of its points. */
function corners(run: Run): string[] {
  const kept = [`${unit(run[0]!)},${unit(run[1]!)}`];
  let anchor = 0;
  let least = Number.NEGATIVE_INFINITY;
  let most = Number.POSITIVE_INFINITY;
  for (let at = 2; at < run.length; at += 2) {
    const slope = (run[at + 1]! - run[anchor + 1]!) / (run[at]! - run[anchor]!);
    const follows = run[at]! > run[at - 2]! && run[at - 2]! >= run[anchor]! && slope >= least && slope <= most;
    if (!follows && at - 2 > anchor) {
      anchor = at - 2;
      kept.push(`${unit(run[anchor]!)},${unit(run[anchor + 1]!)}`);
      least = Number.NEGATIVE_INFINITY;
      most = Number.POSITIVE_INFINITY;
    }
    const across = run[at]! - run[anchor]!;
    const rise = run[at + 1]! - run[anchor + 1]!;
    least = across > 0 ? Math.max(least, (rise - TOLERANCE) / across) : Number.POSITIVE_INFINITY;
    most = Math.min(most, (rise + TOLERANCE) / across);
  }
  kept.push(`${unit(run.at(-2)!)},${unit(run.at(-1)!)}`);
  return kept;
}

export interface LayerPaths {
  line?: string;
  area?: string;
  bars?: string;
  dots?: string;
}

/** `slot` is the place of a bar among the `slots` that stand side by side. */
export function layerPaths(layer: Layer, layout: PlotLayout, slot: number, slots: number): LayerPaths {
  const { kind, discrete, xs } = layer;
  const zero = layout.toY(0);
  const floor = kind === 'area' || kind === 'bar' ? Math.max(0, Math.min(layout.height, zero)) : undefined;
  const runs = runsOf(layer, layout, floor);
  const each = (draw: (x: number, y: number, bottom: number) => string, among = runs) => {
    let path = '';
    for (const { tops, bottoms } of among) {
      for (let at = 0; at < tops.length; at += 2) path += draw(tops[at]!, tops[at + 1]!, bottoms[at + 1]!);
    }
    return path;
  };
  const dot = (x: number, y: number) => `M${unit(x)},${unit(y)}h0`;
  if (kind === 'scatter') return { dots: each(dot) };
  if (kind === 'bar') {
    const share = Math.min(WIDEST_BAR, (layout.band * 0.76) / slots);
    const width = Math.max(1, share > 6 && slots > 1 ? share - 2 : share);
    const offset = (slot + 0.5 - slots / 2) * share - width / 2;
    return {
      bars: each((x, y, bottom) => `M${unit(x + offset)},${unit(y)}h${unit(width)}V${unit(bottom)}h${-unit(width)}z`),
    };
  }
  const lines = runs.map(({ tops }) => `M${corners(tops).join(' ')}`);
  const marked = discrete && xs.length <= layout.width / 8 ? runs : runs.filter(({ tops }) => tops.length === 2);
  return {
    line: lines.join(''),
    area:
      kind === 'area'
        ? runs.map(({ bottoms }, at) => `${lines[at]} ${corners(bottoms).reverse().join(' ')}z`).join('')
        : undefined,
    dots: each(dot, marked),
  };
}
