/**
 * Sets out the vocabulary of a widget specification: its limits, its lists of permitted words and
 * the types of its fields. The lists exist at run time and unions such as NodeType and ChartKind
 * are derived from them, so a word added to such a list widens its type too. SpecNode joins the
 * shared fields of a node with its entry in NodeFields, and containers refer back to SpecNode,
 * which makes a specification a tree that starts at `layout`. The types are erased at run time, so
 * input has to be validated before it is treated as a WidgetSpec.
 */
export const WIDGET_LIMITS = {
  specBytes: 65_536,
  htmlBytes: 204_800,
  nodes: 200,
  depth: 8,
  series: 8,
  seriesPoints: 2000,
  steps: 40,
  canvasItems: 300,
  diagramNodes: 60,
  diagramEdges: 120,
  options: 40,
  text: 8000,
  tableRows: 500,
  derive: 64,
  stateBytes: 8192,
} as const;

/**
 * Returns its arguments as a tuple of literal types, from which the unions below are drawn. A
 * plain array constant would be typed string[] and lose the words.
 */
const words = <const T extends readonly string[]>(...list: T): T => list;

// biome-ignore format: a list of words
export const WIDGET_NODE_TYPES = words(
  'stack', 'tabs', 'text', 'math', 'callout', 'chart', 'slider', 'number', 'choice', 'toggle', 'button',
  'stat', 'stats', 'table', 'stepper', 'canvas', 'diagram',
);
// biome-ignore format: a list of words
export const WIDGET_FORMATS = words(
  'n0', 'n1', 'n2', 'n3', 'p0', 'p1', 'p2', 'money0', 'money2', 'compact', 'sci2', 'int', 'raw',
);
export const WIDGET_SEMANTIC_COLORS = words(
  'text',
  'text2',
  'text3',
  'fill',
  'card',
  'accent',
  'sep',
  'canvas',
  'none',
);
export const WIDGET_SHAPES = words('rect', 'circle', 'ellipse', 'line', 'polyline', 'path', 'text', 'arrow', 'group');
export const CHART_KINDS = words('line', 'bar', 'area', 'scatter');
export const DIAGRAM_SHAPES = words('box', 'round', 'pill', 'diamond', 'cylinder', 'doc');

/**
 * A list holds strings only, and there is no null or object among the values.
 */
export type WidgetValue = number | string | boolean | readonly string[];

/** A number, or "=expression". */
export type NumberField = number | string;
/**
 * A string here is expression source even without a leading "=", as with `when: 'a'`, which reads
 * the variable a. Literal text needs quotes inside the string.
 */
export type ExprField = string | number | boolean;
/** A template. */
export type TextField = string | number;
/** A theme colour from 1 to 8, a semantic name, or "=expression". */
export type ColorField = number | string;
export type PointField = readonly [NumberField, NumberField];
export type ChartKind = (typeof CHART_KINDS)[number];

export interface WidgetSpec {
  v: 1;
  state?: Record<string, WidgetValue>;
  /**
   * Maps a name to its expression. Entries may refer to one another in any order: with n = 3, b as
   * n + 1 and a as b * 2, a is 8 even if it is written first.
   */
  derive?: Record<string, string>;
  /**
   * A single node, so a layout of several parts needs a container such as a stack at its root.
   */
  layout: SpecNode;
}

export interface TabItem {
  label: TextField;
  children: SpecNode[];
}

export interface ValueAxis {
  label?: TextField;
  format?: string;
  min?: NumberField;
  max?: NumberField;
  log?: boolean;
}

export interface ChartAxis extends ValueAxis {
  /** Has no effect on the y axis, where any value is accepted. */
  type?: 'number' | 'category';
  /**
   * Typed unknown, so code has to narrow it before use.
   */
  ticks?: unknown;
}

/**
 * Only the second member of a pair may be null, and only the first may be a string.
 */
export type DataPoint = number | readonly [number | string, number | null];

export interface SeriesDomain {
  from: NumberField;
  to: NumberField;
  step?: NumberField;
}

/**
 * `init` and `next` are keyed by variable name, while `x` and `y` are single expressions.
 */
export interface Recurrence {
  n: NumberField;
  init: Record<string, ExprField>;
  next: Record<string, ExprField>;
  x?: ExprField;
  y: ExprField;
}

/** Has exactly one source: `data`, `expr` with `domain`, or `recur`. */
export interface ChartSeries {
  name: string;
  color?: ColorField;
  kind?: ChartKind;
  dash?: boolean;
  when?: ExprField;
  /**
   * The compiler sees these sources as independent optional fields, so code has to test which one
   * is present.
   */
  data?: DataPoint[];
  expr?: ExprField;
  domain?: SeriesDomain;
  recur?: Recurrence;
}

export interface ChartView {
  label: TextField;
  series: string[];
  y?: ValueAxis;
}

export interface ChartMark {
  /** On a category axis also the name of a category. */
  x?: NumberField;
  y?: NumberField;
  label?: TextField;
}

/**
 * Shared by the slider and number nodes. The bounds and the step may be expressions, so they can
 * change along with other values.
 */
export interface NumberControl {
  bind: string;
  label?: TextField;
  min?: NumberField;
  max?: NumberField;
  step?: NumberField;
  format?: string;
  unit?: TextField;
}

