import { setTimeout as sleep } from 'node:timers/promises';
import { windowSystem } from '../browser/index.ts';
import { run } from '../shell/index.ts';

const SETTLING = 200;

export const onSway = (): boolean => windowSystem() === 'wayland' && Boolean(process.env.SWAYSOCK);

/** Sway minimises nothing, but has a place out of sight. Undefined while no window has this title. */
export async function hideOnSway(title: string): Promise<(() => Promise<void>) | undefined> {
  const order = (which: string, what: string) => run('swaymsg', [`[${which}="${title}"] ${what}`]);
  try {
    await order('title', `mark --add ${title}, move scratchpad`);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') throw error;
    return undefined;
  }
  return async () => {
    await order('con_mark', 'scratchpad show');
    // The browser keeps the size that it had there if it gets another one at once.
    await sleep(SETTLING);
    await order('con_mark', `floating disable, unmark ${title}`);
  };
}
