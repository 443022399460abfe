/*
 * Finds the profiles of Chromium-based browsers that have bookmarks, adds Safari on a Mac, and
 * reads a chosen source as raw text. Everything is derived from the `Computer` passed in.
 * `readSource` runs `findSources` again and looks the id up there, so nothing is kept between
 * calls and an id reaches only files from that list.
 */
import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { BookmarkSource } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { readRegular } from '../regular-files/index.ts';

export interface Computer {
  platform: string;
  home: string;
  env: Record<string, string | undefined>;
}

type Source = BookmarkSource & { files: string[] };

const MAC = {
  Chrome: 'Google/Chrome',
  Edge: 'Microsoft Edge',
  Brave: 'BraveSoftware/Brave-Browser',
  Arc: 'Arc/User Data',
  Chromium: 'Chromium',
  Vivaldi: 'Vivaldi',
};
const WINDOWS = {
  Chrome: 'Google/Chrome/User Data',
  Edge: 'Microsoft/Edge/User Data',
  Brave: 'BraveSoftware/Brave-Browser/User Data',
  Vivaldi: 'Vivaldi/User Data',
};
const LINUX = {
  Chrome: 'google-chrome',
  Edge: 'microsoft-edge',
  Brave: 'BraveSoftware/Brave-Browser',
  Chromium: 'chromium',
  Vivaldi: 'vivaldi',
};
const NO_ACCESS = /not permitted|EPERM|EACCES|Permission|(couldn’t|could not) be opened/i;
const PRIVACY_SETTINGS = 'x-apple.systempreferences:com.apple.preference.security?Privacy_AllFiles';

const run = promisify(execFile);
const readText = async (file: string) => String(await readRegular(file));

/**
 * Any platform but macOS and Windows gets the Linux folders and then the Windows ones. The order
 * counts, since `findSources` keeps the first source of an id.
 */
function browserFolders({ platform, home, env }: Computer): [name: string, folder: string][] {
  const below = (root: string, folders: Record<string, string>) =>
    Object.entries(folders).map(([name, folder]): [string, string] => [name, join(root, folder)]);
  if (platform === 'darwin') return below(join(home, 'Library/Application Support'), MAC);
  // `||` rather than `??`, so that a variable set to nothing also falls back to the usual folder.
  const windows = below(env.LOCALAPPDATA || join(home, 'AppData/Local'), WINDOWS);
  return platform === 'win32' ? windows : [...below(env.XDG_CONFIG_HOME || join(home, '.config'), LINUX), ...windows];
}

async function profilesOf(browser: string, folder: string): Promise<Source[]> {
  // A browser that is not installed has no folder, which counts as having no profiles.
  const entries = await readdir(folder).catch(() => []);
  const profiles = entries
    .filter((name) => /^(Default|Profile \d+)$/.test(name))
    .map((name) => ({
      name,
      files: ['Bookmarks', 'AccountBookmarks'].map((file) => join(folder, name, file)).filter(existsSync),
    }))
    .filter(({ files }) => files.length > 0);
  // Needed only for display names: if it is missing or broken, the labels use the folder names.
  const state = await readText(join(folder, 'Local State'))
    .then(JSON.parse)
    .catch(() => null);
  return profiles.map(({ name, files }) => {
    // Two profiles give `Chrome · Me` and `Chrome · Profile 2`; a single one is just `Edge`.
    const label = profiles.length > 1 ? `${browser} · ${state?.profile?.info_cache?.[name]?.name || name}` : browser;
    return { id: `${browser}:${name}`, label, kind: 'chrome', files };
  });
}

export async function findSources(computer: Computer): Promise<Source[]> {
  const all = (await Promise.all(browserFolders(computer).map((browser) => profilesOf(...browser)))).flat();
  // On Linux `Chrome:Default` may turn up in both sets of folders. Ids must be unique, as
  // `readSource` finds only the first.
  const found = all.filter((source) => source === all.find(({ id }) => id === source.id));
  // Without Full Disk Access its file looks missing; only reading it tells.
  const files = [join(computer.home, 'Library/Safari/Bookmarks.plist')];
  return computer.platform === 'darwin' ? [...found, { id: 'Safari', label: 'Safari', kind: 'safari', files }] : found;
}

/**
 * Has `plutil` write XML to its output, leaving the file as it is. More than 64 MiB of it makes
 * the call fail.
 */
async function plistAsXml(file: string): Promise<string> {
  const converted = run('/usr/bin/plutil', ['-convert', 'xml1', '-o', '-', file], { maxBuffer: 64 * 2 ** 20 });
  // What the tool printed becomes the message, because `readSource` tells the causes apart by that
  // text.
  const { stdout } = await converted.catch(({ stderr, message }) => Promise.reject(new Error(stderr || message)));
  return stdout;
}

export async function readSource(computer: Computer, id: string) {
  const source = (await findSources(computer)).find((source) => source.id === id);
  if (!source) throw new Error(tx('没找到这个浏览器'));
  const { kind, label, files } = source;
  // `Promise.all` keeps the order of `files`, so local bookmarks come before those of the account.
  const texts = await Promise.all(files.map(kind === 'safari' ? plistAsXml : readText)).catch((error) => {
    if (kind === 'safari' && NO_ACCESS.test(error.message)) throw new Error('NO_ACCESS');
    throw /ENOENT|No such file/.test(error.message) ? new Error(tx('{label} 还没有书签', { label })) : error;
  });
  return { kind, texts };
}

export async function openPrivacySettings(): Promise<void> {
  if (process.platform === 'darwin') await run('/usr/bin/open', [PRIVACY_SETTINGS]);
}
