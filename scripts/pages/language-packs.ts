import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import type { Plugin } from 'vite';
import { packLanguages, readPack } from '../languages/packs.ts';

const folder = 'download/languages';

/** A pack for each language that has texts, and an index with their sizes. */
export function languageFiles(): Map<string, string> {
  const packs = packLanguages().map((lang): [string, string] => [
    lang,
    JSON.stringify(Object.assign({}, ...readPack(lang).values())),
  ]);
  const sizes = packs.map(([lang, text]) => [lang, { size: Buffer.byteLength(text) }]);
  const files: [string, string][] = [...packs, ['index', JSON.stringify(Object.fromEntries(sizes))]];
  return new Map(files.map(([name, text]) => [`${name}.json`, text]));
}

/** Puts the languages beside the pages, which fetch one when it is chosen. */
export const languagePacks = (): Plugin => ({
  name: 'language-packs',
  configureServer(server) {
    server.middlewares.use(`/${folder}`, (request, response, next) => {
      const text = languageFiles().get(new URL(request.url ?? '', 'http://local').pathname.slice(1));
      if (text === undefined) return next();
      response.setHeader('Content-Type', 'application/json');
      response.end(text);
    });
  },
  async writeBundle({ dir = '' }) {
    await mkdir(join(dir, folder), { recursive: true });
    for (const [name, text] of languageFiles()) {
      await writeFile(join(dir, folder, name), text);
      // Phones are sent this one.
      await writeFile(join(dir, folder, `${name}.gz`), gzipSync(text));
    }
  },
});
