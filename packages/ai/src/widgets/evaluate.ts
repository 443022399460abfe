/*
 * Computes the value of parsed widget expressions and fills them into texts. A source is parsed to
 * a tree, which `evaluate` walks recursively, reading variables from an environment it does not
 * change and paying for its work from a `WidgetBudget`. Mismatched types mostly give NaN instead
 * of an error; exceeding the steps or the text length throws a `WidgetLimitError`, which the
 * fallback wrappers pass on so that the whole pass stops. Callers should therefore share one
 * budget among the expressions of a pass.
 */
import { formatWidgetValue } from './format.ts';
import { CONSTANTS, FUNCTIONS } from './functions.ts';
import type { ExprField, NumberField, WidgetValue } from './language.ts';
import { parseWidgetSource, type WidgetExpr } from './parse.ts';
import { splitWidgetText, type TemplatePart, type TextMode } from './template.ts';

/** To bind `x` or `i`, copy the map once and `set` the name for each point. */
export type WidgetEnv = ReadonlyMap<string, WidgetValue>;

const RENDER_STEPS = 3_000_000;
const TEXT_LIMIT = 20_000;
const FORMAT_STEPS = 50;

export class WidgetLimitError extends Error {
  override name = 'WidgetLimitError';
  readonly reason: 'steps' | 'string';

  constructor(reason: 'steps' | 'string') {
    super(reason);
    this.reason = reason;
  }
}

/** The steps that one evaluation pass may take; by default those of one render. */
export class WidgetBudget {
  private remainingSteps: number;

  constructor(limit = RENDER_STEPS) {
    this.remainingSteps = limit;
  }

  /**
   * A limit of 10 allows ten steps and the eleventh throws. The count stays below zero afterwards,
   * so a used-up budget refuses further work as well.
   */
  tick(steps = 1): void {
    this.remainingSteps -= steps;
    if (this.remainingSteps < 0) throw new WidgetLimitError('steps');
  }
}

/** False are 0, NaN, the empty text and the empty list. */
export const truthOf = (value: WidgetValue): boolean => (typeof value === 'object' ? value.length > 0 : Boolean(value));

/** A list, and a text that is no number, give NaN. */
export function numberOf(value: WidgetValue | undefined): number {
  if (typeof value === 'number') return value;
  if (typeof value === 'boolean') return Number(value);
  // `Number('')` would be 0, so blank texts are caught first. '12' gives 12 and '12px' gives NaN.
  return typeof value === 'string' && value.trim() ? Number(value) : NaN;
}

/** Numbers get neither grouping nor a locale, since the text may be a year, path data or TeX. */
export function textOf(value: WidgetValue): string {
  if (typeof value !== 'number' || !Number.isFinite(value)) return formatWidgetValue(value);
  if (Number.isInteger(value)) return String(value);
  // Below 1, four significant digits keep small values from vanishing: 0.123456 gives 0.1235.
  // Otherwise four decimals are kept: 12.34567 gives 12.3457. The outer `Number` drops trailing
  // zeros, so 2.5 does not become 2.5000.
  return String(Number(Math.abs(value) < 1 ? value.toPrecision(4) : value.toFixed(4)));
}

function equal(a: WidgetValue, b: WidgetValue): boolean {
  if (typeof a === 'object' && typeof b === 'object') return a.length === b.length && a.every((v, i) => v === b[i]);
  // Values of different types are compared as numbers: '2' equals 2 and true equals 1. A list
  // against another type gives NaN on its side and is unequal.
  return typeof a === typeof b ? a === b : numberOf(a) === numberOf(b);
}

function bounded(text: string): string {
  if (text.length > TEXT_LIMIT) throw new WidgetLimitError('string');
  return text;
}

/** Work on a text or list grows with its size, so its use costs steps in proportion. */
function charged(value: WidgetValue, budget: WidgetBudget): WidgetValue {
  // A text of 100 characters costs 25 steps and one below four characters nothing. The list
  // ['abcdefgh', 'a'] costs 4: one for each entry and two for the eight characters.
  if (typeof value === 'string') budget.tick(value.length >> 2);
  else if (typeof value === 'object') budget.tick(value.reduce((size, entry) => size + 1 + (entry.length >> 2), 0));
  return value;
}

