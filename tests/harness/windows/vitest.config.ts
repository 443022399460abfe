// The tests of logic as `scripts/windows-tests.mjs` runs them.
import { defineConfig, type UserWorkspaceConfig } from 'vitest/config';
import own from '../../../vitest.config.ts';

const [logic] = own.test!.projects as [UserWorkspaceConfig];
const test = {
  ...logic.test,
  // Those that try thousands of random cases in memory find nothing more here.
  exclude: [...logic.test!.exclude!, '**/*{simulation,-walk}.test.ts'],
  setupFiles: ['tests/harness/windows/wine.ts', ...(logic.test!.setupFiles as string[])],
  // Wine takes milliseconds to delete a file.
  hookTimeout: 300_000,
};

export default defineConfig({
  root: process.cwd(),
  // The reporter of skipped tests would ask for programs that can't run here.
  test: { ...own.test, reporters: 'default', silent: 'passed-only', maxWorkers: 4, projects: [{ ...logic, test }] },
});
