/*
 * Judges a complete widget specification and the arguments of the call that shows it, and gives
 * either the accepted data or a list of readable errors. `checkWidgetSpec` first makes sure that
 * the value has a JSON text of limited size, then runs the shell's rules in a fixed order: names
 * from `state` and from bound tabs and steppers, then derived values, then the layout that uses
 * them. They share one `WidgetCheck` per specification. `checkShowWidgetArgs` adds title, fallback
 * and loading lines and takes either a specification or HTML.
 */
import { isRecord, listOf } from '@lumivane/core/formats';
import { mt } from '@lumivane/core/i18n';
import { WIDGET_LIMITS, type WidgetSpec } from '../language.ts';
import { deriveOrder } from '../variables.ts';
import {
  checkExprField,
  checkFields,
  entries,
  expectedExpression,
  isExprField,
  isName,
  isTextList,
  must,
  object,
  optional,
  type Rules,
  refuseOtherKeys,
  required,
  type StateType,
  tooLong,
  WidgetCheck,
} from './fields.ts';
import { checkWidgetNode } from './nodes.ts';

/**
 * Evaluation gives some of these names a meaning of their own: inside a `sum`, `k` is the index
 * and would hide a variable of that name.
 */
const RESERVED_FOR_DERIVED = ['x', 'i', 'k', 'pi', 'e'];
const RESERVED_FOR_STATE = [...RESERVED_FOR_DERIVED, 'true', 'false', 'in'];
/** More would only fill the model's context. */
const MAX_ERRORS = 100;

type Refusal = { ok: false; errors: string[] };
type Counts = Record<string, number>;

const tooLarge = (limit: number): string => mt(`太大（上限 ${limit / 1024} KB）`, `too large (max ${limit / 1024} KB)`);

/** The length of a value's JSON text; undefined when it has none. */
export function jsonLength(value: unknown): number | undefined {
  try {
    return JSON.stringify(value).length;
  } catch {
    return undefined;
  }
}

/**
 * Both collections must change together: expressions look in `known`, binds in `stateTypes`.
 */
function declare(c: WidgetCheck, name: string, type: StateType): void {
  c.known.add(name);
  c.stateTypes.set(name, type);
}

const checkState = entries(
  () => mt('应为 { 变量: 初值 }', 'expected { variable: initial value }'),
  (c, path, value, name) => {
    // There is no return here: a variable with a bad name but a valid value is still declared, so
    // its uses do not add an unknown variable error each.
    if (!isName(name) || RESERVED_FOR_STATE.includes(name)) {
      c.err(
        path,
        mt(
          '变量名不合规（字母开头，字母数字下划线；不能用 x / i / k / pi / e）',
          'invalid name (letters, digits, underscore; not x / i / k / pi / e)',
        ),
      );
    }
    // For example, 1 declares a number and ['a'] a list. null, [1] and {} fit neither test and
    // declare nothing.
    if (isTextList(value)) return declare(c, name, 'list');
    if (isExprField(value)) return declare(c, name, typeof value as StateType);
    c.err(
      path,
      mt('初值应为数字、字符串、布尔或字符串数组', 'initial value must be a number, string, boolean or string array'),
    );
  },
);

/**
 * Lets an expression use a tab or step index that is declared further on in the layout. It runs
 * before the layout is checked, so it tolerates wrong shapes and leaves reporting them to the node
 * rules.
 */
function declareBoundVariables(c: WidgetCheck, layout: unknown): void {
  const nodes = [layout];
  // The loop also visits nodes pushed while it runs, which walks the tree level by level without
  // recursion. It ends because cyclic specifications were refused by the JSON test before.
  for (const node of nodes) {
    if (!isRecord(node)) continue;
    const { type, bind, children, items, scenes, steps } = node;
    // A name that `state` already declared keeps its type: with `tab: 'a'` in the state, `tab`
    // stays a string.
    if ((type === 'tabs' || type === 'stepper') && typeof bind === 'string' && !c.known.has(bind)) {
      declare(c, bind, 'number');
    }
    // Gathers the places where nodes can sit. `items` is followed for tabs only, through the
    // children of each tab.
    const inner = [
      ...listOf(children),
      ...(type === 'tabs' ? listOf(items).filter(isRecord) : []).flatMap((tab) => listOf(tab.children)),
      ...(isRecord(scenes) ? Object.values(scenes) : []),
      ...listOf(steps).flatMap((step) => (isRecord(step) ? [step.scene] : [])),
    ];
    // Adds one child at a time; a spread into `push` would make each child an argument, and
    // engines limit how many a call can have.
    for (const child of inner) nodes.push(child);
  }
}

const checkDerive = object(
  () => mt('应为 { 名字: 表达式 }', 'expected { name: expression }'),
  (c, path, derive) => {
    const names = Object.keys(derive);
    const max = WIDGET_LIMITS.derive;
    if (names.length > max) c.err(path, mt(`派生量最多 ${max} 个`, `at most ${max} derived values`));
    // Registers the names before any expression is judged, so a derived value may use one that is
    // listed after it.
    for (const name of names) {
      const at = `${path}.${name}`;
      if (!isName(name) || RESERVED_FOR_DERIVED.includes(name)) c.err(at, mt('名字不合规', 'invalid name'));
      else if (c.stateTypes.has(name)) c.err(at, mt('和 state 里的变量重名', 'same name as a state variable'));
      else c.known.add(name);
    }
    for (const name of names) {
      if (typeof derive[name] === 'string') checkExprField(c, `${path}.${name}`, derive[name]);
      else c.err(`${path}.${name}`, expectedExpression());
    }
    // Waits until nothing at all was found wrong, so `deriveOrder` gets only strings that parsed
    // and whose names are known. For { a: 'b', b: 'a' } it reports the cycle.
    if (c.errors.length === 0 && deriveOrder(derive).hasCycle) {
      c.err(path, mt('派生量之间成环了', 'derived values form a cycle'));
    }
  },
);

