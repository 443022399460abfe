/*
 * Turns the untyped steps of a model into checked `DesktopStep`s and then into the forms that
 * others need. `validateSteps` comes first: it runs each entry through `checkedStep`, where a
 * helper that finds something wrong throws `Refused`, and turns that into one message with the
 * step's number. `toBatchEntries`, `termCommand` and `stepLine` take its result and rely on it,
 * reading fields such as `keys` or `ms` without checking them again. Refs are stored bare in a
 * step and get their snapshot back only on the way out.
 */
import { mt } from '@lumivane/core/i18n';
import { parseCombo, typedBy } from './chords.ts';
import { quoted } from './errors.ts';
import {
  type DesktopElement,
  type DesktopStep,
  type Direction,
  STEP_ACTIONS,
  STEP_LIMITS,
  type StepAction,
} from './types.ts';

export const DIRECTIONS: readonly Direction[] = ['up', 'down', 'left', 'right'];

/** Reads `e7` and `@s1:e7`. */
export function parseRef(given: unknown): { ref: string; snapshot?: string } | undefined {
  const [, snapshot, ref] = /^(?:@?([^@:\s]+):)?(e\d+)$/.exec(String(given ?? '').trim()) ?? [];
  return ref ? { ref, ...(snapshot && { snapshot }) } : undefined;
}

export const qualifyRef = (snapshot: string, ref: string): string => `@${snapshot}:${ref}`;

/**
 * Models send numbers and booleans where text is meant, so 42 becomes `42`. Null, objects and
 * lists give undefined, while an empty string stays one and is left to the caller to judge.
 */
const textOf = (value: unknown): string | undefined =>
  ['string', 'number', 'boolean'].includes(typeof value) ? String(value) : undefined;

const needsRef = (action: StepAction) => action !== 'press' && action !== 'wait';

/**
 * Marks a fault in the model's input, so that `validateSteps` can report it and let a programming
 * error through.
 */
class Refused extends Error {}
/**
 * Returning `never` lets a call stand after `||` or `??` without widening the type of the value.
 */
const refuse = (zh: string, en: string): never => {
  throw new Refused(mt(zh, en));
};

function refIn(action: StepAction, given: unknown, snapshot: string | undefined): string {
  const ref = parseRef(given);
  if (!ref)
    return refuse(
      `${action} 要 ref（快照里的编号，比如 e7）`,
      `${action} needs ref (the number from the snapshot, e.g. e7)`,
    );
  // A ref without a snapshot is taken to belong to the current one; only two different names
  // conflict.
  if (snapshot && ref.snapshot && ref.snapshot !== snapshot)
    refuse(
      `ref ${given} 是另一个快照（${ref.snapshot}）的，这次的快照是 ${snapshot}：编号只在那次快照里有效`,
      `ref ${given} belongs to another snapshot (${ref.snapshot}), but this call uses ${snapshot}: refs are only valid in their own snapshot`,
    );
  return ref.ref;
}

function scrolled({ direction, amount }: Record<string, unknown>): Pick<DesktopStep, 'direction' | 'amount'> {
  const way = direction == null ? undefined : (String(direction).toLowerCase() as Direction);
  const ways = DIRECTIONS.join(' / ');
  if (way && !DIRECTIONS.includes(way)) refuse(`direction 只能是 ${ways}`, `direction must be ${ways}`);
  // `Number` accepts `"5"`, but turns an empty string into 0, which the range below refuses.
  const count = amount == null ? undefined : Number(amount);
  const { amount: most } = STEP_LIMITS;
  if (count !== undefined && !(Number.isInteger(count) && count >= 1 && count <= most))
    refuse(`amount 要是 1–${most} 的整数`, `amount must be an integer from 1 to ${most}`);
  return { ...(way && { direction: way }), ...(count !== undefined && { amount: count }) };
}

