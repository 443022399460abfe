/*
 * Holds the rules for a chart node, gathered in `CHART`. Rules return no verdict: they report
 * faults to the shared `WidgetCheck` under the path of the field, and mostly carry on, so one pass
 * can find several. A rule also receives the owner of the value, which is how series, views and
 * marks look back at the chart's axis and series. A series is judged in two steps, first its
 * common fields and then the one data source it uses.
 */
import { isRecord } from '@lumivane/core/formats';
import { mt } from '@lumivane/core/i18n';
import {
  CHART_KINDS,
  type ChartAxis,
  type ChartSeries,
  type NodeFields,
  type SeriesDomain,
  type ValueAxis,
  WIDGET_LIMITS,
} from '../language.ts';
import {
  anything,
  between,
  checkColorField,
  checkExprField,
  checkFields,
  checkListField,
  checkNumberField,
  expected,
  expectedObject,
  expression,
  type Fields,
  flag,
  format,
  isFormula,
  isName,
  must,
  object,
  oneOf,
  optional,
  type Rules,
  record,
  refuseOtherKeys,
  required,
  shown,
  text,
  type WidgetCheck,
} from './fields.ts';

const { seriesPoints } = WIDGET_LIMITS;

/**
 * Looks at the raw chart, whose `x` may be missing or malformed, hence the record test first.
 */
const isCategory = (chart: Fields): boolean => isRecord(chart.x) && chart.x.type === 'category';
const isSeriesName = (name: unknown): boolean => typeof name === 'string' && name.length > 0 && name.length <= 40;
const noAxisField = () => mt('坐标轴没有这个字段', 'axis has no such field');

/**
 * Shared by the chart's own axes and the axis of a view, so both take the same scale fields.
 */
const SCALE = { format, min: checkNumberField, max: checkNumberField, log: flag };

const axis = (type = anything) =>
  optional(record<ChartAxis>(expectedObject, { label: text(40), type, ...SCALE, ticks: anything }, noAxisField));

/**
 * Names a recurrence variable may not take. `k` is already in scope in the recurrence's
 * expressions, so a variable of that name would clash with it.
 */
const RESERVED_IN_RECUR = ['k', 'i', 'true', 'false', 'in', 'pi', 'e'];

/**
 * Start expressions may use `k` but not one another, since no other recurrence name is passed as
 * scope. An expression is checked even when its name is refused, so both faults show up together.
 */
function checkRecurStart(c: WidgetCheck, path: string, init: Fields): void {
  const names = Object.keys(init);
  if (names.length < 1 || names.length > 8) c.err(path, mt('递推变量 1–8 个', '1–8 recurrence variables'));
  for (const name of names) {
    if (!isName(name) || RESERVED_IN_RECUR.includes(name)) {
      c.err(`${path}.${name}`, mt('名字不合规（不能用 k / i / pi / e）', 'invalid name (not k / i / pi / e)'));
    } else if (c.known.has(name)) {
      c.err(`${path}.${name}`, mt('和 state / derive 里的变量重名', 'same name as a state / derive variable'));
    }
    checkExprField(c, `${path}.${name}`, init[name], ['k']);
  }
}

/**
 * Checks the recurrence in the order its scope is built: `init` supplies the names that `next`,
 * `x` and `y` may use. If `init` or `next` is no object, checking stops there, because later
 * messages would rest on a scope that does not exist.
 */
const checkRecur = object(expected('{ n, init, next, x?, y }'), (c, path, recur) => {
  const { n, init, next, x, y } = recur;
  refuseOtherKeys(c, path, recur, ['n', 'init', 'next', 'x', 'y'], () =>
    mt('recur 只有 n / init / next / x / y', 'recur only has n / init / next / x / y'),
  );
  checkFields(c, path, recur, { n: required(checkNumberField) });
  const most = seriesPoints - 1;
  // Judges a literal number only; the value of a formula is not known at this point.
  if (typeof n === 'number' && !(Number.isInteger(n) && n >= 1 && n <= most)) {
    c.err(`${path}.n`, mt(`应为 1–${most} 的整数`, `expected an integer 1–${most}`));
  }
  if (!isRecord(init)) {
    return c.err(`${path}.init`, mt('应为 { 名字: 初值表达式 }', 'expected { name: initial expression }'));
  }
  checkRecurStart(c, `${path}.init`, init);
  if (!isRecord(next)) {
    return c.err(`${path}.next`, mt('应为 { 名字: 下一步的表达式 }', 'expected { name: next-step expression }'));
  }
  // With `init: { a: 1, b: 2 }` the later expressions may use `a`, `b` and `k`.
  const scope = [...Object.keys(init), 'k'];
  for (const [name, value] of Object.entries(next)) {
    // `hasOwn` keeps inherited names such as `toString` from counting as declared.
    if (Object.hasOwn(init, name)) checkExprField(c, `${path}.next.${name}`, value, scope);
    else c.err(`${path}.next.${name}`, mt('init 里没有这个名字', 'not a name in init'));
  }
  if (x !== undefined) checkExprField(c, `${path}.x`, x, scope);
  if (y !== undefined) checkExprField(c, `${path}.y`, y, scope);
  else c.err(`${path}.y`, mt('缺少 y（每一步的点的纵坐标）', "missing y (the y of each step's point)"));
});

const DOMAIN: Rules<SeriesDomain> = {
  from: required(checkNumberField),
  to: required(checkNumberField),
  step: checkNumberField,
};

