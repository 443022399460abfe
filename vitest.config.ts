import { defineConfig } from 'vitest/config';

const code = (...folders: string[]) => folders.map((folder) => `${folder}/**/*.test.{ts,tsx}`);

/** Milliseconds: enough for a machine that is busy with other work. */
const PATIENCE = 30_000;

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'logic',
          environment: 'node',
          include: code('packages/core/src', 'packages/runtime/src', 'src/main', 'src/bridge', 'scripts'),
          testTimeout: PATIENCE,
        },
      },
      {
        test: {
          name: 'page',
          environment: 'jsdom',
          include: code('packages/ui/src', 'src/renderer'),
          testTimeout: PATIENCE,
        },
      },
      {
        test: {
          name: 'application',
          environment: 'node',
          include: code('tests'),
          setupFiles: ['tests/harness/browser-setup.ts'],
          testTimeout: 60_000,
          hookTimeout: 60_000,
          maxWorkers: 2,
          // A whole application under a busy machine may miss a moment once; a fault shows twice.
          retry: 1,
          // Browsers start when the quick tests are done, and with their own number of workers.
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
