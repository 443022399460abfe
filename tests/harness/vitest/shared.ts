import { onTestFailed } from 'vitest';
import type { Application } from '../application.ts';
import { testScopes } from '../scope.ts';

/**
 * One application for all tests of a file that only look at what it shows, begun by the first of them. After a failure the
 * next test gets a new one.
 */
export function sharedApplication(start: () => Promise<Application>): () => Promise<Application> {
  let shared: Promise<Application> | undefined;
  return () => {
    shared ??= testScopes.exit(start);
    onTestFailed(async () => {
      const failed = shared;
      shared = undefined;
      await (await failed)?.close();
    });
    return shared;
  };
}
