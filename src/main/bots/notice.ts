import { appendFile } from 'node:fs/promises';
import type { BotNotice } from '@lumivane/ai/bots/ports';
import { showNotification } from '@lumivane/runtime';
import { realWindows } from '../window-list/index.ts';
import { openBot } from './open-bot.ts';

/** Shows what concerns one bot only while no window has the focus: there it is seen anyway. */
export function showNotice(notice: BotNotice): void {
  const file = process.env.KQ_BOT_NOTIFY_LOG;
  if (file) {
    const line = `${JSON.stringify({ at: Date.now(), ...notice })}\n`;
    appendFile(file, line).catch((error) => console.warn('[bot]', 'notify-log', String(error)));
    return;
  }
  if (process.env.KQ_USER_DATA || (notice.botId && realWindows().some((window) => window.isFocused()))) return;
  const { title, body = '' } = notice;
  void showNotification({ title, body, onClick: () => openBot(notice) });
}
