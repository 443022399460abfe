/*
 * Offers the sample collections at the same address in development and in the built pages. The
 * server builds them anew for a request and looks the path up in the result, while a build writes
 * them all below `target`, which `configResolved` sets first.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { Plugin } from 'vite';

/** Puts the sample collections beside the pages, in the folder `download/samples`. */
export function sampleSets(): Plugin {
  let target = '';
  const files = () => import('../samples/build.ts').then(({ buildSamples }) => buildSamples());
  return {
    name: 'sample-sets',
    configResolved(config) {
      target = join(config.build.outDir, 'download/samples');
    },
    configureServer(server) {
      server.middlewares.use('/download/samples', async (request, response, next) => {
        // The server has already cut off the mounted prefix; without its leading slash the path is
        // a key of the built map.
        const path = new URL(request.url ?? '/', 'http://local').pathname.slice(1);
        const file = await files().then((made) => made.get(path), next);
        if (file === undefined) return next();
        response.end(file);
      });
    },
    async writeBundle() {
      for (const [path, content] of await files()) {
        await mkdir(dirname(join(target, path)), { recursive: true });
        await writeFile(join(target, path), content);
      }
    },
  };
}
