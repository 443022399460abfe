import type { WindowEvents } from '../types.ts';

export type Tell = <K extends keyof WindowEvents>(event: K, ...args: WindowEvents[K]) => void;
type Listener = (...args: unknown[]) => void;

export function windowEvents() {
  const listeners = new Map<keyof WindowEvents, Set<Listener>>();
  const tell: Tell = (event, ...args) => {
    for (const listener of [...(listeners.get(event) ?? [])]) {
      try {
        listener(...args);
      } catch (error) {
        console.error(`${event}:`, error);
      }
    }
  };
  const on = <K extends keyof WindowEvents>(event: K, listener: (...args: WindowEvents[K]) => void) => {
    const set = listeners.get(event) ?? new Set();
    listeners.set(event, set.add(listener as Listener));
    return () => void set.delete(listener as Listener);
  };
  return { tell, on };
}
