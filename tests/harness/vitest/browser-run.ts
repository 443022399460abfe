import type { TestProject } from 'vitest/node';
import { buildAnew } from '../build.ts';
import { startPageServer } from '../page-server.ts';

declare module 'vitest' {
  interface ProvidedContext {
    pageServer: string;
    mainProcess: string;
  }
}

export default async function setUp(project: TestProject): Promise<() => Promise<void>> {
  const build = async () => project.provide('mainProcess', await buildAnew());
  const [server] = await Promise.all([startPageServer(), build()]);
  project.provide('pageServer', server.address);
  project.onTestsRerun(build);
  return server.close;
}
