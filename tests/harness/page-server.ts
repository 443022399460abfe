/*
 * Gives tests the address of a local Vite server, either for built pages or for the sources. For
 * built pages, a middleware holds back the request for a page until its build is done, and then
 * lets the preview server answer from a temporary folder. Whoever starts a server must close it.
 */
import { mkdtempSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Connect } from 'vite';
import { buildApplication, buildTestPage } from './build.ts';
import { inProject } from './project.ts';

export interface PageServer {
  address: string;
  close(): Promise<void>;
}

/**
 * Serves `tests/<name>/page` at `<address><name>/`, and the application's own pages under the name `application`.
 * Each is built once, when it is first asked for.
 */
export async function startPageServer(): Promise<PageServer> {
  const folder = mkdtempSync(join(tmpdir(), 'test-pages-'));
  symlinkSync(inProject('dist/pages'), join(folder, 'application'), 'junction');
  // Holds promises and not results, so requests that come during a build wait for the same one. A
  // failed build stays too, and answers each later request with its error.
  const builds = new Map<string, Promise<unknown>>();
  const buildFirst: Connect.NextHandleFunction = (request, response, next) => {
    // On one machine compressing only costs time.
    delete request.headers['accept-encoding'];
    // Matches only the page itself: `/chat/?a=1` gives `chat`, while `/chat/assets/a.js` passes
    // straight on.
    const name = /^\/([\w-]+)\/(?:\?|$)/.exec(request.url ?? '')?.[1];
    if (!name) return next();
    const build =
      builds.get(name) ?? (name === 'application' ? buildApplication() : buildTestPage(name, join(folder, name)));
    builds.set(name, build);
    build.then(
      () => next(),
      (error: Error) => response.writeHead(500, { 'Content-Type': 'text/plain; charset=utf-8' }).end(error.message),
    );
  };
  // Loaded only here, so importing this module does not load Vite; the import above is of a type.
  const { preview } = await import('vite');
  const server = await preview({
    configFile: false,
    appType: 'mpa',
    logLevel: 'error',
    build: { outDir: folder },
    preview: { port: 0, host: '127.0.0.1' },
    plugins: [{ name: 'build-first', configurePreviewServer: ({ middlewares }) => void middlewares.use(buildFirst) }],
  });
  return {
    address: server.resolvedUrls!.local[0]!,
    async close() {
      await server.close();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

/** The application's pages from their sources, as `npm run dev` serves them. */
export async function startDevelopmentServer(): Promise<PageServer> {
  const { createServer } = await import('vite');
  const server = await createServer({
    configFile: inProject('vite.config.ts'),
    logLevel: 'error',
    server: { port: 0, watch: null },
  });
  // The addresses are known only once the server listens.
  await server.listen();
  return { address: server.resolvedUrls!.local[0]!, close: () => server.close() };
}
