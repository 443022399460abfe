/*
 * Tells the user about reminders and finished runs. The two exported notices put the words
 * together, and `notice` tries the system first and falls back to a toast. A click on the system's
 * notification reveals the window and opens the chat, if there is one.
 */
import { stripWidgetMarkers } from '@lumivane/ai/widgets';
import type { ScheduledTask } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { switchMode, useAppStore } from '../../frame/app/index.ts';
import { openChat, sessionOf, splitKey, VIBE } from '../chat/index.ts';
import { schedules } from './platform.ts';

const MAX_BODY_LENGTH = 120;

export const elsewhereText = (name: string): string =>
  tx('它的对话在书库「{name}」里，打开那个书库时才运行。', { name });

export async function showTaskChat(chatId: string): Promise<void> {
  if (useAppStore.getState().mode !== 'zarize') switchMode('zarize');
  await openChat(VIBE, chatId);
}

/** Whether the system has taken it. */
function notify(title: string, body: string, chatId: string | undefined, onFailure: () => void): boolean {
  try {
    // Not awaited: the notice that triggers the question goes out as a toast, and later ones can
    // use the permission.
    if (Notification.permission === 'default') void Notification.requestPermission();
    if (Notification.permission !== 'granted') return false;
    const notification = new Notification(title, { body });
    notification.onerror = onFailure;
    notification.onclick = () => {
      schedules().reveal().catch(console.warn);
      if (chatId) void showTaskChat(chatId);
    };
    // Still not final, as a failure reported later shows the toast through `onerror`.
    return true;
  } catch {
    return false;
  }
}

function notice(title: string, body: string, toast: string, chatId?: string): void {
  const showToast = () => useAppStore.getState().showToast(toast);
  if (!notify(title, body, chatId, showToast)) showToast();
}

export const reminderNotice = ({ name, prompt, chat }: ScheduledTask): void =>
  notice(name, prompt, `${name} · ${prompt}`, chat);

export function scheduleRunNotice({ name }: ScheduledTask, key?: string, error?: string): void {
  const title = error ? tx('定时任务「{name}」出错了', { name }) : tx('定时任务「{name}」做完了', { name });
  // Without a key or a message the body stays empty, unless there is an error to show.
  const answer = stripWidgetMarkers(sessionOf(key ?? '').messages.at(-1)?.text ?? '');
  const body = (error || answer.replace(/\s+/g, ' ')).slice(0, MAX_BODY_LENGTH);
  notice(title, body, title, key && splitKey(key).chatId);
}