/**
 * Operands are numbers by now, so texts are not ordered alphabetically: 'a' < 'b' compares NaN
 * with NaN and is false. `%` takes the sign of the left side, so -1 % 3 is -1.
 */
function calculate(op: string, a: number, b: number): WidgetValue {
  switch (op) {
    case '+':
      return a + b;
    case '-':
      return a - b;
    case '*':
      return a * b;
    case '/':
      return a / b;
    case '%':
      return a % b;
    case '^':
      return a ** b;
    case '<':
      return a < b;
    case '<=':
      return a <= b;
    case '>':
      return a > b;
    case '>=':
      return a >= b;
    default:
      return NaN;
  }
}

function combine(op: string, a: WidgetValue, b: WidgetValue, budget: WidgetBudget): WidgetValue {
  if (op === '==' || op === '!=') return equal(a, b) === (op === '==');
  // In a list the entry must match exactly, in a text any substring does. `a` is made a text
  // first, so 2 is found in ['2'].
  if (op === 'in') return (typeof b === 'string' || typeof b === 'object') && b.includes(String(a));
  // One text is enough to join instead of add: '2' + 3 is '23', while '2' * 3 is 6. The bound
  // stops repeated joining from growing a text without limit.
  if (op === '+' && (typeof a === 'string' || typeof b === 'string')) {
    budget.tick(FORMAT_STEPS);
    return bounded(textOf(a) + textOf(b));
  }
  return calculate(op, numberOf(a), numberOf(b));
}

/** `k` is the index of the innermost `sum`, kept beside the environment so that no sum has to copy it. */
function evaluate(tree: WidgetExpr, env: WidgetEnv, budget: WidgetBudget, k: number | undefined): WidgetValue {
  // Paid on entry for each visited node, so a branch that is not taken costs nothing.
  budget.tick();
  switch (tree.k) {
    case 'num':
    case 'bool':
      return tree.v;
    case 'str':
      return charged(tree.v, budget);
    case 'var':
      if (k !== undefined && tree.n === 'k') return k;
      // The environment comes before the constants. `??` keeps values such as 0, false and the
      // empty text, and an unknown name gives NaN.
      return charged(env.get(tree.n) ?? CONSTANTS.get(tree.n) ?? NaN, budget);
    case 'un': {
      const a = evaluate(tree.a, env, budget, k);
      if (tree.op === '!') return !truthOf(a);
      return tree.op === '-' ? -numberOf(a) : numberOf(a);
    }
    case 'cond':
      return evaluate(truthOf(evaluate(tree.c, env, budget, k)) ? tree.a : tree.b, env, budget, k);
    case 'bin': {
      const a = evaluate(tree.a, env, budget, k);
      // As in JavaScript, the result is one of the operands and not a boolean: 0 || 'a' gives 'a'.
      // The right side is evaluated only when it decides the result.
      if (tree.op === '&&') return truthOf(a) ? evaluate(tree.b, env, budget, k) : a;
      if (tree.op === '||') return truthOf(a) ? a : evaluate(tree.b, env, budget, k);
      return combine(tree.op, a, evaluate(tree.b, env, budget, k), budget);
    }
    case 'call':
      return call(tree.f, tree.args, env, budget, k);
  }
}

