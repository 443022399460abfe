// Ways through apps that have served a task, and the tasks that they can serve again.
import { mt } from '@lumivane/core/i18n';
import { sideText } from '../desktop/index.ts';
import type { PhoneEl, PhoneSnap, PhoneStep, PhoneStepResult } from './native.ts';
import { findElementByText, hasFlag, inBrackets, type PhoneRisk, textTarget } from './screen/index.ts';
import type { PhoneRoute, PhoneRouteStep } from './types.ts';
import { stepTookEffect } from './waits.ts';

/**
 * mergeRoute puts the newest phrasing first, so the cut at this number drops stored ones from the
 * end.
 */
const MOST_ASKS = 6;
/**
 * Measured in UTF-16 code units on the task before normalising; matching and building both refuse
 * a longer one, which bounds the search in between.
 */
const LONGEST_TASK = 1500;
/**
 * Limits only a text that textThatFinds derives from an element; a target named by the step itself
 * isn't measured.
 */
const LONGEST_TARGET = 40;
const MOST_STEPS = 15;
const MOST_SLOTS = 4;
/**
 * The first of the private-use characters that stand in for values: value i becomes the character
 * MARKS + i.
 */
const MARKS = 0xe100;
/**
 * Has no g flag, so test keeps no position between calls. Its group makes split return the slot
 * numbers at the odd places.
 */
const SLOT = /\{v(\d+)\}/;
const SLOTS = /\{v(\d+)\}/g;

/** What an agent has done in one call of `phone_act`. */
export interface RecordedAct {
  /**
   * The four arrays run parallel: index i means the same step in each. A result may be absent, and
   * then the step counts as one without effect.
   */
  steps: PhoneStep[];
  results: PhoneStepResult[];
  resolved: (PhoneEl | null)[];
  risks: PhoneRisk[];
  /**
   * The resolved elements have to be the very objects of this snapshot, because textThatFinds
   * compares by identity.
   */
  before: PhoneSnap;
}

export type PhoneRecord =
  | { kind: 'launch'; pkg: string; resumed: boolean }
  | ({ kind: 'act' } & RecordedAct)
  /** Something beyond the app's own screens. */
  | { kind: 'cross'; tool: string };

export const hasSlot = (text = ''): boolean => SLOT.test(text);

/**
 * Two failures are the least that count: 2 fails with 1 hit rules a route out, 2 with 2 does not,
 * and neither does 1 with 0.
 */
export const failsTooOften = ({ fails, hits }: PhoneRoute): boolean => fails >= 2 && fails > hits;

/** The text by which this very element is found again. */
export function textThatFinds(
  element: PhoneEl | null | undefined,
  before: PhoneSnap,
  typing = false,
): string | undefined {
  if (!element || hasFlag(element, 'o')) return undefined;
  const { text, desc, label = '' } = element;
  const found = text || desc || (label.length <= 24 ? label : '');
  if (!found || found.length > LONGEST_TARGET) return undefined;
  // Where two elements carry the same text, the search returns one of them, so the other gets no
  // text and can't be named by a route.
  return findElementByText(before.elements, found, typing) === element ? found : undefined;
}

/** A step that can be gone again, or null. */
export function routeStep(act: RecordedAct, index: number): PhoneRouteStep | null {
  const step = act.steps[index]!;
  const result = act.results[index];
  const element = act.resolved[index];
  // An expectation is kept only if the wait was met and not marked pre. Without one,
  // routeStepToAct waits for a stable screen instead.
  const own = step.expect && result?.wait?.met && !result.wait.pre ? { expect: step.expect } : {};
  const rest = { ...own, risk: act.risks[index]?.pay ? 'pay' : (act.risks[index]?.risk ?? 'normal') };
  const named = textTarget(step);
  switch (step.action) {
    case 'tap':
    case 'long_press': {
      // A target resolved through OCR is refused even if the step named it. Otherwise the step's
      // own words go before a text derived from the element.
      const target = result?.resolved?.src === 'ocr' ? undefined : named || textThatFinds(element, act.before);
      return target ? { action: step.action, target, ...rest } : null;
    }
    case 'type': {
      // Typing at a place, or typing whose result is marked unseen or typedCheck, can't be
      // repeated, and one such step makes buildRoute give up the whole route.
      if (!step.text || step.at || result?.unseen || result?.typedCheck) return null;
      const { action, text } = step;
      if (named) return { action, target: named, text, ...rest };
      // Without a ref, or with an element that has both flags e and f, the step is stored without
      // a target and types wherever the focus is.
      const isFocused = !step.ref || (element && hasFlag(element, 'e') && hasFlag(element, 'f'));
      if (isFocused) return { action, text, ...rest };
      const target = textThatFinds(element, act.before, true);
      return target ? { action, target, text, ...rest } : null;
    }
    case 'scroll':
      return step.ref ? null : { action: step.action, direction: step.direction ?? 'down', ...rest };
    case 'back':
    case 'enter':
      return { action: step.action, ...rest };
    default:
      return null;
  }
}

