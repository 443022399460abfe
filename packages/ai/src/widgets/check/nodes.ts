/*
 * Checks one layout node and, through the rules of its type, the nodes inside it.
 * `checkWidgetNode` enforces the limits on number and depth, finds the type, refuses unknown
 * fields and then runs the rules from `NODE_RULES`, whose child lists, tabs, scenes and steps lead
 * back to it. The counters that control this recursion live in the shared `WidgetCheck`, so they
 * span the whole layout. Variables have to be declared before the first node is checked.
 */
import { isRecord } from '@lumivane/core/formats';
import { mt } from '@lumivane/core/i18n';
import {
  type NodeFields,
  type NodeType,
  type StepperStep,
  type TabItem,
  WIDGET_LIMITS,
  WIDGET_NODE_TYPES,
} from '../language.ts';
import { CHART } from './chart.ts';
import { assignments, BUTTON, CHOICE, numberControl, STAT, TABLE } from './controls.ts';
import { CANVAS, DIAGRAM } from './drawings.ts';
import {
  anything,
  between,
  checkBindField,
  checkFields,
  checkListField,
  checkNumberField,
  entries,
  expected,
  expectedObject,
  expression,
  flag,
  isName,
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

/**
 * Reads `NODE_RULES` only when it is called, which is why that table can be defined further down
 * and can itself refer to this rule.
 */
export const checkWidgetNode: Rule = object(
  () => mt('应为对象 { "type": … }', 'expected an object { "type": … }'),
  (c, path, node) => {
    const { nodes, depth } = WIDGET_LIMITS;
    // The equality makes the error appear once: with a limit of 200, the 201st node reports it and
    // later ones return silently. Nodes of unknown type count as well.
    if (++c.nodes === nodes + 1) c.err(path, mt(`节点太多（上限 ${nodes}）`, `too many nodes (max ${nodes})`));
    if (c.nodes > nodes) return;
    // `level` is the number of nodes around this one. With a depth of 8 the root is at 0, and a
    // node inside eight others is refused without looking at its contents.
    if (c.level >= depth)
      return c.err(path, mt(`层级太深（上限 ${depth} 层）`, `nested too deeply (max ${depth} levels)`));
    const type = WIDGET_NODE_TYPES.find((each) => each === node.type);
    if (!type) {
      const [given, all] = [shown(node.type), WIDGET_NODE_TYPES.join(' ')];
      return c.err(
        `${path}.type`,
        mt(`未知组件类型 ${given}（可用：${all}）`, `unknown type ${given} (available: ${all})`),
      );
    }
    // Reached by nodes of a known type only; the totals are returned with an accepted
    // specification.
    c.counts[type] = (c.counts[type] ?? 0) + 1;
    // The fields that nodes of any type may have, joined with those of this type. The keys of this
    // object also serve as the list of permitted names.
    const rules = { type: anything, id: anything, when: expression, ...NODE_RULES[type] };
    refuseOtherKeys(c, path, node, Object.keys(rules), () => mt(`${type} 没有这个字段`, `${type} has no such field`));
    // The returns above come before this step, so each increase is matched by the decrease after
    // the fields. Without the decrease, siblings would count as nested in each other.
    c.level++;
    checkFields(c, path, node, rules);
    c.level--;
  },
);

const children = required(checkListField(checkWidgetNode));
const markdown = required(text(WIDGET_LIMITS.text, 'md'));
const indexVariable = optional(must(isName, () => mt('变量名不合规', 'invalid variable name')));

const checkTab = record<TabItem>(expected('{ label, children }'), { label: required(text(40)), children });

/**
 * The fourth argument is the stepper, handed through by `checkListField`. The rules are built for
 * each step because the one for `scene` needs that stepper's `scenes`.
 */
const checkStep: Rule = (c, path, step, stepper) => {
  const { scenes } = stepper;
  const rules: Rules<StepperStep> = {
    caption: required(text(1200, 'md')),
    scene: optional((c, path, scene, owner) => {
      // Only an object whose single key is `ref` is a reference; with a second key it is checked
      // as a node. The named scene is checked once, under `scenes`, however many steps refer to
      // it. `Object.hasOwn` keeps inherited names such as 'constructor' from being found.
      const ref = isRecord(scene) && Object.keys(scene).length === 1 ? scene.ref : undefined;
      if (typeof ref !== 'string') checkWidgetNode(c, path, scene, owner);
      else if (!isRecord(scenes) || !Object.hasOwn(scenes, ref)) {
        c.err(`${path}.ref`, mt(`scenes 里没有「${ref}」`, `no scene named "${ref}"`));
      }
    }),
    set: assignments((c, path) =>
      c.err(path, mt('应为表达式、数字或布尔', 'expected an expression, number or boolean')),
    ),
  };
  record(expected('{ caption, scene?, set? }'), rules)(c, path, step, stepper);
};

/**
 * Typed by `NodeFields`, so a node type or field without a rule does not compile. The order of the
 * fields sets the order of their errors.
 */
const NODE_RULES: { [T in NodeType]: Rules<NodeFields[T]> } = {
  stack: {
    dir: oneOf('v', 'h'),
    gap: oneOf(0, 1, 2, 3, 4),
    align: oneOf('start', 'center', 'end', 'stretch'),
    wrap: flag,
    children,
  },
  tabs: { bind: indexVariable, items: required(checkListField(checkTab, 1, 12)) },
  text: { md: markdown },
  math: { tex: required(text(2000, 'math')), display: flag },
  callout: { tone: oneOf('note', 'tip', 'warn'), title: text(80), md: markdown },
  chart: CHART,
  slider: numberControl(required(checkNumberField)),
  number: numberControl(checkNumberField),
  choice: CHOICE,
  toggle: { bind: checkBindField('boolean'), label: text(60) },
  button: BUTTON,
  stat: STAT,
  stats: { items: required(checkListField(record(expectedObject, STAT), 1, 8)) },
  table: TABLE,
  stepper: {
    autoplay: between(300, 20_000, () => mt('应为 300–20000 毫秒', 'expected 300–20000 ms')),
    loop: flag,
    bind: indexVariable,
    scenes: optional(
      entries(
        () => mt('应为 { 名字: 节点 }', 'expected { name: node }'),
        (c, path, scene) => checkWidgetNode(c, path, scene, {}),
      ),
    ),
    steps: required(checkListField(checkStep, 1, WIDGET_LIMITS.steps)),
  },
  canvas: CANVAS,
  diagram: DIAGRAM,
};
