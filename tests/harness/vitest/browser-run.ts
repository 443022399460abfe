/*
 * Prepares what the browser tests of a project share, and removes it when they are done. The
 * build, the page server's address, the phone network and the place for warm caches go out through
 * `provide`, and the setup of each test file injects them. A rerun builds anew but keeps the same
 * server, network and folder.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TestProject } from 'vitest/node';
import { buildAnew } from '../build.ts';
import { startPageServer } from '../page-server.ts';
import { type MadeNetwork, makeNetwork, removeNetwork } from '../phone-network.ts';
import { setMainProcess } from '../program.ts';

declare module 'vitest' {
  interface ProvidedContext {
    pageServer: string;
    mainProcess: string;
    warmCache: string;
    phoneNetwork: MadeNetwork | null;
  }
}

/** Test files from which on it pays to warm up a browser for them. */
const MANY = 20;

export default async function setUp(project: TestProject): Promise<() => Promise<void>> {
  const network = makeNetwork();
  project.provide('phoneNetwork', network);
  const build = async () => {
    const file = await buildAnew();
    setMainProcess(file);
    project.provide('mainProcess', file);
  };
  const [server] = await Promise.all([startPageServer(), build()]);
  project.provide('pageServer', server.address);
  project.onTestsRerun(build);
  const folder = mkdtempSync(join(tmpdir(), 'warm-'));
  // This path doesn't exist yet, and that matters: `giveWarmCache` copies nothing until it does,
  // and `keepWarmCache` renames a finished copy to it, so no application begins with half a cache.
  const warmCache = join(folder, 'caches');
  project.provide('warmCache', warmCache);
  // Quick tests run meanwhile, and the others can do without.
  if (project.vitest.state.getPaths().length >= MANY)
    import('./warm-up.ts')
      .then(({ warmUp }) => warmUp(warmCache))
      .catch((error) => console.error('The browser could not be warmed up.', error));
  return async () => {
    await server.close();
    if (network) removeNetwork(network);
    rmSync(folder, { recursive: true, force: true });
  };
}
