/*
 * Lets launchd bring the application back on macOS after it crashed. At launch `keepAliveBoot`
 * sets up the one `ka` that the other functions share and, if it is armed, claims the launch,
 * hooks quitting, writes the starter script and renews the watch. Later a page can ask for the
 * state or change it through `answer`, which puts changes in a queue. Where no place for agents is
 * known, `ka` stays null and pages get null for an answer.
 */
import { execFileSync, spawn } from 'node:child_process';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { exitNow, getFolder, isPackaged, onApp, type Sender, windowOfPage } from '@lumivane/runtime';
import { askForRevival } from '../background/index.ts';
import { handle } from '../channels/index.ts';
import { startedByJob } from '../launch-data/index.ts';
import { saveFileNow } from '../save/index.ts';
import { starterScript } from './agent.ts';
import { createKeepAlive, type KeepAlive, type Launchctl } from './keep-alive.ts';

export { keepAlivePlist, watchScript } from './agent.ts';
export { createKeepAlive, type KeepAliveDeps, type Launchctl } from './keep-alive.ts';

const log = (message: string, error?: unknown) => console.warn(`[keepalive] ${message}`, ...(error ? [error] : []));

/** Where launch agents are kept and what loads them; null where the application can't be brought back. */
export function keepAliveEnv(
  platform: string,
  packaged: boolean,
  env: Record<string, string | undefined>,
  home: string,
): { dir: string; launchctl: string } | null {
  if (platform !== 'darwin') return null;
  if (packaged && !env.KQ_USER_DATA) return { dir: join(home, 'Library', 'LaunchAgents'), launchctl: '/bin/launchctl' };
  // Elsewhere both variables are needed; with one missing or blank there is no keep-alive.
  const dir = env.KQ_KEEPALIVE_DIR?.trim();
  const launchctl = env.KQ_KEEPALIVE_LAUNCHCTL?.trim();
  return dir && launchctl ? { dir, launchctl } : null;
}

/**
 * Resolves with an exit status also where there is none: 124 after the time limit, 127 when the
 * program can't be started, 1 when a signal ended it.
 */
export const runner =
  (program: string, limit = 10_000): Launchctl =>
  (args) =>
    new Promise((resolve) => {
      const child = spawn(program, args, { stdio: 'ignore' });
      const timer = setTimeout(() => {
        // Settles before the kill, so the exit that follows can't change 124 into 1.
        resolve(124);
        child.kill('SIGKILL');
      }, limit);
      const end = (status: number) => {
        clearTimeout(timer);
        resolve(status);
      };
      child.once('error', () => end(127));
      child.once('exit', (code) => end(code ?? 1));
    });

export function bootSession(): string {
  try {
    // This blocks the process, hence the limit of three seconds.
    return execFileSync('/usr/sbin/sysctl', ['-n', 'kern.bootsessionuuid'], {
      encoding: 'utf8',
      timeout: 3000,
      stdio: ['ignore', 'pipe', 'ignore'],
    }).trim();
  } catch {
    return '';
  }
}

let ka: KeepAlive | null = null;
let starter = '';
let quitHooked = false;
let queue: Promise<void> = Promise.resolve();

function hookQuit(): void {
  // Both launch and switching on come here, and a second set of handlers would release twice.
  if (quitHooked) return;
  quitHooked = true;
  onApp('willQuit', () => ka?.release());
  // Logging out ends the application this way.
  for (const signal of ['SIGTERM', 'SIGHUP'] as const)
    process.once(signal, () => {
      ka?.release();
      // A handler for these signals keeps Node from ending the process. `once` has removed this
      // one by now, so the same signal sent again can end it.
      process.kill(process.pid, signal);
    });
}

const writeStarter = () =>
  saveFileNow(starter, starterScript([process.execPath, ...process.execArgv], process.argv[1] ?? ''), { mode: 0o755 });

/**
 * Checks `armed` each time, since it also runs from timers and may have been switched off by then.
 * It logs its own errors, so callers needn't await it.
 */
async function rewatch(): Promise<void> {
  if (!ka?.armed()) return;
  try {
    if (!(await ka.watch())) log('watch failed');
  } catch (error) {
    log('watch', error);
  }
}

async function change(keepAlive: KeepAlive, on: boolean): Promise<void> {
  try {
    // Without `await` here a rejection would get past the `catch` below.
    if (!on) return await keepAlive.disable();
    // The marker is there before launchd has answered, and a quit in between must take it away.
    hookQuit();
    // The watch script starts only a file that exists and is executable, so the starter comes
    // before the agent is loaded.
    writeStarter();
    if (!(await keepAlive.enable())) log('could not load the launch agent');
  } catch (error) {
    log(on ? 'enable' : 'disable', error);
  }
}

async function answer({ page }: Sender, on?: boolean): Promise<boolean | null> {
  if (!ka) return null;
  const keepAlive = ka;
  // A page in a `uihost` window may ask for the state but not change it.
  if (typeof on === 'boolean' && windowOfPage(page)?.role !== 'uihost') {
    // Quick changes run one after another in the order they came. `change` catches its errors; a
    // rejected queue would skip all later ones.
    queue = queue.then(() => change(keepAlive, on));
    await queue;
  }
  // Read after the change, so a page learns the real state even when the change failed.
  return keepAlive.armed();
}

/** Takes up the watch of this launch. Ends the process when it is one of too many after crashes. */
export function keepAliveBoot(): void {
  // Registered before the early return below, so pages get an answer on every platform.
  handle('bot:keepAlive', answer);
  // Outside an isolated instance the application counts as installed, wherever it runs from.
  const packaged = isPackaged() || !process.env.KQ_USER_DATA;
  const place = keepAliveEnv(process.platform, packaged, process.env, homedir());
  if (!place) return;
  try {
    const data = getFolder('userData');
    starter = join(data, 'keepalive-start');
    ka = createKeepAlive({
      dir: place.dir,
      exe: starter,
      marker: join(data, 'keepalive.pid'),
      uid: process.getuid?.() ?? 0,
      pid: process.pid,
      fromJob: startedByJob(),
      launchctl: runner(place.launchctl),
      boot: bootSession,
    });
    askForRevival(restartedByKeepAlive);
    if (!ka.armed()) {
      if (startedByJob()) ka.forget();
      return;
    }
    if (!ka.claim()) {
      log('crashed too often, not restarting again');
      // The agent's `KeepAlive` restarts only what failed, so status 0 makes launchd leave it at
      // that.
      exitNow(0);
      return;
    }
    hookQuit();
    writeStarter();
    // Not awaited, as `launchctl` may take up to ten seconds and the launch shouldn't wait for it.
    void rewatch();
  } catch (error) {
    log('boot', error);
  }
}

/** Whether another launch wants no window; if launchd's watcher made it, that has ended and is started again. */
export function keepAliveSecond(data: unknown): boolean {
  const { keepalive, quiet } = (data ?? {}) as { keepalive?: unknown; quiet?: unknown };
  if (!keepalive) return Boolean(quiet);
  // Two tries, after 3 and 15 seconds; neither timer keeps the process running.
  for (const delay of [3000, 15_000]) setTimeout(rewatch, delay).unref();
  return true;
}

export const restartedByKeepAlive = (): boolean => startedByJob() && Boolean(ka?.armed());
