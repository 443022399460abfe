/*
 * Hosts pages of the bots in the application's own windows and remembers which bot each page
 * belongs to. Opening a page puts it into a window and waits until it is closed, so the caller's
 * promise lasts as long as the page. Popups inherit the bot of their opener. Closing a bot's pages
 * makes the waiting calls reject instead of resolve.
 */
import type { BotId } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { type AppWindow, focusedWindow } from '@lumivane/runtime';
import type { Guest, GuestPopup, GuestSession } from '@lumivane/runtime/guests';
import { popupSize } from '../../browser/index.ts';
import { sendTo } from '../../channels/index.ts';
import { hostGuest, viewOf } from '../../guests/index.ts';
import { realWindows } from '../../window-list/index.ts';
import { closedScreen } from './access.ts';

const SIZE = { width: 1100, height: 800 };

function show(guest: Guest, window: AppWindow, title: string, size: typeof SIZE): void {
  hostGuest(guest, window);
  sendTo(window, 'browser:window', { guest: guest.id, title, ...size });
}

/** Pages of the bots' browser that the owner uses in a window, with the bots' sign-ins. */
export function createScreenWindows() {
  const bots = new Map<Guest, BotId>();
  /** Not by their owner. */
  const closedByUs = new WeakSet<Guest>();

  function add(guest: Guest, bot: BotId): void {
    bots.set(guest, bot);
    guest.on('closed', () => void bots.delete(guest));
  }

  return {
    botOf: (guest?: Guest): BotId | undefined => guest && bots.get(guest),

    /** Resolves when the owner has closed it. */
    async open(session: GuestSession, bot: BotId, url: string): Promise<void> {
      const focused = focusedWindow();
      // The focused window counts only if it is among the real ones; otherwise the first real one
      // takes the page. With none, this throws before a guest is opened.
      const window = realWindows().find((one) => one === focused) ?? realWindows()[0];
      if (!window) throw new Error(tx('网页只能在这台电脑的窗口里打开'));
      const guest = await session.open();
      add(guest, bot);
      // Listens before the page is shown and loaded, so that a close during the load still settles
      // the promise.
      const closed = new Promise<boolean>((resolve) => guest.on('closed', resolve));
      show(guest, window, tx('Bot 的网页'), SIZE);
      window.focus();
      await guest.load(url || 'about:blank').catch(() => {});
      const wasLost = await closed;
      if (wasLost || closedByUs.has(guest)) throw closedScreen();
    },

    /** A popup of such a page opens above it, and its links in it. */
    popup(guest: Guest, { opener, features }: GuestPopup): void {
      const view = opener && viewOf(opener.id);
      const bot = opener && bots.get(opener);
      if (!view || !bot) return void guest.close();
      add(guest, bot);
      show(guest, view.window, tx('登录'), popupSize(features));
    },

    closeOf(bot: BotId): void {
      for (const [guest, owner] of bots) {
        if (owner !== bot) continue;
        // Marked before closing: open() looks here after 'closed' has fired, when the entry in
        // bots is already deleted.
        closedByUs.add(guest);
        void guest.close();
      }
    },
  };
}
