/*
 * Runs the application as a child process on a data folder of its own and drives its windows
 * through Playwright. `startApplication` picks a port, writes the dialog answers into the data
 * folder, launches the child and retries until the debugging port accepts a connection. Callers
 * pass in the data folder, and should make it before launching: Vitest runs `onTestFinished` jobs
 * in reverse, so the child is then killed before its folder is removed.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { lstatSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { type Browser, chromium, type Page } from 'playwright-core';
import { onTestFinished } from 'vitest';

const program = (file: string) => fileURLToPath(new URL(file, import.meta.url));

async function freePort(): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  // Port 0 had the system pick an unused one. It must be read before the server closes, as the
  // address is null afterwards.
  const { port } = server.address() as { port: number };
  server.close();
  return port;
}

/** Where to leave what must be cleaned up; by default the end of the running test. */
export type CleanUp = (job: () => void) => void;

/** A data folder of its own. */
export function isolatedData(cleanUp: CleanUp = onTestFinished): string {
  const data = mkdtempSync(join(tmpdir(), 'lumivane-test-'));
  // Chromium's lock can be a symbolic link whose target is no real file, so the link itself is
  // looked at. A check that follows links would report it missing.
  const browserRuns = () => lstatSync(join(data, 'browser/SingletonLock'), { throwIfNoEntry: false });
  // The wait ends after 100 tries of 50 ms, about 5 seconds, and the folder is then removed even
  // if the lock is still there. The job is asynchronous, so whoever runs it has to await it.
  cleanUp(async () => {
    // A killed application's browser still writes for a moment.
    for (let tries = 0; browserRuns() && tries < 100; tries++) await wait(50);
    rmSync(data, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
  });
  return data;
}

export function launch(data: string, env: Record<string, string> = {}, cleanUp: CleanUp = onTestFinished) {
  // `env` is spread last, so a caller can override the defaults and the inherited environment.
  // Only the error output reaches the test's console.
  const child = spawn(process.execPath, [program('./with-duty.ts')], {
    stdio: ['ignore', 'ignore', 'inherit'],
    env: { ...process.env, KQ_WINDOW_QUIET: '1', KQ_USER_DATA: data, ...env },
  });
  cleanUp(() => void child.kill('SIGKILL'));
  return child;
}

export const ended = async (child: ChildProcess): Promise<number | null> => {
  // A child that has already ended emits no further `exit`, so waiting without this check would
  // hang. After a signal the result is null, not a number.
  if (child.exitCode === null && child.signalCode === null) await once(child, 'exit');
  return child.exitCode;
};

export interface Bridge {
  newWindow(): Promise<void>;
  closeWindow(): Promise<void>;
  openFiles(): Promise<{ name: string; path?: string; data?: Uint8Array }[]>;
  copyIn(source: string, target: string): Promise<void>;
  onVaultChanged(listener: (paths: string[]) => void): void;
  vault: { current(): Promise<string>; choose(): Promise<string | null> };
  fs: { writeText(path: string, text: string): Promise<void>; readText(path: string): Promise<string | null> };
  exporter: { pdf(html: string): Promise<Uint8Array>; save(name: string, bytes: Uint8Array): Promise<string | null> };
}

declare global {
  interface Window {
    kq: Bridge;
  }
}

export interface Application {
  process: ChildProcess;
  library: string;
  pages(count: number): Promise<Page[]>;
}

/** Starts the real application off-screen and opens its pages to the test. Dialogs take the answers in their order. */
export async function startApplication(
  data: string,
  answers: unknown[] = [],
  cleanUp: CleanUp = onTestFinished,
  env: Record<string, string> = {},
): Promise<Application> {
  const port = await freePort();
  const script = join(data, 'answers.json');
  // The answers are on disk before the child starts, so it cannot look for them too early.
  writeFileSync(script, JSON.stringify(answers));
  const child = launch(data, { ...env, KQ_DEBUG_PORT: String(port), KQ_DIALOG_ANSWERS: script }, cleanUp);
  let browser: Browser | undefined;
  while (!browser) {
    // Without this, an application that exits during startup would be retried until the test times
    // out.
    if (child.exitCode !== null) throw new Error(`The application ended with code ${child.exitCode}`);
    await wait(50);
    browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`).catch(() => undefined);
  }
  const open = browser;
  // Asked anew on each call, because windows come and go while the test runs.
  const list = () => open.contexts().flatMap((context) => context.pages());
  return {
    process: child,
    library: join(data, 'Library'),
    async pages(count) {
      // The count must match exactly, so this waits for surplus windows to close as well as for
      // missing ones to open.
      while (list().length !== count) await wait(20);
      await Promise.all(
        list().map((page) => page.waitForFunction(() => 'kq' in window && document.readyState === 'complete')),
      );
      return list();
    },
  };
}
