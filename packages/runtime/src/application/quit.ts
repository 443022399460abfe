import { spawn } from 'node:child_process';
import { mayQuit, tellApp } from './events.ts';

/** What has to end before the process does; the browser layer fills it in when it starts. */
interface Ending {
  closeWindows(): Promise<void>;
  closeBrowser(): Promise<void>;
}

let ending: Ending | undefined;
let phase: 'running' | 'asking' | 'quitting' = 'running';
let again = false;

export function endWith(steps: Ending): void {
  ending = steps;
}

export const isQuitting = (): boolean => phase === 'quitting';

/** Asks the application to quit. Whoever holds it calls this again on a later turn of the event loop. */
export function quit(): void {
  if (phase !== 'running') return;
  phase = 'asking';
  const free = mayQuit();
  phase = 'running';
  if (free) finish(0);
}

/** Quits without asking: windows say their last words, then everything ends. */
export async function finish(code: number): Promise<void> {
  if (phase === 'quitting') return;
  phase = 'quitting';
  await ending?.closeWindows();
  const jobs: Promise<unknown>[] = [];
  tellApp('willQuit', (job) => jobs.push(job));
  await Promise.allSettled([ending?.closeBrowser(), ...jobs]);
  leave(code);
}

/** Ends the process at once: nobody is asked, nothing is waited for. */
export function exitNow(code: number): void {
  phase = 'quitting';
  if (!ending) leave(code);
  ending?.closeBrowser().finally(() => leave(code));
}

/** The application starts anew once this process has ended; the caller quits. */
export function relaunch(): void {
  again = true;
}

function leave(code: number): never {
  if (again) {
    const args = [...process.execArgv, ...process.argv.slice(1)];
    spawn(process.execPath, args, { detached: true, stdio: 'ignore', windowsHide: true }).unref();
  }
  process.exit(code);
}
