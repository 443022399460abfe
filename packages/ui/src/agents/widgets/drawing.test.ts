/*
 * Checks the calculations behind charts, diagrams, steppers and tables by their results, without
 * rendering a component. Most cases sit at an edge: gaps, ranges that overflow, counts beyond a
 * limit, and names that plain objects already have. Texts are measured by a fixed width per
 * character, and the random diagrams come from a fixed seed, so every run sees the same input.
 */
import { type NodeOf, type Recurrence, WidgetBudget, WidgetLimitError, type WidgetSpec } from '@lumivane/ai/widgets';
import { describe, expect, it } from 'vitest';
import { layOutPlot, type PlotContent } from './chart/layout.ts';
import { layerPaths } from './chart/paths.ts';
import { niceScale } from './chart/scale.ts';
import { categoriesOf, type Points, recurPoints, seriesOf } from './chart/series.ts';
import { layOutDiagram } from './diagram/layout.ts';
import { wrapNodeLabel } from './diagram/outlines.ts';
import { tableCells } from './nodes/figures.tsx';
import { widgetColor } from './scope/fields.ts';
import { initialValues, stepperPlans, withSaved } from './scope/values.ts';

/**
 * Each call brings a new budget, so one case cannot use up another's.
 */
const scope = (vars = {}) => ({ vars: new Map<string, number>(Object.entries(vars)), budget: new WidgetBudget() });
const widthOf = (text: string) => text.length * 7;

describe('charts', () => {
  it.each([
    ['May', ['May']],
    ['2020', undefined],
  ])('without a type of axis takes the x %s for the categories %j', (x, categories) => {
    // '2020' can be read as a number and so could be placed on a numeric axis, which 'May' could
    // not.
    expect(categoriesOf({ type: 'chart', series: [{ name: 'a', data: [[x, 1]] }] })).toEqual(categories);
  });

  it.each([
    [0, 7, 0, 7, 8],
    [-3, 17, -5, 20, 6],
    [3, 3, 1.5, 4.5, 7],
    [100, 0, 0, 100, 6],
    [Number.NaN, 4, 0, 1, 2],
    [-1.7e308, 1.7e308, 0, 1, 2],
  ])('scales %d to %d nicely', (low, high, lo, hi, ticks) => {
    expect(niceScale(low, high)).toMatchObject({ lo, hi, ticks: { length: ticks } });
  });

  it('steps all variables of a recurrence at once, and no further than the limit', () => {
    const pointsOf = (n: Recurrence['n']) => {
      const points: Points = { xs: [], ys: [] };
      recurPoints(
        { n, init: { a: 1, b: 'a' }, next: { a: 'b', b: 'a + b' }, y: 'a' },
        new Map(),
        new WidgetBudget(),
        points,
      );
      return points.ys;
    };
    // The next `b` has to see the old `a`. Setting them one after the other would give 1, 1, 2, 4
    // instead.
    expect(pointsOf(5)).toEqual([1, 1, 2, 3, 5, 8]);
    // Zero steps still leave the starting point, and 5000 are cut to 1999 steps, which is 2000
    // points.
    expect([pointsOf(0).length, pointsOf('=5000').length]).toEqual([1, 2000]);
  });

  it('samples a domain of expressions at no more than 2,000 points', () => {
    const series = [{ name: 'a', expr: 'x', domain: { from: 0, to: '=n', step: 1 } }];
    expect(seriesOf(scope({ n: 1e12 }), { type: 'chart', series })[0]!.ys).toHaveLength(2000);
  });

  // The y values get their indices as x, and both axes leave their ends open.
  const pathsOf = (ys: number[]) => {
    const axis = { label: '', min: Number.NaN, max: Number.NaN, log: false };
    const xs = [...ys.keys()];
    const series = [{ index: 0, name: 'a', kind: 'line' as const, color: '', dash: false, discrete: false, xs, ys }];
    const content: PlotContent = { series, x: axis, y: axis, marks: [], stack: false, height: 230 };
    const layout = layOutPlot(content, 600, widthOf);
    return layerPaths(layout.layers[0]!, layout, 0, 1);
  };

  it('thins a dense line without losing a spike, and breaks it at a gap', () => {
    const corners = pathsOf(Array.from({ length: 2000 }, (_, x) => Number(x === 777))).line!.split(' ');
    // What remains is the start, the points at 776, 777 and 778, and the end. Heights are in
    // tenths of a pixel, so 2000 is the foot of the plot and 0 its top.
    expect(corners.map((corner) => Number(corner.split(',')[1]))).toEqual([2000, 2000, 0, 2000, 2000]);
    expect(pathsOf([1, 2, Number.POSITIVE_INFINITY, 3, 4, Number.NaN, 5]).line!.match(/M/g)).toHaveLength(3);
  });
});

