// Carries out steps one by one. Each is judged by the screen that it meets, which may be another than the model saw.
import { mt } from '@lumivane/core/i18n';
import type { PhoneCall } from '../call.ts';
import { PassThrough, PhoneFailure } from '../errors.ts';
import { noteActed } from '../guards.ts';
import type { PhoneEl, PhoneSnap, PhoneStep, PhoneStepResult } from '../native.ts';
import { centreOf, hasFlag, isBlindScreen, isNamed, labelOf, textTarget } from '../screen/index.ts';
import { amountsOf } from './same-words.ts';
import { type JudgedStep, judgeStep, nativeSteps } from './steps.ts';

export interface CarriedOut {
  judged: JudgedStep;
  result: PhoneStepResult;
  /** Why it could not be tried. */
  told?: string;
}

/** Somebody wants to know what a step does; for a bot that is its gateway. */
export const mayAsk = ({ options }: PhoneCall): boolean => options.bot === true || options.level() !== 'none';

/** The controls don't tell what a touch would reach. */
export const needsPicture = ({ step, element, unknown }: JudgedStep): boolean =>
  unknown ||
  (!element && step.action === 'type' && step.at !== undefined) ||
  (!element && ['tap', 'long_press'].includes(step.action) && textTarget(step) !== '');

/** Whether what the user was asked about is all that the step now turns out to do. */
export function isCovered(asked: JudgedStep, { risk, unknown, element }: JudgedStep): boolean {
  if (risk.risk === 'normal') return !unknown || asked.unknown;
  const isSameKind =
    asked.risk.risk === 'risky' && asked.risk.pay === risk.pay && asked.risk.security === risk.security;
  const wasNamed = !asked.element || !element || labelOf(asked.element) === labelOf(element);
  return isSameKind && wasNamed;
}

/** A button that pays has to be named in full. Answers what it is called. */
export function vaguelyPaid({ step, element, risk }: JudgedStep): string | undefined {
  const target = textTarget(step);
  if (!target || !element || !(risk.pay || risk.security)) return undefined;
  return isNamed(element, target) ? undefined : labelOf(element);
}

async function send(call: PhoneCall, judged: JudgedStep): Promise<PhoneStepResult> {
  const { lane, phone } = call;
  const before = lane.snap!;
  // A rule or plan mode may have come while the user was asked, or since the step before.
  call.denied({ app: call.appName(before.app!) ?? before.app!, steps: [judged.step] });
  const steps = nativeSteps([judged], await call.apps(), lane.native, call.screen());
  const { steps: results, ...reading } = await phone.act({ gen: before.gen, steps });
  const { element } = judged;
  const result: PhoneStepResult = results[0] ?? { ok: false, error: 'no answer' };
  // The road learned from it must not lead over what only a picture tells.
  if (element && hasFlag(element, 'o')) result.resolved = { src: 'ocr', label: labelOf(element) };
  noteActed(lane.guard, judged.step, result, isBlindScreen(before, call.screen()));
  lane.records.push({
    kind: 'act',
    steps: [judged.step],
    results: [result],
    resolved: [element],
    risks: [judged.risk],
    before,
  });
  call.hold(reading);
  return result;
}

const amountText = (snap: PhoneSnap) => amountsOf(snap).map(labelOf).join('\n');

const failure = (error: string, element?: PhoneEl | null): PhoneStepResult => {
  const [x, y] = element ? centreOf(element) : [0, 0];
  return { ok: false, error, ...(element && { candidates: [{ label: labelOf(element), x, y }] }) };
};

/** Once something was done, the model must hear of that too, or it would do it again: a failure ends the list instead. */
async function orTold<Result>(
  call: PhoneCall,
  done: CarriedOut[],
  judged: JudgedStep,
  work: Promise<Result>,
): Promise<Result | undefined> {
  try {
    return await work;
  } catch (error) {
    if (done.length === 0 || call.signal?.aborted) throw error;
    const [told] = (error instanceof PhoneFailure ? call.phoneError(error) : (error as Error)).message.split('\n');
    done.push({ judged, result: failure('not tried'), ...(told && { told }) });
    // Whatever has come of it shows there.
    await call.phone.observe({}).then(call.hold, () => {});
    return undefined;
  }
}

/**
 * Until one fails, waits in vain, leads into another app, or the user speaks. `askAgain` is told of a step that does more
 * than was `asked` about, and fails when it may not be done.
 */
export async function carryOut(
  call: PhoneCall,
  asked: readonly JudgedStep[],
  askAgain: (step: JudgedStep, judgeNow: (snap: PhoneSnap) => JudgedStep) => Promise<JudgedStep>,
): Promise<CarriedOut[]> {
  const { lane } = call;
  const steps: PhoneStep[] = asked.map(({ step }) => step);
  const app = lane.snap!.app!;
  const amounts = amountText(lane.snap!);
  const done: CarriedOut[] = [];
  for (const [index, first] of asked.entries()) {
    if (call.interrupted()) break;
    let judged = first;
    if (index > 0) {
      const touched = done.map((one) => one.judged.element);
      const judgeNow = (snap: PhoneSnap) =>
        judgeStep(steps, index, touched, snap, call.appName(app) ?? app, call.screen());
      try {
        judged = judgeNow(lane.snap!);
        if (needsPicture(judged) && mayAsk(call)) judged = judgeNow(call.hold(await call.phone.observe({ ocr: true })));
      } catch (error) {
        if (error instanceof PassThrough) throw error;
        done.push({ judged: first, result: failure('stale element') });
        break;
      }
      if (judged.secret) {
        done.push({ judged, result: failure('not tried'), told: secretText(call.options.bot) });
        break;
      }
      if (vaguelyPaid(judged)) {
        done.push({ judged, result: failure('pay_target_inexact', judged.element) });
        break;
      }
      if (!isCovered(first, judged) || (judged.risk.pay && amountText(lane.snap!) !== amounts)) {
        if (call.options.bot) {
          done.push({ judged, result: failure('ask_first') });
          break;
        }
        const permitted = await orTold(call, done, judged, askAgain(judged, judgeNow));
        if (!permitted) break;
        judged = permitted;
      }
    }
    const result = await orTold(call, done, judged, send(call, judged));
    if (!result) break;
    done.push({ judged, result });
    if (!result.ok || result.wait?.met === false || lane.snap!.app !== app) break;
  }
  return done;
}

export const secretText = (bot = false): string =>
  bot
    ? mt(
        '密码要主人自己填：在结果里写清卡在哪，请主人处理',
        'Passwords are for your owner to type: say in your result where you are stuck and ask your owner to handle it',
      )
    : mt(
        '密码要用户自己填：用 phone_hand_over 请用户处理',
        'Passwords are for the user to type: use phone_hand_over to have the user handle it',
      );

export const askFirstText = (): string =>
  mt(
    '没有做：到了这一屏，这一步看着像付款、发送或删除。看清现在的界面，确实要做就单独再发一次这一步（会先确认）',
    'not done: on this screen the step looks like paying, sending or deleting. Look at the screen as it is now; if it is what you mean, send this step again on its own (it is confirmed first)',
  );
