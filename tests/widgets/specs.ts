/**
 * Holds three sample widget specs as plain data: inputs with the blocks that depend on them,
 * charts, and a stepped drawing with a diagram. Each pairs a starting state with a layout tree,
 * nested through the two small helpers at the top. Nothing is computed here: many strings are
 * formulas or templates over the state, left for whoever renders the spec. Names therefore have to
 * agree within a spec, such as a bind with the state field that other blocks read, or a scene's
 * ref with its key.
 */
const stack = (...children: object[]) => ({ type: 'stack', children });
/**
 * Gives the same block type as stack and differs only in dir, so the two can be nested in each
 * other freely.
 */
const row = (...children: object[]) => ({ type: 'stack', dir: 'h', children });

/**
 * The slider and the number field bind the same n, so a change in one has to show in the other.
 * With n at 3 the formulas come to 6 for twice, 3600 for the cost and 0.15 for its delta. picks
 * starts empty, which makes 'len(picks) == 0' true and the button disabled until a card is chosen;
 * its action then takes n from 3 to 2 besides sending the prompt.
 */
export const controls = {
  v: 1,
  state: { n: 3, level: 1, picks: [], on: true },
  derive: { twice: 'n * 2' },
  layout: stack(
    row(
      { type: 'slider', bind: 'n', label: 'Count', min: 0, max: 10, step: 1, unit: 'pcs' },
      { type: 'number', bind: 'n', label: 'Exactly', min: 0, max: 10, unit: 'pcs' },
      { type: 'toggle', bind: 'on', label: 'Advice' },
    ),
    {
      type: 'choice',
      bind: 'level',
      label: 'Level',
      options: [1, 2].map((value) => ({ value, label: `Level ${value}` })),
    },
    {
      type: 'choice',
      bind: 'picks',
      multi: true,
      style: 'cards',
      options: ['Roses', 'Beans', 'Herbs'].map((value) => ({ value, label: value, hint: 'Wants sun' })),
    },
    {
      type: 'stats',
      items: [
        { label: 'Twice', value: 'twice', unit: 'pcs', delta: '-n', tone: 'up-bad' },
        { label: 'Cost', value: 'n * 1200', format: 'money0', delta: 'n / 20', deltaFormat: 'p0' },
        { label: 'Level', value: 'level' },
      ],
    },
    { type: 'callout', when: 'on', tone: 'tip', title: 'Water early', md: 'Give **{n}** cans: $n^{2} = {=n^2}$' },
    {
      type: 'tabs',
      items: [
        {
          label: 'Shares of the whole garden',
          children: [
            {
              type: 'table',
              columns: [
                { key: 'share', label: 'Share', format: 'raw' },
                { key: 'words', label: 'In words' },
              ],
              rowsFrom: { range: [0, 0.3, 0.1], cells: { share: 'i', words: "fmt(i, 'p0') + ' of it'" } },
            },
          ],
        },
        { label: 'The formula that is behind it', children: [{ type: 'math', tex: '\\sum_{k=1}^{{=n}} k' }] },
      ],
    },
    {
      type: 'button',
      label: 'Plan',
      primary: true,
      disabled: 'len(picks) == 0',
      action: { prompt: 'Plan {picks}', set: { n: 'n - 1' } },
    },
  ),
};

/**
 * Pairs values with months by position: months(12, null, 25, 8) gives Jan 12, Feb null, March 25
 * and April 8. The null stays in place so that later values keep their month. There are four
 * names, so a fifth value would get undefined as its label.
 */
const months = (...values: (number | null)[]) =>
  values.map((value, at) => [['Jan', 'Feb', 'March', 'April'][at], value]);

/**
 * The stacked bars include a missing value in February and a negative one in April. Views pick
 * series by name, and the mark at 'March' needs the exact spelling that months uses. The small bar
 * chart gives bare numbers without any x. On the logarithmic axis both series stay above zero:
 * with a at 2 the curve runs from x = 0 to 16, so from 1 to 65536, and the recurrence starts at 1
 * and triples.
 */
