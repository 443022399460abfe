import { type Browser, type BrowserContextOptions, chromium, type Locator, type Page } from 'playwright-core';
import { findBrowser } from '../../packages/runtime/src/browser/find.ts';
import { type PageServer, startDevelopmentServer, startPageServer } from './page-server.ts';
import { createSandbox } from './sandbox.ts';
import { currentScope, outerScope, testScopes } from './scope.ts';

export interface PageOptions extends BrowserContextOptions {
  /** The name on `window` under which the page offers its tools; it is ready once that is there. */
  offers?: string;
  /** Opens it as a further window of this page's browser profile, so with the same storage. */
  beside?: Page;
  /** Runs before the page loads. */
  prepare?: (page: Page) => unknown;
  /** Follows the page's address. */
  query?: string;
  /** Uncaught errors that are provoked on purpose. Any other fails the test. */
  expectedErrors?: RegExp;
}

/** Made on first use, and kept until the test file or the script is done. */
function shared<T extends { close(): Promise<void> }>(start: () => Promise<T>): () => Promise<T> {
  let started: Promise<T> | undefined;
  return () => {
    started ??= testScopes.exit(start).then((resource) => {
      outerScope.resources.defer(() => {
        started = undefined;
        return resource.close();
      });
      return resource;
    });
    return started;
  };
}

/** Waits for a click or a key that closes its own page, which may be gone before that is confirmed. */
export async function closedBy(page: Page, step: Promise<unknown>): Promise<void> {
  const done = step.catch((error) => {
    if (!page.isClosed()) throw error;
  });
  await Promise.all([page.waitForEvent('close'), done]);
}

/** Clicks in a frame as a hand does. Until that is painted, the browser gives the page around it what the mouse does. */
export async function clickInFrame(place: Locator): Promise<void> {
  do await place.hover();
  while (!(await place.evaluate((element) => element.matches(':hover'))));
  await place.click();
}

/** A plain browser without the application, also good for printing documents that a test needs. */
export const plainBrowser: () => Promise<Browser> = shared(() =>
  chromium.launch({ executablePath: findBrowser(), env: createSandbox().env }),
);

const developmentServer = shared(startDevelopmentServer);
let pageServer: () => Promise<Pick<PageServer, 'address'>> = shared(startPageServer);

/** Lets all test files of a run share one server, so that each page is built once. */
export function setPageServer(address: string): void {
  pageServer = async () => ({ address });
}

const addressOf = async (name: string): Promise<string> =>
  name === 'development' ? (await developmentServer()).address : `${(await pageServer()).address}${name}/`;

async function newProfile({ expectedErrors, ...options }: PageOptions) {
  const scope = currentScope();
  const context = await (await plainBrowser()).newContext({ locale: 'zh-CN', ...options });
  scope.resources.defer(() => context.close());
  await scope.watch(context, expectedErrors);
  return context;
}

/**
 * Opens `tests/<name>/page` in a plain browser, with empty storage. The names `application` and `development` give
 * the application's own interface, built or from its sources, with a library in that storage.
 */
export async function openPage(
  name: string,
  { offers, beside, prepare, query = '', ...options }: PageOptions = {},
): Promise<Page> {
  const [address, context] = await Promise.all([addressOf(name), beside?.context() ?? newProfile(options)]);
  const page = await context.newPage();
  await prepare?.(page);
  const response = await page.goto(address + query, { timeout: 55_000 });
  if (!response?.ok()) throw new Error(`The page "${name}" can't be served. ${await response?.text()}`);
  if (offers) await page.waitForFunction((global) => global in window, offers);
  return page;
}

/** Drops files onto an element, as from the computer's own windows. */
export async function dropFiles(page: Page, selector: string, files: Record<string, string>): Promise<void> {
  const dataTransfer = await page.evaluateHandle((given) => {
    const data = new DataTransfer();
    for (const [name, text] of Object.entries(given)) data.items.add(new File([text], name));
    return data;
  }, files);
  const target = page.locator(selector).first();
  for (const type of ['dragover', 'drop']) await target.dispatchEvent(type, { dataTransfer });
}

/** Drops files of this computer at a place of the window, as from the desktop: pages learn where they lie. */
export async function dragFilesTo(page: Page, x: number, y: number, files: string[]): Promise<void> {
  const session = await page.context().newCDPSession(page);
  const data = { items: [], files, dragOperationsMask: 1 };
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
    await session.send('Input.dispatchDragEvent', { type, x, y, data });
  await session.detach();
}
