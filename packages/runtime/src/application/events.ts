import type { AppEvents, QuitEvent } from '../types.ts';

type Listener<K extends keyof AppEvents> = (...args: AppEvents[K]) => void;

const listeners: { [K in keyof AppEvents]?: Listener<K>[] } = {};

/** Listeners are called in the order they came; the result removes this one again. */
export function onApp<K extends keyof AppEvents>(event: K, listener: Listener<K>): () => void {
  listeners[event] ??= [];
  const list = listeners[event] as Listener<K>[];
  list.push(listener);
  return () => {
    const index = list.indexOf(listener);
    if (index >= 0) list.splice(index, 1);
  };
}

export function tellApp<K extends keyof AppEvents>(event: K, ...args: AppEvents[K]): void {
  for (const listener of [...((listeners[event] as Listener<K>[]) ?? [])]) {
    try {
      listener(...args);
    } catch (error) {
      console.error(`${event}:`, error);
    }
  }
}

let ready = false;

/** From here on windows can be opened. */
export function becomeReady(): void {
  ready = true;
}

export const isReady = (): boolean => ready;

/** Asks everybody whether the application may quit; later listeners see that an earlier one holds it. */
export function mayQuit(): boolean {
  let held = false;
  const event: QuitEvent = {
    hold() {
      held = true;
    },
    get held() {
      return held;
    },
  };
  tellApp('beforeQuit', event);
  return !held;
}
