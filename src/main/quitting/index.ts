import { quit, relaunch } from '@lumivane/runtime';

type MayQuit = () => Promise<boolean>;
let mayQuit: MayQuit = async () => true;

/** Lets the bot host ask the user before the application quits by the user's own command. */
export function askBeforeQuit(ask: MayQuit): void {
  mayQuit = ask;
}

/** The user's command to quit, from a menu or the tray. */
export async function quitIfAllowed(): Promise<void> {
  if (await mayQuit().catch(() => true)) quit();
}

/** Quits and starts anew with a window, whatever this launch was asked for; nobody is asked. */
export function restart(): void {
  process.argv.length = Math.min(process.argv.length, 2);
  relaunch();
  quit();
}