const checkDomain = object(
  () => mt('expr 要配 domain: { from, to, step }', 'expr needs domain: { from, to, step }'),
  (c, path, domain) => {
    checkFields(c, path, domain, DOMAIN);
    const { from, to, step } = domain;
    // The number of points can be worked out only from three literal numbers.
    if (typeof from !== 'number' || typeof to !== 'number' || typeof step !== 'number') return;
    // Tested before the division: a zero step would give no finite count, and a negative one could
    // give a small count that slips under the limit.
    if (step <= 0) c.err(`${path}.step`, mt('要大于 0', 'must be > 0'));
    else if ((to - from) / step + 1 > seriesPoints + 1e-9) {
      c.err(path, mt(`点太多（上限 ${seriesPoints}）`, `too many points (max ${seriesPoints})`));
    }
  },
);

/**
 * A bare value must be a number. In a pair, `y` may also be null, and `x` may be a number or a
 * string: `5`, `[1, null]` and `["May", 5]` pass, `null` and `[1]` do not.
 */
function isDataPoint(point: unknown): boolean {
  if (!Array.isArray(point)) return typeof point === 'number';
  const [x, y] = point;
  return (
    point.length === 2 && (typeof x === 'number' || typeof x === 'string') && (typeof y === 'number' || y === null)
  );
}

const checkData = checkListField(
  must(isDataPoint, () => mt('点应为 y、[x, y] 或 ["分类", y]', 'a point is y, [x, y] or ["category", y]')),
  0,
  seriesPoints,
);

/**
 * The four source fields are let through here so they count as known keys; `checkSeries` judges
 * them once it knows which source is used.
 */
const SERIES: Rules<ChartSeries> = {
  name: must(isSeriesName, () => mt('要有名字（≤ 40 字）', 'needs a name (≤ 40 chars)')),
  color: checkColorField,
  kind: oneOf(...CHART_KINDS),
  dash: flag,
  when: expression,
  data: anything,
  expr: anything,
  domain: anything,
  recur: anything,
};

const checkSeries = object(expectedObject, (c, path, series, chart) => {
  refuseOtherKeys(c, path, series, Object.keys(SERIES), () => mt('系列没有这个字段', 'series has no such field'));
  checkFields(c, path, series, SERIES);
  // `second` is set as soon as two sources are given: `data` with `recur` yields both names and is
  // refused, as is a series with none. `domain` is not counted, as it belongs to `expr`.
  const [source, second] = ['data', 'expr', 'recur'].filter((key) => series[key] !== undefined);
  if (!source || second) {
    return c.err(path, mt('data、expr + domain、recur 三选一', 'use exactly one of data, expr + domain, recur'));
  }
  if (source === 'data') return checkFields(c, path, series, { data: checkData });
  // Reports without returning, so faults inside the `expr` or `recur` are listed as well.
  if (isCategory(chart)) {
    c.err(
      `${path}.${source}`,
      mt('分类轴（x.type = category）只能用 data', 'a category axis (x.type = category) only takes data'),
    );
  }
  if (source === 'recur') return checkFields(c, path, series, { recur: checkRecur });
  checkExprField(c, `${path}.expr`, series.expr, ['x']);
  checkFields(c, path, series, { domain: checkDomain });
});

const checkViewAxis = optional(
  record<ValueAxis>(
    () => mt('应为对象 { label?, format?, min?, max? }', 'expected { label?, format?, min?, max? }'),
    { label: text(40), ...SCALE },
    noAxisField,
  ),
);

const checkView = object(
  () => mt('应为 { label, series: [名字…] }', 'expected { label, series: [names…] }'),
  (c, path, view, chart) => {
    // The series are read unchecked, so entries that are no objects are filtered out, and the list
    // is cut to the permitted length before names are looked up.
    const all = Array.isArray(chart.series) ? chart.series.slice(0, WIDGET_LIMITS.series).filter(isRecord) : [];
    const seriesName = must(
      (name) => isSeriesName(name) && all.some((series) => series.name === name),
      (name) => mt(`没有叫「${shown(name)}」的系列`, `no series named "${shown(name)}"`),
    );
    checkFields(c, path, view, { label: required(text(30)) });
    refuseOtherKeys(c, path, view, ['label', 'series', 'y'], () =>
      mt('视图只有 label / series / y', 'a view only has label / series / y'),
    );
    checkFields(c, path, view, { y: checkViewAxis, series: required(checkListField(seriesName, 1)) });
  },
);

const checkMark = object(
  () => mt('应为对象 { x | y, label }', 'expected { x | y, label }'),
  (c, path, mark, chart) => {
    if (mark.x === undefined && mark.y === undefined) c.err(path, mt('参考线要有 x 或 y', 'a mark needs x or y'));
    // On a category axis a plain string such as "May" names a category and would fail as a number.
    // A formula still goes through the number check.
    const namesCategory = isCategory(chart) && typeof mark.x === 'string' && !isFormula(mark.x);
    checkFields(c, path, mark, {
      x: namesCategory ? anything : checkNumberField,
      y: checkNumberField,
      label: text(40),
    });
  },
);

/**
 * Each entry judges one field of the node. The lists are bounded: at least one series, at most 8
 * views and 12 marks.
 */
export const CHART: Rules<NodeFields['chart']> = {
  kind: oneOf(...CHART_KINDS),
  height: between(120, 480, () => mt('应为 120–480 的数字', 'expected a number 120–480')),
  title: text(80),
  stack: flag,
  legend: flag,
  x: axis(oneOf('number', 'category')),
  y: axis(),
  series: required(checkListField(checkSeries, 1, WIDGET_LIMITS.series)),
  views: checkListField(checkView, 0, 8),
  marks: checkListField(checkMark, 0, 12),
};
