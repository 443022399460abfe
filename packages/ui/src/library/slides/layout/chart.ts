/*
 * Draws a parsed chart as one HTML frame with a title, an inline SVG and a legend, or as a table
 * of numbers for plot types it has no drawing for. The entry point settles letter size, colours
 * and remaining height, then passes that canvas to the round or the axes drawing. On axes, values
 * become stacked spans, spans become a tick scale, and both are turned into shares from 0 to 1
 * before one mapping places them in points. Series are numbered in the same order for marks and
 * legend, which keeps their colours in step.
 */
import { escapeHtml } from '../../../kit/typeset/index.ts';
import { type Chart, chartText, formatValue, type Plot, type Series } from '../deck/chart-data.ts';
import { arc, onEllipse, path } from '../geometry/paths.ts';
import { pptxColor, schemeColor } from '../style/color.ts';
import type { Theme } from '../style/theme.ts';
import { chartTable } from '../text/tables.ts';
import { attribute, child, children, descendant, flagOf, type Maybe, numberOf, rounded } from '../xml/xml.ts';
import type { Box } from './boxes.ts';
import { type Context, EMU_PER_POINT, styleOf } from './context.ts';
import { pptxFillCss } from './fills.ts';

/** The room for the plot and the size of its letters, in points. */
interface Canvas {
  w: number;
  h: number;
  size: number;
  theme: Theme;
}

const ROUND = ['pie', 'doughnut', 'ofPie'];
const ON_AXES = ['bar', 'line', 'area', 'scatter', 'bubble'];

const setting = (parent: Maybe, ...names: string[]) => attribute(child(parent, ...names), 'val');
/**
 * Adds up sizes without their signs and counts NaN as 0, so one missing number can't spoil a
 * total.
 */
const sum = (values: number[]): number => values.reduce((whole, value) => whole + (Math.abs(value) || 0), 0);
/**
 * An estimate, as nothing is measured here: signs above U+2E80 count as a full letter size, others
 * as 0.55 of it. Two Latin letters at size 10 come to 11 points.
 */
const textWidth = (text: string, size: number): number =>
  size * sum([...text].map((sign) => (sign > '\u2e80' ? 1 : 0.55)));

const label = (text: string, x: number, y: number, anchor = 'middle'): string =>
  `<text x="${rounded(x)}" y="${rounded(y)}" dy="0.35em" text-anchor="${anchor}" fill="currentColor">${escapeHtml(text)}</text>`;

/**
 * Tries the holder's solid fill, then the first stop of its gradient, then its line colour.
 * Without these the six accents take turns by index: index 7 gives accent2, with 0.6 instead of 1
 * as the last argument since the first round is used up.
 */
function colorOf(holder: Maybe, index: number, theme: Theme): string {
  const spPr = child(holder, 'spPr');
  const own = child(spPr, 'solidFill') ?? child(spPr, 'gradFill', 'gsLst', 'gs') ?? child(spPr, 'ln', 'solidFill');
  return pptxColor(own, theme) ?? schemeColor(`accent${(index % 6) + 1}`, theme, index < 6 ? 1 : 0.6);
}

/**
 * Points are found by their "idx" value and not by their place in the list, which may name just
 * some of the points.
 */
const pointOf = ({ element }: Series, index: number): Maybe =>
  children(element, 'dPt').find((point) => setting(point, 'idx') === String(index));

/**
 * A series with label settings of its own hides those of the plot entirely: a flag missing there
 * counts as off, even if the plot sets it.
 */
const shows = (plot: Plot, { element }: Series, what: string): boolean =>
  flagOf(child(child(element, 'dLbls') ?? child(plot.element, 'dLbls'), what), 'val') === true;

/**
 * Draws the first series alone. Slices follow each other through the running start angle, so they
 * must be made in order.
 */
