/*
 * Starts the runtime inside the test process on a folder with two tiny pages and a bridge script
 * built by Vite. Afterwards a test can wait for a window to load and evaluate expressions in its
 * page.
 */
import { existsSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { type AppWindow, setFolder, startRuntime } from '@lumivane/runtime';
import { build } from 'vite';
import type { Page } from '../../packages/runtime/src/windows/page.ts';

/** Starts the runtime in this very process, off-screen, with one small page in place of the application's. */
export async function startSmallApplication(html: string, userData?: string) {
  const folder = userData ?? mkdtempSync(join(tmpdir(), 'runtime-'));
  const pages = join(folder, 'pages');
  mkdirSync(pages, { recursive: true });
  writeFileSync(join(pages, 'index.html'), `<!doctype html><meta charset="utf-8"><title>Small</title>${html}`);
  writeFileSync(join(pages, 'widget-host.html'), '<script>parent.postMessage("widget", "*")</script>');
  const bridge = join(folder, 'bridge.js');
  // A second start with the same folder rewrites the pages but reuses the bridge built before.
  if (!existsSync(bridge)) await buildBridge(folder);
  process.env.KQ_WINDOW_QUIET ??= '1';
  // The folder is set before the start, so that the runtime begins with it.
  setFolder('userData', folder);
  await startRuntime({ pages: { folder: pages }, bridge });
  return { folder };
}

/**
 * The output goes into the folder that already holds the pages and user data, so it must not be
 * emptied. The fixed file name is the one looked for before building.
 */
const buildBridge = (folder: string) =>
  build({
    configFile: false,
    logLevel: 'error',
    build: {
      lib: { entry: fileURLToPath(new URL('runtime-bridge.ts', import.meta.url)), formats: ['iife'], name: 'bridge' },
      rolldownOptions: { output: { entryFileNames: 'bridge.js' } },
      outDir: folder,
      emptyOutDir: false,
      minify: false,
    },
  });

export const loaded = (window: AppWindow): Promise<void> =>
  new Promise((resolve) => {
    // Resolves at the first load after this call, then stops listening; later loads do not count.
    const stop = window.on('loaded', () => {
      stop();
      resolve();
    });
  });

/** The value of an expression in the window's page. */
export async function inPage<T>(window: AppWindow, expression: string): Promise<T> {
  // The cast reaches a promise that the public window type does not declare.
  const page = await (window as AppWindow & { page: Promise<Page> }).page;
  return (await page.evaluate(expression)) as T;
}
