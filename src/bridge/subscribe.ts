import type { Ipc, MessageEvent } from '@lumivane/core/capabilities';

// biome-ignore lint/suspicious/noExplicitAny: each channel has arguments of its own, typed by its handler.
export type Handler = (...args: any[]) => void;

/** Hands the messages of each channel to its handler, without the event record; gives the function that ends this. */
export function subscribe(ipc: Ipc, handlers: Record<string, Handler | undefined>): () => void {
  const listeners = Object.entries(handlers).map(([channel, handler]) => {
    const listener = (_event: MessageEvent, ...args: unknown[]) => handler?.(...args);
    ipc.on(channel, listener);
    return { channel, listener };
  });
  return () => {
    for (const { channel, listener } of listeners) ipc.off(channel, listener);
  };
}