export interface ChoiceOption {
  /**
   * May be a number although a list value holds only strings; the `in` operator still finds 1 in a
   * list that contains '1'.
   */
  value: string | number;
  label: TextField;
  hint?: TextField;
}

export interface ButtonAction {
  prompt?: TextField;
  /**
   * A string is expression source, while an array is taken as a list of strings. The expression
   * grammar has no list literal, so the array form is how a list is written out.
   */
  set?: Record<string, ExprField | string[]>;
  step?: 'next' | 'prev' | number;
}

export interface StatFields {
  label: TextField;
  value: string | number;
  delta?: ExprField;
  format?: string;
  deltaFormat?: string;
  tone?: 'up-good' | 'up-bad';
  unit?: TextField;
}

export interface TableColumn {
  key: string;
  label: TextField;
  align?: 'left' | 'center' | 'right';
  format?: string;
}

export interface StepperStep {
  caption: TextField;
  /**
   * A node carries `type` and a reference carries `ref`, which tells the two apart.
   */
  scene?: SpecNode | { ref: string };
  set?: Record<string, ExprField>;
}

// biome-ignore format: a list of words
export const SHAPE_NUMBERS = words(
  'x', 'y', 'w', 'h', 'cx', 'cy', 'r', 'rx', 'ry', 'x1', 'y1', 'x2', 'y2', 'rotate', 'width', 'opacity', 'size', 'scale',
);

/**
 * Each number is optional on each shape, so the compiler does not tie cx to a circle or x1 to a
 * line.
 */
export interface CanvasShape extends Partial<Record<(typeof SHAPE_NUMBERS)[number], NumberField>> {
  shape: (typeof WIDGET_SHAPES)[number];
  id?: unknown;
  fill?: ColorField;
  stroke?: ColorField;
  text?: TextField;
  label?: TextField;
  anchor?: 'start' | 'middle' | 'end';
  dash?: boolean;
  bold?: boolean;
  when?: ExprField;
  origin?: PointField;
  /** These five are checked only on the shape that needs them: read them on no other. */
  d?: string;
  points?: PointField[];
  from?: PointField;
  to?: PointField;
  items?: CanvasShape[];
}

export interface DiagramGroup {
  id: string;
  label?: TextField;
  tone?: ColorField;
}

export interface DiagramNode {
  id: string;
  label: TextField;
  sub?: TextField;
  shape?: (typeof DIAGRAM_SHAPES)[number];
  tone?: ColorField;
  group?: string;
  prompt?: TextField;
}

export interface DiagramEdge {
  from: string;
  to: string;
  label?: TextField;
  style?: 'solid' | 'dashed' | 'thick';
}

/** The fields of each node type. The compiler holds the validator's rules to this table. */
export interface NodeFields {
  stack: {
    dir?: 'v' | 'h';
    gap?: 0 | 1 | 2 | 3 | 4;
    align?: 'start' | 'center' | 'end' | 'stretch';
    wrap?: boolean;
    children: SpecNode[];
  };
  tabs: { bind?: string; items: TabItem[] };
  text: { md: TextField };
  math: { tex: TextField; display?: boolean };
  callout: { tone?: 'note' | 'tip' | 'warn'; title?: TextField; md: TextField };
  chart: {
    kind?: ChartKind;
    height?: number;
    title?: TextField;
    stack?: boolean;
    legend?: boolean;
    x?: ChartAxis;
    y?: ChartAxis;
    series: ChartSeries[];
    views?: ChartView[];
    marks?: ChartMark[];
  };
  slider: NumberControl;
  number: NumberControl;
  choice: {
    bind: string;
    multi?: boolean;
    style?: 'chips' | 'list' | 'cards';
    label?: TextField;
    options: ChoiceOption[];
  };
  toggle: { bind: string; label?: TextField };
  button: { label: TextField; primary?: boolean; disabled?: ExprField; action: ButtonAction };
  stat: StatFields;
  stats: { items: StatFields[] };
  table: {
    columns: TableColumn[];
    rows?: Record<string, string | number | boolean | null>[];
    /**
     * The type sets no length for `range`; its entries may be expressions.
     */
    rowsFrom?: { range: NumberField[]; cells: Record<string, ExprField> };
  };
  stepper: {
    autoplay?: number;
    loop?: boolean;
    bind?: string;
    scenes?: Record<string, SpecNode>;
    steps: StepperStep[];
  };
  canvas: { w?: number; h?: number; items: CanvasShape[] };
  diagram: { dir?: 'LR' | 'TB'; groups?: DiagramGroup[]; nodes: DiagramNode[]; edges?: DiagramEdge[] };
}

export type NodeType = (typeof WIDGET_NODE_TYPES)[number];
/**
 * Indexing NodeFields by T makes the compiler reject a word in WIDGET_NODE_TYPES that has no entry
 * there.
 */
export type NodeOf<T extends NodeType> = { type: T; id?: unknown; when?: ExprField } & NodeFields[T];
/**
 * Builds one object type per node type and then their union, so a test of `type` narrows to the
 * fields of that node. NodeOf<NodeType> would not link the two.
 */
export type SpecNode = { [T in NodeType]: NodeOf<T> }[NodeType];