function roundHtml(plot: Plot, categories: string[], { w, h, theme }: Canvas): string {
  const [series] = plot.series;
  if (!series) return '';
  // A total of 0 becomes 1, so that a series of zeros gives empty slices and no division by zero.
  const [cx, cy, r, whole] = [w / 2, h / 2, 0.46 * Math.min(w, h), sum(series.values) || 1];
  const hole = plot.type === 'doughnut' ? r / 2 : 0;
  let start = -90;
  // Collected apart and appended after the slices, since a later slice would otherwise paint over
  // an earlier label.
  let labels = '';
  const slices = series.values.map((value, index) => {
    // Negative values take room by their size. Values 1 and 3 give sweeps of 90 and 270 degrees.
    const sweep = (360 * (Math.abs(value) || 0)) / whole;
    if (sweep === 0) return '';
    const [[x0, y0], [x1, y1]] = [onEllipse(r, r, start), onEllipse(hole, hole, start + sweep)];
    const [x, y] = onEllipse(0.72 * r, 0.72 * r, start + sweep / 2);
    // The outline runs along the outer arc, steps in to the hole's edge at the far end and returns
    // along the inner arc with the opposite sweep. For a pie the hole's radius is 0, so the inner
    // arc shrinks to the centre.
    const d =
      path`M${cx + x0} ${cy + y0}` +
      arc(cx, cy, r, r, start, sweep) +
      path`L${cx + x1} ${cy + y1}` +
      arc(cx, cy, hole, hole, start + sweep, -sweep);
    const said = [
      shows(plot, series, 'showCatName') && categories[index],
      shows(plot, series, 'showVal') && formatValue(value, series.format),
      shows(plot, series, 'showPercent') && `${Math.round(sweep / 3.6)}%`,
    ].filter(Boolean);
    if (said.length > 0) labels += label(said.join(' '), cx + x, cy + y);
    start += sweep;
    return `<path d="${d}Z" fill="${colorOf(pointOf(series, index), index, theme)}" stroke="white"/>`;
  });
  return slices.join('') + labels;
}

/** Round marks of an axis that spans the values and zero, unless the chart names its ends. */
function ticksFor(values: number[], axis: Maybe): { min: number; max: number; ticks: number[] } {
  const finite = values.filter(Number.isFinite);
  const [least, most] = ['min', 'max'].map((name) => numberOf(child(axis, 'scaling', name), 'val'));
  // Starting from 0 keeps zero in the range, and an empty list gives 0 to 0.
  const low = least ?? finite.reduce((one, other) => Math.min(one, other), 0);
  const high = most ?? finite.reduce((one, other) => Math.max(one, other), low);
  // Aims at about eight steps, then rounds the step up to 1, 2, 5 or 10 times a power of ten. For
  // values up to 42 the rough step is 5.25, the step 10 and the axis ends at 50.
  const rough = (high > low ? high - low : 1) / 8;
  const power = 10 ** Math.floor(Math.log10(rough));
  const step = power * ([1, 2, 5].find((factor) => factor * power >= rough) ?? 10);
  const min = least ?? Math.floor(low / step) * step;
  // At least one step above the minimum, even if the chart names a lower end, because shares are
  // later divided by max - min.
  const max = Math.max(min + step, most ?? Math.ceil(high / step) * step);
  // The tiny addition absorbs floating-point error: 0.3 / 0.1 falls just below 3 and would lose
  // its last tick. NaN gives no ticks.
  const count = Math.min(20, Math.floor((max - min) / step + 1e-9) + 1) || 0;
  return { min, max, ticks: Array.from({ length: count }, (_, index) => min + index * step) };
}

