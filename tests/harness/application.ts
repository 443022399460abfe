import { randomInt } from 'node:crypto';
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { createServer } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Api } from '@lumivane/core/capabilities';
import { origins } from '@lumivane/runtime';
import { type BrowserContext, chromium, type Page } from 'playwright-core';
import { openBrowserLine } from './browser-line.ts';
import { buildApplication } from './build.ts';
import { launch, type Program, type ProgramOptions, setMainProcess } from './program.ts';
import { browserGone, createSandbox, type Files, type Sandbox } from './sandbox.ts';
import { currentScope } from './scope.ts';
import { giveWarmCache } from './warm-cache.ts';

declare global {
  interface Window {
    kq: Api;
  }
}

export interface ApplicationOptions extends ProgramOptions {
  /** The system's language, which a first start takes up; Chinese unless given. */
  language?: string;
  /** A new one unless given. Make it yourself where other options need its paths. */
  sandbox?: Sandbox;
  files?: Files;
  /** See `Sandbox.install`. */
  programs?: Record<string, string>;
  /** What the system's dialogs answer, in their order: a list of paths, a path or null, or a button's number. */
  answers?: unknown[];
  /** False takes the pages as they were last built. */
  build?: boolean;
}

export interface Application extends Program, AsyncDisposable {
  sandbox: Sandbox;
  /** The first window. */
  page: Page;
  /** The open windows at this moment. The runtime's own dialogs are not among them, but in `page.context()`. */
  pages(): Page[];
  /** Waits until exactly so many windows are open and loaded. */
  windows(count: number): Promise<Page[]>;
  /** Waits for the window with this title. */
  window(title: string): Promise<Page>;
  newWindow(): Promise<Page>;
  /** Quits if it still runs, and starts on the same data. Files, arguments and answers are not given again. */
  restart(changes?: ApplicationOptions): Promise<Application>;
  /** For scripts, since tests clean up by themselves: ends it, and throws if a page had an uncaught error. */
  close(): Promise<void>;
}

/** Milliseconds: enough for a machine that is busy with other work. */
const PATIENCE = 45_000;

/**
 * A port for a program that opens it in a while. It lies below those that systems give to whoever asks for any, since a
 * busy machine would hand it to somebody else until then.
 */
export async function freePort(): Promise<number> {
  for (;;) {
    const port = randomInt(20_000, 32_000);
    // As long as this process runs, no other test is given the same one.
    const claim = createSocket('udp4').bind(port, '127.0.0.1').unref();
    if (!(await once(claim, 'listening').catch(() => null))) continue;
    const server = createServer().listen(port, '127.0.0.1');
    if (!(await once(server, 'listening').catch(() => null))) continue;
    await once(server.close(), 'close');
    return port;
  }
}

/** Asks until there is an answer, but no longer than the program runs. */
async function poll<T>(program: Program, what: string, find: () => Promise<T | undefined> | T | undefined): Promise<T> {
  const deadline = Date.now() + PATIENCE;
  for (;;) {
    const found = await find();
    if (found !== undefined) return found;
    const end = program.process.exitCode ?? program.process.signalCode;
    if (end !== null) throw new Error(`The application ended (${end}) before ${what}.\n${program.output()}`);
    if (Date.now() > deadline) throw new Error(`Waited in vain for ${what}.\n${program.output()}`);
    await sleep(15);
  }
}

async function connect(program: Program, port: number): Promise<BrowserContext> {
  const reach = async () => {
    const line = await openBrowserLine(port);
    return line && chromium.connectOverCDP(line);
  };
  const browser = await poll(program, 'its browser', () => reach().catch(() => undefined));
  return browser.contexts()[0]!;
}

async function loaded(page: Page): Promise<Page> {
  await page.waitForFunction(() => 'kq' in window && document.readyState === 'complete', null, { timeout: PATIENCE });
  return page;
}

/** Waits until a window's page hears keys, which on a busy machine is long after it has loaded. */
async function answering(page: Page): Promise<Page> {
  const isDrawn = () => document.getElementById('root')?.hasChildNodes() !== false;
  await (await loaded(page)).waitForFunction(isDrawn, null, { timeout: PATIENCE });
  return page;
}

/** Starts the real application off-screen in a sandbox, and waits for its first window. */
export async function startApplication(options: ApplicationOptions = {}): Promise<Application> {
  const { language = 'zh', files = {}, programs = {}, answers = [], build = !process.env.VITEST } = options;
  if (build) setMainProcess(await buildApplication());
  const scope = currentScope();
  const sandbox = options.sandbox ?? createSandbox();
  sandbox.write({ ...files, 'answers.json': JSON.stringify(answers) });
  sandbox.install(programs);
  giveWarmCache(sandbox.data);
  const port = await freePort();
  const env = { LANGUAGE: language, KQ_DEBUG_PORT: String(port), KQ_DIALOG_ANSWERS: sandbox.path('answers.json') };
  const program = launch(sandbox, { ...options, env: { ...env, ...options.env } });
  const context = await connect(program, port);
  await scope.watch(context, options.expectedErrors, () => !program.process.killed);

  const pages = () => context.pages().filter((page) => page.url().startsWith(origins.app));
  const close = async () => {
    await program.kill();
    await browserGone(sandbox);
    scope.throwFaults();
  };
  return {
    ...program,
    sandbox,
    page: await answering(await poll(program, 'its first window', () => pages()[0])),
    pages,
    async windows(count) {
      const open = await poll(program, `${count} windows`, () => (pages().length === count ? pages() : undefined));
      return Promise.all(open.map(loaded));
    },
    window: (title) =>
      poll(program, `the window "${title}"`, async () => {
        for (const page of pages()) if ((await page.title().catch(() => '')) === title) return page;
      }),
    async newWindow() {
      const before = pages();
      await before[0]!.evaluate(() => {
        // A window in music mode would open the song by itself, and tests have use for one that doesn't.
        if (localStorage.getItem('kq:last-mode') === '"music"') localStorage.setItem('kq:last-mode', '"reading"');
        return window.kq.newWindow();
      });
      return answering(await poll(program, 'a new window', () => pages().find((page) => !before.includes(page))));
    },
    async restart(changes) {
      await program.quit();
      await browserGone(sandbox);
      return startApplication({ ...options, files: {}, args: [], answers: [], ...changes, sandbox });
    },
    close,
    async [Symbol.asyncDispose]() {
      await scope.keepShown(context);
      await close();
    },
  };
}