/** What one action needs besides its element. */
function fieldsOf(action: StepAction, step: Record<string, unknown>): Partial<DesktopStep> {
  const { value: longest, wait } = STEP_LIMITS;
  // `||` refuses an empty text here, since typing nothing has no effect, whereas `??` for
  // `set_value` lets an empty value through to empty the field.
  if (action === 'type')
    return { text: textOf(step.text) || refuse('type 要 text（要打的字）', 'type needs text (what to type)') };
  if (action === 'set_value') {
    const value = textOf(step.value) ?? refuse('set_value 要 value', 'set_value needs value');
    if (value.length > longest)
      refuse(`value 太长（最多 ${longest} 字）`, `value is too long (at most ${longest} characters)`);
    return { value };
  }
  if (action === 'select') {
    // The option's text is also accepted under `value`, the name that it gets again in
    // `toBatchEntries`.
    const option = textOf(step.option) || textOf(step.value);
    return {
      option: option || refuse('select 要 option（选项上的字）', 'select needs option (the text of the option)'),
    };
  }
  if (action === 'scroll') return scrolled(step);
  if (action === 'press') {
    // Keeps the canonical spelling, so `Escape` is stored as `escape`, and `termCommand` can parse
    // it again without a check.
    const combo = parseCombo(step.keys);
    return {
      keys:
        combo?.combo ??
        refuse(
          'keys 写法不对（例：return、escape、tab、cmd+s、ctrl+shift+z）',
          'keys is not valid (e.g. return, escape, tab, cmd+s, ctrl+shift+z)',
        ),
    };
  }
  if (action !== 'wait') return {};
  // `Number(null)` and `Number('')` are both 0 and would pass as a wait of no time, so a missing
  // `ms` is made NaN.
  const ms = step.ms == null || step.ms === '' ? Number.NaN : Number(step.ms);
  // Written as a negation because every comparison with NaN is false: `ms < 0 || ms > wait` would
  // let NaN pass.
  if (!(ms >= 0 && ms <= wait)) refuse(`wait 要 ms（0–${wait} 毫秒）`, `wait needs ms (0-${wait} milliseconds)`);
  return { ms: Math.round(ms) };
}

function checkedStep(given: unknown, snapshot: string | undefined): DesktopStep {
  if (typeof given !== 'object' || given === null || Array.isArray(given))
    return refuse('要是一个对象', 'must be an object');
  const step = given as Record<string, unknown>;
  // `Double-Click` becomes `double_click`. The cast proves nothing until the list has been
  // searched below.
  const action = String(step.action ?? '')
    .trim()
    .toLowerCase()
    .replaceAll('-', '_') as StepAction;
  if (!STEP_ACTIONS.includes(action))
    refuse(
      `不认识的 action「${step.action}」，能用：${STEP_ACTIONS.join('、')}`,
      `unknown action "${step.action}"; use one of: ${STEP_ACTIONS.join(', ')}`,
    );
  // Builds a new object from known fields only, so extras from the model go no further. The ref is
  // checked before the other fields and its error wins.
  return { action, ...(needsRef(action) && { ref: refIn(action, step.ref, snapshot) }), ...fieldsOf(action, step) };
}

/** Checks a model's steps as a whole; nothing may be sent of a list in which one is wrong. */
export function validateSteps(
  given: unknown,
  snapshot?: string,
): { ok: true; steps: DesktopStep[] } | { ok: false; error: string } {
  const fail = (zh: string, en: string) => ({ ok: false, error: mt(zh, en) }) as const;
  if (!Array.isArray(given) || given.length === 0)
    return fail('steps 要是至少有一步的数组', 'steps must be an array with at least one step');
  const { steps: most, typed } = STEP_LIMITS;
  if (given.length > most)
    return fail(`一次最多 ${most} 步：拆成几次发`, `At most ${most} steps per call: split them into several calls`);
  const steps: DesktopStep[] = [];
  // Counts over the whole call, not per step, and only `text`: the length of a `set_value` has its
  // own limit.
  let characters = 0;
  for (const [index, raw] of given.entries()) {
    try {
      const step = checkedStep(raw, snapshot);
      characters += step.text?.length ?? 0;
      if (characters > typed)
        refuse(
          `type 的字太长（一次调用一共最多 ${typed} 字：是一个字一个字打的，太长会打到一半超时）：长的用 set_value，或者分几次发`,
          `the text to type is too long (at most ${typed} characters per call in all: it is typed key by key and a long text times out halfway): use set_value for long text, or split it over several calls`,
        );
      steps.push(step);
    } catch (error) {
      // Anything but a refusal is a bug and must not be told to the model as its own mistake.
      if (!(error instanceof Refused)) throw error;
      return fail(`第 ${index + 1} 步：${error.message}`, `Step ${index + 1}: ${error.message}`);
    }
  }
  return { ok: true, steps };
}

