/*
 * Turns a chart node into the content of a plot and surrounds it with title, view tabs and legend.
 * `Chart` resolves the node's fields against the widget's scope; `Figure` holds the chosen view
 * and the hidden series, and gives `Plot` only the series that pass both. A view can bring its own
 * y axis, which then replaces the chart's.
 */
import type { NodeOf } from '@lumivane/ai/widgets';
import { useState } from 'react';
import { useWidget } from '../scope/context.ts';
import { clamp, fieldNumber, fieldText, type Scope } from '../scope/fields.ts';
import { WidgetSegments } from '../WidgetSegments.tsx';
import './chart.css';
import type { Axis, PlotContent } from './layout.ts';
import { Plot } from './Plot.tsx';
import { categoriesOf, seriesOf } from './series.ts';

type ChartNode = NodeOf<'chart'>;

const DEFAULT_HEIGHT = 240;

function axisOf(scope: Scope, { label, format, min, max, log = false, ticks }: NonNullable<ChartNode['x']> = {}): Axis {
  // A list without a finite number ends as undefined, the same as no ticks, which leaves the
  // choice to the layout. A count is held between 1 and 12.
  const listed = Array.isArray(ticks) ? ticks.filter(Number.isFinite).slice(0, 50) : undefined;
  return {
    label: fieldText(scope, label),
    format,
    min: fieldNumber(scope, min),
    max: fieldNumber(scope, max),
    log,
    ticks: typeof ticks === 'number' ? clamp(ticks, 1, 12) : listed?.length ? listed : undefined,
  };
}

interface FigureProps {
  title: string;
  legend?: boolean;
  views: { label: string; series: string[]; y?: Axis }[];
  content: PlotContent;
}

function Figure({ title, legend, views, content }: FigureProps) {
  const [selected, select] = useState(0);
  const [hidden, setHidden] = useState<number[]>([]);
  const view = views[selected];
  // Without views `view` is undefined, and every series is listed.
  const listed = content.series.filter(({ name }) => view?.series.includes(name) ?? true);
  const hasLegend = legend ?? listed.length > 1;
  // Hidden series count only while there is a legend, as nothing else could bring them back. They
  // are kept by `index`, so a series stays hidden across views.
  const isShown = ({ index }: { index: number }) => !hasLegend || !hidden.includes(index);
  const toggle = (index: number) =>
    setHidden(hidden.includes(index) ? hidden.filter((other) => other !== index) : [...hidden, index]);
  return (
    <figure className="gw-chart">
      {title && <figcaption>{title}</figcaption>}
      {views.length > 0 && (
        <WidgetSegments labels={views.map(({ label }) => label)} selected={selected} onSelect={select} />
      )}
      <Plot {...content} y={view?.y ?? content.y} series={listed.filter(isShown)} />
      {hasLegend && (
        <div className="gw-legend">
          {listed.map((series) => (
            <button
              key={series.index}
              type="button"
              aria-pressed={isShown(series)}
              onClick={() => toggle(series.index)}
            >
              <i className="gw-swatch" style={{ background: series.color }} />
              {series.name}
            </button>
          ))}
        </div>
      )}
    </figure>
  );
}

export function Chart({ node }: { node: ChartNode }) {
  const widget = useWidget();
  const { views = [], marks = [], stack = false, height = DEFAULT_HEIGHT } = node;
  // With categories an x is a position in this list, so the x axis below takes nothing but its
  // label from the node.
  const categories = categoriesOf(node);
  const markX = (x?: number | string) => {
    // Names come first: with the categories "Jan" and "Feb", a mark at "Feb" gets 1. Any other
    // plain string becomes NaN, which means no x; numbers and strings starting with "=" are
    // resolved as fields.
    const named = categories?.indexOf(String(x)) ?? -1;
    if (named >= 0) return named;
    return typeof x === 'string' && !x.startsWith('=') ? Number.NaN : fieldNumber(widget, x);
  };
  return (
    <Figure
      title={fieldText(widget, node.title)}
      legend={node.legend}
      views={views.map(({ label, series, y }) => ({
        label: fieldText(widget, label),
        series,
        y: y && axisOf(widget, y),
      }))}
      content={{
        ...{ categories, stack, height },
        series: seriesOf(widget, node, categories),
        x: axisOf(widget, categories ? { label: node.x?.label } : node.x),
        y: axisOf(widget, node.y),
        marks: marks.map(({ x, y, label }) => ({
          x: markX(x),
          y: fieldNumber(widget, y),
          label: fieldText(widget, label),
        })),
      }}
    />
  );
}