function call(name: string, args: WidgetExpr[], env: WidgetEnv, budget: WidgetBudget, k?: number): WidgetValue {
  // Evaluates anew at each call and remembers nothing; `sum` needs this to compute its term for
  // each index. A missing argument gives NaN.
  const argument = (index: number, sumIndex = k) => (args[index] ? evaluate(args[index], env, budget, sumIndex) : NaN);
  const { apply, cost } = FUNCTIONS.get(name) ?? {};
  if (apply) {
    if (args.length === 1) return apply(numberOf(argument(0)));
    const numbers = args.map((_, index) => numberOf(argument(index)));
    // Charged before the function runs, so a call that is too expensive stops before its work
    // begins.
    if (cost) budget.tick(cost(...numbers));
    return apply(...numbers);
  }
  // Evaluated once here and reused below, since a second `argument(0)` would pay its steps again.
  const first = argument(0);
  switch (name) {
    case 'if':
      return argument(truthOf(first) ? 1 : 2);
    case 'len':
      return typeof first === 'string' || typeof first === 'object' ? first.length : NaN;
    case 'str':
      budget.tick(FORMAT_STEPS);
      return textOf(first);
    case 'fmt':
      budget.tick(FORMAT_STEPS);
      return formatWidgetValue(first, args[1] && textOf(argument(1)));
    case 'sum': {
      const from = numberOf(first);
      // The small addition absorbs rounding: 0.3 / 0.1 is slightly below 3, yet `sum(0, 0.3 / 0.1,
      // k)` still includes 3 and gives 6. An upper bound below the lower one leaves no terms and
      // gives 0; a NaN bound gives NaN.
      const terms = numberOf(argument(1)) - from + 1e-9;
      let total = Number.isNaN(terms) ? NaN : 0;
      for (let offset = 0; offset <= terms; offset++) {
        // A missing term costs no steps of its own, so this step is what ends a sum with an
        // infinite bound.
        budget.tick();
        // The index is passed to the term alone. A sum inside it sees this `k` in its own bounds
        // and replaces it in its own term.
        total += numberOf(argument(2, from + offset));
      }
      return total;
    }
    default:
      return NaN;
  }
}

export const evalWidgetExpr = (tree: WidgetExpr, env: WidgetEnv, budget: WidgetBudget): WidgetValue =>
  evaluate(tree, env, budget, undefined);

/**
 * Numbers and booleans are returned as they are and cost no steps. A source that does not parse
 * throws.
 */
export const evalWidgetSource = (source: ExprField, env: WidgetEnv, budget: WidgetBudget): WidgetValue =>
  typeof source === 'string' ? evalWidgetExpr(parseWidgetSource(source), env, budget) : source;

/** As `evalWidgetSource`, but a failure gives `fallback`. Only a `WidgetLimitError` is passed on. */
export function evalWidgetSourceOr<T>(
  source: ExprField,
  env: WidgetEnv,
  budget: WidgetBudget,
  fallback: T,
): WidgetValue | T {
  try {
    return evalWidgetSource(source, env, budget);
  } catch (error) {
    // Replacing this error by the fallback would let the pass go on to the next expression with an
    // exhausted budget.
    if (error instanceof WidgetLimitError) throw error;
    return fallback;
  }
}

/** `fallback` stands for an absent field; a field that fails gives NaN. */
export const widgetFieldNumber = (
  field: NumberField | undefined,
  env: WidgetEnv,
  budget: WidgetBudget,
  fallback: number,
): number => (field === undefined ? fallback : numberOf(evalWidgetSourceOr(field, env, budget, NaN)));

export function interpolateWidgetText(
  template: unknown,
  env: WidgetEnv,
  budget: WidgetBudget,
  mode: TextMode = 'text',
): string {
  if (typeof template === 'number') return formatWidgetValue(template);
  if (typeof template !== 'string') return '';
  // Without a brace there is nothing to fill in, so the text is returned without being split and
  // without using steps.
  if (!/[{}]/.test(template)) return template;
  let parts: TemplatePart[];
  try {
    parts = splitWidgetText(template, mode);
  } catch {
    // A template that cannot be split is shown as written, with its braces.
    return template;
  }
  let text = '';
  for (const part of parts) {
    // An expression that fails leaves ⚠ in its place and the other parts still appear: 'a {n} b'
    // becomes 'a ⚠ b'.
    if (typeof part === 'string') text += part;
    else text = bounded(text + textOf(evalWidgetSourceOr(part.src, env, budget, '⚠')));
  }
  return text;
}
