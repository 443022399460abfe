/*
 * Builds two guides, one for step players with canvas scenes and one for diagrams, as paragraphs
 * that widgetGuideText joins. Small functions return sample widgets, sample prints them as compact
 * JSON, and the rules after the reference samples say what JSON alone can't show. The stepper and
 * canvas references depend on a shared name: the steps set tilt, the canvas expressions read it,
 * and SAMPLE_STATE in modules.ts declares it when widgetExamples wraps a bare node into a spec.
 */
import { mt } from '@lumivane/core/i18n';
import { type NodeOf, SHAPE_NUMBERS, type ShowWidgetArgs, WIDGET_SHAPES } from '../../widgets/index.ts';
import { heading, OMITTED, rules, sample, section } from './markdown.ts';

/**
 * The scene leaves its items out, and canvasReference spells out a canvas of the same 320 × 170
 * size. Both steps reuse the scene by its key, so each ref must match scale. Going from tilt 0 to
 * 8 moves the coin there from cy = 44 to 44+8*1.6 = 56.8, and its fill from 1 to 2.
 */
const stepperReference = () => ({
  type: 'stepper',
  autoplay: 1600,
  loop: false,
  bind: 'step',
  scenes: { scale: { type: 'canvas', w: 320, h: 170, items: [OMITTED] } },
  steps: [
    { caption: mt('两边**一样重**', 'Both sides **balance**'), scene: { ref: 'scale' }, set: { tilt: 0 } },
    { caption: mt('右边**更重**', 'The right side is **heavier**'), scene: { ref: 'scale' }, set: { tilt: 8 } },
  ],
});

// biome-ignore format: a shape a line
const canvasReference = () => ({
  type: 'canvas',
  w: 320,
  h: 170,
  items: [
    { shape: 'line', id: 'beam', x1: 60, y1: 60, x2: 260, y2: 60, rotate: '=tilt', origin: [160, 60], stroke: 'text', width: 3 },
    { shape: 'circle', id: 'coin', cx: 250, cy: '=44+tilt*1.6', r: 14, fill: '=tilt > 0 ? 2 : 1', label: 'A' },
    { shape: 'rect', x: 155, y: 60, w: 10, h: 80, rx: 3, fill: 'text3' },
    { shape: 'text', x: 160, y: 160, text: mt("{tilt > 0 ? '右边重' : '平衡'}", "{tilt > 0 ? 'Tipped' : 'Level'}"), anchor: 'middle', size: 12, fill: 'text2' },
    { shape: 'arrow', from: [290, 70], to: [290, 120], label: 'g', stroke: 3 },
    { shape: 'path', d: 'M40 90 L80 90 Q60 115 40 90 Z', stroke: 4 },
    { shape: 'polyline', points: [[20, 30], [40, 15], [60, 30]], stroke: 1 },
    { shape: 'group', when: 'tilt > 0', items: [OMITTED] },
  ],
});

/**
 * The ranges follow a real search, and each leaves out the number just compared: below 48 ends at
 * 47, below 40 at 39. The last step joins two comparisons, with 36 and 38, which leave only 37.
 * Title, fallback, captions and bounds are typed separately, so another target means working out
 * all of them again.
 */
