/*
 * Builds the paragraphs that teach a model the general rules of show_widget, in one language per
 * call. The helpers from markdown.ts turn each Chinese and English pair into a single string, so
 * both languages share one order and structure. Node types and color names come from the widgets
 * module, while limits, formats and function names are typed into the text. widgetGuideText in
 * modules.ts joins the paragraphs with blank lines, and widgetExamples cuts the fenced samples out
 * of that text and parses them, so a sample must stay valid JSON apart from its omission marks.
 */
import { mt } from '@lumivane/core/i18n';
import { type ShowWidgetArgs, WIDGET_NODE_TYPES, WIDGET_SEMANTIC_COLORS } from '../../widgets/index.ts';
import { heading, OMITTED, rules, sample, section } from './markdown.ts';

/**
 * The outer backticks are part of the value, so both language versions insert it without adding a
 * pair of their own. The double quotes around it let 'format' keep the single quotes that strings
 * have in expressions. Two entries are explained elsewhere in the guide and have to agree with it:
 * log gets its remark right after this list, and the variable k of sum is introduced with the
 * other variables.
 */
const FUNCTIONS =
  "`abs min max round(x,d) floor ceil sqrt cbrt pow exp ln log log10 log2 sin cos tan asin acos atan atan2 sinh cosh tanh clamp(x,a,b) lerp(a,b,t) sign hypot fact choose(n,k) sum(a,b,expr) if(c,a,b) len(list) mod(a,b) str(x) fmt(x,'format')`";

/**
 * Returns the arguments of one complete call, printed as the last sample of the guide. Because it
 * has both title and spec, widgetExamples takes it as it stands instead of wrapping it. The two
 * results in fallback are typed by hand for r = 0.05 and x = 20: 1000*1.05^20 is about 2653, and
 * 1000*(1+0.05*20) is 2000. A new initial rate or a new end of the domain means working out both
 * sentences again.
 */
function example(): ShowWidgetArgs {
  // Both series use this object, so the curves cover the same years and start together: at x = 0
  // both expressions give 1000. In the printed sample it appears in full under each series, since
  // JSON has no references.
  const domain = { from: 0, to: 20, step: 1 };
  // The name r ties the parts together: state declares it, the slider binds it and both
  // expressions read it, so a rename has to reach all of them. Its initial 0.05 lies inside the
  // slider's range of 0.01 to 0.2 and on its steps of 0.01, and the format p0 shows it as 5%. x is
  // not declared, because a chart series supplies it.
  return {
    title: mt('复利和单利', 'Compound and simple interest'),
    fallback: mt(
      '本金 1000、年利率 5%，20 年后复利得 2653，单利得 2000。',
      'At 5% a year, 1000 grows to 2653 in 20 years with compound interest and to 2000 with simple interest.',
    ),
    spec: {
      v: 1,
      state: { r: 0.05 },
      layout: {
        type: 'stack',
        children: [
          { type: 'slider', bind: 'r', label: mt('年利率', 'Rate'), min: 0.01, max: 0.2, step: 0.01, format: 'p0' },
          {
            type: 'chart',
            x: { label: mt('年', 'Years') },
            y: { format: 'money0' },
            series: [
              { name: mt('复利', 'Compound'), color: 1, expr: '1000*(1+r)^x', domain },
              { name: mt('单利', 'Simple'), color: 2, expr: '1000*(1+r*x)', domain },
            ],
          },
        ],
      },
    },
  };
}

/**
 * The texts are put together anew on each call, so mt chooses the language then and not when the
 * module loads. Each element is a whole paragraph, and one from rules holds a bullet per line. The
 * caller adds the blank lines between elements.
 */
