/*
 * Turns the steps that a model has written into steps the phone can run, in three stages.
 * `stepsOf` refuses malformed lists before anything is touched; `judge` pairs each step with the
 * element it would meet on one reading and with the risk of that; `nativeSteps` rewrites the
 * judged steps with the phone's own indexes and pixels. Points stay on the model's scale up to the
 * last stage, while element boxes are in pixels, which is why a `ScreenSize` is needed to match
 * them. No state is kept between calls.
 */
import { mt } from '@lumivane/core/i18n';
import {
  PHONE_STEP_ACTIONS,
  type PhoneApp,
  type PhoneDirection,
  type PhoneEl,
  type PhoneNativeStep,
  type PhonePoint,
  type PhoneSnap,
  type PhoneStep,
  type PhoneStepAction,
} from '../native.ts';
import {
  centreOf,
  elementAtPoint,
  findElementByText,
  hasFlag,
  holdsPoint,
  type PhoneRisk,
  phoneRefNumber,
  phoneStepRisk,
  pixelPoint,
  type ScreenSize,
  scaledPoint,
  typeTargetOf,
} from '../screen/index.ts';
import { parseWaitOptions, resolveExpectApp } from '../waits.ts';
import { textArg } from './result.ts';

export const MAX_STEPS = 12;
const MAX_TYPED = 10_000;
const DIRECTIONS: PhoneDirection[] = ['up', 'down', 'left', 'right'];

/** After these a point may show something else than it did in the reading. */
const MOVES_ON: PhoneStepAction[] = ['tap', 'long_press', 'scroll', 'swipe', 'back', 'enter'];
const TOUCHES: PhoneStepAction[] = ['tap', 'long_press'];

type Fields = Record<string, unknown>;

/**
 * `index` counts from 0 and the message from 1, so index 2 is reported as step 3.
 */
const refuse = (index: number, zh: string, en: string) =>
  new Error(mt(`第 ${index + 1} 步：${zh}`, `Step ${index + 1}: ${en}`));

function pointOf(value: unknown): PhonePoint | undefined {
  if (!Array.isArray(value) || value.length !== 2) return undefined;
  // Numbers written as strings pass as well: ["500", "20"] becomes [500, 20].
  const [x, y] = value.map(Number);
  return Number.isFinite(x) && Number.isFinite(y) ? [x!, y!] : undefined;
}

function stepOf(raw: unknown, index: number): PhoneStep {
  // Anything but an object becomes an empty one and fails the action check below, with the step
  // number in the message.
  const fields = (raw && typeof raw === 'object' ? raw : {}) as Fields;
  const action = PHONE_STEP_ACTIONS.find((known) => known === fields.action);
  if (!action) {
    const known = PHONE_STEP_ACTIONS.join(', ');
    throw refuse(index, `action 只能是 ${known}`, `action must be one of ${known}`);
  }
  const [at, from, to] = [fields.at, fields.from, fields.to].map(pointOf);
  if (fields.at !== undefined && !at)
    throw refuse(index, 'at 写成 [x, y]，两个 0 到 999 的数', 'at must be [x, y], two numbers from 0 to 999');
  const ref = textArg(fields.ref);
  // A target counts only when neither a ref nor a point is given, so a text search cannot compete
  // with a more exact place.
  const target = ref || at ? '' : textArg(fields.target);
  if (TOUCHES.includes(action) && !ref && !at && !target)
    throw refuse(index, '要给 ref、target 或 at', 'give a ref, a target or at');
  if (action === 'swipe' && !(from && to)) throw refuse(index, '要给 from 和 to', 'give from and to');
  if (action === 'type' && (typeof fields.text !== 'string' || fields.text.length > MAX_TYPED))
    throw refuse(index, `要给 text，最多 ${MAX_TYPED} 字`, `give text, at most ${MAX_TYPED} characters`);
  const direction = DIRECTIONS.find((known) => known === fields.direction);
  const ms = Number(fields.ms);
  // Fields are copied one by one, so what doesn't belong to the action is dropped, such as a text
  // on a tap. A wait of 8000 ms becomes 5000; a missing, unreadable or negative one leaves `ms`
  // out.
  return {
    action,
    ...(ref && { ref }),
    ...(at && { at }),
    ...(target && { target }),
    ...(action === 'type' && { text: fields.text as string }),
    ...(action === 'scroll' && { direction: direction ?? 'down' }),
    ...(action === 'swipe' && { from, to }),
    ...(action === 'wait' && ms > 0 && { ms: Math.min(ms, 5000) }),
    ...parseWaitOptions(fields),
  };
}