/** The phone computes the same: FNV-1a over UTF-16 code units. */
export function routeId(app: string, steps: readonly PhoneRouteStep[]): string {
  // The order of the fields and the empty defaults are part of the id and must match the phone's.
  // An expectation is left out, so two routes that differ only there share an id.
  const fields = steps.map(({ action, target = '', text = '', direction = '', risk = '' }) => [
    action,
    target,
    text,
    direction,
    risk,
  ]);
  const written = `${app}\n${JSON.stringify(fields)}`;
  let hash = 2166136261;
  // Math.imul keeps the product to 32 bits, where a plain multiplication would lose low digits.
  // The result is signed, hence the >>> 0 before it is written in base 36.
  for (let i = 0; i < written.length; i++) hash = Math.imul(hash ^ written.charCodeAt(i), 16777619);
  return `r${(hash >>> 0).toString(36)}${written.length.toString(36)}`;
}

/**
 * The new route gives the steps, while the stored one keeps its creation time and its record of
 * hits and fails, so learning a route again doesn't wipe out its failures.
 */
export function mergeRoute(stored: PhoneRoute | undefined, route: PhoneRoute): PhoneRoute {
  if (!stored) return route;
  const { at, hits, fails } = stored;
  const asks = [...new Set([...route.asks, ...stored.asks])].slice(0, MOST_ASKS);
  return { ...route, asks, at, hits, fails, used: Math.max(stored.used, route.used) };
}

/**
 * NFKC turns full-width forms into plain ones, and only closing marks and spaces fall away:
 * "７：３０！" becomes "7:30".
 */
const normalised = (text: string) =>
  text
    .normalize('NFKC')
    .trim()
    .replace(/[\s。．.!！?？~～…]+$/u, '');
const bare = (text: string) =>
  text
    .normalize('NFKC')
    .replace(/[\s\p{P}\p{S}]+/gu, '')
    .toLowerCase();
/**
 * Measures how much of an ask is fixed wording: '给{v0}发晚安' counts 4 and '给{v0}' counts 1, so the
 * first is the closer fit.
 */
const bareLength = (ask: string) => bare(ask.replace(SLOTS, '')).length;

type Side = 'first' | 'last';

/**
 * The values between an ask's fixed pieces, each piece taken at the first or at the last place where it fits. That gives
 * what a pattern with lazy or greedy groups would, without its search through all ways to split a long task.
 */
function between(pieces: readonly string[], task: string, side: Side): string[] | null {
  // Any run of spaces in a piece becomes \s*, so "wake me" also fits "Wake  me". The y flag makes
  // a piece fit exactly at the index tried and not somewhere behind it.
  const patterns = pieces.map((piece) => {
    const words = piece.split(/\s+/).map((word) => RegExp.escape(word));
    return new RegExp(words.join('\\s*'), 'iuy');
  });
  const endAt = (pattern: RegExp, index: number) => {
    pattern.lastIndex = index;
    return pattern.test(task) ? pattern.lastIndex : -1;
  };
  const start = endAt(patterns[0]!, 0);
  if (start < 0) return null;
  // An ask without slots has one piece, which must cover the whole task.
  if (patterns.length === 1) return start === task.length ? [] : null;
  const places: [from: number, to: number][] = [[0, start]];
  const last = patterns.at(-1)!;
  let tail = start;
  // The last piece has to reach the end of the task. An empty one, after a closing slot, does so
  // only at the end itself: for '给妈妈发晚安' tail becomes 6.
  while (tail <= task.length && endAt(last, tail) !== task.length) tail++;
  if (tail > task.length) return null;

  const middle = patterns.slice(1, -1);
  const found: [number, number][] = [];
  let low = start;
  let high = tail;
  for (const pattern of side === 'first' ? middle : middle.toReversed()) {
    // Each piece is placed once and never moved again, so a piece costs at most one pass over the
    // remaining range.
    const at = Array.from({ length: high - low + 1 }, (_, i) => (side === 'first' ? low + i : high - i)).find(
      (index) => {
        const end = endAt(pattern, index);
        return end >= 0 && end <= high;
      },
    );
    if (at === undefined) return null;
    const place: [number, number] = [at, endAt(pattern, at)];
    if (side === 'first') low = place[1];
    else high = place[0];
    found.push(place);
  }
  places.push(...(side === 'first' ? found : found.reverse()), [tail, task.length]);
  // A value runs from the end of one piece to the start of the next. With 给 at 0 to 1, 发 at 3 to 4
  // and the end at 6, these are 1 to 3, '妈妈', and 4 to 6, '晚安'.
  return places.slice(1).map(([from], i) => task.slice(places[i]![1], from).trim());
}

