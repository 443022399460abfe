/*
 * Builds the part of a guide that explains controls, as a list of strings: the rule on binding to
 * state, a rule for each kind of control, and two complete widgets. The first widget gathers
 * choices and puts them into a prompt; the second recomputes figures from sliders. Both declare
 * every bound variable in `state` with the type its control needs, as the guide demands, so a new
 * control in them needs its variable there too.
 */
import { mt } from '@lumivane/core/i18n';
import type { ShowWidgetArgs } from '../../widgets/index.ts';
import { heading, rules, sample, section } from './markdown.ts';

/** The value is what the prompt says, so it is in the user's language too. */
const option = (label: string, hint?: string) => ({ value: label, label, ...(hint && { hint }) });

/**
 * `field` starts as an empty list because its choice allows several answers, and the button stays
 * disabled while that list is empty. `level` has a starting value and so needs no such condition.
 * The names in braces in the prompt must match the state: with Algebra picked and the level left
 * alone, the English prompt is meant to read "Write a rigorous proof using Algebra, at
 * undergraduate level."
 */
function pickExample(): ShowWidgetArgs {
  // Used as the starting state and as one of the options. An option's value is its label, so the
  // two must be the same string for the choice to start out selected.
  const level = mt('本科', 'undergraduate');
  return {
    title: mt('选一个方向', 'Pick a field'),
    fallback: mt(
      '选择代数、几何或分析，以及程度，我再写证明。',
      'Choose algebra, geometry or analysis and a level, and I will write the proof.',
    ),
    spec: {
      v: 1,
      state: { field: [], level },
      layout: {
        type: 'stack',
        children: [
          {
            type: 'choice',
            bind: 'field',
            multi: true,
            style: 'cards',
            options: [
              option(mt('代数', 'Algebra'), mt('群、环、域', 'Groups, rings, fields')),
              option(mt('几何', 'Geometry'), mt('曲线和曲面', 'Curves and surfaces')),
              option(mt('分析', 'Analysis'), mt('极限和积分', 'Limits and integrals')),
            ],
          },
          {
            type: 'choice',
            bind: 'level',
            label: mt('程度', 'Level'),
            options: [option(mt('高中', 'school')), option(level), option(mt('研究生', 'graduate'))],
          },
          {
            type: 'button',
            label: mt('请写出证明', 'Ask for the proof'),
            primary: true,
            disabled: 'len(field) == 0',
            action: {
              prompt: mt(
                '请用{field}的方法写一个严格的证明，面向{level}程度。',
                'Write a rigorous proof using {field}, at {level} level.',
              ),
            },
          },
        ],
      },
    },
  };
}

/**
 * The figures in the fallback are those of the starting state. The rate is 0.05/12 a month over
 * 240 months, a growth factor of about 2.7126: the 1000 become about 2713 and the monthly payments
 * about 41103, together 43816. Paid in are 1000 + 100*240 = 25000, so the gain is about 18816, or
 * 75.3%. Whoever changes `P`, `r` or `years` in the state has to work out the fallback again, in
 * both languages.
 */
