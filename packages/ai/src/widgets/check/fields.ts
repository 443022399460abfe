/*
 * Builds small rules that judge one field each and combine into rules for lists, objects and whole
 * records. A rule gets the shared `WidgetCheck`, the field's path, its value and the record that
 * holds it, and it reports a problem through `c.err` instead of throwing, so one pass collects
 * many errors. Expression and bind rules read `known` and `stateTypes`, so these must be filled
 * before such a rule runs. Whether an absent value passes is decided by the wrapper: `optional`
 * skips it, `required` reports it.
 */
import { isRecord } from '@lumivane/core/formats';
import { mt } from '@lumivane/core/i18n';
import { WIDGET_FORMATS, WIDGET_LIMITS, WIDGET_SEMANTIC_COLORS } from '../language.ts';
import { exprVarsOf, parseWidgetSource } from '../parse.ts';
import { splitWidgetText, type TextMode } from '../template.ts';

export type StateType = 'number' | 'string' | 'boolean' | 'list';

/** What is known and what was found wrong while one specification is checked. */
export class WidgetCheck {
  /**
   * In the order in which the rules ran; an empty list at the end means that the specification is
   * accepted.
   */
  readonly errors: string[] = [];
  /** The names that expressions may use. */
  readonly known = new Set<string>();
  /**
   * Filled from the initial values in `state` and from the `bind` of tabs and steppers. Derived
   * names are put in `known` only, so `checkBindField` refuses a control bound to one of them.
   */
  readonly stateTypes = new Map<string, StateType>();
  readonly counts: Record<string, number> = {};
  /**
   * A running total over the whole specification, unlike `level`, which goes down again when a
   * node is finished.
   */
  nodes = 0;
  canvasItems = 0;
  /** Of the node that is being checked. */
  level = 0;

  err(path: string, message: string): void {
    this.errors.push(`${path}: ${message}`);
  }
}

export type Fields = Record<string, unknown>;

/** Checks one field, which may be absent, of the record `owner`. */
export type Rule = (c: WidgetCheck, path: string, value: unknown, owner: Fields) => void;

/** A rule for every field of `T`, in the order in which errors are reported. */
export type Rules<T> = Record<keyof T, Rule>;

/** Worded when the error is found, so that it follows the interface language. */
type Message = () => string;

/**
 * One letter and then up to 79 letters, digits or underscores, so 80 characters pass, while `_a`,
 * `1a` and the empty text fail.
 */
export const isName = (name: unknown): name is string => typeof name === 'string' && /^[A-Za-z]\w{0,79}$/.test(name);

/**
 * The empty array passes too, which lets `[]` declare a list variable.
 */
export const isTextList = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((entry) => typeof entry === 'string');

/**
 * Numbers and booleans count as finished expressions, which need no parsing.
 */
export const isExprField = (value: unknown): boolean => ['string', 'number', 'boolean'].includes(typeof value);

/** A wrong value as a message quotes it. `String` alone fails on an object that has a key `toString`. */
export function shown(value: unknown): string {
  // The cut at 80 characters keeps a long wrong value from filling the message.
  if (typeof value !== 'object' || value === null) return String(value).slice(0, 80);
  return Array.isArray(value) ? '[…]' : '{…}';
}

/**
 * Gives a function, not a text: the language is looked up when the error is reported, although the
 * rules are built once at load time.
 */
export const expected = (what: string) => (): string => mt(`应为 ${what}`, `expected ${what}`);
export const expectedObject = (): string => mt('应为对象', 'expected an object');
export const expectedExpression = (): string => mt('应为表达式字符串', 'expected an expression string');
export const tooLong = (max: number): string => mt(`太长（上限 ${max} 字）`, `too long (max ${max} chars)`);
const reasonOf = (error: unknown): string => (error instanceof Error ? error.message : String(error));

export const anything: Rule = () => {};

export const optional =
  (rule: Rule): Rule =>
  (c, path, value, owner) => {
    if (value !== undefined) rule(c, path, value, owner);
  };

/**
 * The inner rule is not run on an absent value, so a missing field gives one error only. Wrapping
 * an `optional` rule makes its field mandatory while keeping its judgement of present values.
 */
