/*
 * Holds the rules for canvases and diagrams, which report faults to the shared `WidgetCheck`.
 * Canvas shapes are checked recursively, as a group holds further shapes; a counter on the check
 * and a level handed down keep that bounded. Diagram rules are built anew for each diagram,
 * because nodes must match its groups and edges must match its nodes.
 */
import { isRecord } from '@lumivane/core/formats';
import { mt } from '@lumivane/core/i18n';
import {
  type CanvasShape,
  DIAGRAM_SHAPES,
  type DiagramEdge,
  type DiagramNode,
  type NodeFields,
  SHAPE_NUMBERS,
  WIDGET_LIMITS,
  WIDGET_SHAPES,
} from '../language.ts';
import { splitTemplate } from '../template.ts';
import {
  anything,
  between,
  checkColorField,
  checkFields,
  checkListField,
  checkNumberField,
  checkTextField,
  expected,
  expression,
  flag,
  must,
  object,
  oneOf,
  optional,
  type Rule,
  type Rules,
  record,
  refuseOtherKeys,
  required,
  shown,
  text,
} from './fields.ts';

const MAX_GROUP_LEVEL = 6;
/**
 * Upper and lower case pass, and so does an empty string. The `e` admits exponents such as `1e-3`.
 */
const PATH_DATA = /^[MLHVCQSTAZ\d\s,.e+-]*$/i;

const point = optional((c, path, value, owner) => {
  if (Array.isArray(value) && value.length === 2) checkListField(checkNumberField)(c, path, value, owner);
  else c.err(path, expected('[x, y]')());
});

/**
 * Returns the fixed text of a template without its computed parts. An unreadable template gives an
 * empty list, so the command test in `checkPathData` passes and the fault is left to
 * `checkTextField`.
 */
function literalsOf(template: string): string[] {
  try {
    return splitTemplate(template).filter((part) => typeof part === 'string');
  } catch {
    return [];
  }
}

const checkPathData: Rule = (c, path, d) => {
  if (typeof d !== 'string') return c.err(path, mt('path 要有 d', 'path needs d'));
  checkTextField(c, path, d, 4000);
  // The pieces are joined with a space, which the pattern allows, so the computed parts between
  // them go unjudged.
  if (PATH_DATA.test(literalsOf(d).join(' '))) return;
  c.err(
    path,
    mt('d 只能有 M L H V C Q S T A Z 命令和数字', 'd may only contain M L H V C Q S T A Z commands and numbers'),
  );
};

const NUMBERS = Object.fromEntries(SHAPE_NUMBERS.map((key) => [key, checkNumberField]));

/**
 * Fields any shape may carry. Those set to `anything` are merely known keys here; `OWN_FIELDS`
 * tightens them for the shape that draws with them.
 */
const SHAPE: Rules<CanvasShape> = {
  shape: anything,
  id: anything,
  ...(NUMBERS as Record<(typeof SHAPE_NUMBERS)[number], Rule>),
  fill: checkColorField,
  stroke: checkColorField,
  text: text(200),
  label: text(80),
  anchor: oneOf('start', 'middle', 'end'),
  dash: flag,
  bold: flag,
  when: expression,
  origin: point,
  d: anything,
  points: anything,
  from: anything,
  to: anything,
  items: anything,
};

/**
 * A polyline needs at least two points, and an arrow needs both ends.
 */
const OWN_FIELDS: Partial<Record<CanvasShape['shape'], Record<string, Rule>>> = {
  path: { d: checkPathData },
  polyline: { points: required(checkListField(point, 2, WIDGET_LIMITS.seriesPoints)) },
  arrow: { from: required(point), to: required(point) },
};

/**
 * The level is that of the shape being checked, starting at 1 on the canvas itself. The rule for a
 * deeper level is built only when a group is met, so building it comes to an end.
 */
