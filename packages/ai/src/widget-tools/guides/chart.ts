/*
 * Builds the part of a guide that explains charts, as a list of strings: a reference node that
 * shows many fields at once, rules in Chinese and English, and a complete widget. The samples are
 * typed objects, not text, so the type checker objects when they no longer fit the widget types.
 * One recurrence serves both the rule about `recur` and the worked example, which keeps the two
 * alike. All texts are chosen when the guide is built, not on import.
 */
import { mt } from '@lumivane/core/i18n';
import type { NodeOf, ShowWidgetArgs } from '../../widgets/index.ts';
import { heading, rules, sample, section } from './markdown.ts';

/**
 * Meant for reading, not as a widget of its own: `years` and `r` are used in expressions but
 * declared nowhere in it, and would have to come from the state of the widget around it.
 */
function reference(): NodeOf<'chart'> {
  // The views pick their series by name, so each name is held once and used in both places. A
  // translation changed in only one of them would break the link.
  const [paid, total, actual] = [mt('投入', 'Paid in'), mt('总额', 'Total'), mt('实际', 'Actual')];
  // Shared by both series with a formula, so that they are evaluated at the same values of `x`.
  const domain = { from: 0, to: '=years', step: 1 };
  return {
    type: 'chart',
    kind: 'line',
    height: 240,
    title: mt('增长', 'Growth'),
    x: { label: mt('年', 'Years'), type: 'number', format: 'n0', min: 0, max: '=years' },
    y: { label: mt('金额', 'Amount'), format: 'money0', min: 0, log: false },
    stack: false,
    legend: true,
    series: [
      { name: paid, kind: 'area', color: 2, expr: '1000+100*x', domain },
      { name: total, color: 1, expr: '1000*(1+r)^x', domain },
      // biome-ignore format: two points
      { name: actual, kind: 'scatter', color: 3, data: [[1, 1040], [2, 1110]], when: 'show' },
    ],
    views: [
      { label: mt('预测', 'Forecast'), series: [paid, total] },
      { label: actual, series: [actual], y: { format: 'n0' } },
    ],
    marks: [
      { x: '=years/2', label: mt('一半', 'Halfway') },
      { y: 2000, label: mt('目标', 'Goal') },
    ],
  };
}

/**
 * Gradient descent on p², whose slope is 2p. With `lr` 0.1 each step multiplies p by 0.8: from 4
 * to 3.2 and then 2.56, drawn at the heights 16, 10.24 and about 6.55, which lie on the curve
 * itself.
 */
const descent = { n: 30, init: { p: 'x0' }, next: { p: 'p - lr*2*p' }, x: 'p', y: 'p^2' };

/**
 * Each step multiplies x by 1-2*lr. Below a rate of 1 that factor is smaller than 1 in size and
 * the steps close in on 0; at 1.1 it is -1.2 and they grow, which is why the slider goes beyond 1.
 * The stat computes the last step directly: 4*0.8^30 is about 0.005. Its exponent, its label and
 * `n` in `descent` all say 30 and must change together.
 */
const example = (): ShowWidgetArgs => ({
  title: mt('梯度下降', 'Gradient descent'),
  loading: [mt('正在画曲线', 'Drawing the curve'), mt('正在迭代', 'Taking the steps')],
  fallback: mt(
    '在 x² 上做梯度下降：学习率小于 1 时收敛，大于 1 时发散。',
    'Gradient descent on x² converges for a learning rate below 1 and diverges above 1.',
  ),
  spec: {
    v: 1,
    state: { lr: 0.1, x0: 4 },
    layout: {
      type: 'stack',
      children: [
        {
          type: 'stack',
          dir: 'h',
          children: [
            {
              type: 'slider',
              bind: 'lr',
              label: mt('学习率', 'Learning rate'),
              min: 0.01,
              max: 1.1,
              step: 0.01,
              format: 'n2',
            },
            { type: 'slider', bind: 'x0', label: mt('起点', 'Start'), min: -5, max: 5, step: 0.5 },
          ],
        },
        {
          type: 'chart',
          x: { min: -5, max: 5 },
          y: { min: 0, max: 25 },
          series: [
            { name: 'x²', color: 2, expr: 'x^2', domain: { from: -5, to: 5, step: 0.1 } },
            { name: mt('迭代', 'Iterates'), color: 1, recur: descent },
          ],
        },
        { type: 'stat', label: mt('30 步后的 x', 'x after 30 steps'), value: 'x0*(1-2*lr)^30', format: 'n3' },
      ],
    },
  },
});

