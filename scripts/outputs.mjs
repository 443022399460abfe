import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { basename, isAbsolute, join, relative } from 'node:path';
import { OLDEST } from '../packages/runtime/src/browser/versions.ts';
import { buildStaged, holdFolder, pruneReplaced, pruneUnheld, replacedIn, withLock } from './staging.mjs';
import { root } from './steps.mjs';

const dist = join(root, 'dist');
const filesIn = (folder) => readdirSync(join(root, folder)).map((name) => join(folder, name));
/** With the folders below it, which change when a file comes or goes. */
const treeOf = (folder) => readdirSync(join(root, folder), { recursive: true }).map((name) => join(folder, name));

/** A script that is put into pages as one piece of text. */
const injected = (name, entry, rolldownOptions) => ({
  file: `${name}.js`,
  settings: [],
  async make(plugins, outDir) {
    const { build } = await import('vite');
    const lib = {
      entry: join(root, entry),
      formats: ['iife'],
      name: name.replace('-', '_'),
      fileName: () => `${name}.js`,
    };
    await build({
      configFile: false,
      root,
      logLevel: 'warn',
      plugins,
      build: { outDir, emptyOutDir: false, target: `chrome${OLDEST}`, lib, rolldownOptions },
    });
  },
});

const mainProcess = (kind) => ({
  file: `${kind}.json`,
  settings: [
    'scripts/main-bundle.mjs',
    'scripts/pages/english-table.ts',
    'package.json',
    ...filesIn('packages').map((folder) => `${folder}/package.json`),
  ],
  isWhole() {
    const { folder, files } = builtMain(kind);
    return files.every(([file, size]) => statSync(join(folder, file)).size === size);
  },
  make: async (plugins, folder) => (await import('./main-bundle.mjs')).bundleMain(kind, plugins, folder),
  prune: () => pruneUnheld(join(dist, kind), builtMain(kind).folder),
});

/** Nobody else needs it. */
const forTests = 'main process for tests';

// Vite loads only when there is something to build, since every start comes through here.
const outputs = {
  pages: {
    file: 'pages/index.html',
    // Listed for a build only, not at every start.
    get settings() {
      const folders = ['scripts/pages', 'scripts/samples', 'samples', 'packages/core/src/i18n/packs'];
      return ['vite.config.ts', 'src/renderer/icon.svg', ...folders, ...folders.flatMap(treeOf)];
    },
    async make(plugins, folder) {
      const { build } = await import('vite');
      const output = { outDir: join(folder, 'pages') };
      await build({ configFile: join(root, 'vite.config.ts'), logLevel: 'warn', plugins, build: output });
    },
  },
  'bridge script': injected('bridge', 'src/bridge/desktop.ts'),
  'script for web pages': injected('page-script', 'packages/ui/src/browser/page-script/main.ts', {
    // Or every frame would get the tables that stand behind the same indexes.
    treeshake: { moduleSideEffects: false },
  }),
  // Pi lends it the model-access library. It has no dictionary, and so its own two translation functions.
  'tiered compaction for Pi': {
    file: 'pi-tiered.js',
    settings: [],
    async make(plugins, outDir) {
      const { build } = await import('vite');
      const rolldownOptions = { external: ['@earendil-works/pi-ai'], output: { entryFileNames: 'pi-tiered.js' } };
      await build({
        configFile: false,
        root,
        logLevel: 'warn',
        plugins,
        resolve: { alias: { '@lumivane/core/i18n': join(root, 'native/pi/texts.ts') } },
        build: { ssr: 'native/pi/tiered.ts', outDir, emptyOutDir: false, target: 'node24', rolldownOptions },
      });
    },
  },
  // As CommonJS it starts fastest, and a script may call it hundreds of times.
  command: {
    file: 'cli/index.cjs',
    settings: [],
    async make(plugins, folder) {
      const { build } = await import('vite');
      const output = { format: 'cjs', entryFileNames: '[name].cjs', chunkFileNames: '[name].cjs' };
      await build({
        configFile: false,
        root,
        logLevel: 'warn',
        plugins,
        build: { ssr: 'src/cli/index.ts', outDir: join(folder, 'cli'), target: 'node24', rolldownOptions: { output } },
      });
    },
  },
  // From it the application starts faster than from its sources, which every change makes it run from once more.
  'main process': mainProcess('main'),
  [forTests]: mainProcess('tests'),
  contract: {
    file: 'contract.json',
    settings: ['scripts/contract.mjs'],
    async make(_, folder, files) {
      const { makeContract } = await import('./contract.mjs');
      const { contract, sources } = makeContract();
      for (const source of sources) files.add(source);
      mkdirSync(folder, { recursive: true });
      writeFileSync(join(folder, 'contract.json'), JSON.stringify(contract));
    },
  },
};

const namesForUsers = Object.keys(outputs).filter((name) => name !== forTests);

/** Notes every source file that a build reads. */
const noteSources = (files) => ({
  name: 'note-sources',
  buildEnd() {
    for (const id of this.getModuleIds()) {
      const file = id.split('?')[0];
      const path = isAbsolute(file) ? relative(root, file) : '..';
      if (!path.startsWith('..') && !path.includes('node_modules')) files.add(path);
    }
  },
});

