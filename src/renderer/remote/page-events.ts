import type { Ipc } from '@lumivane/core/capabilities';

type Listener = Parameters<Ipc['on']>[1];

/** Events that may come before the interface has subscribed to them. */
const STICKY = ['chat:windows'];

/** Gives the computer's events to whoever in this page has asked for them. */
export function createPageEvents() {
  const listeners = new Map<string, Set<Listener>>();
  const lastOf = new Map<string, unknown[]>();

  return {
    dispatch(channel: string, args: unknown[]): void {
      if (STICKY.includes(channel)) lastOf.set(channel, args);
      for (const listener of [...(listeners.get(channel) ?? [])]) listener({}, ...args);
    },
    on(channel: string, listener: Listener): void {
      const all = listeners.get(channel) ?? new Set();
      listeners.set(channel, all.add(listener));
      const last = lastOf.get(channel);
      if (last) queueMicrotask(() => all.has(listener) && listener({}, ...last));
    },
    off: (channel: string, listener: Listener): void => void listeners.get(channel)?.delete(listener),
  };
}