/** Checks the steps that a model has written. */
export function stepsOf(written: unknown): PhoneStep[] {
  const list = Array.isArray(written) ? written : [];
  if (list.length === 0 || list.length > MAX_STEPS)
    throw new Error(mt(`steps 要有 1 到 ${MAX_STEPS} 步`, `steps must hold 1 to ${MAX_STEPS} steps`));
  const steps = list.map(stepOf);
  const first = steps.findIndex(({ action }) => MOVES_ON.includes(action));
  // For a tap by ref, a type and a tap at a point, `first` is 0 and `blind` is 2, so step 3 is
  // refused. The moving step itself may use a point, because the screen has not changed yet.
  // Without `first >= 0`, a result of -1 would make every point blind.
  const blind = steps.findIndex(({ at, action }, index) => (at || action === 'swipe') && first >= 0 && index > first);
  if (blind >= 0)
    throw refuse(
      blind,
      '前面的步骤会换界面，这时那一点上是什么还不知道。先做到那里，看了新的界面再按位置操作',
      'the steps before it change the screen, so nobody knows yet what will be at that point. Stop there first, then act by position on the new screen',
    );
  return steps;
}

/** What a step touches, and what that would do. */
export interface JudgedStep {
  step: PhoneStep;
  element: PhoneEl | null;
  risk: PhoneRisk;
  /** Nothing on the reading tells what lies there. */
  unknown: boolean;
  /** It types into a password field. */
  secret: boolean;
}

/**
 * A touch on something unidentified is treated like a risky one.
 */
export const isRisky = ({ risk, unknown }: JudgedStep): boolean => risk.risk === 'risky' || unknown;

/** A name that covers a good part of the screen tells nothing of a single point in it. */
function namedPoint(elements: PhoneEl[], [x, y]: PhonePoint, { width, height }: ScreenSize): PhoneEl | null {
  const element = elementAtPoint(elements, x, y);
  if (!element) return null;
  const [left, top, right, bottom] = element.b;
  // On a screen of 1080 by 2400 the limit is 648,000: a box of 1080 by 700 (756,000) is dropped,
  // and one of 1080 by 600 is just kept. A dropped box leaves a tap at that point unknown.
  return (right - left) * (bottom - top) > (width * height) / 4 ? null : element;
}

function elementOf(step: PhoneStep, index: number, { elements, gen }: PhoneSnap, size?: ScreenSize): PhoneEl | null {
  if (step.ref) {
    const number = phoneRefNumber(step.ref);
    // A ref that is not in this reading stops the whole list, whereas a target that is not found
    // gives null and is left for the phone to look up.
    const element = elements.find(({ i }) => i === number);
    if (element) return element;
    throw refuse(
      index,
      `snapshot ${gen} 里没有 ${step.ref}：看最新的界面，用上面的编号`,
      `there is no ${step.ref} in snapshot ${gen}: use the refs of the latest screen`,
    );
  }
  const point = step.at ?? step.from;
  // Without the screen size a point cannot be matched with pixel boxes, so no element is named.
  if (point) return size ? namedPoint(elements, pixelPoint(point, size), size) : null;
  return step.target ? findElementByText(elements, step.target, step.action === 'type') : null;
}

