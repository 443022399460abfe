// The program of the music engine's process: it joins the engine to its clients and to our way of saving.
import { createRequire } from 'node:module';
import { extname } from 'node:path';
import { pathToFileURL } from 'node:url';
import { connectParent } from '@lumivane/runtime/utility';
import { type HostParent, runHost } from '@lumivane/tessik-client/host';
import type { CreateEngine } from '@lumivane/tessik-engine';
import { inOrder, listFolders } from '../save/index.ts';
import { cacheRootIn, DATA_VARIABLE, openingOf } from './opening.ts';

const parent = connectParent() as HostParent | null;
// Everything below needs the parent to talk to. As the exit never returns, `parent` also counts as
// non-null from here on, inside the callbacks too.
if (!parent) {
  console.error('The music engine is started by Lumivane, as a process of its own.');
  process.exit(64);
}

async function loadModule(path: string): Promise<{ createEngine: CreateEngine }> {
  // A native addon can be loaded by `require` but not by a plain `import()`. Other engines are
  // modules, and their path becomes a file URL because `import()` doesn't take a Windows path such
  // as C:\x.
  if (extname(path) === '.node') return createRequire(import.meta.url)(path);
  return import(pathToFileURL(path).href);
}

const dataFolder = process.env[DATA_VARIABLE] ?? '';
const cacheRoot = cacheRootIn(dataFolder);
listFolders(dataFolder);

runHost({
  parent,
  openingOf: (path) => openingOf(cacheRoot, path),
  async load(options) {
    const { createEngine } = await loadModule(options.nativePath);
    return (emit) =>
      createEngine(options, {
        emit,
        cacheFolder: cacheRoot,
        log: (line) => console.error(line),
        async save(path, content, options) {
          // The news goes out only after the save has succeeded. If it fails, the error goes back
          // to the engine and nobody is told of a saved file.
          await inOrder([path], ({ save }) => save(path, content, options));
          parent.postMessage({ t: 'saved', path });
        },
      });
  },
});