export const required =
  (rule: Rule, message: Message = () => mt('缺少这个字段', 'missing field')): Rule =>
  (c, path, value, owner) =>
    value === undefined ? c.err(path, message()) : rule(c, path, value, owner);

/** Also judges an absent value. */
export const must =
  (isValid: (value: unknown) => boolean, message: (value: unknown) => string): Rule =>
  (c, path, value) => {
    if (!isValid(value)) c.err(path, message(value));
  };

/**
 * Compares without conversion, so `oneOf(0, 1)` refuses '1'. The message quotes texts as JSON,
 * which makes that difference visible.
 */
export const oneOf = (...values: readonly (string | number)[]): Rule =>
  optional(
    must(
      (value) => values.includes(value as string),
      expected(values.map((value) => JSON.stringify(value)).join(' / ')),
    ),
  );

export const flag = optional(must((value) => typeof value === 'boolean', expected('true / false')));

/**
 * Both bounds are allowed. NaN fails both comparisons and is refused.
 */
export const between = (min: number, max: number, message: Message): Rule =>
  optional(must((value) => typeof value === 'number' && value >= min && value <= max, message));

/**
 * Matches the whole text: `money0:EUR` and `money2:usd` pass, `money1:EUR` and `money0:EURO` do
 * not.
 */
const FORMAT = new RegExp(`^(?:${WIDGET_FORMATS.join('|')}|money[02]:[A-Za-z]{3})$`);

export const format = optional(
  must(
    (value) => typeof value === 'string' && FORMAT.test(value),
    expected(`${WIDGET_FORMATS.join(' / ')} / money0:EUR`),
  ),
);

/**
 * `extra` holds names valid for this field alone, so they need not be added to `known`, where
 * later fields would see them too.
 */
export function checkExprField(c: WidgetCheck, path: string, value: unknown, extra: readonly string[] = []): void {
  if (!isExprField(value)) c.err(path, expectedExpression());
  if (typeof value !== 'string') return;
  try {
    // Parsing may throw on bad syntax; the catch turns that into an error at this path and the
    // check goes on with the next field.
    for (const name of exprVarsOf(parseWidgetSource(value))) {
      if (!c.known.has(name) && !extra.includes(name)) c.err(path, mt(`未知变量 ${name}`, `unknown variable ${name}`));
    }
  } catch (error) {
    c.err(path, reasonOf(error));
  }
}

export const expression = optional((c, path, value) => checkExprField(c, path, value));

export const isFormula = (value: unknown): boolean => typeof value === 'string' && value.startsWith('=');

/**
 * The leading "=" separates a formula from a plain text: '=n + 1' is checked as an expression,
 * while '0' is refused although it looks like a number.
 */
export const checkNumberField = optional((c, path, value) => {
  if (isFormula(value)) checkExprField(c, path, value);
  else if (typeof value !== 'number') c.err(path, mt('应为数字或 "=表达式"', 'expected a number or "=expression"'));
  else if (!Number.isFinite(value)) c.err(path, mt('不是有限数字', 'not a finite number'));
});

/**
 * Absent values and numbers pass, so a mandatory text needs `required` around it. The length is
 * tested first, and a text over the limit is not split or parsed.
 */
export function checkTextField(c: WidgetCheck, path: string, value: unknown, max: number, mode?: TextMode): void {
  if (value === undefined || typeof value === 'number') return;
  if (typeof value !== 'string') c.err(path, mt('应为字符串', 'expected a string'));
  else if (value.length > max) c.err(path, tooLong(max));
  else {
    try {
      // Literal parts come back as strings; the others carry the source of an embedded expression.
      // In 'n = {n}' only `n` is looked up among the known variables.
      for (const part of splitWidgetText(value, mode)) if (typeof part !== 'string') checkExprField(c, path, part.src);
    } catch (error) {
      c.err(path, reasonOf(error));
    }
  }
}

export const text =
  (max: number = WIDGET_LIMITS.text, mode?: TextMode): Rule =>
  (c, path, value) =>
    checkTextField(c, path, value, max, mode);

