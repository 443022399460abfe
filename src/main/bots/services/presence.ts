/*
 * Tells subscribers when presence at this computer changes. A shared timer reads the idle time
 * every 30 seconds while somebody is subscribed, and online() combines the last reading with the
 * window's current visibility.
 */
import type { Presence } from '@lumivane/ai/bots/ports';
import { BOT_MS } from '@lumivane/core/bots';
import { idleSeconds } from '@lumivane/runtime';

const POLL = 30_000;

/** Whether somebody sits at this computer: a window is visible, and the keyboard was touched lately. */
export function createPresence(isWindowVisible: () => boolean): Presence {
  const subscribers = new Set<(online: boolean) => void>();
  // Stays 0 until the first look has its reading.
  let idle = 0;
  let before = isWindowVisible();
  let timer: NodeJS.Timeout | undefined;
  const online = () => isWindowVisible() && idle < BOT_MS.idle;

  async function look(): Promise<void> {
    idle = (await idleSeconds()) * 1000;
    const now = online();
    if (now === before) return;
    before = now;
    for (const changed of subscribers) changed(now);
  }

  return {
    online,
    idleMs: () => idle,
    onChange(changed) {
      subscribers.add(changed);
      // One timer serves all subscribers; the last to leave stops it.
      timer ??= setInterval(() => void look(), POLL);
      return () => {
        subscribers.delete(changed);
        if (subscribers.size > 0) return;
        clearInterval(timer);
        timer = undefined;
      };
    },
  };
}
