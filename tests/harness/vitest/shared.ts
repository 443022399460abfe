import { globSync, readdirSync, rmSync } from 'node:fs';
import { basename, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { type Application, type ApplicationOptions, startApplication } from '../application.ts';
import { type FakeModel, startFakeModel } from '../fake-model.ts';
import { createSandbox, type Sandbox } from '../sandbox.ts';
import { currentScope, testScopes } from '../scope.ts';

/** Benchmarks take some of the tests' steps, and have no test that could fail. */
const { onTestFailed } = process.env.VITEST ? await import('vitest') : { onTestFailed() {} };

const hasEnded = ({ process }: Application) => process.exitCode !== null || process.signalCode !== null;

/** Begun by the first who asks, and anew after a failed test or one that has ended it. */
function keepOne(start: () => Promise<Application>) {
  let kept: Promise<Application> | undefined;
  return {
    async get(): Promise<Application> {
      onTestFailed(async () => {
        const failed = kept?.catch(() => undefined);
        kept = undefined;
        await (await failed)?.close();
      });
      if (kept && hasEnded(await kept)) kept = undefined;
      kept ??= testScopes.exit(start);
      return kept;
    },
    replace(application: Application): void {
      kept = Promise.resolve(application);
    },
  };
}

type Beginning = Pick<ApplicationOptions, 'files' | 'answers'>;

interface Size {
  width: number;
  height: number;
}

const sizeOf = (page: Page): Promise<Size> => page.evaluate(() => ({ width: innerWidth, height: innerHeight }));

/** Leaves an empty page in the application's only window, whose scripts can't write into the next test's files. */
async function emptyWindow(application: Application, size: Size): Promise<Page> {
  const [page, ...others] = application.pages() as [Page, ...Page[]];
  for (const other of others) await other.evaluate(() => void window.kq.closeWindow());
  await application.windows(1);
  await page.unrouteAll({ behavior: 'ignoreErrors' });
  await page.emulateMedia({ media: null, colorScheme: null, reducedMotion: null });
  if (page.viewportSize()) await page.setViewportSize(size);
  const devtools = await page.context().newCDPSession(page);
  await devtools.send('Emulation.setScriptExecutionDisabled', { value: true });
  await page.reload();
  // Without the runtime's own mark the storage would count as lost, and the former test's be brought back.
  await page.evaluate(() => {
    for (const key of Object.keys(localStorage)) if (key !== 'kq:storage') localStorage.removeItem(key);
    sessionStorage.clear();
  });
  await devtools.send('Emulation.setScriptExecutionDisabled', { value: false });
  await devtools.detach();
  return page;
}

/** Has the agents forget the library's conversations. */
async function endConversations({ pages, sandbox }: Application): Promise<void> {
  const paths = globSync('{*,.vibe}/.ai/chats/*.json', { cwd: sandbox.library });
  const ids = paths.map((path) => path.replace(/\W\.ai\Wchats\W(.*)\.json$/, '::$1'));
  await pages()[0]!.evaluate((all) => Promise.all(all.map((id) => window.kq.agent.reset(id))), ids);
}

/** Milliseconds in which the application may still write what the former test has begun. */
const LATE_WRITES = 100;

/** Leaves the home folder's hidden files, which belong to the system and to programs. */
async function replaceFiles(sandbox: Sandbox, { files, answers = [] }: Beginning): Promise<void> {
  const entries = (folder: string) => readdirSync(folder).map((name) => join(folder, name));
  const left = () => {
    const own = entries(sandbox.home).filter((path) => !basename(path).startsWith('.'));
    return [...own, ...entries(sandbox.library)];
  };
  for (let paths = left(); paths.length > 0; paths = left()) {
    for (const path of paths) rmSync(path, { recursive: true, force: true });
    await sleep(LATE_WRITES);
  }
  sandbox.write({ ...files, 'answers.json': JSON.stringify(answers) });
}

/**
 * One application for tests that work in it. Each finds a library and a home folder with only its own files, one window
 * that remembers nothing, and a model that has heard nothing. Settings and whatever else the main process keeps stay as
 * former tests have left them.
 */
export function renewedApplication(options: (model: FakeModel) => ApplicationOptions = () => ({})) {
  let begin: (sandbox: Sandbox) => Beginning;
  let model: FakeModel;
  let size: Size;
  let former: Application | undefined;
  const only = keepOne(async () => {
    const sandbox = createSandbox();
    model = await startFakeModel();
    currentScope().resources.defer(model.close);
    const application = await startApplication({ ...options(model), ...begin(sandbox), sandbox });
    size = await sizeOf(application.page);
    return application;
  });
  /** What a test has started anew serves the next one as well. */
  const lasting = (application: Application): Application => ({
    ...application,
    async restart(changes) {
      if (changes) return application.restart(changes);
      former = await testScopes.exit(() => application.restart());
      only.replace(former);
      return lasting(former);
    },
  });
  return async (beginning: Beginning | typeof begin = {}) => {
    begin = typeof beginning === 'function' ? beginning : () => beginning;
    const application = await only.get();
    let { page } = application;
    if (application === former) {
      await endConversations(application);
      page = await emptyWindow(application, size);
      await replaceFiles(application.sandbox, begin(application.sandbox));
      await page.reload();
      await page.locator('#root > *').first().waitFor({ state: 'attached' });
      model.requests.length = 0;
      model.always(undefined);
      model.titles('');
    }
    former = application;
    return { ...lasting(application), page, model };
  };
}