export function coreGuide(): string[] {
  // The names share one code span, separated by spaces, and both languages insert the same string.
  // A type added to WIDGET_NODE_TYPES shows up here by itself, but its fields still have to be
  // described by hand.
  const types = `\`${WIDGET_NODE_TYPES.join(' ')}\``;
  // Used by the color rule in both languages. That rule types the theme numbers 1–8 itself, so a
  // change to the numbered colors means editing its sentences too.
  const colors = `\`${WIDGET_SEMANTIC_COLORS.join(' ')}\``;
  // Expressions come before interpolation and button actions, which build on them. In the shell
  // sample derive shows a chain: years = 20 gives n = 240, and with r = 0.05 total becomes
  // 1000*(1+0.05/12)^240, about 2713. Its children hold only OMITTED, which prints as […] and
  // which widgetExamples turns into [] before parsing. The limits of 40 steps, 300 shapes, 60
  // nodes and 120 edges also stand in drawings.ts, so change them in both places.
  return [
    heading('core（总规则）', 'core (general rules)'),
    section('什么时候用', 'When to use'),
    rules(
      [
        '该用：趋势、对比、分布，图比文字说得清楚；让用户调参数看效果（复利、学习率、概率）；分步看更明白的过程（算法、称硬币问题、证明的链条）；先让用户在几个方向里选一个再继续。',
        'Use one for: trends, comparisons and distributions, where a chart says more than prose; a parameter the user tweaks to watch its effect (compound interest, a learning rate, a probability); a process that reads better step by step (an algorithm, the coin-weighing puzzle, the chain of a proof); a choice of direction the user makes before you go on.',
      ],
      [
        '不用（默认，多数回答都不需要）：闲聊、问候、简单问题；一两句话能说清的；普通要点（用 Markdown 列表或表格）；代码（用代码块）；已经画过的内容（请用户去拖已有的滑块）。',
        'Use none (the default; most replies need none) for: chat, greetings, simple questions; what one or two sentences can say; plain points (Markdown lists or tables); code (code blocks); an idea already drawn (ask the user to drag the existing slider).',
      ],
      [
        '组件只是辅助：结论仍要写在它前后的正文里。组件里的文字用用户的语言。',
        "A widget supports the answer: the conclusion still stands in the text before or after it. Its own texts are in the user's language.",
      ],
    ),
    section('show_widget 的参数（按这个顺序写）', 'Arguments of show_widget (write them in this order)'),
    rules(
      ['`title`：最多 60 字。', '`title`: at most 60 characters.'],
      [
        '`loading`（可选）：1–3 句，每句最多 24 字，生成时显示。',
        '`loading` (optional): 1–3 lines of at most 24 characters, shown while you write.',
      ],
      [
        '`fallback`：最多 600 字，一两句纯文字，说明组件展示了什么。',
        '`fallback`: at most 600 characters, one or two plain sentences saying what the widget shows.',
      ],
      [
        '`spec`（内置组件，JSON）和 `html`（沙盒网页，见 `html` 模块）只给一个。首选 `spec`：它要 300–2000 token，网页要 2k–8k，而且显示更慢。',
        'Exactly one of `spec` (a built-in widget as JSON) or `html` (a sandboxed page; see the `html` module). Prefer `spec`: it costs 300–2000 tokens, a page 2k–8k and renders slower.',
      ],
    ),
    section('spec 的外壳', 'The shell of a spec'),
    sample({
      v: 1,
      state: { r: 0.05, years: 20, mode: 'a', picks: [], show: true },
      derive: { n: 'years*12', total: '1000*(1+r/12)^n' },
      layout: { type: 'stack', children: [OMITTED] },
    }),
    rules(
      [
        '`state`：可交互的变量和初值（数字、字符串、布尔或字符串数组）。名字以字母开头，不能是 `x` `i` `k` `pi` `e`。',
        '`state`: the interactive variables with their initial values (number, string, boolean or list of strings). A name begins with a letter and is none of `x` `i` `k` `pi` `e`.',
      ],
      [
        '`derive`：派生量的表达式，按依赖顺序计算；不能成环，不能和 state 重名。',
        '`derive`: derived values as expressions, computed in dependency order; no cycles, no state names.',
      ],
      [
        '每个节点有 `type`，可选 `id` 和 `when`（表达式，为假时隐藏）。最多 8 层、200 个节点；写了该类型没有的字段会报错。',
        'Every node has `type`, optionally `id` and `when` (an expression; hidden while false). At most 8 levels and 200 nodes; a field that the type does not have is an error.',
      ],
      [`节点类型：${types}。`, `Node types: ${types}.`],
    ),
    section('表达式（不是脚本语言）', 'Expressions (not a scripting language)'),
    rules(
      [
        '字面量：数字、单引号字符串、`true`、`false`。',
        'Literals: numbers, strings in single quotes, `true`, `false`.',
      ],
      [
        '变量：`state` 和 `derive` 的名字；图表系列里还有 `x`，生成的表格行里有 `i`，`sum` 的第三个参数里有 `k`。',
        'Variables: the names of `state` and `derive`; also `x` in a chart series, `i` in generated table rows, `k` in the third argument of `sum`.',
      ],
      [
        "运算符：`+ - * / % ^`、一元 `-` `!`、`== != < <= > >=`、`&& ||`、`?:`、`in`（`'a' in picks`）。没有 `.`、`[]` 和赋值。",
        "Operators: `+ - * / % ^`, unary `-` `!`, `== != < <= > >=`, `&& ||`, `?:`, `in` (`'a' in picks`). No `.`, no `[]`, no assignment.",
      ],
      [
        `函数：${FUNCTIONS}；\`log\` 是自然对数。常量 \`pi\` \`e\`。`,
        `Functions: ${FUNCTIONS}; \`log\` is the natural logarithm. Constants \`pi\` \`e\`.`,
      ],
      [
        '数字字段写数字或 `"=表达式"`，如 `"max":"=years"`；颜色字段也能写 `"=表达式"`，结果是色号。',
        'A numeric field takes a number or `"=expression"`, as in `"max":"=years"`; a color field also takes `"=expression"`, which yields a color number.',
      ],
    ),
    section('文字里的插值', 'Interpolation in text'),
    rules(
      [
        '普通文字（标签、按钮、单元格、画布文字）里 `{表达式}` 插入值；字面的花括号一律写两遍：`{{ }}`。',
        'In plain texts (labels, buttons, table cells, canvas text) `{expression}` inserts a value; always double a literal brace: `{{ }}`.',
      ],
      [
        "在 `math.tex` 和 Markdown 文字（`text.md`、`callout.md`、步骤说明）的公式 `$…$`、`$$…$$` 里，花括号属于 LaTeX，原样保留，**只有 `{=表达式}` 插入值**：`$x_{k} = {=fmt(r,'n2')}$`。公式之外照常用 `{表达式}`。",
        "In `math.tex`, and in the formulas `$…$` and `$$…$$` of Markdown texts (`text.md`, `callout.md`, step captions), braces belong to LaTeX and stay; **only `{=expression}` inserts a value**: `$x_{k} = {=fmt(r,'n2')}$`. Outside formulas `{expression}` works as usual.",
      ],
    ),
    section('数字格式', 'Formats'),
    rules([
      '`n0 n1 n2 n3`（带千分位）、`p0 p1 p2`（0.05 显示为 5%）、`money0 money2`（币种跟随界面语言，`money0:EUR` 可指定）、`compact`（1.2 万）、`sci2`、`int`、`raw`。',
      '`n0 n1 n2 n3` (grouped), `p0 p1 p2` (0.05 shows as 5%), `money0 money2` (the currency follows the interface language; `money0:EUR` pins one), `compact` (1.2K), `sci2`, `int`, `raw`.',
    ]),
    section('颜色', 'Colors'),
    rules([
      `只用主题色号 1–8 或 ${colors}。不写具体颜色值：深浅色和五种外观会自动适配。`,
      `Only theme numbers 1–8 or ${colors}. Never a literal color value: light, dark and the five looks adapt by themselves.`,
    ]),
    section('回到对话：按钮的 action', 'Back to the chat: button actions'),
    rules(
      [
        '`{"prompt":"按 {years} 年再算一遍"}`：点击后，插值后的这句话作为用户消息发给你，并注明来自组件按钮。用户看得到发出的原文；按钮文字要如实说明点了会发什么。',
        '`{"prompt":"Work it out for {years} years"}`: a click sends you the interpolated sentence as a user message, marked as sent by a widget button. The user sees exactly what is sent; the label must say honestly what a click sends.',
      ],
      [
        '默认你不知道用户把组件调成了什么样；要接着往下讲，就在 prompt 里用 `{变量}` 带上关键状态。',
        'By default you do not learn how the user set the widget; to continue from it, carry the key state in the prompt with `{variable}`.',
      ],
      [
        '`{"set":{"years":10}}` 只改状态。`{"step":"next"}`（或 `"prev"`、步号）驱动步骤播放器。',
        '`{"set":{"years":10}}` changes state only. `{"step":"next"}` (or `"prev"`, or a step index) drives a stepper.',
      ],
      ['选了才能点：`"disabled":"len(picks) == 0"`。', 'Enabled only after a pick: `"disabled":"len(picks) == 0"`.'],
    ),
    section('布局和文字节点', 'Layout and text nodes'),
    rules(
      [
        '`stack`：`children`、`dir` "v" 或 "h"、`gap` 0–4、`align`、`wrap`；窄屏上 "h" 的子节点会自动换行。',
        '`stack`: `children`, `dir` "v" or "h", `gap` 0–4, `align`, `wrap`; on narrow screens the children of an "h" stack wrap by themselves.',
      ],
      [
        '`tabs`：`items`，每项有 `label` 和 `children`（最多 12 项）；可选 `bind`，把选中的序号存进状态。',
        '`tabs`: `items` of `label` and `children` (at most 12); optional `bind` keeps the selected index in state.',
      ],
      [
        '`text`：`md`（Markdown）。`callout`：`tone` "note"、"tip" 或 "warn"，可选 `title`，`md`。`math`：`tex`、`display`（默认 true）。',
        '`text`: `md` (Markdown). `callout`: `tone` "note", "tip" or "warn", optional `title`, `md`. `math`: `tex`, `display` (default true).',
      ],
      [
        '`table`：`columns`（`key`、`label`，可选 `align`、`format`），再加 `rows`（以列的 key 为键的记录）或 `rowsFrom`：`{"range":[a,b,step],"cells":{"列的key":"含 i 的表达式"}}`。',
        '`table`: `columns` (`key`, `label`, optional `align`, `format`), then either `rows` (records keyed by column) or `rowsFrom`: `{"range":[a,b,step],"cells":{"columnKey":"expression in i"}}`.',
      ],
    ),
    section('上限', 'Limits'),
    rules(
      [
        'spec 64KB，网页 200KB；每个系列 2000 个点，每张图 8 个系列；40 步；300 个图元；流程图 60 个节点、120 条边；每段对话 30 个组件。',
        'A spec 64KB, a page 200KB; 2000 points per series, 8 series per chart; 40 steps; 300 canvas shapes; 60 diagram nodes and 120 edges; 30 widgets per conversation.',
      ],
      [
        '校验不通过时，每个错误都带 JSON 路径；改好后重新调用。',
        'A failed validation names every error by its JSON path; fix the widget and call again.',
      ],
    ),
    section('最小的例子', 'Minimal example'),
    sample(example()),
  ];
}
