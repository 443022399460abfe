import type { BotNotice } from '@lumivane/ai/bots/ports';
import { bringBack } from '../background/index.ts';
import { sendTo } from '../channels/index.ts';
import { realWindows } from '../window-list/index.ts';

/** Brings a window forward and lets it show the bot that a notice is about. */
export function openBot({ botId, chatId }: Pick<BotNotice, 'botId' | 'chatId'>): void {
  bringBack();
  const windows = realWindows();
  const window = windows.find((one) => one.isVisible()) ?? windows[0];
  if (!window) return;
  window.focus();
  if (botId) sendTo(window, 'bot:open', { botId, ...(chatId && { chatId }) });
}
