// Closes what a test or a test file has opened, and fails it for an uncaught error in any of its pages.
import { afterAll, afterEach, aroundEach } from 'vitest';
import { currentScope, outerScope, Scope, testScopes } from './scope.ts';

aroundEach((runTest) => testScopes.run(new Scope(), runTest));

afterEach(async () => {
  await currentScope().close();
  outerScope.throwPageErrors();
});

afterAll(() => outerScope.close());
