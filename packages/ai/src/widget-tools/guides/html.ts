/*
 * Builds the guide for widgets written as a web page: when to choose one, what the page can use,
 * how it follows the theme and how it talks to the application. The texts pass through the pair
 * helpers of markdown.ts, and the example page is added last in an html fence. widgetExamples
 * finds it by that fence and passes the code on as html, without the JSON parsing that the other
 * samples get.
 */
import { mt } from '@lumivane/core/i18n';
import { fenced, heading, rules, section } from './markdown.ts';

/**
 * Pixel p stands for x = (p % 360)/90 - 2 and y = 2 - row/90, so p = 0 is the point (-2, 2) and y
 * grows upward. Raising to n multiplies the angle by n, which gives hue, and raises the distance
 * to n, from which band is taken. At (1, 1) with n = 2, hue is π/2 and band is log2(3) % 1, about
 * 0.585. Band stays below 1, so a channel stays below 255. Alpha must be set, since new image data
 * starts transparent. Three backticks at the start of a line would end the fence early.
 */
const example =
  (): string => `<canvas id="plane" width="360" height="360" style="display:block;width:100%;max-width:360px;margin:0 auto"></canvas>
<label>${mt('指数', 'Exponent')} n <input id="n" type="range" min="1" max="6" value="2"></label>
<script>
const input = document.getElementById('n'), ctx = document.getElementById('plane').getContext('2d');
input.value = widget.state?.n ?? 2;
function draw() {
  const n = +input.value, image = ctx.createImageData(360, 360);
  for (let p = 0; p < 360 * 360; p++) {
    const x = (p % 360) / 90 - 2, y = 2 - Math.floor(p / 360) / 90;
    const hue = n * Math.atan2(y, x), band = Math.log2(1 + Math.hypot(x, y) ** n) % 1;
    for (let c = 0; c < 3; c++) image.data[4 * p + c] = (0.6 + 0.4 * band) * (150 + 105 * Math.cos(hue - c * 2.094));
    image.data[4 * p + 3] = 255;
  }
  ctx.putImageData(image, 0, 0);
}
input.oninput = () => { draw(); widget.saveState({ n: +input.value }); };
draw();
</script>`;

/**
 * The backticks belong to the value, so both languages insert it unchanged. The rule on canvas
 * drawing names the same values without the dashes, as in widget.theme.c1, so a renamed variable
 * has to be changed there too.
 */
const VARIABLES =
  '`--text --text2 --text3 --bg --card --canvas --fill --fill2 --sep --accent --good --bad --c1 … --c8 --font`';

/**
 * The example relies on rules given before it. widget.state is null the first time, hence its ?.
 * and the fallback to 2, and saveState runs on each input so that n comes back later. Its draw
 * fills 360 × 360 = 129,600 pixels in one synchronous pass, so a much larger canvas would move it
 * toward the limit of 2 seconds.
 */
