import type { AppWindow, SecondLaunch } from '@lumivane/runtime';

type Shown = Pick<AppWindow, 'isVisible' | 'isMinimised' | 'restore' | 'show' | 'focus'>;

/** Milliseconds within which the application ends once its last window has saved its words or given them up. */
const CLOSING = 2000;

export interface EndPorts {
  /** The windows that save their words, or ask about them, before they close. */
  closingWindows(): Shown[];
  /** Whether another version has taken this one's place on the disk. */
  isReplaced(): boolean;
  /** Whether nobody would miss this process. */
  isIdleUnseen(): boolean;
  quit(): void;
}

async function bringToFront(window: Shown): Promise<void> {
  if (!window.isVisible()) await window.show();
  if (window.isMinimised()) await window.restore();
  await window.focus();
}

/** Makes way for a launch where it should; gives whether this process may be about to end, and the launch shall wait. */
export function makeWay({ closingWindows, isReplaced, isIdleUnseen, quit }: EndPorts): () => boolean {
  for (const window of closingWindows()) void bringToFront(window);
  if (isReplaced() && isIdleUnseen()) quit();
  let until = 0;
  return () => {
    if (closingWindows().length > 0) until = performance.now() + CLOSING;
    return performance.now() < until;
  };
}

export interface LaunchPorts {
  /** Opens the files that the arguments name; false when there are none. */
  openFiles(args: string[], folder: string): boolean;
  realWindows(): Shown[];
  bringBack(): Promise<void>;
}

/** The application was started again while it runs. */
export async function secondLaunch({ args, folder }: SecondLaunch, ports: LaunchPorts): Promise<void> {
  if (ports.openFiles(args, folder)) return;
  const visible = ports.realWindows().findLast((window) => window.isVisible());
  await (visible ? bringToFront(visible) : ports.bringBack());
}
