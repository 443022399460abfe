import {
  type ChartKind,
  type ChartSeries,
  type ExprField,
  evalWidgetSourceOr,
  type NodeOf,
  numberOf,
  parseWidgetSource,
  type Recurrence,
  sampleWidgetExpr,
  WIDGET_LIMITS,
  type WidgetBudget,
  type WidgetEnv,
} from '@lumivane/ai/widgets';
import { clamp, fieldColor, fieldNumber, isShown, type Scope, widgetColor } from '../scope/fields.ts';

type ChartNode = NodeOf<'chart'>;

/**
 * Two lists in place of pairs, which a dragged slider would make by the ten thousand. On a category axis x is the
 * category's number. A y that is not finite is a gap.
 */
export interface Points {
  xs: number[];
  ys: number[];
}

export interface Series extends Points {
  /** Its place in the specification. */
  index: number;
  name: string;
  kind: ChartKind;
  color: string;
  dash: boolean;
  /** Its points are given or are steps of a recurrence, not samples of a curve. */
  discrete: boolean;
}

const MOST_RECURRENCE_VARIABLES = 8;
const DEFAULT_INTERVALS = 200;
/** Drawing a point costs the page far more than computing it. */
const STEPS_PER_POINT = 20;

const evaluated = (field: ExprField | undefined, vars: WidgetEnv, budget: WidgetBudget) =>
  numberOf(evalWidgetSourceOr(field ?? Number.NaN, vars, budget, Number.NaN));

/** Appends the n + 1 points of a recurrence. */
export function recurPoints(recur: Recurrence, env: WidgetEnv, budget: WidgetBudget, { xs, ys }: Points): void {
  const vars = new Map(env).set('k', 0);
  const steps = clamp(Math.round(evaluated(recur.n, env, budget)) || 0, 0, WIDGET_LIMITS.seriesPoints - 1);
  const names = Object.keys(recur.init).slice(0, MOST_RECURRENCE_VARIABLES);
  for (const name of names) vars.set(name, evaluated(recur.init[name], vars, budget));
  const changing = names.filter((name) => Object.hasOwn(recur.next, name));
  for (let k = 0; ; k++) {
    vars.set('k', k);
    xs.push(recur.x === undefined ? k : evaluated(recur.x, vars, budget));
    ys.push(evaluated(recur.y, vars, budget));
    if (k === steps) return;
    const next = changing.map((name) => evaluated(recur.next[name], vars, budget));
    for (const [at, name] of changing.entries()) vars.set(name, next[at]!);
  }
}

function samplePoints(scope: Scope, { expr, domain }: ChartSeries, kind: ChartKind, points: Points): void {
  const from = fieldNumber(scope, domain?.from);
  const span = fieldNumber(scope, domain?.to) - from;
  if (!Number.isFinite(span)) return;
  const given = fieldNumber(scope, domain?.step);
  const step = given > 0 ? given : kind === 'bar' ? 1 : span / DEFAULT_INTERVALS || 1;
  const count = Math.min(WIDGET_LIMITS.seriesPoints, Math.floor(span / step + 1e-9) + 1);
  for (let at = 0; at < count; at++) points.xs.push(from + at * step);
  points.ys = sampleWidgetExpr(parseWidgetSource(String(expr)), scope.vars, points.xs, scope.budget);
}

/**
 * The names of all series in the order in which they first appear; a bare value has the name in its place. None for a
 * numeric axis. Points that have names could not be placed on one, so they need not ask for categories.
 */
export function categoriesOf({ series, x }: ChartNode): string[] | undefined {
  const data = series.map((one) => one.data ?? []);
  const isNamed = data.flat().some((point) => typeof point === 'object' && Number.isNaN(Number(point[0])));
  if (x?.type !== 'category' && !(isNamed && series.every((one) => one.data))) return undefined;
  const names = [...new Set(data.flat().flatMap((point) => (typeof point === 'object' ? String(point[0]) : [])))];
  const longest = Math.max(...data.map((points) => points.length));
  while (names.length < longest) names.push(String(names.length + 1));
  return names;
}

/** The series that are to be shown, with their points. */
export function seriesOf(scope: Scope, chart: ChartNode, categories?: string[]): Series[] {
  const places = categories && new Map(categories.map((name, place) => [name, place] as const).reverse());
  return chart.series.flatMap((series, index) => {
    if (!isShown(scope, series)) return [];
    const { name, data, recur, dash = false, kind = chart.kind ?? 'line' } = series;
    const points: Points = { xs: [], ys: [] };
    if (recur) recurPoints(recur, scope.vars, scope.budget, points);
    else if (!data) samplePoints(scope, series, kind, points);
    for (const [at, point] of data?.entries() ?? []) {
      const [x, y] = typeof point === 'object' ? point : [undefined, point];
      points.xs.push(x === undefined ? at : (places?.get(String(x)) ?? Number(x)));
      points.ys.push(y ?? Number.NaN);
    }
    scope.budget.tick(points.xs.length * STEPS_PER_POINT);
    const color = fieldColor(scope, series.color, widgetColor(index + 1));
    return { index, name, kind, color, dash, discrete: Boolean(data ?? recur), ...points };
  });
}
