// What Wine, and the newest Node that starts there, lack of Windows and the project's own Node.
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { TestRunner } from 'vitest';

Promise.try ??= (async (job: (...args: unknown[]) => unknown, ...args: unknown[]) => job(...args)) as never;
RegExp.escape ??= (text: string) => text.replace(/[\\^$.*+?()[\]{}|/-]/g, '\\$&');

/** Wine reports as done what it hasn't. */
function skipTest(): void {
  TestRunner.getCurrentTest()?.context.skip();
}

const isInCaseOnly = (from: fs.PathLike, to: fs.PathLike) =>
  from !== to && `${from}`.toLowerCase() === `${to}`.toLowerCase();

const { renameSync } = fs;
const { rename } = fs.promises;
Object.assign(fs, {
  symlinkSync: skipTest,
  renameSync(from: fs.PathLike, to: fs.PathLike) {
    if (isInCaseOnly(from, to)) skipTest();
    renameSync(from, to);
  },
});
Object.assign(fs.promises, {
  symlink: async () => skipTest(),
  async rename(from: fs.PathLike, to: fs.PathLike) {
    if (isInCaseOnly(from, to)) skipTest();
    await rename(from, to);
  },
});
syncBuiltinESMExports();
