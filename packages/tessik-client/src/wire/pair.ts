/*
 * Joins two in-memory ports so that what one posts the other hears, asynchronously and as a copy.
 * Messages wait at an end until its first listener comes, and closing either port closes both.
 */
import type { PortMessage } from './messages.ts';
import type { Port } from './port.ts';

/** Two ports in memory that are each other's other end. */
export function createPortPair(): [Port, Port] {
  const ends = [0, 1].map(() => ({
    listeners: [] as ((message: PortMessage) => void)[],
    closeListeners: [] as (() => void)[],
    waiting: [] as PortMessage[],
    dead: false,
  }));
  let closed = false;

  const port = (mine: number): Port => {
    const [own, other] = [ends[mine], ends[1 - mine]];
    return {
      post(message) {
        if (closed) return;
        // Copied now and not on delivery, so the sender may change its object right after posting.
        const copy = structuredClone(message);
        queueMicrotask(() => {
          if (other.dead) return;
          if (other.listeners.length === 0) other.waiting.push(copy);
          else for (const listener of [...other.listeners]) listener(copy);
        });
      },
      onMessage(listener) {
        own.listeners.push(listener);
        for (const message of own.waiting.splice(0)) listener(message);
      },
      onClose: (listener) => void own.closeListeners.push(listener),
      close() {
        if (closed) return;
        closed = true;
        // Runs after the deliveries queued earlier, so messages posted before closing still get
        // through.
        queueMicrotask(() => {
          for (const end of ends) {
            end.dead = true;
            for (const listener of end.closeListeners.splice(0)) listener();
          }
        });
      },
    };
  };
  return [port(0), port(1)];
}