export const charts = {
  v: 1,
  state: { a: 2 },
  layout: stack(
    {
      type: 'chart',
      kind: 'bar',
      title: 'Rain',
      stack: true,
      height: 180,
      x: { type: 'category' },
      y: { label: 'mm' },
      series: [
        { name: 'Day', data: months(30, 42, 18, -10) },
        { name: 'Night', data: months(12, null, 25, 8) },
        { name: 'Usual', kind: 'line', dash: true, data: months(35, 38, 36, 20) },
      ],
      views: [
        { label: 'All', series: ['Day', 'Night', 'Usual'] },
        { label: 'Nights', series: ['Night'], y: { max: 100 } },
      ],
      marks: [
        { x: 'March', label: 'Sowing' },
        { y: 50, label: 'Flood' },
      ],
    },
    row(
      {
        type: 'chart',
        kind: 'bar',
        height: 160,
        series: [
          { name: 'A', data: [3, 5, 2] },
          { name: 'B', data: [4, 1, 6] },
        ],
      },
      {
        type: 'chart',
        height: 160,
        y: { log: true, format: 'compact' },
        series: [
          { name: 'Growth', kind: 'area', expr: 'a ^ x', domain: { from: 0, to: '=a * 8' } },
          { name: 'Steps', kind: 'scatter', recur: { n: 8, init: { p: 1 }, next: { p: 'p * 3' }, y: 'p' } },
        ],
      },
    ),
  ),
};

/**
 * Every step adds 10 to left, so its value depends on the steps taken before, while tilt is set
 * outright to 0, 5, 10 or 15. The coin's fill thus changes from 1 to 2 at the second step, where
 * tilt is no longer zero. In the diagram, 'constructor' is also a property that plain objects
 * inherit, so a careless lookup by id would find something that is no node. The edges include a
 * loop from db to itself and a cycle through page, constructor and log.
 */
export const drawings = {
  v: 1,
  state: { left: 20, tilt: 0 },
  layout: stack(
    {
      type: 'stepper',
      bind: 'step',
      autoplay: 300,
      scenes: {
        scale: {
          type: 'canvas',
          h: 100,
          items: [
            {
              shape: 'line',
              id: 'beam',
              x1: 100,
              y1: 30,
              x2: 220,
              y2: 30,
              rotate: '=tilt',
              origin: [160, 30],
              width: 3,
            },
            { shape: 'circle', id: 'coin', cx: '=left', cy: 60, r: 12, fill: '=tilt ? 2 : 1', label: '7' },
            { shape: 'rect', x: 150, y: 70, w: 40, h: 20, rx: 3, fill: 'text3', label: 'base' },
            { shape: 'arrow', from: [230, 80], to: [300, 50], stroke: 3, label: 'up' },
            { shape: 'path', id: 'hill', d: 'M10 30 Q40 {tilt} 70 30 Z', stroke: 4 },
            {
              shape: 'polyline',
              points: [
                [240, 20],
                [260, 5],
                [280, 25],
              ],
              dash: true,
            },
            {
              shape: 'group',
              x: 10,
              items: [
                { shape: 'text', x: 0, y: 95, text: 'At {left}' },
                { shape: 'ellipse', cx: 90, cy: 85, rx: 20, ry: 8 },
              ],
            },
          ],
        },
      },
      steps: [0, 1, 2, 3].map((at) => ({
        caption: 'Step {step} at {left}',
        scene: { ref: 'scale' },
        set: { left: 'left + 10', tilt: at * 5 },
      })),
    },
    {
      type: 'diagram',
      groups: [
        { id: 'front', label: 'In the browser' },
        { id: 'back', label: 'On the server', tone: 2 },
      ],
      nodes: [
        { id: 'page', label: 'Page', sub: 'what you see', group: 'front' },
        { id: 'constructor', label: 'Cached?', shape: 'diamond', tone: 3, group: 'back' },
        { id: 'db', label: 'Store', shape: 'cylinder', tone: 1, group: 'back', prompt: 'Explain the store' },
        { id: 'log', label: 'Log', shape: 'doc' },
        { id: 'end', label: 'Done', shape: 'pill' },
      ],
      edges: [
        { from: 'page', to: 'constructor', label: 'asks' },
        { from: 'constructor', to: 'db', label: 'no', style: 'thick' },
        { from: 'constructor', to: 'log', style: 'dashed' },
        { from: 'db', to: 'end' },
        { from: 'db', to: 'db', label: 'retry' },
        { from: 'log', to: 'page', label: 'again' },
      ],
    },
  ),
};
