/*
 * Answers what the windows ask about updates: the running version, a check, an installation and
 * the page to open. An installation takes the first way that fits: a clone of the sources updates
 * itself and starts anew, an application already replaced on the disk restarts, and otherwise an
 * installer is downloaded and started. Calls that come while one installs share its promise.
 * Packaged applications also poll their own manifest, to send the windows a check when it names
 * another version.
 */
import { watchFile } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { UpdateInfo } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { type AppWindow, getFolder, isPackaged, openOutside, quit, relaunch } from '@lumivane/runtime';
import { mayRestart } from '../background/index.ts';
import { handle, sendTo } from '../channels/index.ts';
import { registerLooks } from '../looks/index.ts';
import { restart } from '../quitting/index.ts';
import { homepage, installedVersion, manifestAddress, version } from '../release/index.ts';
import { realWindows } from '../window-list/index.ts';
import { cloneFolder, createCloneUpdates } from './clone.ts';
import { createDownloads, type Progress } from './download.ts';
import { install as installFile } from './install.ts';
import { fetchManifest, fetchUpdate, platformKey, updateInfo } from './manifest.ts';
import { bundleOf, isReplaceable } from './replace-bundle.ts';

export { downloadTarget } from './download.ts';

const LOOK_EVERY = 60_000;

export function baseAddress(): string {
  // The environment goes before the homepage, and an empty value counts as none. The last part of
  // a homepage without a closing slash is dropped: /app gives /download/, but /app/ gives
  // /app/download/.
  const base = process.env.KQ_UPDATE_URL || (homepage && new URL('download/', homepage).href);
  if (!base) throw new Error(tx('这个版本没有可以检查更新的网站'));
  return base;
}

/** Whether the application can put a newer one into its own place. */
async function canReplaceItself(): Promise<boolean> {
  if (!isPackaged()) return false;
  if (process.platform === 'win32') return !process.env.PORTABLE_EXECUTABLE_FILE;
  // On systems other than Windows and macOS the answer is false, so a newer release is shown there
  // without an offer to install it.
  return process.platform === 'darwin' && isReplaceable(bundleOf(process.execPath));
}

export async function checkUpdate(language?: string): Promise<UpdateInfo> {
  const installed = installedVersion();
  // Another version on the disk means that a restart is enough, so no site is asked.
  if (installed !== version)
    return { current: version, latest: installed, newer: true, canInstall: true, installed: true };
  const latest = await fetchManifest(baseAddress(), version, platformKey());
  return updateInfo(latest, { running: version, key: platformKey(), language, canInstall: await canReplaceItself() });
}

export const download = createDownloads({
  folder: join(getFolder('temp'), 'lumivane-update'),
  key: platformKey(),
  // Unlike the check, this takes fetchUpdate, which refuses a signed release that isn't newer. As
  // functions, this and the base run when a download asks, so a missing site throws then and not
  // while the module loads.
  manifest: () => fetchUpdate(baseAddress(), version, platformKey()),
  base: baseAddress,
});

export const install = (file: string): Promise<void> =>
  installFile(file, { platform: process.platform, executable: process.execPath, quit });

/** For an application without a download site, which people run from its sources. */
function cloneUpdates() {
  const folder = process.env.KQ_UPDATE_URL || homepage || isPackaged() ? undefined : cloneFolder();
  return folder === undefined ? undefined : { folder, ...createCloneUpdates(folder, version) };
}

/** The next start goes by way of npm's own task, which also fetches packages that the new version needs. */
function restartFrom(folder: string): void {
  // It must outlive this process.
  delete process.env.npm_lifecycle_event;
  process.argv = [process.execPath, join(folder, 'scripts', 'run.mjs'), 'start'];
  relaunch();
  quit();
}

let installing: Promise<void> | null = null;

/** One installation at a time: whoever asks meanwhile waits for the same one. */
function installOnce(window: AppWindow | null, commit: string | undefined, report: Progress): Promise<void> {
  const update = async () => {
    const clone = cloneUpdates();
    // A clone is never settled by a restart alone; it goes on to its own install below.
    if (!clone && installedVersion() !== version) {
      if (!(await mayRestart(window))) throw new Error(tx('重新启动会停下没做完的事'));
      // The request is answered before the application quits.
      return void setTimeout(restart, 300);
    }
    if (!clone) return install(await download(report));
    await clone.install(commit);
    restartFrom(clone.folder);
  };
  // The assignment comes before the callback can run, since finally calls back later. Clearing
  // after a failure too lets the next request try again. A second caller's commit and progress
  // callback go unused while the first installation runs.
  installing ??= update().finally(() => {
    installing = null;
  });
  return installing;
}

/** A package manager replaces the application without a word to it. */
function tellWhenReplaced(): void {
  const manifest = fileURLToPath(manifestAddress);
  watchFile(manifest, { persistent: false, interval: LOOK_EVERY }, () => {
    // A change to the file need not be a new version, so the versions are compared before any
    // window hears of it.
    if (installedVersion() !== version)
      for (const window of realWindows()) sendTo(window, 'menu:command', 'check-update');
  });
}

export function registerUpdates(): void {
  registerLooks();
  if (isPackaged()) tellWhenReplaced();
  handle('update:version', () => version);
  // Without a clone the left side is undefined, and the site is asked instead.
  handle('update:check', (_, language) => cloneUpdates()?.check() ?? checkUpdate(language));
  handle('update:install', ({ window }, commit) =>
    installOnce(window, commit, (received, total) => {
      if (window) sendTo(window, 'update:progress', received, total);
    }),
  );
  // The clone's page comes first, then the homepage. With neither, the folder above the downloads
  // is opened: /app/download/ leads to /app/#download.
  handle('update:page', async () =>
    openOutside((await cloneUpdates()?.page()) ?? new URL('#download', homepage ?? new URL('..', baseAddress())).href),
  );
}