function interestExample(): ShowWidgetArgs {
  // Where a language needs no unit this is falsy, and the spread below then leaves the field out
  // of the slider altogether.
  const unit = mt('年', '');
  // The formula for `final` divides by `rate`, so the slider for `r` starts at 0.01, not at 0. The
  // share of the gain divides by `paid`, which is at least 1200 even without a principal, since
  // `years` starts at 1.
  return {
    title: mt('复利定投', 'Saving with compound interest'),
    fallback: mt(
      '本金 1000，每月再投 100，年利率 5%：20 年共投入 25000，得到约 43816。',
      'With 1000 to start and 100 a month at 5%, the 25000 paid in over 20 years grows to about 43816.',
    ),
    spec: {
      v: 1,
      state: { P: 1000, r: 0.05, years: 20 },
      derive: { rate: 'r/12', n: 'years*12', final: 'P*(1+rate)^n + 100*((1+rate)^n-1)/rate', paid: 'P + 100*n' },
      layout: {
        type: 'stack',
        children: [
          {
            type: 'stack',
            dir: 'h',
            children: [
              {
                type: 'slider',
                bind: 'P',
                label: mt('本金', 'Principal'),
                min: 0,
                max: 20000,
                step: 500,
                format: 'money0',
              },
              {
                type: 'slider',
                bind: 'r',
                label: mt('年利率', 'Rate'),
                min: 0.01,
                max: 0.15,
                step: 0.005,
                format: 'p1',
              },
              {
                type: 'slider',
                bind: 'years',
                label: mt('年数', 'Years'),
                min: 1,
                max: 40,
                step: 1,
                ...(unit && { unit }),
              },
            ],
          },
          {
            type: 'stats',
            items: [
              { label: mt('终值', 'Final value'), value: 'final', format: 'money0' },
              { label: mt('投入', 'Paid in'), value: 'paid', format: 'money0' },
              {
                label: mt('收益', 'Gain'),
                value: 'final - paid',
                format: 'money0',
                delta: 'final/paid - 1',
                deltaFormat: 'p1',
              },
            ],
          },
        ],
      },
    },
  };
}

/**
 * The binding rule stands before the list because it holds for every control in it. Limits such as
 * 40 options or 8 stats are only told to the reader here and have to agree with what the widgets
 * accept. Each example follows its own heading, so the two must be moved as a pair.
 */
export const controlsGuide = (): string[] => [
  heading('controls（控件）', 'controls'),
  mt(
    '每个控件的 `bind` 都要**先在 `state` 里声明，类型要对**：slider 和 number 是数字，toggle 是布尔，单选是字符串或数字，多选是字符串数组。',
    "Every control's `bind` names a variable **declared in `state` first, of the right type**: slider and number a number, toggle a boolean, a single choice a string or a number, a multiple choice a list of strings.",
  ),
  rules(
    [
      '`slider`：`bind`、`label`、`min` 和 `max`（必填，可写 "=表达式"）、`step`、`format`、`unit`。',
      '`slider`: `bind`, `label`, `min` and `max` (required, may be "=expression"), `step`, `format`, `unit`.',
    ],
    ['`number`：同 slider，`min` 和 `max` 可省。', '`number`: as the slider, with `min` and `max` optional.'],
    ['`toggle`：`bind`（布尔）、`label`。', '`toggle`: `bind` (a boolean), `label`.'],
    [
      '`choice`：`bind`、`multi`（这时状态的初值写 `[]`）、`style` "chips"、"list" 或 "cards"、`label`、`options`（每项有 `value`、`label`，可选 `hint`；最多 40 项）。',
      '`choice`: `bind`, `multi` (the state then starts as `[]`), `style` "chips", "list" or "cards", `label`, `options` of `value`, `label` and optional `hint` (at most 40).',
    ],
    [
      '`button`：`label`、`primary`、`disabled`（表达式）、`action`（prompt、set 或 step，见 `core`）。',
      '`button`: `label`, `primary`, `disabled` (an expression), `action` (prompt, set or step; see `core`).',
    ],
    [
      '`stat`：`label`、`value`（表达式或数字）、`format`、`unit`、`delta`（表达式，显示为涨跌）、`deltaFormat`、`tone` "up-good" 或 "up-bad"。',
      '`stat`: `label`, `value` (an expression or a number), `format`, `unit`, `delta` (an expression shown as up or down), `deltaFormat`, `tone` "up-good" or "up-bad".',
    ],
    [
      '`stats`：`items` 是若干个 stat（最多 8 个；窄屏上排两列）。',
      '`stats`: `items` of stats (at most 8; two columns on narrow screens).',
    ],
  ),
  mt(
    '一排标签页按钮放不下时会自动收成下拉菜单；选项和其他按钮会自动换行。',
    'A row of tab buttons that does not fit collapses into a dropdown by itself; options and other buttons wrap.',
  ),
  section('例子：选好方向再继续', 'Example: pick a field and continue'),
  sample(pickExample()),
  section('例子：复利，滑块加数字卡片', 'Example: compound interest with sliders and stat cards'),
  sample(interestExample()),
];
