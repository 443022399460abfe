/*
 * Reads the wait conditions that a phone step may carry, puts them into words, and judges from the
 * phone's result whether a step got anywhere. `parseWaitOptions` takes unchecked values and keeps
 * the usable ones; its `expect_app` may still be a display name, which `resolveExpectApp` turns
 * into a package. Nothing here keeps state.
 */
import { mt } from '@lumivane/core/i18n';
import { toUser } from './guards.ts';
import type { PhoneApp, PhoneStep, PhoneStepResult, PhoneWait } from './native.ts';
import { inBrackets } from './screen/index.ts';

const LONGEST_WAIT_S = 20;

const trimmed = (value: unknown) => (typeof value === 'string' ? value.trim() : '');

/** What a step waits for, as the phone takes it. */
export function parseWaitOptions(step: { [Name in keyof PhoneWait]?: unknown }): PhoneWait {
  const [expect, expect_gone, expect_app] = [step.expect, step.expect_gone, step.expect_app].map(trimmed);
  // A number may come as text: " 5 " gives 5. `Number('')` would be 0, which the clamp below would
  // raise to a one-second wait, so blank text becomes NaN and is dropped.
  const seconds = typeof step.timeout_s === 'string' ? Number(step.timeout_s.trim() || Number.NaN) : step.timeout_s;
  // Unset conditions get no key at all. The timeout is held between 1 and 20 seconds: 0.2 gives 1,
  // 90 gives 20, and "soon" gives none.
  return {
    ...(expect && { expect }),
    ...(expect_gone && { expect_gone }),
    ...(expect_app && { expect_app }),
    ...(step.wait_stable === true && { wait_stable: true }),
    ...(typeof seconds === 'number' &&
      Number.isFinite(seconds) && { timeout_s: Math.min(LONGEST_WAIT_S, Math.max(1, seconds)) }),
  };
}

/**
 * An exact display name, compared without case, wins and yields its package. Otherwise text with a
 * dot, or a piece of an installed package name, is returned unchanged; the rest throws.
 */
export function resolveExpectApp(wanted: string, apps: readonly PhoneApp[]): string {
  const lower = wanted.toLowerCase();
  const named = apps.find(({ name }) => name.toLowerCase() === lower);
  if (named) return named.pkg;
  if (wanted.includes('.') || apps.some(({ pkg }) => pkg.toLowerCase().includes(lower))) return wanted;
  throw new Error(
    mt(
      `expect_app 写 App 的名字或包名：这台手机上没有「${wanted}」（用 phone_apps 看有哪些）`,
      `expect_app takes an app name or package name: there is no "${wanted}" on this phone (see phone_apps)`,
    ),
  );
}

export function waitTexts({ expect, expect_gone, expect_app, wait_stable }: PhoneWait): {
  met: string;
  wanted: string;
} {
  // Each pair holds the `met` wording first and the `wanted` wording second; `joined` picks by
  // that index.
  const conditions = [
    expect && [mt(`「${expect}」出现`, `"${expect}" appeared`), mt(`「${expect}」出现`, `"${expect}" to appear`)],
    expect_gone && [
      mt(`「${expect_gone}」消失`, `"${expect_gone}" was gone`),
      mt(`「${expect_gone}」消失`, `"${expect_gone}" to go away`),
    ],
    expect_app && [
      mt(`换到「${expect_app}」`, `"${expect_app}" came to the front`),
      mt(`换到「${expect_app}」`, `"${expect_app}" to come to the front`),
    ],
    wait_stable && [mt('界面稳住', 'the UI settled'), mt('界面稳住', 'the UI to settle')],
  ].filter((condition) => Array.isArray(condition));
  // With no condition set, as when only `timeout_s` was given, the join is empty and the general
  // phrase stands in.
  const joined = (which: number) =>
    conditions.map((condition) => condition[which]).join(mt('、', ', ')) || mt('等待条件', 'the wait condition');
  return { met: joined(0), wanted: joined(1) };
}

/** It made progress, as far as the phone can tell. */
export function stepTookEffect(step: PhoneStep, result?: PhoneStepResult): boolean {
  if (!result?.ok || step.action === 'wait' || result.switched) return false;
  const { typed, typedCheck, effect, changed, wait } = result;
  // Text that did not arrive outweighs every other sign, even a changed screen.
  if (typed === false || typedCheck === 'mismatch') return false;
  // `wait_stable` alone is no proof of progress: a named condition must have been met, and without
  // `pre`.
  const isAwaited = Boolean(step.expect || step.expect_gone || step.expect_app) && wait?.met === true && !wait.pre;
  // `changed` counts only where `effect` is not reported; an `effect` of `none` overrules it.
  const isChanged = effect === undefined ? changed === true : effect !== 'none';
  return isChanged || isAwaited || typed === true || typedCheck === 'match';
}

export const typeAtPointFailed = (bot = false): string =>
  mt(
    `按坐标填字没填进去：点了那一点、粘贴以后屏上没出现这些字，画面也几乎没变（那一点多半不是输入框，或者输入框没拿到焦点）。别接着点发送，也别换着坐标反复试：发消息改用 phone_share；或者${toUser(bot, '点一下输入框再接着做', '')}`,
    `Typing at the point did not arrive: after tapping there and pasting, the text did not appear on screen and hardly anything changed (the point is probably not a text field, or the field did not get focus). Do not go on to tap send, and do not keep trying other coordinates: send messages with phone_share instead, or ${toUser(bot, '', 'tap the field once, then carry on')}`,
  );

export const payTargetInexact = (label = ''): string =>
  mt(
    `按字找到的${label ? inBrackets(label) : '按钮'}只对上了开头（或者只是含着这段字），看着像付款或改安全设置，所以没有点：要点它就把 target 写成按钮上的全字再发一次（会先按权限设置确认）`,
    `the button found by text${label ? ` ("${label}")` : ''} only matched at the start (or merely contains the text) and looks like a payment or a security change, so it was not tapped: to tap it, send the step again with its whole label as target (it is confirmed first, as the permission setting says)`,
  );