export interface AskMatch {
  ask: string;
  values: string[];
}

/** The first of a route's asks that says the same as the task, with what stands in its slots. */
export function matchAsk(task: string, route: Pick<PhoneRoute, 'asks'>): AskMatch | null {
  const wanted = normalised(task);
  if (!wanted || task.length > LONGEST_TASK) return null;
  for (const ask of route.asks) {
    // Any words at all would fit it.
    if (bareLength(ask) === 0) continue;
    // '给{v0}发{v1}' splits into '给', '0', '发', '1' and '': fixed pieces at even places, slot
    // numbers at odd ones.
    const pieces = normalised(ask).split(SLOT);
    const numbers = pieces.filter((_, i) => i % 2 === 1).map(Number);
    const fixed = pieces.filter((_, i) => i % 2 === 0);
    const found = between(fixed, wanted, 'first');
    // Two different readings mean that the ask is ambiguous. '给妈妈发发晚安' gives '妈妈' and '发晚安' from
    // the left, but '妈妈发' and '晚安' from the right, so it is passed over.
    if (!found || found.join('\n') !== between(fixed, wanted, 'last')?.join('\n')) continue;
    const values: string[] = [];
    // A slot that occurs twice must hold the same text both times, and an empty slot fails.
    const fits = numbers.every((number, i) => {
      const isSame = values[number] === undefined || values[number] === found[i];
      values[number] = found[i]!;
      return found[i] !== '' && isSame;
    });
    // Refuses gaps in the numbering: 'go {v1}' fills only values[1], which leaves one key in an
    // array of length 2.
    if (fits && Object.keys(values).length === values.length) return { ask, values };
  }
  return null;
}

export function bestRoute(task: string, routes: readonly PhoneRoute[]): (AskMatch & { route: PhoneRoute }) | null {
  const matches = routes.flatMap((route) => {
    const match = failsTooOften(route) ? null : matchAsk(task, route);
    return match ? [{ route, ...match }] : [];
  });
  // More fixed wording wins first, then more hits, then the later use.
  matches.sort(
    (one, other) =>
      bareLength(other.ask) - bareLength(one.ask) ||
      other.route.hits - one.route.hits ||
      other.route.used - one.route.used,
  );
  return matches[0] ?? null;
}

/**
 * A slot without a value stays as written, so a description made without values shows '{v0}'.
 */
const filled = (text: string, values: readonly string[]) =>
  text.replace(SLOTS, (slot, number: string) => values[Number(number)] ?? slot);

export function describeRouteStep(step: PhoneRouteStep, values: readonly string[] = []): string {
  const target = inBrackets(filled(step.target ?? '', values).slice(0, 80));
  const text = filled(step.text ?? '', values).slice(0, 80);
  switch (step.action) {
    case 'tap':
      return mt(`点${target}`, `tap ${target}`);
    case 'long_press':
      return mt(`长按${target}`, `long-press ${target}`);
    case 'type':
      return step.target
        ? mt(`在${target}里填「${text}」`, `type "${text}" into ${target}`)
        : mt(`填「${text}」`, `type "${text}"`);
    case 'scroll': {
      const side = sideText(step.direction);
      return mt(`滑整屏（看${side}的）`, `scroll the screen (${side})`);
    }
    case 'back':
      return mt('返回', 'back');
    case 'enter':
      return mt('按回车', 'press Enter');
  }
}

/**
 * Slots are filled in target, text and expect alike. With the values '李雷' and '到了吗', a text '{v1}'
 * is typed as '到了吗'.
 */
export function routeStepToAct(step: PhoneRouteStep, values: readonly string[] = []): PhoneStep {
  const { action, target, text, direction, expect } = step;
  return {
    action,
    ...(target && { target: filled(target, values) }),
    ...(text && { text: filled(text, values) }),
    ...(direction && { direction }),
    ...(expect ? { expect: filled(expect, values) } : { wait_stable: true }),
  };
}

