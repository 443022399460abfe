/*
 * Configures how Vite serves and bundles the renderer's pages. Before the configuration object is
 * built, the package version and a build time are read once and joined into a build label, which
 * `define` writes into the page code. Paths go through one helper, and output names through
 * another, so that both follow the same rules throughout.
 */
import { readFileSync } from 'node:fs';
import { parse } from 'node:path';
import { fileURLToPath } from 'node:url';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';
import { OLDEST } from './packages/runtime/src/browser/versions.ts';
import { appIcon } from './scripts/pages/app-icon.ts';
import { englishTexts } from './scripts/pages/english.ts';
import { fewFiles } from './scripts/pages/few-files.ts';
import { firstPaint } from './scripts/pages/first-paint.ts';
import { languagePacks } from './scripts/pages/language-packs.ts';
import { pdfAssets } from './scripts/pages/pdf-assets.ts';
import { phonePage } from './scripts/pages/phone-page.ts';
import { pagePolicy } from './scripts/pages/policy.ts';
import { sampleSets } from './scripts/pages/sample-sets.ts';
import { separateFeatures } from './scripts/pages/separate-features.ts';
import { touchStyles } from './scripts/pages/touch-styles.ts';

/**
 * Resolves against this module's own URL, so the result does not depend on the folder the command
 * is started from.
 */
const at = (path: string) => fileURLToPath(new URL(path, import.meta.url));
const { version } = JSON.parse(readFileSync(at('package.json'), 'utf8')) as { version: string };
const { SOURCE_DATE_EPOCH } = process.env;
/**
 * The variable counts seconds while `Date` takes milliseconds. Unset or empty means the current
 * time; text that is no number makes `toISOString` below throw, which stops the build.
 */
const time = SOURCE_DATE_EPOCH ? new Date(Number(SOURCE_DATE_EPOCH) * 1000) : new Date();
/**
 * UTC digits down to the minute: an epoch of 0 gives 1970-01-01T00:00:00.000Z, hence 197001010000.
 */
const minute = time.toISOString().replace(/\D/g, '').slice(0, 12);
/** The bundler adds the views that share the file. */
const shortName = (name: string) => name.replace(/~.*/, '');

/**
 * The output folder lies outside `root`, where Vite empties it only if `emptyOutDir` is set
 * explicitly. `define` inserts its value as source code, so the label needs the quotes from
 * `JSON.stringify`.
 */
export default defineConfig({
  root: at('src/renderer'),
  base: './',
  cacheDir: at('node_modules/.vite'),
  plugins: [
    react(),
    separateFeatures(),
    pagePolicy(),
    firstPaint(),
    englishTexts(),
    appIcon(),
    pdfAssets(),
    languagePacks(),
    sampleSets(),
    phonePage(),
  ],
  css: { postcss: { plugins: [touchStyles()] } },
  define: { 'import.meta.env.LUMIVANE_BUILD': JSON.stringify(`${version}+${minute}`) },
  server: { port: 5199, strictPort: true, host: '127.0.0.1', fs: { allow: [at('.')] } },
  build: {
    outDir: at('dist/pages'),
    emptyOutDir: true,
    target: [`chrome${OLDEST}`, 'safari18'],
    modulePreload: { polyfill: false },
    chunkSizeWarningLimit: 4000,
    license: { fileName: 'licences.md' },
    rolldownOptions: {
      // Borders between folders need their re-exports, and the hint would greet everybody at the first start.
      checks: { ineffectiveChunkOptimization: false },
      // What needs little of a folder, from the start, must not bring the whole one along: a phone's login all of the library.
      treeshake: {
        moduleSideEffects: [
          {
            test: /(?:agents\/chat(?:\/\w+)?|agents\/thread|library\/documents|kit\/platform)\/index\.ts$/,
            sideEffects: false,
          },
          { test: /core\/src\/(?:formats|i18n|remote)\/index\.ts$/, sideEffects: false },
        ],
      },
      output: {
        codeSplitting: { groups: fewFiles },
        chunkFileNames: ({ name }) => `assets/${shortName(name)}-[hash].js`,
        // `parse` drops folder and extension, as `[extname]` puts the extension back with its dot:
        // `fonts/a~b.woff2` becomes `assets/a-[hash].woff2`.
        assetFileNames: ({ names: [name = ''] }) => `assets/${shortName(parse(name).name)}-[hash][extname]`,
      },
      input: ['index.html', 'remote.html', 'widget-host.html', 'english.ts'].map((file) => at(`src/renderer/${file}`)),
    },
  },
});