function searchExample(): ShowWidgetArgs {
  // Each step gets absolute bounds, not changes to the previous ones, so the picture is right from
  // whichever side the user enters it. Sharing one scene keeps the rectangle's id the same, which
  // is what makes it glide between steps.
  const step = (caption: string, lo: number, hi: number) => ({ caption, scene: { ref: 'range' }, set: { lo, hi } });
  // The window lies on a track from x = 10 to 310. For 33–64 it starts at 10+32/64*300 = 160 and
  // is 150 wide, so it ends exactly at 310. The +1 counts both ends and leaves 37–37 about 4.7
  // wide instead of 0. The 64 in both expressions is the size of the whole range and must change
  // together with the initial hi.
  return {
    title: mt('二分查找 37', 'Binary search for 37'),
    fallback: mt(
      '在 1–64 里找 37：每次把范围减半，1–64、33–64、33–47、33–39，最后是 37。',
      'Finding 37 among 1–64 by halving the range: 1–64, 33–64, 33–47, 33–39, and at last 37.',
    ),
    spec: {
      v: 1,
      state: { lo: 1, hi: 64 },
      layout: {
        type: 'stepper',
        bind: 'step',
        autoplay: 1400,
        scenes: {
          range: {
            type: 'canvas',
            w: 320,
            h: 70,
            // biome-ignore format: a shape a line
            items: [
              { shape: 'rect', x: 10, y: 14, w: 300, h: 22, rx: 4, fill: 'fill' },
              { shape: 'rect', id: 'win', x: '=10 + (lo-1)/64*300', y: 14, w: '=(hi-lo+1)/64*300', h: 22, rx: 4, fill: 1 },
              { shape: 'text', x: 160, y: 58, text: '{lo} – {hi}', anchor: 'middle' },
            ],
          },
        },
        steps: [
          step(mt('37 在 1 到 64 之间。', '37 lies between 1 and 64.'), 1, 64),
          step(mt('比 32 大：留右半。', 'Above 32: keep the right half.'), 33, 64),
          step(mt('比 48 小：留左半。', 'Below 48: keep the left half.'), 33, 47),
          step(mt('比 40 小：留左半。', 'Below 40: keep the left half.'), 33, 39),
          step(mt('比 36 大、比 38 小：是 **37**。', 'Above 36 and below 38: it is **37**.'), 37, 37),
        ],
      },
    },
  };
}

/**
 * The two plain headings skip section because they read the same in both languages. Shape names
 * and numeric attributes come from the widgets module, but the path commands and the limits are
 * typed here and need editing by hand.
 */
export const stepperGuide = (): string[] => [
  heading('stepper（步骤播放器）+ canvas（画布）', 'stepper + canvas'),
  '## stepper',
  sample(stepperReference()),
  rules(
    [
      '每一步有 `caption`（Markdown，可插值），可选 `scene`（任意节点，或用 `{"ref":名字}` 复用 `scenes` 里的场景），可选 `set`（进入这一步时写入状态；变量要先在 state 里声明）。最多 40 步。',
      'A step is a `caption` (Markdown, may interpolate), an optional `scene` (any node, or `{"ref":name}` to reuse one of `scenes`) and an optional `set` (assigned on entering the step; declare the variables in state). At most 40 steps.',
    ],
    [
      '`bind` 把当前步号（从 0 起）存进这个变量，供其他节点使用：`{"type":"text","md":"第 {step + 1} 步"}`。',
      '`bind` keeps the current step index, from 0, in that variable for other nodes: `{"type":"text","md":"Step {step + 1}"}`.',
    ],
    [
      '`autoplay`（300–20000 毫秒）加上播放和暂停。上一步、下一步、进度点、← → 键和手机上的滑动都是自带的。',
      '`autoplay` (300–20000 ms) adds play and pause. Previous and next, progress dots, the ← → keys and swipes on phones come by themselves.',
    ],
    [
      '**场景里 `id` 相同的图元会在两步之间平滑过渡（位置和角度）**：天平倾斜、硬币移动，只要每步 `set` 不同的值，不用写动画。',
      '**Shapes with the same `id` in a scene tween between steps (position and angle)**: a tilting scale or a moving coin needs only different `set` values per step, and no animation code.',
    ],
  ),
  '## canvas',
  mt(
    '坐标在 `w` × `h` 的视框里（默认 320 × 180），整体缩放到合适大小；最多 300 个图元。',
    'Coordinates are those of a `w` × `h` view box (default 320 × 180), scaled to fit; at most 300 shapes.',
  ),
  sample(canvasReference()),
  rules(
    [`图元：\`${WIDGET_SHAPES.join(' ')}\`。`, `Shapes: \`${WIDGET_SHAPES.join(' ')}\`.`],
    [
      `数字属性 \`${SHAPE_NUMBERS.join(' ')}\` 都可写 "=表达式"；\`rotate\` 配合 \`origin\` [x, y]。`,
      `The numeric attributes \`${SHAPE_NUMBERS.join(' ')}\` take "=expression"; \`rotate\` goes with \`origin\` [x, y].`,
    ],
    [
      '`fill` 和 `stroke` 写色号 1–8、语义色名或 "=表达式"。',
      '`fill` and `stroke` take a theme number 1–8, a semantic name or "=expression".',
    ],
    [
      '`path.d` 只认 M L H V C Q S T A Z 命令和数字。',
      '`path.d` knows only the commands M L H V C Q S T A Z and numbers.',
    ],
    [
      '`label` 是居中写在图元上的短文字；text 图元用 `text` 字段。',
      '`label` is a short text centered on a shape; a text shape uses its `text` field.',
    ],
    ['y 轴向下，顶端是 0。', 'The y axis points down, 0 at the top.'],
  ),
  section('例子：二分查找', 'Example: binary search'),
  sample(searchExample()),
];

