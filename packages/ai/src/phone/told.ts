// What the model gets to see and read of a phone.
import { mt } from '@lumivane/core/i18n';
import { appName, blockedBy } from './apps.ts';
import type { PhoneToolResult } from './call.ts';
import { cancelled, injectAdvice, PassThrough, PhoneFailure, phoneErrorText } from './errors.ts';
import { type GuardState, guardNotes } from './guards.ts';
import { phoneGuide } from './guides.ts';
import type { Lane } from './lane.ts';
import type { PhoneNative, PhoneSnap } from './native.ts';
import type { PhoneFactsheet } from './ready.ts';
import { phoneUiText } from './screen/index.ts';

const WIDEST_PICTURE = 720;

/** Once a lane has looked at an app, its further readings there come with a picture. */
export async function withPicture(
  facts: PhoneFactsheet,
  lane: Lane,
  phone: PhoneNative,
  snap: PhoneSnap,
): Promise<PhoneSnap> {
  if (blockedBy(facts, snap)) {
    const { jpeg: _, ...rest } = snap;
    return rest;
  }
  const { app, jpeg, frame } = snap;
  if (jpeg || !app || frame === 'black' || !lane.shots.has(app) || !lane.options?.canSee()) return snap;
  const fresh = await phone.observe({ shot: true, maxW: WIDEST_PICTURE, tree: false }).catch(() => undefined);
  if (!fresh || (fresh.gen !== snap.gen && fresh.app !== app)) return snap;
  const { frame: _, ...rest } = snap;
  if (fresh.jpeg) return { ...rest, jpeg: fresh.jpeg };
  return fresh.frame ? { ...snap, frame: fresh.frame } : snap;
}

/** The whole screen, with the app's guide the first time. */
export function screenText(facts: PhoneFactsheet, lane: Lane, snap: PhoneSnap): string {
  const reason = blockedBy(facts, snap);
  if (reason) return reason;
  const name = snap.app ? appName(facts, snap.app) : undefined;
  const text = phoneUiText(snap, name, facts.size, lane.options?.bot);
  const guide = phoneGuide(snap.app);
  if (!guide || lane.guided.has(snap.app!)) return text;
  lane.guided.add(snap.app!);
  const about = name ?? snap.app;
  const heading = mt(
    `关于「${about}」（使用要点，界面以实际读到的为准）`,
    `About "${about}" (tips; go by the UI you actually read)`,
  );
  return `${text}\n\n# ${heading}\n${guide}`;
}

/** Adds what the phone has to say besides: that it began anew, or after an act that it can't do everything. */
export function withRemarks(
  facts: PhoneFactsheet,
  lane: Lane,
  result: PhoneToolResult,
  acts: boolean,
): PhoneToolResult {
  const [first, ...others] = result.content;
  if (first?.type !== 'text') return result;
  let { text } = first;
  if (facts.epoch !== undefined) {
    const restarted = lane.epoch !== undefined && lane.epoch !== facts.epoch;
    lane.epoch = facts.epoch;
    const note = mt(
      '（手机上的后台助手重新启动过：刚才打开的 App 可能回到了首页）',
      '(The background helper on the phone was restarted: apps that were open may be back on their first page)',
    );
    if (restarted) text = text.replace(/\n|$/, `\n${note}$&`);
  }
  if (acts && !lane.hasNotes) {
    const notes = [
      facts.diag && mt(`后台屏有点问题：${facts.diag}`, `The background screen has a problem: ${facts.diag}`),
      facts.inject === 'denied' && injectAdvice(facts.maker),
    ].filter(Boolean);
    lane.hasNotes = notes.length > 0;
    text = [text, ...notes].join('\n\n');
  }
  return { ...result, content: [{ ...first, text }, ...others] };
}

/** An error as the model reads it, which brings the lane closer to its stop. */
export function countedError(lane: Lane, error: unknown, before: GuardState, signal?: AbortSignal): Error {
  if (error instanceof PassThrough) return error;
  if (signal?.aborted) return cancelled();
  const bot = lane.options?.bot ?? false;
  const told = error instanceof Error && !(error instanceof PhoneFailure) ? error : phoneErrorText(error, { bot });
  if (told instanceof PassThrough) return told;
  lane.guard.fails++;
  const notes = guardNotes(before, lane.guard, bot);
  return notes.length > 0 ? new Error([told.message, ...notes].join('\n\n')) : told;
}