/** Whether what is typed lands in a password field, which may have no name and be meant only by its focus. */
function typesSecret(
  { action, target }: PhoneStep,
  element: PhoneEl | null,
  touched: readonly (PhoneEl | null)[],
  elements: readonly PhoneEl[],
  point?: PhonePoint,
): boolean {
  if (action !== 'type') return false;
  // Any password field under the point is enough, even when `namedPoint` chose another element or
  // none.
  if (point && elements.some((field) => hasFlag(field, 'p') && holdsPoint(field, point))) return true;
  if (element || point || target) return element !== null && hasFlag(element, 'p');
  // With no place given, the text goes where the focus is. After a tap on a field flagged both `e`
  // and `p`, a bare type counts as secret; if no field was touched before, the element flagged `f`
  // and `p` on the reading decides.
  const last = touched.findLast((one) => one !== null);
  const field = last && hasFlag(last, 'e', 'p') ? last : elements.find((one) => hasFlag(one, 'f') && hasFlag(one, 'p'));
  return field !== undefined && hasFlag(field, 'p');
}

/** Judges one step by the reading that it is about to meet. `touched` are the elements of those before it. */
export function judgeStep(
  steps: readonly PhoneStep[],
  index: number,
  touched: readonly (PhoneEl | null)[],
  snap: PhoneSnap,
  appName: string,
  size?: ScreenSize,
): JudgedStep {
  const step = steps[index]!;
  const element = elementOf(step, index, snap, size);
  // Enter acts on what was typed before it, so its risk needs the earlier steps and the elements
  // they touched.
  const typeTarget = step.action === 'enter' ? typeTargetOf(steps, touched, index, snap.elements) : null;
  const place = step.at ?? step.from;
  const point = place && size ? pixelPoint(place, size) : undefined;
  const view = { elements: snap.elements, ime: snap.ime, point };
  const risk = phoneStepRisk(step, element, snap.app ?? '', appName, typeTarget, view);
  // Only touches by position can be unknown. A null element from a target search does not set
  // this.
  const unknown = TOUCHES.includes(step.action) && !!step.at && !element;
  return { step, element, risk, unknown, secret: typesSecret(step, element, touched, snap.elements, point) };
}

export function judge(steps: readonly PhoneStep[], snap: PhoneSnap, appName: string, size?: ScreenSize): JudgedStep[] {
  const judged: JudgedStep[] = [];
  for (const index of steps.keys()) {
    // Nulls are kept, so `touched[k]` belongs to `steps[k]`. Each step sees only those before it,
    // and all are judged by the same reading.
    const touched = judged.map(({ element }) => element);
    judged.push(judgeStep(steps, index, touched, snap, appName, size));
  }
  return judged;
}

/** The steps as the phone takes them: with its own indexes, and in pixels. */
export function nativeSteps(
  judged: readonly JudgedStep[],
  apps: PhoneApp[],
  native: ReadonlyMap<number, number>,
  size?: ScreenSize,
): PhoneNativeStep[] {
  const pixels = (point?: PhonePoint) => (point && size ? pixelPoint(point, size) : point);
  // The places are taken out of `step` here so that the spread below cannot pass them on
  // unconverted.
  return judged.map(({ step: { ref, at, from, to, target, ...step }, element }) => {
    // An element flagged `o` is touched at its centre, other elements by the phone's index. The
    // centre is first brought to the scale of `at`, because `pixels` converts both in the same
    // way.
    const isSeen = element?.f?.includes('o');
    // What was judged is what gets touched, so the phone looks for a text only where none was found here.
    const place = at ?? (element && isSeen && size ? scaledPoint(centreOf(element), size) : undefined);
    return {
      ...step,
      ...(element && !isSeen && (ref || target) && { i: native.get(element.i) }),
      ...(!element && target && { target }),
      ...(place && { at: pixels(place) }),
      ...(from && { from: pixels(from), to: pixels(to) }),
      ...(step.expect_app && { expect_app: resolveExpectApp(step.expect_app, apps) }),
    };
  });
}
