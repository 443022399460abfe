import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { inProject } from './project.ts';

/** In a process of its own, since under Vitest this one would build React's development code. */
const runBuild = (...args: string[]): Promise<unknown> =>
  promisify(execFile)(process.execPath, args, { cwd: inProject(), env: { ...process.env, NODE_ENV: 'production' } });

let built: Promise<unknown> | undefined;

/** Builds the application's pages where they are out of date, once in this process. */
export function buildApplication(): Promise<unknown> {
  built ??= runBuild('scripts/build.mjs');
  return built;
}

/** Builds `tests/<name>/page` into the folder. */
export function buildTestPage(name: string, folder: string): Promise<unknown> {
  const options = ['--config', inProject('tests/harness/page.config.ts'), '--outDir', folder];
  return runBuild('node_modules/vite/bin/vite.js', 'build', inProject('tests', name, 'page'), ...options);
}
