import { normalizePerm } from '@lumivane/ai/guard';
import { dayAndTime } from '@lumivane/ai/schedules';
import type { BegunRun, RunOutcome, ScheduledTask } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';
import {
  newChatId,
  openChat,
  patchSession,
  sendTurn,
  sessionKey,
  sessionOf,
  splitKey,
  useChatStore,
  VIBE,
} from '../chat/index.ts';
import { watchChatNotices } from '../zarize/index.ts';
import { reminderNotice, scheduleRunNotice } from './notices.ts';
import { schedules } from './platform.ts';

const MAX_WAIT_MS = 30 * 60_000;

const agent = () => useAppStore.getState().platform!.agent!;

/** Resolves when no turn runs in the chat, or when the time is up. */
function idle(key: string, limitMs?: number): Promise<void> {
  return new Promise((resolve) => {
    const end = () => {
      stop();
      clearTimeout(timer);
      resolve();
    };
    const stop = useChatStore.subscribe(() => sessionOf(key).running || end());
    const timer = limitMs && setTimeout(end, limitMs);
    if (!sessionOf(key).running) end();
  });
}

const loaded = async (chatId: string) => ((await openChat(VIBE, chatId, true)) ? sessionKey(VIBE, chatId) : undefined);

/** The chat in which a page that is gone has sent the prompt, if it came that far. */
async function sentIn({ chat, at }: BegunRun): Promise<string | undefined> {
  const key = await loaded(chat);
  const { messages } = sessionOf(key ?? '');
  const isSent = messages.some(({ auto }, index) => auto === 'schedule' && (messages[index + 1]?.started ?? 0) >= at);
  return isSent ? key : undefined;
}

async function chatFor(
  { name, mode, chat, project, perm, model }: ScheduledTask,
  requireLibrary: () => void,
): Promise<string> {
  if (project && !(await agent().dirsExist([project]))[project])
    throw new Error(tx('这台电脑上没有 {path}', { path: project }));
  const thread = mode === 'thread' && chat ? await loaded(chat) : undefined;
  const key = thread ?? sessionKey(VIBE, newChatId());
  const folder = project || sessionOf(key).project || (await agent().quickProject(name));
  // Only then: the level of a turn that the user is in the middle of must not change.
  await idle(key, MAX_WAIT_MS);
  requireLibrary();
  if (sessionOf(key).running) throw new Error(tx('上一条还在进行中'));
  if (!thread) patchSession(key, { loaded: true, title: `${name} · ${dayAndTime(Date.now())}`, autoTitle: false });
  patchSession(key, { project: folder, perm: normalizePerm(perm), archived: undefined, ...(model && { model }) });
  return key;
}

const report = ({ id }: ScheduledTask, outcome: RunOutcome) => schedules().done(id, outcome).catch(console.warn);

/** Runs a due task in a chat, without showing it, and reports how that ended. */
export async function runDueSchedule(task: ScheduledTask, begun?: BegunRun): Promise<void> {
  if (task.remind) {
    reminderNotice(task.elsewhere ? { ...task, chat: undefined } : task);
    return report(task, { status: 'ok', chat: task.chat });
  }
  watchChatNotices();
  const { vault } = useAppStore.getState();
  const requireLibrary = () => {
    if (useAppStore.getState().vault !== vault) throw new Error(tx('已中断'));
  };
  let key: string | undefined;
  let error: string | undefined;
  try {
    key = begun && (await sentIn(begun));
    if (key) await idle(key);
    else {
      key = await chatFor(task, requireLibrary);
      await schedules().begin(task.id, splitKey(key).chatId);
      requireLibrary();
      await sendTurn(key, task.prompt, { auto: 'schedule', wish: task.prompt });
      // The user may have begun a turn a moment earlier, which then takes the prompt in.
      await idle(key);
    }
    requireLibrary();
    error = sessionOf(key).messages.at(-1)?.error;
  } catch (failure) {
    error = cleanErrorText(failure);
  }
  await report(task, { status: error ? 'error' : 'ok', chat: key && splitKey(key).chatId, error });
  scheduleRunNotice(task, key, error);
}