/**
 * `checkFields` follows this order, and it matters: with `layout` before `state` or `derive`,
 * valid names in the layout would be reported as unknown.
 */
const SHELL: Rules<WidgetSpec> = {
  v: must(
    (v) => v === 1,
    () => mt('应为 1', 'must be 1'),
  ),
  // Not wrapped in `optional`, because bound variables have to be declared even when there is no
  // `state`. The state goes first so that its types take precedence.
  state(c, path, state, spec) {
    optional(checkState)(c, path, state, spec);
    declareBoundVariables(c, spec.layout);
  },
  derive: optional(checkDerive),
  layout: required(checkWidgetNode, () => mt('缺少 layout', 'missing layout')),
};

export function checkWidgetSpec(spec: unknown): { ok: true; spec: WidgetSpec; counts: Counts } | Refusal {
  const refuse = (message: string): Refusal => ({ ok: false, errors: [`spec: ${message}`] });
  if (!isRecord(spec)) {
    return refuse(
      mt('应为对象 { v: 1, state?, derive?, layout }', 'expected an object { v: 1, state?, derive?, layout }'),
    );
  }
  // Comes before any walk through the value: it rules out cycles and bounds the work of the checks
  // below.
  const length = jsonLength(spec);
  if (length === undefined) return refuse(mt('不是合法的 JSON', 'not valid JSON'));
  if (length > WIDGET_LIMITS.specBytes) return refuse(tooLarge(WIDGET_LIMITS.specBytes));

  const c = new WidgetCheck();
  refuseOtherKeys(c, 'spec', spec, Object.keys(SHELL), () =>
    mt('外壳只有 v / state / derive / layout', 'the shell only has v / state / derive / layout'),
  );
  checkFields(c, 'spec', spec, SHELL);
  if (c.errors.length === 0) return { ok: true, spec: spec as unknown as WidgetSpec, counts: c.counts };
  // `splice` leaves the first 100 and returns the rest: 130 errors become 100 and a closing line
  // that counts the other 30. Exactly 100 get no such line.
  const more = c.errors.splice(MAX_ERRORS).length;
  if (more > 0) c.err('spec', mt(`还有 ${more} 处错误没有列出`, `${more} more errors are not listed`));
  return { ok: false, errors: c.errors };
}

export const MAX_TITLE = 60;
export const MAX_FALLBACK = 600;
export const MAX_LOADING_LINES = 3;
export const MAX_LOADING_LENGTH = 24;

/** Has either `spec` or `html`. */
export interface ShowWidgetArgs {
  title: string;
  fallback: string;
  loading?: string[];
  spec?: WidgetSpec;
  html?: string;
}

const isLoading = (lines: unknown): lines is string[] =>
  isTextList(lines) && lines.length <= MAX_LOADING_LINES && lines.every((line) => line.length <= MAX_LOADING_LENGTH);

/**
 * Goes on after an error, so problems with the title, the loading lines and the content are
 * returned together.
 */
export function checkShowWidgetArgs(args: unknown): ({ ok: true; counts: Counts } & ShowWidgetArgs) | Refusal {
  if (!isRecord(args)) return { ok: false, errors: [mt('参数应为对象', 'arguments must be an object')] };
  const errors: string[] = [];
  // Trims before measuring and returns the trimmed text even when it is refused; the recorded
  // error keeps that text from being returned.
  function line(key: string, value: unknown, max: number, missing: string): string {
    const text = typeof value === 'string' ? value.trim() : '';
    if (!text || text.length > max) errors.push(`${key}: ${text ? tooLong(max) : missing}`);
    return text;
  }
  const checked: { counts: Counts } & ShowWidgetArgs = {
    title: line('title', args.title, MAX_TITLE, mt('缺少标题', 'missing title')),
    fallback: line('fallback', args.fallback, MAX_FALLBACK, mt('缺少纯文字版', 'missing plain-text fallback')),
    counts: {},
  };
  if (isLoading(args.loading)) checked.loading = args.loading;
  else if (args.loading !== undefined) {
    errors.push(`loading: ${mt('应为 1–3 句、每句 ≤ 24 字', 'expected 1–3 lines of ≤ 24 chars')}`);
  }

  // A blank text counts as absent. Any other is kept as given, including its outer spaces.
  const html = typeof args.html === 'string' && args.html.trim() ? args.html : undefined;
  const hasSpec = args.spec !== undefined && args.spec !== null;
  // The two sides are equal when both or neither were given; the content is examined only when
  // exactly one was.
  if (hasSpec === (html !== undefined)) {
    errors.push(mt('spec 和 html 必须且只能给一个', 'give exactly one of spec or html'));
  } else if (html) {
    if (html.length > WIDGET_LIMITS.htmlBytes) errors.push(`html: ${tooLarge(WIDGET_LIMITS.htmlBytes)}`);
    checked.html = html;
  } else {
    // The errors already start with 'spec', so they join the list unchanged.
    const result = checkWidgetSpec(args.spec);
    if (result.ok) Object.assign(checked, { spec: result.spec, counts: result.counts });
    else errors.push(...result.errors);
  }
  return errors.length > 0 ? { ok: false, errors } : { ok: true, ...checked };
}
