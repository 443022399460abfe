// Before any worker starts: from here on no test sees the machine's keys, home folder or own programs.
import { pathToFileURL } from 'node:url';
import { findBrowser } from '../../../packages/runtime/src/browser/find.ts';
import { isolateProcess } from '../environment.ts';
import { inProject } from '../project.ts';

export default async function setUp(): Promise<() => Promise<void>> {
  // npm has done it; Vitest may have been started without.
  (await import(pathToFileURL(inProject('scripts/lists.mjs')).href)).writeLists();
  try {
    process.env.KQ_CHROMIUM = findBrowser();
  } catch {
    // The tests that need it will say so.
  }
  return isolateProcess();
}
