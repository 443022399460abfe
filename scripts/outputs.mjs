import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'vite';
import { preparePhonePage } from './pages/phone-page.ts';
import { root } from './steps.mjs';

const dist = join(root, 'dist');
const shared = ['package-lock.json', 'scripts/outputs.mjs'];

/** The program files that the application loads at run time, and what each is made from. */
const outputs = {
  pages: {
    file: 'pages/index.html',
    sources: ['packages/core/src', 'packages/runtime/src/page', 'packages/ui/src', 'src/bridge', 'src/renderer'],
    settings: ['vite.config.ts', 'scripts/pages'],
    async make() {
      await build({ configFile: join(root, 'vite.config.ts'), logLevel: 'warn' });
      await preparePhonePage(join(dist, 'pages'));
    },
  },
  'bridge script': {
    file: 'bridge.js',
    sources: [
      'packages/core/src/capabilities',
      'packages/core/src/channels',
      'packages/runtime/src/page',
      'src/bridge',
    ],
    settings: [],
    make: () =>
      build({
        configFile: false,
        root,
        logLevel: 'warn',
        build: {
          outDir: dist,
          emptyOutDir: false,
          target: 'chrome140',
          lib: {
            entry: join(root, 'src/bridge/desktop.ts'),
            formats: ['iife'],
            name: 'bridge',
            fileName: () => 'bridge.js',
          },
        },
      }),
  },
};

const isTest = (name) => /\.test\.tsx?$/.test(name);

function* filesOf(path) {
  if (statSync(path).isFile()) yield path;
  else
    for (const entry of readdirSync(path, { recursive: true, withFileTypes: true }))
      if (entry.isFile() && !isTest(entry.name)) yield join(entry.parentPath, entry.name);
}

/** Changes with every edit of the given files and folders. */
function fingerprint(paths) {
  const hash = createHash('sha256');
  for (const file of paths.flatMap((path) => [...filesOf(join(root, path))]).sort()) {
    const { size, mtimeMs } = statSync(file);
    hash.update(`${file}\0${size}\0${mtimeMs}\n`);
  }
  return hash.digest('hex');
}

/** Builds the named outputs (all of them when none is named) as far as their sources have changed since. */
export async function buildOutputs({ names = Object.keys(outputs), force = false } = {}) {
  mkdirSync(dist, { recursive: true });
  for (const name of names) {
    const { file, sources, settings, make } = outputs[name];
    const stamp = join(dist, `.${name.replace(' ', '-')}.stamp`);
    const current = fingerprint([...sources, ...settings, ...shared]);
    const built = existsSync(join(dist, file)) && existsSync(stamp) ? readFileSync(stamp, 'utf8') : '';
    if (built === current && !force) continue;
    console.log(`Building the ${name}…`);
    await make();
    writeFileSync(stamp, current);
  }
}
