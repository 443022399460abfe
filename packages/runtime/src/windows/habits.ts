import type { Protocol } from '../browser/index.ts';
import type { AppWindow } from '../types.ts';

/** What only some systems do with an application's windows. */
export interface Habits {
  /** The system has made the browser open this address, which nobody here asked for. */
  answerSystem(address: string): Promise<void>;
  /** Whether a window that is asked to close was asked because the whole application is to quit. */
  meantQuit(window: AppWindow): Promise<boolean>;
  /** Hides the browser with all its windows, or brings it back. */
  hideBrowser(browser: Protocol, on: boolean): Promise<void>;
}

let known: Partial<Habits> = {};

export const habits = (): Partial<Habits> => known;

export function followHabits(given: Habits): void {
  known = given;
}
