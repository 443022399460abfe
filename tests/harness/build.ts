import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { promisify } from 'node:util';
import { inProject } from './project.ts';

/** In a process of its own, since under Vitest this one would build React's development code. */
const runBuild = (...args: string[]): Promise<unknown> =>
  promisify(execFile)(process.execPath, args, { cwd: inProject(), env: { ...process.env, NODE_ENV: 'production' } });

/**
 * Builds what is out of date of the application's pages and its main process, and gives the file that starts it. Later
 * builds leave that alone as long as this process lives.
 */
export async function buildAnew(): Promise<string> {
  await runBuild('scripts/build.mjs');
  await runBuild('scripts/build.mjs', 'main process for tests');
  const outputs = await import(pathToFileURL(inProject('scripts/outputs.mjs')).href);
  return join(await outputs.holdTestMain(), 'checked.js');
}

let built: Promise<string> | undefined;

/** The same, once in this process. */
export function buildApplication(): Promise<string> {
  built ??= buildAnew();
  return built;
}

/** Builds `tests/<name>/page` into the folder. */
export function buildTestPage(name: string, folder: string): Promise<unknown> {
  const options = ['--config', inProject('tests/harness/page.config.ts'), '--outDir', folder];
  return runBuild('node_modules/vite/bin/vite.js', 'build', inProject('tests', name, 'page'), ...options);
}