const checkCanvasShape = (groupLevel: number): Rule =>
  object(
    () => mt('应为对象 { shape, … }', 'expected { shape, … }'),
    (c, path, shape) => {
      const max = WIDGET_LIMITS.canvasItems;
      // The counter sits on the check, so shapes inside groups count too. The message appears
      // once, at the first shape over the limit; later ones return silently on the next line.
      if (++c.canvasItems === max + 1) c.err(path, mt(`图元太多（上限 ${max}）`, `too many shapes (max ${max})`));
      if (c.canvasItems > max) return;
      const kind = WIDGET_SHAPES.find((each) => each === shape.shape);
      if (!kind) {
        const [given, all] = [shown(shape.shape), WIDGET_SHAPES.join(' ')];
        return c.err(
          `${path}.shape`,
          mt(`未知图元 ${given}（可用：${all}）`, `unknown shape ${given} (available: ${all})`),
        );
      }
      refuseOtherKeys(c, path, shape, Object.keys(SHAPE), () => mt('图元没有这个字段', 'shape has no such field'));
      // The shape's own rules come last in the spread and so replace the general ones.
      checkFields(c, path, shape, { ...SHAPE, ...OWN_FIELDS[kind] });
      if (kind !== 'group') return;
      // Six groups may sit inside one another. A seventh is checked at level 7 and refused, and
      // its items are not looked at.
      if (groupLevel > MAX_GROUP_LEVEL) c.err(path, mt('group 嵌套太深', 'groups nested too deeply'));
      else checkFields(c, path, shape, { items: required(checkListField(checkCanvasShape(groupLevel + 1))) });
    },
  );

const canvasSize = between(1, 10_000, () => mt('应为 1–10000 的数字', 'expected a number 1–10000'));

export const CANVAS: Rules<NodeFields['canvas']> = {
  w: canvasSize,
  h: canvasSize,
  items: required(checkListField(checkCanvasShape(1))),
};

const MAX_GROUPS = 16;
const expectedLabelled = expected('{ id, label }');

/**
 * Reads ids from a list that may be malformed: `[{ id: 'a' }, { id: 3 }, 'x']` gives `['a']`. The
 * cut at `max` keeps entries beyond the permitted length from being referred to.
 */
const idsOf = (list: unknown, max: number): unknown[] =>
  (Array.isArray(list) ? list.slice(0, max) : [])
    .filter(isRecord)
    .flatMap(({ id }) => (typeof id === 'string' ? [id] : []));

const checkGroup = object(expectedLabelled, (c, path, group) => {
  if (typeof group.id !== 'string') c.err(path, expectedLabelled());
  else checkFields(c, path, group, { label: text(40), tone: checkColorField });
});

const checkDiagramNodes: Rule = (c, path, nodes, diagram) => {
  const groups = idsOf(diagram.groups, MAX_GROUPS);
  // Shared by the nodes of one diagram, so the ids a, b, a report the third node. A new set for
  // each call keeps diagrams apart.
  const seen = new Set<unknown>();
  const node = record<DiagramNode>(expectedLabelled, {
    id(c, path, id) {
      if (typeof id !== 'string' || !id) c.err(path, mt('要有 id', 'needs an id'));
      else if (seen.has(id)) c.err(path, mt(`id「${id}」重复`, `duplicate id "${id}"`));
      seen.add(id);
    },
    label: required(text(60)),
    sub: text(80),
    shape: oneOf(...DIAGRAM_SHAPES),
    tone: checkColorField,
    group: must(
      (id) => id === undefined || groups.includes(id),
      (id) => mt(`groups 里没有「${shown(id)}」`, `no group "${shown(id)}"`),
    ),
    prompt: text(400),
  });
  checkListField(node, 1, WIDGET_LIMITS.diagramNodes)(c, path, nodes, diagram);
};

const checkDiagramEdges: Rule = (c, path, edges, diagram) => {
  const nodes = idsOf(diagram.nodes, WIDGET_LIMITS.diagramNodes);
  const end = must(
    (id) => id !== '' && nodes.includes(id),
    (id) => mt(`没有 id 为「${shown(id)}」的节点`, `no node with id "${shown(id)}"`),
  );
  const edge = record<DiagramEdge>(expected('{ from, to }'), {
    from: end,
    to: end,
    label: text(40),
    style: oneOf('solid', 'dashed', 'thick'),
  });
  checkListField(edge, 0, WIDGET_LIMITS.diagramEdges)(c, path, edges, diagram);
};

/**
 * `nodes` and `edges` use rules that read the whole diagram, so the order of its fields does not
 * matter.
 */
export const DIAGRAM: Rules<NodeFields['diagram']> = {
  dir: oneOf('LR', 'TB'),
  groups: checkListField(checkGroup, 0, MAX_GROUPS),
  nodes: required(checkDiagramNodes),
  edges: checkDiagramEdges,
};