// Every start looks at thousands of files; joining their paths would take longer than the looks.
const infoOf = (file) => statSync(root + file, { throwIfNoEntry: false });
function stateOf(file) {
  const info = infoOf(file);
  return `${info?.size} ${info?.mtimeMs}`;
}
const savedSince = (file, time) => (infoOf(file)?.mtimeMs ?? time) >= time;

const stampOf = ({ file }) => join(dist, `.${file.replace('/', '-')}.sources`);

/** Whether an output stands whole and no file has changed that it was made from. Most files belong to several outputs. */
function isCurrent(output, known) {
  const stamp = stampOf(output);
  if (!existsSync(join(dist, output.file)) || !existsSync(stamp)) return false;
  try {
    const sources = JSON.parse(readFileSync(stamp, 'utf8'));
    const isSame = ([source, state]) => {
      if (!known.has(source)) known.set(source, stateOf(source));
      return known.get(source) === state;
    };
    return Object.entries(sources).every(isSame) && output.isWhole?.() !== false;
  } catch {
    // A crash can leave half a file.
    return false;
  }
}

/** The main process as it was built last. */
function builtMain(kind = 'main') {
  const { name, files } = JSON.parse(readFileSync(join(dist, `${kind}.json`), 'utf8'));
  return { folder: join(dist, kind, name), files: Object.entries(files) };
}

/** Copies what the application loads, without what former builds have left. */
export const copyOutputs = (to) =>
  withLock(join(dist, '.lock'), () => {
    const { folder, files } = builtMain();
    for (const [file] of files) cpSync(join(folder, file), join(to, 'main', 'app', file));
    const pages = join(dist, 'pages');
    const replaced = replacedIn(pages);
    const isNew = (path) => !basename(path).startsWith('.') && !(relative(pages, path) in replaced);
    for (const name of namesForUsers.filter((name) => name !== 'main process')) {
      const [place] = outputs[name].file.split('/');
      cpSync(join(dist, place), join(to, place), { recursive: true, filter: isNew });
    }
  });

/** The folder of the main process that tests run, which stays as long as this process. */
export const holdTestMain = () =>
  withLock(join(dist, '.lock'), () => {
    const { folder } = builtMain('tests');
    holdFolder(folder);
    return folder;
  });

/** The states of files that a start has looked at, for its look at the other outputs a moment later. */
let justSeen = new Map();

/** The folder of the main process as it was built last, held for this process; undefined when there is none. */
export function lastMain() {
  try {
    const { folder } = builtMain();
    holdFolder(folder);
    return folder;
  } catch {
    // Another build has just removed it, or the disk is full.
    return undefined;
  }
}

/** Whether another version may have come since the built main process was found current: most change its sources. */
export function mayBeUpdated() {
  const seen = infoOf('dist/main.json')?.mtimeMs;
  return ['package.json', '.git/logs/HEAD'].some((file) => infoOf(file)?.ctimeMs > seen);
}

/** The folder of the built main process; undefined when it is damaged or older than its sources. */
export function currentMain() {
  if (!isCurrent(outputs['main process'], justSeen)) return undefined;
  try {
    const now = new Date();
    utimesSync(join(dist, 'main.json'), now, now);
  } catch {}
  return builtMain().folder;
}

/** Not needed for a start: an application that runs from its sources has them built beside itself. */
const forLater = ['main process', 'contract'];

/** Whether what phones need is up to date. */
export const isContractCurrent = () => isCurrent(outputs.contract, new Map());

/** Builds what windows need, and keeps it for those of this process. */
export async function prepareStart() {
  await buildOutputs({ names: namesForUsers.filter((name) => !forLater.includes(name)) });
  try {
    holdFolder(join(dist, 'pages'));
  } catch {
    // On a full disk they stay for half an hour all the same.
  }
}

/** Builds what the application loads at run time, or the named outputs only, as far as it is out of date. */
export async function buildOutputs({ names = namesForUsers, force = false } = {}) {
  mkdirSync(dist, { recursive: true });
  await withLock(join(dist, '.lock'), () => buildOutdated(names, force));
}

async function buildOutdated(names, force) {
  const known = justSeen;
  justSeen = new Map();
  for (const name of names) {
    const stamp = stampOf(outputs[name]);
    if (!force && isCurrent(outputs[name], known)) continue;
    const { settings, make } = outputs[name];
    console.log(`Building the ${name}…`);
    const before = Date.now();
    const files = new Set();
    rmSync(stamp, { force: true });
    const made = await buildStaged(dist, (folder) => make([noteSources(files)], folder, files));
    if (name === 'pages') pruneReplaced(join(dist, 'pages'), made);
    outputs[name].prune?.();
    const sources = ['package-lock.json', 'scripts/outputs.mjs', ...settings, ...files];
    // A file saved while the build ran may have been read before: it counts as changed.
    const states = sources.map((source) => [source, savedSince(source, before) ? 'changed' : stateOf(source)]);
    writeFileSync(stamp, JSON.stringify(Object.fromEntries(states)));
    known.clear();
  }
}
