/*
 * Runs the schedule tools that the model calls from a chat. runScheduleTool picks the function by
 * name, makes sure the chat is open, and turns the result or any failure into a reply. A wake-up
 * goes into the chat's session through setChatTimer, while a task is saved through the platform's
 * schedules and takes settings from the session.
 */
import { checkTaskCall, dayAndTime, describeSchedule } from '@lumivane/ai/schedules';
import type { ToolReply } from '@lumivane/core/channels';
import { mt, tx } from '@lumivane/core/i18n';
import { cleanErrorText } from '../../frame/app/index.ts';
import { openChat, sessionOf, splitKey } from '../chat/index.ts';
import { chosenProject } from '../zarize/index.ts';
import { schedules } from './platform.ts';
import { setChatTimer } from './timers.ts';

type Args = Record<string, unknown>;

const MIN_DELAY_SECONDS = 60;
const MAX_DELAY_SECONDS = 3600;

function wakeUp(key: string, args: Args): string {
  const asked = Math.round(Number(args.delay_seconds));
  // Written as a negation so that NaN, from a missing or non-numeric argument, is refused too.
  // Rounding comes first, so 0.4 becomes 0 and is refused.
  if (!(asked > 0)) throw new Error(mt('delay_seconds 要是正数', 'delay_seconds must be a positive number'));
  // Out-of-range delays are clamped, not refused: 5 becomes 60 and 7200 becomes 3600. The reply
  // names the clamped value, so the model learns the real delay.
  const seconds = Math.min(Math.max(asked, MIN_DELAY_SECONDS), MAX_DELAY_SECONDS);
  const at = Date.now() + seconds * 1000;
  // A blank prompt falls back to a plain "continue"; a blank reason is left out of the timer
  // altogether.
  const [prompt, reason] = [args.prompt, args.reason].map((text) => String(text ?? '').trim());
  setChatTimer(key, { wake: { at, prompt: prompt || mt('继续', 'Continue'), ...(reason && { reason }) } });
  return mt(
    `好，${dayAndTime(at)}（${seconds} 秒后）醒来接着做。用户发新消息或取消就作废。`,
    `OK: waking up at ${dayAndTime(at)} (in ${seconds} seconds) to continue. Cancelled if the user sends a new message or cancels.`,
  );
}

async function makeTask(key: string, args: Args): Promise<string> {
  const fields = checkTaskCall(args);
  const session = sessionOf(key);
  const { name, spec, next } = await schedules().save({
    ...fields,
    // A folder that was made for this chat goes when the chat is deleted.
    project: chosenProject(session),
    perm: session.perm,
    model: session.model,
    ...((fields.mode === 'thread' || fields.remind) && { chat: session.chatId }),
  });
  const [when, first] = [describeSchedule(spec), dayAndTime(next ?? 0)];
  return mt(
    `已建好「${name}」：${when}，第一次在 ${first}。应用开着（也包括在后台）时才会运行。`,
    `Created "${name}": ${when}, first at ${first}. It runs only while the application is open, also in the background.`,
  );
}

/** Never fails. */
export async function runScheduleTool(key: string, name: string, args: Args): Promise<ToolReply> {
  try {
    const run = name === 'schedule_wakeup' ? wakeUp : name === 'schedule_task' && makeTask;
    if (!run) throw new Error(mt(`不认识的工具：${name}`, `Unknown tool: ${name}`));
    const { collection, chatId } = splitKey(key);
    // Must come before the run, because both tools work on the chat's session.
    if (!(await openChat(collection, chatId, true))) throw new Error(tx('找不到这段会话'));
    // Awaited inside the try, so that a rejected save also becomes an error reply.
    return { ok: true, text: await run(key, args) };
  } catch (error) {
    return { ok: false, error: cleanErrorText(error) };
  }
}