export interface BatchEntry {
  command: string;
  args: Record<string, string | number>;
}

/**
 * The steps as the outside tool takes them. Keys name their program, or its window where two programs share a name, so
 * that they reach it behind another one too.
 */
export function toBatchEntries(
  steps: readonly DesktopStep[],
  snapshot: string,
  app: string,
  window?: string,
): BatchEntry[] {
  return steps.map(({ action, ref, ...step }): BatchEntry => {
    const ref_id = ref ? qualifyRef(snapshot, ref) : '';
    if (action === 'press')
      return { command: 'press', args: { combo: step.keys!, ...(window ? { window_id: window } : { app }) } };
    if (action === 'wait') return { command: 'wait', args: { ms: step.ms! } };
    const { text, value, option, direction, amount } = step;
    // Tests against undefined keep an empty `value`, which a plain truth test would drop.
    const args = {
      ...(text !== undefined && { text }),
      ...(value !== undefined && { value }),
      ...(option !== undefined && { value: option }),
      ...(direction && { direction }),
      ...(amount !== undefined && { amount }),
    };
    return { command: action.replaceAll('_', '-'), args: { ref_id, ...args } };
  });
}

/** What the steps would type into a command line. An opaque command may be another one than it seems. */
export function termCommand(steps: readonly DesktopStep[]): { command: string; opaque: boolean } {
  let command = '';
  let opaque = false;
  for (const { action, text, value, keys } of steps) {
    if (action === 'type' || action === 'set_value') {
      // Both `\r\n` and a lone `\r` become `\n`, so that every line end reads alike and none
      // counts as a control character below.
      const added = (action === 'type' ? text! : value!).replace(/\r\n?/g, '\n');
      command += added;
      opaque ||= action === 'set_value' || /[\u0000-\u0009\u000b-\u001f\u007f]/.test(added);
    } else if (action === 'press') {
      // `typedBy` gives undefined for a chord that types no known text, such as `ctrl+r`; what the
      // shell then does can't be read from the steps.
      const typed = typedBy(parseCombo(keys)!);
      command += typed ?? '';
      opaque ||= typed === undefined;
    } else opaque ||= action === 'clear';
  }
  // Once set, `opaque` stays set. A `clear` sets it too but takes nothing off `command`, which
  // still holds the text typed before it.
  return { command, opaque };
}

const SHOWN = 40;
/** At most so many characters of a text. */
export const cut = (text: string, longest = SHOWN) => {
  // Spreading splits by code point, so a cut never halves a surrogate pair as `slice` on the
  // string could. The ellipsis comes on top of `longest`.
  const characters = [...text];
  return characters.length > longest ? `${characters.slice(0, longest).join('')}…` : text;
};

export function elementLabel(ref: string, element?: DesktopElement, longest = SHOWN): string {
  // Missing parts leave no gap: `e5 button 「7」`, `e2 group`, or just `e5` for an unknown element.
  // The cut comes before the quoting, so the closing quote is never lost.
  return [ref, element?.role, element?.name && quoted(cut(element.name, longest))].filter(Boolean).join(' ');
}

/** One step in a line, as cards and results show it. `full` leaves long texts and names whole. */
export function stepLine(step: DesktopStep, element?: DesktopElement, { full = false } = {}): string {
  const { action } = step;
  const longest = full ? STEP_LIMITS.value : SHOWN;
  const start = [action, step.ref && elementLabel(step.ref, element, longest)].filter(Boolean).join(' ');
  const shown = (text = '') => quoted(cut(text, longest));
  switch (action) {
    case 'type':
      return `${start} ← ${shown(step.text)}`;
    case 'set_value':
      return `${start} = ${shown(step.value)}`;
    case 'select':
      return `${start} → ${shown(step.option)}`;
    case 'scroll':
      // The defaults `down` and 3 are for display; `toBatchEntries` leaves out what the step
      // doesn't give.
      return `${start} ${step.direction ?? 'down'} ${step.amount ?? 3}`;
    case 'press':
      return `press ${step.keys}`;
    case 'wait':
      return `wait ${step.ms}ms`;
    default:
      return start;
  }
}
