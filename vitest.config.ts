import { availableParallelism } from 'node:os';
import { fileURLToPath } from 'node:url';
import { defaultExclude, defineConfig } from 'vitest/config';
import { doubtsReporter } from './tests/harness/vitest/doubts-reporter.ts';
import { LongestFirst } from './tests/harness/vitest/longest-first.ts';
import { WAIT_MS } from './tests/harness/vitest/wait-ms.ts';

const testsIn = (...folders: string[]) => folders.map((folder) => `${folder}/**/*.test.{ts,tsx,mjs}`);
const setUp = (name: string) => `tests/harness/vitest/${name}.ts`;

const pageTests = testsIn('packages/ui', 'src/renderer');
/** Simulations need no browser. */
const browserTests = testsIn('tests/!(simulation)');
/** These play and record in real time on a sound card, which other work would disturb. */
const liveTests = ['packages/**/*.live.test.ts'];

/** Milliseconds: enough for a machine that is busy with other work. */
const PATIENCE = 90_000;
/** A busy machine may make a test miss a moment once, and that is printed; a fault shows twice. */
const forBusyMachines = {
  retry: 1,
  // A hook gets no second try.
  hookTimeout: 120_000,
  expect: { poll: { timeout: WAIT_MS } },
};

/** Programs load the English texts only after their start, which tests have no need to do. */
const withEnglish = {
  alias: { '#english': fileURLToPath(new URL('packages/core/src/i18n/en/index.ts', import.meta.url)) },
};

export default defineConfig({
  test: {
    globalSetup: setUp('run'),
    reporters: ['default', doubtsReporter],
    sequence: { sequencer: LongestFirst },
    projects: [
      {
        resolve: withEnglish,
        test: {
          name: 'logic',
          environment: 'node',
          include: testsIn('.'),
          exclude: [...defaultExclude, 'dist/**', '.peers/**', ...pageTests, ...browserTests, ...liveTests],
          setupFiles: [setUp('patience'), setUp('logic-file')],
          testTimeout: PATIENCE,
          ...forBusyMachines,
        },
      },
      {
        resolve: withEnglish,
        test: {
          name: 'page',
          environment: 'jsdom',
          // Loads the simulated page once for each worker, not for each file.
          pool: 'vmThreads',
          include: pageTests,
          setupFiles: [setUp('patience'), setUp('page-file')],
          testTimeout: PATIENCE,
          ...forBusyMachines,
        },
      },
      {
        test: {
          name: 'application',
          environment: 'node',
          include: browserTests,
          globalSetup: setUp('browser-run'),
          setupFiles: [setUp('patience'), setUp('browser-file')],
          // Many start the application several times, and every wait inside has a limit of its own.
          testTimeout: 120_000,
          // Each keeps more than one core busy, but waits for its programs in between.
          maxWorkers: Math.max(1, Math.floor((availableParallelism() * 3) / 4)),
          ...forBusyMachines,
          // Browsers start when the quick tests are done, and with their own number of workers.
          sequence: { groupOrder: 1 },
        },
      },
      {
        resolve: withEnglish,
        test: {
          name: 'live',
          environment: 'node',
          include: liveTests,
          setupFiles: [setUp('patience'), setUp('logic-file')],
          testTimeout: PATIENCE,
          maxWorkers: 1,
          ...forBusyMachines,
          sequence: { groupOrder: 2 },
        },
      },
    ],
  },
});
