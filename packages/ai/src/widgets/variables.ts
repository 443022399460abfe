/*
 * Finds the names that the sources of a widget mention, and uses them to compute derived values in
 * a workable order. `widgetEnvOf` takes that order from `deriveOrder` and evaluates one source
 * after another, each seeing the results before it. `widgetVarsOf` walks a whole specification,
 * picks out the strings that hold expressions or templates, and gathers their names. Both get the
 * names of a source from `varsOfSource`.
 */
import { isRecord } from '@lumivane/core/formats';
import { evalWidgetSourceOr, type WidgetBudget } from './evaluate.ts';
import type { WidgetSpec, WidgetValue } from './language.ts';
import { exprVarsOf, parseWidgetSource } from './parse.ts';
import { splitWidgetText } from './template.ts';

/** None for a text that does not parse. */
function varsOfSource(source: unknown): Iterable<string> {
  try {
    return typeof source === 'string' ? exprVarsOf(parseWidgetSource(source)) : [];
  } catch {
    return [];
  }
}

/** Topological order (depth first) of the derived values. */
export function deriveOrder(derive: Record<string, unknown>): { order: string[]; hasCycle: boolean } {
  const started = new Set<string>();
  const finished = new Set<string>();
  let hasCycle = false;
  function visit(name: string): void {
    // Names that are not derived, such as plain inputs, need no place in the order.
    // `Object.hasOwn` keeps inherited names like `constructor` out.
    if (!Object.hasOwn(derive, name) || finished.has(name)) return;
    if (started.has(name)) {
      // A name that is started but not finished is still being visited further up, so it depends
      // on itself. The walk goes on, and the names in the cycle still get a place in the order.
      hasCycle = true;
      return;
    }
    started.add(name);
    for (const dependency of varsOfSource(derive[name])) visit(dependency);
    // Added only after its dependencies, and a set keeps the order of insertion: `{ a: 'b + 1', b:
    // '2' }` gives b, then a.
    finished.add(name);
  }
  for (const name of Object.keys(derive)) visit(name);
  return { order: [...finished], hasCycle };
}

/** The values with every derived value added. One that fails is NaN; a `WidgetLimitError` is passed on. */
export function widgetEnvOf(
  { derive = {} }: Pick<WidgetSpec, 'derive'>,
  values: Iterable<readonly [string, WidgetValue]>,
  budget: WidgetBudget,
): Map<string, WidgetValue> {
  // A copy, so the results are not written into what the caller passed. A derived value replaces a
  // given one of the same name.
  const env = new Map(values);
  for (const name of deriveOrder(derive).order)
    env.set(name, evalWidgetSourceOr(derive[name] ?? NaN, env, budget, NaN));
  return env;
}

const MAX_NESTING = 40;
const EXPRESSION_KEYS = ['when', 'expr', 'value', 'delta', 'disabled'];

function sourcesOfText(text: string, key: string): string[] {
  if (text.startsWith('=') || EXPRESSION_KEYS.includes(key)) return [text];
  if (!text.includes('{')) return [];
  try {
    const mode = key === 'tex' ? 'math' : key === 'md' || key === 'caption' ? 'md' : 'text';
    return splitWidgetText(text, mode).flatMap((part) => (typeof part === 'string' ? [] : [part.src]));
  } catch {
    return [];
  }
}

function sourcesOf(value: unknown, key: string, nesting: number): unknown[] {
  if (typeof value === 'string') return sourcesOfText(value, key);
  if (typeof value !== 'object' || value === null || nesting > MAX_NESTING) return [];
  // The members of `init` and `next` have names of their own, so `EXPRESSION_KEYS` would not
  // recognize them. Their values are therefore taken as sources directly.
  if (key === 'recur' && isRecord(value)) {
    return [value.n, value.x, value.y, ...[value.init, value.next].filter(isRecord).flatMap(Object.values)];
  }
  return Object.entries(value).flatMap(([name, member]) => sourcesOf(member, name, nesting + 1));
}

/** The names that the expressions and templates of a specification, or of one node, mention. */
export const widgetVarsOf = (spec: unknown): Set<string> =>
  new Set(sourcesOf(spec, '', 0).flatMap((source) => [...varsOfSource(source)]));
