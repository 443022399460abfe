import { AsyncLocalStorage } from 'node:async_hooks';
import type { BrowserContext, Page } from 'playwright-core';

/** A page lives for a moment longer than the program that serves it, and may just have been loading a part of itself. */
const UNREACHABLE = /dynamically imported module|Unable to preload CSS/;

const MOST_SHOWN = 4000;

async function treeOf(page: Page): Promise<string> {
  const tree = await page.locator('body').ariaSnapshot({ timeout: 5000 }).catch(String);
  return `${page.url()}\n${tree.slice(0, MOST_SHOWN)}`;
}
const treesOf = (contexts: BrowserContext[]) => Promise.all(contexts.flatMap((context) => context.pages()).map(treeOf));

/** What one test, one test file or one script has opened, and what went wrong in it unseen. */
export class Scope {
  resources = new AsyncDisposableStack();
  private readonly faults: string[] = [];
  private readonly contexts = new Set<BrowserContext>();
  /** What pages showed that are closed. */
  private readonly lastShown: string[] = [];

  /** Fails the test in the end. */
  note(fault: string): void {
    if (this.faults.includes(fault)) return;
    this.faults.push(fault);
    // A script may never come to its end, where these are thrown.
    if (!process.env.VITEST) console.error(fault);
  }

  /**
   * Hears the uncaught errors of every page of the context, those from before this call too. `isServed` tells whether
   * the pages can still load something.
   */
  async watch(context: BrowserContext, expected?: RegExp, isServed = () => true): Promise<void> {
    const note = (error: Error) => {
      if (UNREACHABLE.test(error.message) && !isServed()) return;
      const text = error.stack?.includes(error.message) ? error.stack : `${error.message}\n${error.stack ?? ''}`;
      if (!expected?.test(error.message)) this.note(`Uncaught error in a page: ${text}`);
    };
    this.contexts.add(context);
    context.on('weberror', (event) => note(event.error()));
    for (const page of context.pages()) (await page.pageErrors().catch(() => [])).forEach(note);
  }

  /** For pages that are closed before anybody knows whether the test has failed. */
  async keepShown(context: BrowserContext): Promise<void> {
    this.lastShown.push(...(await treesOf([context])));
  }

  /** What the pages show, for whoever has to find out why a test failed. */
  async shown(): Promise<string> {
    return [...this.lastShown, ...(await treesOf([...this.contexts]))].join('\n\n');
  }

  /** Throws what was noted since the last call. */
  throwFaults(): void {
    const faults = this.faults.splice(0);
    if (faults.length > 0) throw new Error(faults.join('\n\n'));
  }

  async close(): Promise<void> {
    const opened = this.resources;
    this.resources = new AsyncDisposableStack();
    await opened.disposeAsync();
    this.throwFaults();
  }
}

/** Holds what is opened outside any test: in `beforeAll`, or by a script. */
export const outerScope = new Scope();

export const testScopes = new AsyncLocalStorage<Scope>();

export const currentScope = (): Scope => testScopes.getStore() ?? outerScope;

/** For scripts: closes all that they have opened, and throws if something went wrong unseen. */
export const closeAll = (): Promise<void> => outerScope.close();