const COLORS: readonly unknown[] = [1, 2, 3, 4, 5, 6, 7, 8, ...WIDGET_SEMANTIC_COLORS];

export const checkColorField = optional((c, path, value) => {
  // A formula's result is not known here, so only its syntax and names are judged, not whether it
  // gives a colour.
  if (isFormula(value)) return checkExprField(c, path, value);
  if (COLORS.includes(value)) return;
  const names = WIDGET_SEMANTIC_COLORS.join(' / ');
  c.err(
    path,
    mt(
      `颜色只能写主题色号 1–8、${names} 或 "=表达式"（不写具体颜色值）`,
      `colors must be theme numbers 1–8, ${names} or "=expression" (no literal color values)`,
    ),
  );
});

/**
 * Items receive the `owner` of the list, not the array, so a rule for an item can look at the
 * fields beside the list. `checkStep` finds the stepper's `scenes` this way.
 */
export const checkListField = (item: Rule, min = 0, max = Infinity): Rule =>
  optional((c, path, value, owner) => {
    if (!Array.isArray(value)) return c.err(path, mt('应为数组', 'expected an array'));
    if (value.length > max) c.err(path, mt(`太多了（上限 ${max} 个）`, `too many (max ${max})`));
    if (value.length < min) c.err(path, mt(`至少 ${min} 个`, `at least ${min} required`));
    // Entries beyond `max` are skipped: with a limit of 12, a list of 500 gives one error for its
    // length and errors for its first 12 entries at most.
    for (const [index, entry] of value.slice(0, max).entries()) item(c, `${path}[${index}]`, entry, owner);
  });

export const checkBindField = (needed: 'number' | 'boolean' | 'choice'): Rule =>
  required(
    (c, path, value) => {
      // A value that is no string and a name that was not declared both end up without a type and
      // share one message.
      const type = typeof value === 'string' ? c.stateTypes.get(value) : undefined;
      const name = shown(value);
      if (!type) {
        c.err(
          path,
          mt(`bind 的变量要先在 state 里声明（${name}）`, `bind variable must be declared in state first (${name})`),
        );
      } else if (needed === 'choice' ? type === 'boolean' : type !== needed) {
        c.err(
          path,
          mt(`state.${name} 的类型不对（这里要 ${needed}）`, `state.${name} has the wrong type (needs ${needed})`),
        );
      }
    },
    () => mt('缺少 bind（绑定到 state 里的哪个变量）', 'missing bind (which state variable)'),
  );

/**
 * Reports each unexpected key at its own path, so several misspelt names show up in one pass.
 */
export function refuseOtherKeys(c: WidgetCheck, path: string, value: Fields, keys: string[], message: Message): void {
  for (const key of Object.keys(value)) if (!keys.includes(key)) c.err(`${path}.${key}`, message());
}

/**
 * Goes through the rules, not through the value's keys, so rules also run for absent fields;
 * `required` depends on this. The order of the rules is the order of the errors.
 */
export function checkFields(c: WidgetCheck, path: string, value: Fields, rules: Record<string, Rule>): void {
  for (const [key, rule] of Object.entries(rules)) rule(c, `${path}.${key}`, value[key], value);
}

/** An object, which `check` examines further. */
export const object =
  (notObject: Message, check: (c: WidgetCheck, path: string, value: Fields, owner: Fields) => void): Rule =>
  (c, path, value, owner) =>
    isRecord(value) ? check(c, path, value, owner) : c.err(path, notObject());

/** An object with these fields. With `otherKey` it may have no others. */
export const record = <T>(notObject: Message, rules: Rules<T>, otherKey?: Message): Rule =>
  object(notObject, (c, path, value) => {
    if (otherKey) refuseOtherKeys(c, path, value, Object.keys(rules), otherKey);
    checkFields(c, path, value, rules);
  });

/** An object whose keys the model chooses. */
export const entries = (
  notObject: Message,
  check: (c: WidgetCheck, path: string, value: unknown, key: string) => void,
): Rule =>
  object(notObject, (c, path, value) => {
    for (const [key, entry] of Object.entries(value)) check(c, `${path}.${key}`, entry, key);
  });