/**
 * Each rule is a pair, Chinese first and English second, and a change to one belongs in the other.
 * The limits, such as 8 series or 2000 points, are plain text here: editing them changes what the
 * guide says, not what a chart accepts.
 */
export const chartGuide = (): string[] => [
  heading('chart（图表）', 'chart'),
  sample(reference()),
  rules(
    [
      '`kind`："line"、"bar"、"area" 或 "scatter"；系列可以用自己的 `kind` 覆盖（柱状加折线）。`height` 120–480。',
      '`kind` is "line", "bar", "area" or "scatter"; a series may override it with its own `kind` (bars with a line). `height` 120–480.',
    ],
    [
      '每个系列只有一个来源：`data`、`expr` + `domain`，或 `recur`。',
      'A series takes exactly one source: `data`, `expr` with `domain`, or `recur`.',
    ],
    [
      '`data`：`[y…]` 或 `[[x, y]…]`；分类轴写 `[["一月", 3]…]`；数对的 y 写 null 表示断开。',
      '`data`: `[y…]` or `[[x, y]…]`; on a category axis `[["Jan", 3]…]`; the y of a pair may be null for a gap.',
    ],
    [
      '`expr` + `domain`：对 `x` 求值，随状态实时重算；不能用在分类轴上。',
      '`expr` with `domain` is evaluated over `x` and recomputed live from state; not on a category axis.',
    ],
    [
      `\`recur\`：没有通项公式的迭代过程（梯度下降、牛顿法、马尔可夫链、每期不同的投入）。**不要硬凑一个公式来代替。** \`"recur":${JSON.stringify(descent)}\``,
      `\`recur\` is for an iterative process without a closed form (gradient descent, Newton's method, Markov chains, contributions that vary by period). **Do not force a made-up formula instead.** \`"recur":${JSON.stringify(descent)}\``,
    ],
    [
      '第 k 步（k = 0 … n，n 最多 1999）画出点 (x, y)；不写 `x` 时横坐标是 k。`next` 里的所有名字同时用上一步的值更新。表达式里可用 state、derive、递推变量和 `k`。递推变量 1–8 个，不能和 state、derive 重名。',
      'Step k (k = 0 … n, n at most 1999) plots the point (x, y); without `x` its x is k. All names in `next` are updated at once from the previous step. The expressions may use state and derived names, the recurrence variables and `k`. 1–8 recurrence variables, none named like a state or derived variable.',
    ],
    [
      '`x.type` 为 "category" 时是分类轴（柱状图常用）。',
      '`x.type` "category" makes a category axis (typical for bar charts).',
    ],
    [
      '系列的 `color` 只写 1–8；`dash` 为 true 画虚线。最多 8 个系列，每个最多 2000 个点。',
      "A series' `color` is 1–8 only; `dash` true draws it dashed. At most 8 series of at most 2000 points each.",
    ],
    [
      '`views`：图上方的一排切换按钮，用来换指标；每个视图列出它显示的系列，单位不同时可带自己的 `y` 轴。',
      '`views` adds a row of toggle buttons above the chart for switchable metrics; each names the series it shows and may carry its own `y` axis for other units.',
    ],
    [
      '`marks`：某个 x 或 y 处的参考线，可写表达式。',
      '`marks` are reference lines at an x or a y; expressions are allowed.',
    ],
    [
      '悬停或按住读数、点图例隐藏系列都是自带的，不用写。',
      'Reading values by hover or press, and hiding a series by its legend entry, come by themselves; write nothing for them.',
    ],
  ),
  section('例子：梯度下降，学习率用滑块调', 'Example: gradient descent with the learning rate on a slider'),
  sample(example()),
];
