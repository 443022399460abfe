import type { AppWindow, SecondLaunch } from '@lumivane/runtime';

export interface LaunchPorts {
  /** Opens the files that the arguments name; false when there are none. */
  openFiles(args: string[], folder: string): boolean;
  realWindows(): Pick<AppWindow, 'isVisible' | 'isMinimised' | 'restore' | 'focus'>[];
  bringBack(): Promise<void>;
}

/** The application was started again while it runs. */
export async function secondLaunch({ args, folder }: SecondLaunch, ports: LaunchPorts): Promise<void> {
  if (ports.openFiles(args, folder)) return;
  const visible = ports.realWindows().findLast((window) => window.isVisible());
  if (!visible) return ports.bringBack();
  if (visible.isMinimised()) await visible.restore();
  await visible.focus();
}
