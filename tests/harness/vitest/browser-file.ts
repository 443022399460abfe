// Closes what a test or a test file has opened, and fails it for an uncaught error in any of its pages.
import { flushCompileCache } from 'node:module';
import { afterAll, afterEach, aroundEach, inject } from 'vitest';
import { setPageServer } from '../pages.ts';
import { setPhoneNetwork } from '../phone-network.ts';
import { setMainProcess } from '../program.ts';
import { currentScope, outerScope, Scope, testScopes } from '../scope.ts';
import { setWarmCache } from '../warm-cache.ts';

setPageServer(inject('pageServer'));
setMainProcess(inject('mainProcess'));
setWarmCache(inject('warmCache'));
setPhoneNetwork(inject('phoneNetwork'));

aroundEach((runTest) => testScopes.run(new Scope(), runTest));

afterEach(async ({ task: { result } }) => {
  const error = result?.state === 'fail' && result.errors?.at(-1);
  if (error) {
    const shown = `${await currentScope().shown()}${await outerScope.shown()}`;
    error.message += `\n\n${shown}`;
    error.stack += `\n\n${shown}`;
  }
  await currentScope().close();
  outerScope.throwFaults();
});

afterAll(() => outerScope.close());
// Workers are ended without warning, and the next one would compile the same packages again.
afterAll(() => flushCompileCache());
