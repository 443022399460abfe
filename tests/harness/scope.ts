import { AsyncLocalStorage } from 'node:async_hooks';
import type { BrowserContext } from 'playwright-core';

/** What one test, one test file or one script has opened, and what went wrong in its pages. */
export class Scope {
  resources = new AsyncDisposableStack();
  private readonly pageErrors: string[] = [];

  /** Hears the uncaught errors of every page of the context, those from before this call too. */
  async watch(context: BrowserContext, expected?: RegExp): Promise<void> {
    const note = (error: Error) => {
      const text = error.stack?.includes(error.message) ? error.stack : `${error.message}\n${error.stack ?? ''}`;
      if (expected?.test(error.message) || this.pageErrors.includes(text)) return;
      this.pageErrors.push(text);
      // A script may never come to its end, where these are thrown.
      if (!process.env.VITEST) console.error(`Uncaught error in a page: ${text}`);
    };
    context.on('weberror', (event) => note(event.error()));
    for (const page of context.pages()) (await page.pageErrors().catch(() => [])).forEach(note);
  }

  /** Throws the page errors since the last call. */
  throwPageErrors(): void {
    const errors = this.pageErrors.splice(0);
    if (errors.length > 0) throw new Error(`Uncaught error in a page: ${errors.join('\n\n')}`);
  }

  async close(): Promise<void> {
    const opened = this.resources;
    this.resources = new AsyncDisposableStack();
    await opened.disposeAsync();
    this.throwPageErrors();
  }
}

/** Holds what is opened outside any test: in `beforeAll`, or by a script. */
export const outerScope = new Scope();

export const testScopes = new AsyncLocalStorage<Scope>();

export const currentScope = (): Scope => testScopes.getStore() ?? outerScope;

/** For scripts: closes all that they have opened, and throws if a page had an uncaught error. */
export const closeAll = (): Promise<void> => outerScope.close();
