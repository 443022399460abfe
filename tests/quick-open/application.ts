/*
 * Starts the application with files on its command line and attaches a browser client to its
 * debugging port. openFiles picks a port, launches the process, and retries the connection until
 * it succeeds or the process has ended. Pages are then looked up by title.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { type Browser, chromium, type Page } from 'playwright-core';
import type { CleanUp } from '../library-files/application.ts';

const program = fileURLToPath(new URL('../../src/main/index.ts', import.meta.url));

async function freePort(): Promise<number> {
  // Port 0 lets the system choose. The server is closed again so that the application can listen
  // there.
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as { port: number };
  server.close();
  return port;
}

/** Starts the application as a file manager does, with files. */
export function launchWith(data: string, files: string[], env: Record<string, string>, cleanUp: CleanUp): ChildProcess {
  // `env` is spread last, so a caller can override the defaults, even the data folder. Errors go
  // to the test's own stderr.
  const child = spawn(process.execPath, [program, ...files], {
    stdio: ['ignore', 'ignore', 'inherit'],
    env: { ...process.env, KQ_WINDOW_QUIET: '1', KQ_USER_DATA: data, ...env },
  });
  cleanUp(() => void child.kill('SIGKILL'));
  return child;
}

export interface Shown {
  process: ChildProcess;
  /** The page that shows the file of that name, once it is there. */
  page(name: string): Promise<Page>;
  pages(): Page[];
}

export async function openFiles(
  data: string,
  files: string[],
  cleanUp: CleanUp,
  env: Record<string, string> = {},
): Promise<Shown> {
  const port = await freePort();
  const process = launchWith(data, files, { ...env, KQ_DEBUG_PORT: String(port) }, cleanUp);
  let browser: Browser | undefined;
  while (!browser) {
    // Without this check an application that ended early would keep the loop retrying forever.
    if (process.exitCode !== null) throw new Error(`The application ended with code ${process.exitCode}`);
    await wait(50);
    browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`).catch(() => undefined);
  }
  const open = browser;
  const pages = () => open.contexts().flatMap((context) => context.pages());
  return {
    process,
    pages,
    async page(name) {
      for (;;) {
        // A page that closes while it is asked counts as untitled. The search has no time limit of
        // its own.
        for (const page of pages()) if ((await page.title().catch(() => '')) === name) return page;
        await wait(20);
      }
    },
  };
}
