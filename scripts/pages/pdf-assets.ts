import { createReadStream, existsSync, statSync } from 'node:fs';
import { cp } from 'node:fs/promises';
import { join, normalize } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Plugin } from 'vite';

/** What the PDF renderer fetches while it draws: character maps, fonts, colour profiles and its compiled module. */
const folders = ['cmaps', 'standard_fonts', 'iccs', 'wasm'];
const source = fileURLToPath(new URL('../../node_modules/pdfjs-dist/', import.meta.url));

/** Puts the PDF renderer's assets beside the pages, in the folder `pdfjs`. */
export function pdfAssets(): Plugin {
  let target = '';
  return {
    name: 'pdf-assets',
    configResolved(config) {
      target = join(config.build.outDir, 'pdfjs');
    },
    configureServer(server) {
      server.middlewares.use('/pdfjs', (request, response, next) => {
        const path = normalize(decodeURIComponent(new URL(request.url ?? '/', 'http://local').pathname)).slice(1);
        const file = join(source, path);
        if (!folders.includes(path.split(/[\\/]/)[0] ?? '') || !existsSync(file) || !statSync(file).isFile())
          return next();
        response.setHeader('Content-Type', file.endsWith('.wasm') ? 'application/wasm' : 'application/octet-stream');
        createReadStream(file).pipe(response);
      });
    },
    async writeBundle() {
      for (const name of folders) await cp(join(source, name), join(target, name), { recursive: true });
    },
  };
}
