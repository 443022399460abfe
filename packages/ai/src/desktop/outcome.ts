/*
 * Turns the envelope that comes back from a batch of desktop steps into numbered lines for the
 * model, and words the refusal of a step that would fill in a secret. formatActResult first
 * decides whether the envelope says anything about single steps at all. If so, it pairs each step
 * with the entry of the same index and lets outcomeOf word the pair. A step without an entry reads
 * as not run, so a gap in the results can't pass for success.
 */
import { mt } from '@lumivane/core/i18n';
import { adErrorText, deliveryText, isRetrySafe } from './errors.ts';
import { stepLine } from './steps.ts';
import type { AdBatchData, AdBatchEntry, AdEnvelope } from './tool.ts';
import type { DesktopElement, DesktopStep } from './types.ts';

/** What an observation can read by name besides a window. */
export const SURFACES = ['menu', 'menubar', 'sheet', 'popover', 'alert', 'focused'] as const;

/**
 * Codes with wording of their own. outcomeOf prints a code that isn't listed here as it came, in
 * both languages.
 */
const NOT_RUN: Record<string, [zh: string, en: string]> = {
  error: ['前面那步失败就停了', 'it stopped when an earlier step failed'],
  stop_on_error: ['前面那步失败就停了', 'it stopped when an earlier step failed'],
  previous_error: ['前面那步失败就停了', 'it stopped when an earlier step failed'],
};

function openSurfaces({ data }: AdBatchEntry): string {
  const kinds = (data?.surfaces ?? []).map((one) =>
    typeof one === 'string' ? one : (one.kind ?? one.surface ?? one.type ?? ''),
  );
  const names = [...new Set(kinds.filter(Boolean))];
  if (names.length === 0) return '';
  // Only the first name that an observation can read gets the hint. For window, menu, menu the
  // duplicate is dropped and the line ends "; open now: window / menu: read it next with
  // desktop_observe surface=menu".
  const readable = names.find((name) => (SURFACES as readonly string[]).includes(name));
  const hint = readable
    ? mt(`：接着用 desktop_observe surface=${readable} 读它`, `: read it next with desktop_observe surface=${readable}`)
    : '';
  return `${mt('；开着 ', '; open now: ')}${names.join(' / ')}${hint}`;
}

function outcomeOf(entry: AdBatchEntry | undefined, stopped: string | undefined): string {
  if (!entry || entry.execution === 'not_started') {
    // The entry's own reason goes before the one for the whole batch. With neither, the wording
    // for an earlier failure is used.
    const reason = entry?.not_started_reason ?? stopped;
    const [zh, en] = (reason === undefined ? NOT_RUN.error : NOT_RUN[reason]) ?? [reason, reason];
    return mt(`没执行（${zh}）`, `not run (${en})`);
  }
  if (!entry.ok)
    return entry.error
      ? `${mt('失败 ', 'failed ')}${adErrorText(entry.error)}`
      : mt('失败 原因不明：先看界面再决定', 'failed unknown reason: check the UI before deciding');
  const { disposition } = entry.data ?? {};
  return `${disposition ? deliveryText(disposition) : mt('完成', 'done')}${openSurfaces(entry)}`;
}

/**
 * The index counts from zero, so 2 reads as step 3.
 */
export const secretStepText = (index: number): string =>
  mt(
    `第 ${index + 1} 步是往密码、验证码、卡号这类框里填写：你不能替用户填。请用户自己输入，填好了再继续`,
    `Step ${index + 1} fills in a password, verification code, card number or the like: you may not do that for the user. Ask the user to type it, then continue`,
  );

/** Tells the model what became of its steps. */
export function formatActResult(
  steps: readonly DesktopStep[],
  { ok, data, error }: AdEnvelope<AdBatchData>,
  elementOf: (ref: string) => DesktopElement | undefined,
): { text: string; ok: boolean } {
  // "None of the steps ran" needs a failure marked as retry safe. An envelope that is ok but has
  // no data gets the uncertain wording.
  if (!ok || !data) {
    const reason = error ? adErrorText(error) : mt('没有结果', 'no result');
    const text =
      !ok && isRetrySafe(error)
        ? mt(`这一串一步也没有执行：${reason}`, `None of the steps ran: ${reason}`)
        : mt(
            `这一串不知道做到了哪一步（前面的步骤可能已经生效，也可能还在执行）：${reason}。先看界面再决定，不要整串重发`,
            `It is unknown how far this sequence got (earlier steps may have taken effect, or may still be running): ${reason}. Look at the UI before deciding; do not resend the whole sequence`,
          );
    return { text, ok: false };
  }
  // Matched by index and not by position, so results that are short or out of order still land on
  // their own steps.
  const entries = steps.map((_, index) => data.results?.find((entry) => entry.index === index));
  const isWhole = entries.every((entry) => entry?.ok && entry.execution !== 'not_started');
  const lines = steps.map(
    (step, index) =>
      `${index + 1}. ${stepLine(step, step.ref ? elementOf(step.ref) : undefined)} → ${outcomeOf(entries[index], data.stopped?.reason)}`,
  );
  if (isWhole)
    lines.push(
      mt(
        '「已送达」只说明命令发出去了：看界面确认结果对了再往下做',
        '"Delivered" only means the command went out: check the UI to confirm the result before going on',
      ),
    );
  return { text: lines.join('\n'), ok: isWhole };
}