it('enters a step with the same values by any way', () => {
  const steps = [{ a: 'a + 1', b: 'a' }, undefined, { a: 'twice' }, { b: 'a + b' }].map((set) => ({
    caption: '',
    set,
  }));
  const stepper = { type: 'stepper', steps } as NodeOf<'stepper'>;
  const layout = { type: 'tabs' as const, items: [{ label: '', children: [stepper] }] };
  const spec: WidgetSpec = { v: 1, state: { a: 1, b: 0, other: 0 }, derive: { twice: 'a * 2' }, layout };
  const init = initialValues(spec);
  const { apply, key } = stepperPlans(spec)[0]!;
  // The saved null and the unknown name must leave no trace, while `other` is taken over.
  const current = withSaved(init, { other: 9, a: null, unknown: 1 });
  const walked = [0, 1, 2, 3].reduce((values, step) => apply(init, values, step), current);
  expect(key).toBe('@step:layout.items[0].children[0]');
  // The first step sets a to 2 and b to the old a, 1. The second sets nothing, the third makes a
  // 4, and the fourth makes b 4 + 1 = 5.
  expect(Object.fromEntries(walked)).toEqual({ a: 4, b: 5, other: 9, '@tab:layout': 0, [key]: 3 });
  // Going straight to the last step has to replay the ones before it.
  expect(apply(init, current, 3)).toEqual(walked);
});

it('generates the rows of a table', () => {
  // Every object inherits a `constructor`, so this column would show it if cells were looked up
  // carelessly; it has to stay empty.
  const columns = ['i', 'constructor'].map((key) => ({ key, label: '' }));
  const rowsOf = (range: (number | string)[], given = scope()) =>
    tableCells(given, { type: 'table', columns, rowsFrom: { range, cells: { i: 'i' } } });
  // The values must equal tenths / 10 exactly, whereas adding 0.1 again and again would drift.
  expect(rowsOf([0, 1, 0.1])).toEqual(Array.from({ length: 11 }, (_, tenths) => [tenths / 10, '']));
  // A start without a value gives no rows, and a step of 0 ends at 500 instead of running on.
  expect([rowsOf(['=nothing', 5]).length, rowsOf([0, '=1/0', '=0']).length]).toEqual([0, 500]);
  const shared = scope();
  // One table of 500 rows is allowed, but a hundred of them on the same budget are not.
  expect(() => Array.from({ length: 100 }, () => rowsOf([1, 500], shared))).toThrow(WidgetLimitError);
});

it('paints only with the colours of the theme', () => {
  expect([2.4, 9, 'red', 'text2', 'none'].map((color) => widgetColor(color, '?'))).toEqual([
    'var(--gw-c2)',
    '?',
    '?',
    'var(--text2)',
    'none',
  ]);
});

describe('diagrams', () => {
  it.each([
    ['fits here', ['fits here']],
    ['breaks at a space', ['breaks at', 'a space']],
    ['a longwordthatgoeson', ['a longword', 'thatgoeson']],
    ['一二三四五六七八九十一二三四五六七八九十一二三四五', ['一二三四五六七八九十', '一二三四五六七八九…']],
  ])('wraps "%s"', (label, lines) => expect(wrapNodeLabel(label, 70, widthOf)).toEqual(lines));

  it('lays out any tangle without one node on another', () => {
    let seed = 7;
    const below = (count: number) => {
      // The product stays far below 2 ** 53, so the sequence is exact. It begins with 7 * 48271 =
      // 337897.
      seed = (seed * 48271) % 2147483647;
      return seed % count;
    };
    for (let round = 0; round < 60; round++) {
      const ids = ['constructor', '__proto__', ...Array.from({ length: below(12) }, (_, at) => `n${at}`)];
      // Nodes may name g2, which is not among the groups, and `empty` gets no members. Every
      // fourth round has no groups at all.
      const parts = {
        groups: ['g0', 'g1', 'empty'].slice(round % 4).map((id) => ({ id, label: id })),
        nodes: ids.map((id) => ({ id, label: id, sub: '', group: `g${below(3)}` })),
        edges: Array.from({ length: below(25) }, () => ({
          from: ids[below(ids.length)]!,
          to: ids[below(ids.length)]!,
          label: 'ab'.repeat(below(2)),
        })),
      };
      const layout = layOutDiagram(parts, round % 2 ? 'LR' : 'TB', widthOf);
      // JSON writes NaN and Infinity as null, so this one search finds any number that went wrong.
      expect(JSON.stringify([layout.nodes, layout.edges, layout.width])).not.toContain('null');
      // Each node is compared with those before it. Boxes that merely touch do not count as
      // overlapping.
      const overlapping = layout.nodes.filter((a, at) =>
        layout.nodes
          .slice(0, at)
          .some((b) => Math.abs(a.x - b.x) < (a.w + b.w) / 2 && Math.abs(a.y - b.y) < (a.h + b.h) / 2),
      );
      expect(overlapping).toEqual([]);
    }
  });
});