/** From where to where each value of each series reaches, on top of the others when they are stacked. */
function spansOf({ element, series }: Plot): [from: number, to: number][][] {
  const grouping = setting(element, 'grouping') ?? '';
  // Running totals by category index, shared by the series, so the order of the series is the
  // order of the stack.
  const [above, below]: [number[], number[]] = [[], []];
  return series.map(({ values }) =>
    values.map((value, index) => {
      // A NaN leaves before it reaches the totals, so the series stacked after it still get finite
      // spans.
      if (!/stacked/i.test(grouping) || Number.isNaN(value)) return [0, value];
      // In percent stacks a value becomes its part of the category's total size: 30 beside 10
      // turns into 0.75 and 0.25.
      const share =
        grouping === 'percentStacked' ? value / (sum(series.map((one) => one.values[index] ?? 0)) || 1) : value;
      // Positive and negative values pile up separately from zero. The values 3, -2 and 4 reach
      // from 0 to 3, 0 to -2 and 3 to 7.
      const stack = value < 0 ? below : above;
      const from = stack[index] ?? 0;
      stack[index] = from + share;
      return [from, from + share];
    }),
  );
}

function axesHtml({ element, plots, categories }: Chart, { w, h, size, theme }: Canvas): string {
  const first = plots[0]!;
  const axes = children(child(element, 'plotArea')).filter(({ localName }) => localName.endsWith('Ax'));
  // A plot lists its axes by id: index 0 is used for the categories and index 1 for the values.
  const axisOf = (plot: Plot, index: number) =>
    axes.find((axis) => setting(axis, 'axId') === attribute(children(plot.element, 'axId')[index], 'val'));
  const scaleOf = (plot: Plot) => {
    // Plots on the same value axis are scaled over all their spans together, so their marks can be
    // compared and match the one row of labels.
    const sharing = plots.filter((other) => axisOf(other, 1) === axisOf(plot, 1));
    const format = setting(plot.element, 'grouping') === 'percentStacked' ? '%' : (plot.series[0]?.format ?? '');
    const scale = ticksFor(sharing.flatMap(spansOf).flat(2), axisOf(plot, 1));
    return { ...scale, labels: scale.ticks.map((tick) => formatValue(tick, format)) };
  };
  const main = scaleOf(first);
  const other = plots.find((plot) => axisOf(plot, 1) !== axisOf(first, 1));
  const second = other && scaleOf(other);
  const isSideways = setting(first.element, 'barDir') === 'bar';
  const isReversed = setting(axisOf(first, 0), 'scaling', 'orientation') === 'maxMin';
  const across =
    first.series[0]?.across &&
    ticksFor(
      first.series.flatMap((one) => one.across ?? []),
      axisOf(first, 0),
    );
  // No column of labels takes more than a third of the width. The 0 covers an empty list, for
  // which Math.max would give -Infinity.
  const widest = (texts: string[]) => Math.min(w / 3, Math.max(0, ...texts.map((text) => textWidth(text, size))));
  const [belowTitle, besideTitle] = (isSideways ? [1, 0] : [0, 1]).map((index) =>
    chartText(child(axisOf(first, index), 'title')),
  );
  const left = widest(isSideways ? categories : main.labels) + size * (besideTitle ? 2.5 : 1);
  const [right, top, bottom] = [w - size * 1.5 - widest(second?.labels ?? []), size, h - size * (belowTitle ? 3.5 : 2)];
  /** From a share along the categories and a share along the values to a point. */
  const at = (along: number, up: number): [number, number] => {
    // Reversal affects the categories alone. Sideways bars swap the two directions, and the height
    // is taken from the bottom because y grows downwards in SVG.
    const place = isReversed ? 1 - along : along;
    const [x, y] = isSideways ? [up, place] : [place, up];
    return [left + x * (right - left), bottom - y * (bottom - top)];
  };
  // Clamped, so a value beyond an end that the chart names stops at the plot's edge. NaN passes
  // through.
  const shareOf = ({ min, max }: { min: number; max: number }, value: number) =>
    Math.min(1, Math.max(0, (value - min) / (max - min)));
  const edgeLabel = (text: string, [x, y]: [number, number], isBelow: boolean) =>
    isBelow ? label(text, x, bottom + size) : label(text, left - size / 2, y, 'end');

  const grid = main.ticks.map((tick, index) => {
    const [from, to] = [at(0, shareOf(main, tick)), at(1, shareOf(main, tick))];
    const line = `<path d="${path`M${from[0]} ${from[1]}L${to[0]} ${to[1]}`}" stroke="currentColor" stroke-opacity="0.2"/>`;
    return line + edgeLabel(main.labels[index]!, from, isSideways);
  });
  const secondLabels = second?.ticks.map((tick, index) =>
    label(second.labels[index]!, right + size / 2, at(0, shareOf(second, tick))[1], 'start'),
  );
  const needed = categories.length * (isSideways ? size * 1.2 : widest(categories) + size / 2);
  // Names are thinned out when they don't fit: 600 points needed in a room of 250 gives 3, so
  // names 0, 3, 6 and so on are written.
  const every = Math.ceil(needed / Math.max(1, isSideways ? bottom - top : right - left));
  const names = across
    ? across.ticks.map((tick) => edgeLabel(formatValue(tick, ''), at(shareOf(across, tick), 0), true))
    : categories.map((name, index) =>
        index % every ? '' : edgeLabel(name, at((index + 0.5) / categories.length, 0), !isSideways),
      );

  const all = plots.flatMap((plot) => plot.series);
  let values = '';
  const marks = plots.flatMap((plot) => {
    const scale = scaleOf(plot);
    const isStacked = /stacked/i.test(setting(plot.element, 'grouping') ?? '');
    const lanes = isStacked ? 1 : plot.series.length;
    // The gap is a percentage of one bar's width. Four categories with two series and a gap of 150
    // give 0.25 / 3.5, about 0.071 of the width for each bar.
    const barWidth = 1 / categories.length / (lanes + Number(setting(plot.element, 'gapWidth') ?? 150) / 100);
    return spansOf(plot).map((spans, lane) => {
      const series = plot.series[lane]!;
      const color = colorOf(series.element, all.indexOf(series), theme);
      // Centres the bars side by side on their category: two lanes move by minus and plus half a
      // bar.
      const shift = plot.type === 'bar' && !isStacked ? (lane - (lanes - 1) / 2) * barWidth : 0;
      const dots = spans.flatMap(([from, to], index) => {
        const along = across
          ? shareOf(across, series.across?.[index] ?? index + 1)
          : (index + 0.5) / categories.length + shift;
        // Dropped points leave gaps in the list, so each dot carries its original index for
        // finding its value and its own colour.
        return Number.isFinite(to + along) ? { index, along, from: shareOf(scale, from), to: shareOf(scale, to) } : [];
      });
      for (const { index, along, from, to } of shows(plot, series, 'showVal') ? dots : []) {
        const [x, y] = at(along, isStacked ? (from + to) / 2 : to);
        const text = formatValue(series.values[index]!, series.format);
        values += isStacked
          ? label(text, x, y)
          : isSideways
            ? label(text, x + size / 3, y, 'start')
            : label(text, x, y - size * 0.8);
      }
      // Coordinate pairs that follow the first one after M are read by SVG as straight lines.
      const through = (points: number[][]) => `M${points.flat().map(rounded).join(' ')}`;
      if (plot.type === 'bar')
        return dots
          .map(({ index, along, from, to }) => {
            const [near, far] = [along - barWidth / 2, along + barWidth / 2];
            const point = pointOf(series, index);
            return `<path d="${through([at(near, from), at(near, to), at(far, to), at(far, from)])}Z" fill="${point ? colorOf(point, index, theme) : color}"/>`;
          })
          .join('');
      const tops = dots.map(({ along, to }) => at(along, to));
      if (tops.length === 0) return '';
      // Goes forward along the tops and back along the bases, so a stacked area rests on the one
      // below it.
      if (plot.type === 'area')
        return `<path d="${through([...tops, ...dots.map(({ along, from }) => at(along, from)).reverse()])}Z" fill="${color}"/>`;
      const hasLine = plot.type !== 'bubble' && !child(series.element, 'spPr', 'ln', 'noFill');
      const hasMarkers = setting(series.element, 'marker', 'symbol') !== 'none';
      const markers = hasMarkers
        ? tops.map(([x, y]) => `<circle cx="${rounded(x)}" cy="${rounded(y)}" r="3" fill="${color}"/>`)
        : [];
      return (
        (hasLine ? `<path d="${through(tops)}" fill="none" stroke="${color}" stroke-width="2.25"/>` : '') +
        markers.join('')
      );
    });
  });
  const titles = [
    belowTitle && label(belowTitle, (left + right) / 2, h - size),
    besideTitle && `<g transform="rotate(-90)">${label(besideTitle, -(top + bottom) / 2, size)}</g>`,
  ];
  const ground = pptxColor(child(element, 'plotArea', 'spPr', 'solidFill'), theme) ?? 'none';
  const area = `<path d="${path`M${left} ${top}H${right}V${bottom}H${left}Z`}" fill="${ground}"/>`;
  // SVG paints in this order, so value labels stay above the marks and marks above the grid.
  return [area, ...grid, ...(secondLabels ?? []), ...names, ...marks, values, ...titles].join('');
}

