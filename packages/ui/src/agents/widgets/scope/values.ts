/*
 * Works out the values a widget starts with, and those it has after a stepper moves or a saved
 * state returns. `initialValues` fills a map from the specification's state and from the tabs and
 * steppers in its layout, and `withSaved` lays the saved entries over it. `targetIndex` turns a
 * request such as 'next' into the index that a plan's `apply` expects. The exported functions keep
 * nothing between calls, and those that give values return a new map.
 */
import {
  type ButtonAction,
  type NodeOf,
  numberOf,
  type SpecNode,
  WidgetBudget,
  type WidgetEnv,
  type WidgetSpec,
  type WidgetValue,
  widgetEnvOf,
} from '@lumivane/ai/widgets';
import { clamp, fieldValue } from './fields.ts';

/** State variables, bound variables, and the positions of tabs and steppers that bind none. */
export type Values = ReadonlyMap<string, WidgetValue>;

type Assignments = NonNullable<ButtonAction['set']>;

export interface StepperPlan {
  path: string;
  key: string;
  count: number;
  loop: boolean;
  /** The values after entering a step: the same, however the user got there. */
  apply: (initial: Values, current: Values, target: number) => Values;
}

/**
 * The root counts as level 1. Nodes below level 12 are not visited, so they get neither a starting
 * position nor a plan.
 */
const DEEPEST_LEVEL = 12;
const REPLAY_STEPS = 20_000;

export const positionKey = ({ type, bind }: NodeOf<'tabs' | 'stepper'>, path: string): string =>
  bind ?? `${type === 'tabs' ? '@tab' : '@step'}:${path}`;

/**
 * The stored value may be missing, fractional or NaN: with a count of 3, 7 gives 2 and NaN gives
 * 0.
 */
export const positionIn = (values: Values, key: string, count: number): number =>
  clamp(Math.round(numberOf(values.get(key) ?? 0)) || 0, 0, count - 1);

function childrenOf(node: SpecNode, path: string): [SpecNode, string][] {
  const listed = (children: SpecNode[], at: string) =>
    children.map((child, index): [SpecNode, string] => [child, `${at}.children[${index}]`]);
  if (node.type === 'stack') return listed(node.children, path);
  if (node.type === 'tabs') return node.items.flatMap(({ children }, tab) => listed(children, `${path}.items[${tab}]`));
  if (node.type !== 'stepper') return [];
  // Only a scene with a `type` is a node in its own right. Those under `scenes` are listed once
  // each, however many steps there are.
  const inline = node.steps.flatMap(({ scene }, step): [SpecNode, string][] =>
    scene && 'type' in scene ? [[scene, `${path}.steps[${step}].scene`]] : [],
  );
  return [
    ...inline,
    ...Object.entries(node.scenes ?? {}).map(([name, scene]): [SpecNode, string] => [scene, `${path}.scenes.${name}`]),
  ];
}

function* walk(node: SpecNode, path = 'layout', level = 1): Generator<[SpecNode, string]> {
  yield [node, path];
  if (level < DEEPEST_LEVEL) for (const [child, at] of childrenOf(node, path)) yield* walk(child, at, level + 1);
}

/** The values that a `set` gives. They are all evaluated before any is stored; what fails is NaN. */
export function assignments(set: Assignments, vars: WidgetEnv, budget: WidgetBudget): Values {
  const evaluate = (field: Assignments[string]) => {
    try {
      // An array is passed on as it is. An exhausted budget throws here and becomes NaN, so one
      // costly field does not lose the rest.
      return Array.isArray(field) ? field : fieldValue({ vars, budget }, field);
    } catch {
      return Number.NaN;
    }
  };
  return new Map(Object.entries(set).map(([name, field]) => [name, evaluate(field)]));
}

/**
 * Changes `values` in place. The environment is built anew for each set, since a later one may
 * read what an earlier one stored, and each has its own budget. If building it fails, the fields
 * are evaluated without variables.
 */
function replay(spec: WidgetSpec, sets: Assignments[], values: Map<string, WidgetValue>): void {
  for (const set of sets) {
    const budget = new WidgetBudget(REPLAY_STEPS);
    let vars: WidgetEnv = new Map();
    try {
      vars = widgetEnvOf(spec, values, budget);
    } catch {}
    // An array is not stored, so the variable keeps the value it had before this set.
    for (const [name, value] of assignments(set, vars, budget)) if (!Array.isArray(value)) values.set(name, value);
  }
}

export function stepperPlans(spec: WidgetSpec): StepperPlan[] {
  return [...walk(spec.layout)].flatMap(([node, path]) => {
    if (node.type !== 'stepper') return [];
    const { steps, loop = false } = node;
    const key = positionKey(node, path);
    const apply: StepperPlan['apply'] = (initial, current, target) => {
      const values = new Map(current);
      // Every variable that some step sets goes back to its start before the steps up to the
      // target are replayed. Say x starts at 0, step 0 sets it to 1 and step 1 adds 1: entering
      // step 1 gives 2, whether the user comes from step 0 or from step 2. Variables that no step
      // sets keep their current values.
      for (const name of steps.flatMap(({ set = {} }) => Object.keys(set))) {
        if (initial.has(name)) values.set(name, initial.get(name)!);
      }
      replay(
        spec,
        steps.slice(0, target + 1).flatMap(({ set }) => (set ? [set] : [])),
        values,
      );
      return values.set(key, target);
    };
    return { path, key, count: steps.length, loop, apply };
  });
}

export function initialValues(spec: WidgetSpec): Values {
  const values = new Map<string, WidgetValue>(Object.entries(spec.state ?? {}));
  for (const [node, path] of walk(spec.layout)) {
    const key = (node.type === 'tabs' || node.type === 'stepper') && positionKey(node, path);
    // A bound variable with a starting value in `state` keeps it; otherwise the first tab or step
    // is the start.
    if (key && !values.has(key)) values.set(key, 0);
  }
  return values;
}

export type StepTarget = 'next' | 'prev' | number;

export function targetIndex({ key, count, loop }: StepperPlan, values: Values, target: StepTarget): number {
  if (typeof target === 'number') return clamp(Math.round(target) || 0, 0, count - 1);
  const index = positionIn(values, key, count) + (target === 'next' ? 1 : -1);
  // `%` keeps the sign in JavaScript, so `count` is added first: with 3 steps, going back from 0
  // gives (-1 + 3) % 3 = 2. Without `loop` it stays at 0.
  return loop ? (index + count) % count : clamp(index, 0, count - 1);
}

const isValue = (value: unknown): value is WidgetValue =>
  Array.isArray(value)
    ? value.every((entry) => typeof entry === 'string')
    : /^(?:number|string|boolean)$/.test(typeof value);

/** The starting values with those of a saved state, as far as the specification knows them. */
export function withSaved(starting: Values, saved: unknown): Values {
  // Entries of unknown names, nulls and nested objects are dropped. A position is not checked
  // against the count here; `positionIn` does that on reading.
  const entries = Object.entries(saved ?? {}).filter(([key, value]) => starting.has(key) && isValue(value));
  return new Map([...starting, ...(entries as [string, WidgetValue][])]);
}
