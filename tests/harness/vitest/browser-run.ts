import type { TestProject } from 'vitest/node';
import { buildApplication } from '../build.ts';
import { startPageServer } from '../page-server.ts';

declare module 'vitest' {
  interface ProvidedContext {
    pageServer: string;
  }
}

export default async function setUp(project: TestProject): Promise<() => Promise<void>> {
  const [server] = await Promise.all([startPageServer(), buildApplication()]);
  project.provide('pageServer', server.address);
  return server.close;
}
