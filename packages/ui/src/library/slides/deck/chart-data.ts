import { type Entries, type Relationships, readPart } from '../xml/parts.ts';
import { attribute, child, children, descendant, type Maybe, numberOf, relationshipId } from '../xml/xml.ts';
import { plainText } from './content.ts';

export interface Series {
  element: Element;
  name: string;
  /** A gap is not a number. */
  values: number[];
  /** Where the points of a scatter chart lie across. */
  across?: number[];
  /** The number format that the values had in their sheet. */
  format: string;
}

/** The series of one type, such as "bar"; a chart may combine several. */
export interface Plot {
  element: Element;
  type: string;
  series: Series[];
}

/** A chart as the deck remembers it: the sheet behind it is not opened. */
export interface Chart {
  element: Element;
  title: string;
  categories: string[];
  plots: Plot[];
}

const MOST_POINTS = 2000;

function points(source: Maybe): string[] {
  const found: string[] = [];
  for (const point of children(descendant(source, 'pt')?.parentElement, 'pt')) {
    const index = numberOf(point, 'idx') ?? found.length;
    if (index >= 0 && index < MOST_POINTS) found[index] = child(point, 'v')?.textContent ?? '';
  }
  return Array.from(found, (text) => text ?? '');
}

const numbers = (source: Maybe): number[] => points(source).map((text) => Number.parseFloat(text));
const formatOf = (source: Maybe): string => descendant(source, 'formatCode')?.textContent ?? '';

/** The text of a title or of a series' name. */
export const chartText = (holder: Maybe): string =>
  plainText(child(holder, 'tx', 'rich')) || (descendant(child(holder, 'tx'), 'v')?.textContent ?? '');

export const formatValue = (value: number, format: string): string =>
  format.includes('%') ? `${Number((value * 100).toFixed(2))}%` : String(Number(value.toPrecision(10)));

/** Sheets count days from the end of 1899. */
const dateOf = (day: number): string => new Date((day - 25_569) * 86_400_000).toJSON()?.slice(0, 10) ?? '';

function readSeries(element: Element): Series {
  const values = child(element, 'val') ?? child(element, 'yVal');
  const across = child(element, 'xVal') && numbers(child(element, 'xVal'));
  return { element, name: chartText(element), values: numbers(values), across, format: formatOf(values) };
}

/** The chart that a graphic frame shows. */
export function readChart(entries: Entries, rels: Relationships, frame: Element): Chart | undefined {
  const path = rels.get(relationshipId(descendant(frame, 'chart'), 'id'))?.target;
  const element = child(readPart(entries, path)?.root, 'chart');
  const plots = children(child(element, 'plotArea'))
    .filter(({ localName }) => localName.endsWith('Chart'))
    .map((plot) => ({
      element: plot,
      type: plot.localName.replace(/(?:3D)?Chart$/, ''),
      series: children(plot, 'ser').map(readSeries),
    }));
  const series = plots.flatMap((plot) => plot.series);
  if (!element || !series[0]) return undefined;
  const source = child(series[0].element, 'cat') ?? child(series[0].element, 'xVal');
  const named = points(source).map((text) =>
    /yy/i.test(formatOf(source)) && Number(text) ? dateOf(Number(text)) : text,
  );
  const length = Math.max(...series.map(({ values }) => values.length));
  const heading = child(element, 'title');
  // A chart of one series is titled by it, unless that title was deleted.
  const isNamedBySeries =
    series.length === 1 && (heading || attribute(child(element, 'autoTitleDeleted'), 'val') === '0');
  return {
    element,
    title: chartText(heading) || (isNamedBySeries ? series[0].name : ''),
    categories: Array.from({ length }, (_, index) => named[index] ?? String(index + 1)),
    plots,
  };
}
