/*
 * Keeps a set of listeners for each event name and calls them in turn with the event's arguments.
 */
import type { WindowEvents } from '../types.ts';

export type Tell = <K extends keyof WindowEvents>(event: K, ...args: WindowEvents[K]) => void;
type Listener = (...args: unknown[]) => void;

/** A listener that throws keeps no other from hearing the event. */
export function createEmitter<Events extends Record<keyof Events, unknown[]>>() {
  const listeners = new Map<keyof Events, Set<Listener>>();
  const tell = <K extends keyof Events>(event: K, ...args: Events[K]) => {
    // Goes through a copy, so a listener added during an event first hears the next one.
    for (const listener of [...(listeners.get(event) ?? [])]) {
      try {
        listener(...args);
      } catch (error) {
        console.error(`${String(event)}:`, error);
      }
    }
  };
  const on = <K extends keyof Events>(event: K, listener: (...args: Events[K]) => void) => {
    const set = listeners.get(event) ?? new Set();
    // The same function added twice is held once, and either returned function removes it.
    listeners.set(event, set.add(listener as Listener));
    return () => void set.delete(listener as Listener);
  };
  return { tell, on };
}