export const htmlGuide = (): string[] => [
  heading('html（沙盒网页）', 'html (sandboxed page)'),
  mt(
    '只在内置组件表达不了时才写网页：自定义动画、复变函数的定义域着色、物理模拟、逐像素绘图。它更贵（2k–8k token），也更慢。',
    'Write a page only where the built-in widgets cannot say it: custom animation, domain coloring of complex functions, physics simulations, drawing pixel by pixel. It costs more (2k–8k tokens) and is slower.',
  ),
  section('环境', 'Environment'),
  rules(
    [
      '网页在隔离的沙盒里运行，**没有网络**（fetch、XHR、WebSocket、外部图片和字体都会被拦下）；不能弹窗、提交表单，也碰不到对话和这台电脑。',
      'The page runs in an isolated sandbox. **It has no network** (fetch, XHR, WebSocket, outside images and fonts are blocked); no popups, no form submission, no access to the conversation or the computer.',
    ],
    [
      '应用自带三个库，代码里用到哪个就注入哪个，不走网络；写常见的 CDN script 标签也行，会换成自带的版本。',
      'Three libraries ship with the application and are injected when your code uses them, never from the network; a usual CDN script tag also works and is swapped for the shipped copy.',
    ],
    [
      'Chart.js 4：`new Chart(ctx, config)`。D3 7：`d3.select(…)`（没有 `eval`，所以 `d3.csvParse` 不能用）。KaTeX：`katex.render(tex, element)`；`renderMathInElement(document.body)` 排版 `$…$`。',
      'Chart.js 4: `new Chart(ctx, config)`. D3 7: `d3.select(…)` (there is no `eval`, so no `d3.csvParse`). KaTeX: `katex.render(tex, element)`; `renderMathInElement(document.body)` typesets `$…$`.',
    ],
    [
      '没有别的库（没有 React、three.js、Plotly）；用原生 DOM、canvas 和 SVG。',
      'There is no other library (no React, three.js or Plotly); use plain DOM, canvas and SVG.',
    ],
    [
      '写片段即可，不需要 html 或 head 元素：style、元素和 script 按顺序执行。',
      'Write a fragment, with no html or head element: style blocks, elements and scripts run in order.',
    ],
    [
      '**同步代码连续运行 2 秒会被中止并报错**；长任务要分到多个 `requestAnimationFrame` 或 `setTimeout` 里。',
      '**Synchronous code that runs for 2 seconds without yielding is stopped with an error**; split long work across `requestAnimationFrame` or `setTimeout`.',
    ],
  ),
  section('主题（必须用，不要写死颜色）', 'Theme (required; never hard-code colors)'),
  rules(
    [
      `CSS 变量：${VARIABLES}；用户切换深浅色或五种外观时会跟着变。`,
      `CSS variables: ${VARIABLES}; they update when the user switches between light and dark or among the five looks.`,
    ],
    [
      "在 canvas 上画时从 `widget.theme` 取值（`widget.theme.c1`、`widget.theme.text`），并用 `widget.on('theme', ({ theme }) => …)` 重画。",
      "For canvas drawing take the values from `widget.theme` (`widget.theme.c1`, `widget.theme.text`), and redraw in `widget.on('theme', ({ theme }) => …)`.",
    ],
    [
      '页面背景透明，body 的字体和间距已设好；不要给 body 设背景。',
      "The background is transparent and the body's font and spacing are preset; set no body background.",
    ],
  ),
  section('和应用通信', 'Bridge'),
  rules(
    [
      '`sendPrompt(text)`：给你发一条用户消息（纯文字，最多 2000 字）。放在点击处理函数里；不是由点击触发的会先问用户。',
      '`sendPrompt(text)` sends you a user message (text only, at most 2000 characters). Call it in a click handler; a call that no click triggered asks the user first.',
    ],
    [
      '`widget.saveState(obj)`：保存交互状态（JSON，最多 8KB）；重新打开对话时从 `widget.state` 取回（第一次是 null）。',
      '`widget.saveState(obj)` stores interaction state (JSON, at most 8KB); it comes back in `widget.state` when the conversation is reopened (null the first time).',
    ],
    [
      "`widget.on('pause' | 'resume', fn)`：网页滚出视野时暂停动画，回来时继续；也可以在循环里读 `widget.paused`。",
      "`widget.on('pause' | 'resume', fn)`: pause animations when the page scrolls out of view and resume when it returns, or read `widget.paused` in the loop.",
    ],
    [
      '`widget.reduceMotion` 为 true 表示系统要求减少动态效果，这时不要自动播放动画。`widget.lang` 是界面语言。',
      '`widget.reduceMotion` is true when the system asks for reduced motion; then start no animation by yourself. `widget.lang` is the interface language.',
    ],
    [
      '高度跟随内容，最高约 1600px；不要用 `vh` 定高度。',
      'The height follows the content, up to about 1600px; set no height in `vh`.',
    ],
  ),
  section('例子：zⁿ 的定义域着色', 'Example: domain coloring of zⁿ'),
  fenced('html', example()),
];
