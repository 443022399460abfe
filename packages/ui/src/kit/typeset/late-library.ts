import { createPauses } from '../platform/index.ts';

export interface LateLibrary<T> {
  /** Null until `load` has resolved. */
  loaded(): T | null;
  load(): Promise<T>;
  /** Loads the library and then has every element of its waiting class in the page filled, also those yet to come. */
  fillWaiting(): void;
  /** Fills the waiting elements below `root`, which need not be in the page, while the window goes on answering. */
  fillIn(root: Element): Promise<void>;
}

/**
 * A library that stays out of the page's start though its callers want HTML at once: they get elements of the class
 * `waiting`, whose style starts an animation of the same name. That tells of each of them, wherever it was inserted.
 */
export function lateLibrary<T>(
  waiting: string,
  load: () => Promise<T>,
  fill: (element: HTMLElement) => void,
): LateLibrary<T> {
  let library: T | null = null;
  let loading: Promise<T> | null = null;
  let watching = false;

  const self: LateLibrary<T> = {
    loaded: () => library,
    load() {
      loading ??= load().then(
        (arrived) => {
          library = arrived;
          return arrived;
        },
        (error) => {
          loading = null;
          throw error;
        },
      );
      return loading;
    },
    async fillIn(root) {
      if (!root.querySelector(`.${waiting}`)) return;
      await self.load();
      const pause = createPauses();
      for (const element of root.querySelectorAll<HTMLElement>(`.${waiting}`)) {
        fill(element);
        await pause();
      }
    },
    fillWaiting() {
      if (watching || typeof document === 'undefined') return;
      watching = true;
      self.load().then(
        () => {
          for (const element of document.querySelectorAll<HTMLElement>(`.${waiting}`)) fill(element);
          document.addEventListener('animationstart', ({ animationName, target }) => {
            if (animationName === waiting) fill(target as HTMLElement);
          });
        },
        () => {
          watching = false;
        },
      );
    },
  };
  return self;
}
