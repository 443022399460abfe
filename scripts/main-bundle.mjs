// The main process in few files. What its modules find beside themselves, they still find beside their sources.
import { readdirSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { joinedTexts } from './pages/english-table.ts';
import { root } from './steps.mjs';

const engine = 'packages/tessik-engine/src';
/** Each file that a thread or a process of its own begins with is one too. */
const entries = {
  beginning: 'src/main/beginning/index.ts',
  index: 'src/main/index.ts',
  launcher: 'src/main/startup/launcher.ts',
  // The music engine's own process, and its threads on the way to the first sound.
  'music-host': 'src/main/music/host.ts',
  'music-engine': `${engine}/index.ts`,
  'music-player': `${engine}/sound/player/worker.ts`,
  'music-material': `${engine}/material/worker.ts`,
  'music-singer': `${engine}/singer/worker.ts`,
  'music-renderer': `${engine}/sound/render/worker.ts`,
  'music-analysis': `${engine}/analysis/worker.ts`,
  'music-encoder': `${engine}/delivery/encoder-worker.ts`,
  'music-capture': `${engine}/recording/capture/worker.ts`,
  'music-network-singer': `${engine}/singer/networks/program.ts`,
  'music-converter': `${engine}/voices/converter.ts`,
  'music-separator': `${engine}/separation/separator.ts`,
  'program-launcher': 'src/main/launcher/program.ts',
  'folder-watcher': 'src/main/watching/worker.ts',
  'sync-run': 'src/main/sync/run-worker.ts',
  'backup-archive': 'src/main/backup/archive-worker.ts',
  'lasting-index': 'src/main/semantic/lasting-worker.ts',
  'new-files': 'src/main/sync/new-files-worker.ts',
  'script-sandbox': 'src/main/agent/workflows/sandbox-worker.ts',
  'ad-filters': 'src/main/browser/filter-worker.ts',
  'lumivane-embed': 'src/main/semantic/helper/lumivane-embed.ts',
};

/** The same with a check of what the windows ask, which only tests have. */
const testEntries = { ...entries, checked: 'tests/harness/checked-main.ts' };

/** These are read at every start, or at the engine's, one of them in 700 files. All other packages stay what they are. */
const inside = ['nanoid', 'typebox', 'ws', 'yaml'];

const builtin = (name) => `process.getBuiltinModule("node:${name}")`;

/**
 * Lets `import.meta` name the source file, wherever the project's folder goes; bundles lie three folders below it. A file
 * that is an entry itself is named as it was built.
 */
const keepPlaces = {
  name: 'keep-places',
  enforce: 'pre',
  transform(code, id) {
    if (!code.includes('import.meta.') || id.includes('node_modules')) return null;
    const source = relative(root, id.split('?')[0]).replaceAll('\\', '/');
    const url = `new URL(${JSON.stringify(`../../../${source}`)}, import.meta.url).href`;
    const file = `${builtin('url')}.fileURLToPath(${url})`;
    const places = { url, filename: file, dirname: `${builtin('path')}.dirname(${file})` };
    const builtAs = (path) =>
      Object.keys(entries).find((entry) => join(root, entries[entry]) === join(dirname(id), path));
    return code.replace(
      /\bnew URL\('([^':]+)', import\.meta\.url\)|\bimport\.meta\.(url|filename|dirname)\b/g,
      (_, path, name) => {
        if (!path) return `(${places[name]})`;
        const entry = builtAs(path);
        if (!entry && path.endsWith('.ts'))
          this.error(`${source} starts ${path}, which needs an entry in main-bundle.mjs.`);
        return entry ? `new URL("./${entry}.js", import.meta.url)` : `new URL(${JSON.stringify(path)}, ${url})`;
      },
    );
  },
};

const joinEnglish = {
  name: 'join-english',
  renderChunk: (code, { facadeModuleId }) =>
    facadeModuleId?.endsWith('/core/src/i18n/en/index.ts')
      ? `export const english = ${joinedTexts(code, 'english')};\n`
      : null,
};

/** `kind` is `main` or `tests`, and names what comes of it. */
export async function bundleMain(kind, plugins, folder) {
  const { build } = await import('vite');
  const name = Date.now().toString(36);
  const outDir = join(folder, kind, name);
  const output = { entryFileNames: '[name].js', chunkFileNames: '[name]-[hash].js' };
  const input = Object.fromEntries(
    Object.entries(kind === 'tests' ? testEntries : entries).map(([entry, file]) => [entry, join(root, file)]),
  );
  await build({
    configFile: false,
    root,
    logLevel: 'warn',
    plugins: [keepPlaces, joinEnglish, ...plugins],
    ssr: { noExternal: inside },
    build: { ssr: true, outDir, target: 'node24', rolldownOptions: { input, output } },
  });
  const files = readdirSync(outDir).map((file) => [file, statSync(join(outDir, file)).size]);
  writeFileSync(join(folder, `${kind}.json`), JSON.stringify({ name, files: Object.fromEntries(files) }));
}
