import type { ToolReply } from '@lumivane/core/channels';
import { mt } from '@lumivane/core/i18n';
import { type AppWindow, listen, type Sender } from '@lumivane/runtime';
import { handle } from '../../channels/index.ts';
import { safeImage } from '../../images/index.ts';
import { repeatPageWork } from '../../open-chats/index.ts';
import { orAnotherWindow, realWindows } from '../../window-list/index.ts';
import { createPageCalls } from './calls.ts';

const calls = createPageCalls();

/** A phone may be locked in the middle of a call, so a window of the computer works for it where there is one. */
const seatOf = (window: AppWindow): AppWindow =>
  window.role === 'phone' ? (realWindows()[0] ?? window) : orAnotherWindow(window);

/**
 * Has the window's page run a tool, or another's when that window is gone. Fails when the turn is stopped, or the page
 * is reloaded or closed meanwhile.
 */
export const runInRenderer = (window: AppWindow, sid: string, tool: string, args: unknown, signal?: AbortSignal) =>
  calls.runInRenderer(seatOf(window), sid, tool, args, signal);

/** A page's reply as a tool's content; a failed one is thrown. */
export async function replyContent({ ok, text, image, error }: ToolReply) {
  if (!ok) throw new Error(error || mt('操作失败', 'Operation failed'));
  return [{ type: 'text' as const, text: text || 'ok' }, ...(image ? [await safeImage(image)] : [])];
}

export function registerPageCalls(): void {
  const complete = ({ page }: Sender, id: number, reply: ToolReply) => calls.complete(page, id, reply);
  // A window's page says it without asking for an answer, a phone's can't.
  listen('agent:tool-result', (sender, ...result) => complete(sender, ...(result as [number, ToolReply])));
  handle('agent:tool-result', complete);
  handle('agent:tools-ready', ({ page }) => {
    calls.pageLoaded(page);
    repeatPageWork(page);
  });
}