/** A chart in its frame: drawn when it is of a usual type, else the table of its numbers. */
export function chartHtml(chart: Chart, box: Box, context: Context): string {
  const { theme, pt } = context;
  const [w, h] = [box.w / EMU_PER_POINT, box.h / EMU_PER_POINT];
  const space = chart.element.parentElement;
  const letters = descendant(child(space, 'txPr'), 'defRPr');
  // Letter sizes are stored in hundredths of a point. The limit shrinks with the height but not
  // below 6: a chart 160 points high holds 12-point text to 10.
  const size = Math.min((numberOf(letters, 'sz') ?? 1200) / 100, Math.max(6, h / 16));
  const color = pptxColor(child(letters, 'solidFill'), theme);
  const style = styleOf(
    `font-size:${pt(size)}`,
    color && `color:${color}`,
    pptxFillCss(child(space, 'spPr'), undefined, context),
  );
  const frame = (content: string) => `<div class="pptx-chart" style="${style}">${content}</div>`;
  const first = chart.plots[0]!;
  const isRound = ROUND.includes(first.type);
  if (!isRound && !chart.plots.every(({ type }) => ON_AXES.includes(type))) return frame(chartTable(chart));

  // These must keep the order in which the drawing numbers its colours: points for round charts,
  // series through all plots for the others.
  const keys = isRound
    ? chart.categories.map((name, index) => ({ name, holder: first.series[0] && pointOf(first.series[0], index) }))
    : chart.plots.flatMap((plot) => plot.series).map(({ name, element }) => ({ name, holder: element }));
  const legend = child(chart.element, 'legend')
    ? keys.map(
        ({ name, holder }, index) => `<div style="--key:${colorOf(holder, index, theme)}">${escapeHtml(name)}</div>`,
      )
    : [];
  // Title and legend take their lines from the height first. At 200 points with size 12, both
  // together leave 147.2 for the drawing.
  const canvas = { w, h: Math.max(1, h - size * ((chart.title ? 2.4 : 0) + (legend.length > 0 ? 2 : 0))), size, theme };
  const plot = isRound ? roundHtml(first, chart.categories, canvas) : axesHtml(chart, canvas);
  const title = chart.title && `<p>${escapeHtml(chart.title)}</p>`;
  const svg = `<svg viewBox="0 0 ${rounded(canvas.w)} ${rounded(canvas.h)}" font-size="${rounded(size)}">${plot}</svg>`;
  return frame(`${title}${svg}<div class="pptx-legend">${legend.join('')}</div>`);
}
