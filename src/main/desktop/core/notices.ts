/*
 * Keeps two groups of listeners, one for plain changes and one for calls under way, and gives out
 * the functions that add to them and tell them. An operation wrapped by told is called with the
 * same arguments, with a start told before it and an end once its promise settles.
 */
import type { DesktopActivity, DesktopActivityKind } from '@lumivane/core/channels';

function listeners<Args extends unknown[]>() {
  const all = new Set<(...args: Args) => void>();
  return {
    add(listener: (...args: Args) => void): () => void {
      all.add(listener);
      return () => void all.delete(listener);
    },
    tell(...args: Args): void {
      for (const listener of all) {
        // A listener that throws is logged, and those after it still hear.
        try {
          listener(...args);
        } catch (error) {
          console.error(error);
        }
      }
    },
  };
}

/** Tells who wants to know that something has changed, and which calls are under way. */
export function createNotices() {
  const changes = listeners<[]>();
  const activity = listeners<[activity: DesktopActivity]>();
  return {
    changed: changes.tell,
    onChanged: changes.add,
    onActivity: activity.add,
    /** The operation itself, with its beginning and end told. */
    told<Args extends unknown[], Result>(
      kind: DesktopActivityKind,
      operation: (key: string, ...args: Args) => Promise<Result>,
    ): typeof operation {
      return (key, ...args) => {
        const tell = (phase: DesktopActivity['phase']) => activity.tell({ key, kind, phase, at: Date.now() });
        tell('start');
        const result = operation(key, ...args);
        const end = () => tell('end');
        // Success and failure both tell the end. The rejection is handled on this branch, while
        // the caller gets the original promise and still sees it.
        result.then(end, end);
        return result;
      };
    },
  };
}
