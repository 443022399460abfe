import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { inProject } from './project.ts';

let built: Promise<unknown> | undefined;

/** Builds the application's pages where they are out of date, once in this process. */
export function buildApplication(): Promise<unknown> {
  const env = { ...process.env, NODE_ENV: 'production' };
  built ??= promisify(execFile)(process.execPath, [inProject('scripts/build.mjs')], { env });
  return built;
}