const FAILED =
  /做不到|办不到|无法|没法|不能|找不到|没找到|不存在|不支持|没有这个|没办成|失败|cannot|can['’]t|unable to|couldn['’]t|could not|not found|doesn['’]t exist|does not exist|not supported|no such|failed/i;
const SUCCEEDED =
  /已经?(?:设置|发送|发出|完成|设好|打开|办好)|\b(?:have|has|was|were) (?:been )?(?:set|sent|done|completed|opened)\b/i;

/**
 * A word of success outweighs one of failure: '已经发送，另一条失败了' holds both and doesn't count as
 * failed. Neither does an answer with none of these words.
 */
export const turnFailedByAnswer = (answer: string): boolean => FAILED.test(answer) && !SUCCEEDED.test(answer);

/**
 * Only ASCII letters and digits count, so a value may stand directly between Chinese characters.
 * The default covers an index outside the task.
 */
const isWordPart = (letter = '') => /[a-z\d]/i.test(letter);

/** Every place of a value in the task, as long as none cuts a word or number in two. */
function isOwnPart(task: string, value: string): boolean {
  // One bad place rejects the value: "7" in "at 7 or 17" fails at the 17. The value must not be
  // empty, as an empty string is found at every index and the loop wouldn't end; buildRoute checks
  // usable first.
  for (let at = task.indexOf(value); at >= 0; at = task.indexOf(value, at + 1)) {
    const end = at + value.length;
    const cutsStart = isWordPart(task[at - 1]) && isWordPart(task[at]);
    if (cutsStart || (isWordPart(task[end - 1]) && isWordPart(task[end]))) return false;
  }
  return task.includes(value);
}

/** Makes a route of what has served a task, with the task's own words in slots; null where it couldn't be gone again. */
export function buildRoute(
  records: readonly PhoneRecord[],
  task: string,
  last: PhoneSnap | undefined,
  now: number,
): PhoneRoute | null {
  const [first, ...rest] = records;
  // The route must start from a fresh launch and, if the last screen is known, end in the same
  // app, or its steps would have no fixed starting point.
  if (first?.kind !== 'launch' || first.resumed || (last && last.app !== first.pkg)) return null;
  const words = normalised(task);
  if (!words || task.length > LONGEST_TASK || SLOT.test(words)) return null;
  const steps: PhoneRouteStep[] = [];
  for (const record of rest) {
    // What came from another app would be out of date the next time.
    if (record.kind !== 'act') return null;
    for (const [index, step] of record.steps.entries()) {
      // Steps without effect are left out before conversion, so a fruitless tap on a bare place
      // doesn't spoil the route.
      if (!stepTookEffect(step, record.results[index])) continue;
      const converted = routeStep(record, index);
      if (!converted) return null;
      steps.push(converted);
    }
  }
  if (steps.length === 0 || steps.length > MOST_STEPS) return null;
  const texts = steps.flatMap(({ target, text }) => [target, text]).filter((text) => text !== undefined);
  // Words that the task doesn't hold were made up for this one time.
  const isOwn = steps.every(({ text }) => text === undefined || words.includes(normalised(text)));
  if (!isOwn || texts.some((text) => SLOT.test(text))) return null;

  // A single letter would turn up in too many places, but a single digit may be the value that
  // matters, such as an hour.
  const usable = (value: string) => bare(value).length >= 2 || /\d/.test(value);
  // Longest first, so "7:30 am" is marked as a whole before "7:30" could take a part of it.
  const values = [...new Set(texts.map((text) => text.normalize('NFKC').trim()))]
    .filter((value) => usable(value) && isOwnPart(words, value))
    .sort((one, other) => other.length - one.length)
    .slice(0, MOST_SLOTS);
  // Stand-ins that no text holds, so that no value is found inside another's slot.
  const mark = (text: string) =>
    values.reduce((now, value, i) => now.replaceAll(value, String.fromCharCode(MARKS + i)), text.normalize('NFKC'));
  const marks = /[\ue100-\ue10f]/g;
  // Slots are numbered by their first place in the task and not by length. Without values, match
  // gives null and the set is empty, so the ask keeps its plain words.
  const order = [...new Set(mark(words).match(marks))];
  // A value that occurs in the task only inside a longer one has no slot of its own, so its mark
  // is turned back into its words.
  const slotted = (text: string) =>
    mark(text).replace(marks, (own) => (order.includes(own) ? `{v${order.indexOf(own)}}` : markedBy(own)));
  const markedBy = (own: string) => values[own.charCodeAt(0) - MARKS]!;
  const general = steps.map((step) => ({
    ...step,
    ...(step.target && { target: slotted(step.target) }),
    ...(step.text && { text: slotted(step.text) }),
    ...(step.expect && { expect: slotted(step.expect) }),
  }));
  const route = { id: routeId(first.pkg, general), app: first.pkg, asks: [slotted(words)], steps: general };
  // The new ask must read its own task back with the same values. That drops ambiguous asks, and
  // also a task that is nothing but a value, whose ask would be just '{v0}'.
  const match = matchAsk(task, route);
  return match?.values.join('\n') === order.map(markedBy).join('\n')
    ? { ...route, hits: 0, fails: 0, used: now, at: now }
    : null;
}