/**
 * Only the visible texts are translated. The ids stay the same in both languages, so the
 * references hold: from and to name node ids, and group names a group id. cache and db have no
 * group, which shows that the field may be left out.
 */
const diagramReference = (): NodeOf<'diagram'> => ({
  type: 'diagram',
  dir: 'LR',
  groups: [
    { id: 'front', label: mt('客户端', 'Client') },
    { id: 'back', label: mt('服务端', 'Server'), tone: 2 },
  ],
  nodes: [
    { id: 'app', label: mt('应用', 'App'), sub: mt('浏览器里', 'in the browser'), shape: 'box', group: 'front' },
    {
      id: 'api',
      label: 'API',
      tone: 1,
      group: 'back',
      prompt: mt('详细讲讲 API 这一层', 'Tell me more about the API layer'),
    },
    { id: 'cache', label: mt('缓存', 'Cache'), shape: 'round' },
    { id: 'db', label: mt('数据库', 'Database'), shape: 'cylinder' },
  ],
  edges: [
    { from: 'app', to: 'api', label: mt('请求', 'request') },
    { from: 'api', to: 'cache', label: mt('先查', 'look first'), style: 'dashed' },
    { from: 'api', to: 'db', style: 'thick' },
  ],
});

/**
 * The sample is a bare node, so widgetExamples makes it the layout of a spec. The names of shapes
 * and edge styles are typed in both languages and have to be kept equal by hand.
 */
export const diagramGuide = (): string[] => [
  heading('diagram（流程图 / 架构图）', 'diagram (flowchart / architecture)'),
  sample(diagramReference()),
  rules(
    [
      '`dir`："LR"（从左到右）或 "TB"（从上到下）。自动排版，不写坐标；窄屏上放不下时改为从上到下。',
      '`dir` "LR" (left to right) or "TB" (top to bottom). The layout is automatic, with no coordinates, and turns top to bottom on a narrow screen when needed.',
    ],
    [
      '节点：`id`（唯一）、`label`（最多 60 字）、`sub`（小字）、`shape` "box"、"round"、"pill"、"diamond"、"cylinder" 或 "doc"、`tone`（1–8）、`group`；可选 `prompt`：点击节点就把这句话发给你，方便用户“再讲讲这个”。最多 60 个。',
      'Nodes: `id` (unique), `label` (at most 60), `sub` (small text), `shape` "box", "round", "pill", "diamond", "cylinder" or "doc", `tone` (1–8), `group`, and an optional `prompt`: a click sends you that sentence, for "tell me more about this". At most 60.',
    ],
    [
      '边：`from`、`to`、`label`、`style` "solid"、"dashed" 或 "thick"。最多 120 条。',
      'Edges: `from`, `to`, `label`, `style` "solid", "dashed" or "thick". At most 120.',
    ],
    ['分组：`id`、`label`、`tone`，画成背景框。', 'Groups: `id`, `label`, `tone`; drawn as background boxes.'],
    [
      '图里只画结构；解释写在组件前后的正文里。',
      'Draw the structure only; explanations go into the text around the widget.',
    ],
  ),
];
