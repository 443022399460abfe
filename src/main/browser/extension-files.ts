/*
 * Describes an installed extension from its folder and puts new versions in place. `unpackTo`
 * writes a package into a folder beside the present one, adding the shim to scripts on the way,
 * and swaps the two by renaming. `patchScripts` does the same for scripts already on disk that
 * lack the shim, and `infoOf` gathers name, icon and pages from the manifest.
 */
import { mkdir, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import type { ExtensionInfo } from '@lumivane/core/channels';
import { isRecord, parseJson } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import type { Unzipped } from 'fflate';
import { readRegular } from '../regular-files/index.ts';
import { saveFile } from '../save/index.ts';

/**
 * Begins a script that has the shim, which is how `patchScripts` avoids adding it twice. With
 * another mark here, scripts patched earlier would get a second shim.
 */
const SHIM_MARK = '/* lumivane-shim */';

/** Keeps an extension's settings on this computer, and stands in for what has no place in our windows. */
const SHIM = `${SHIM_MARK};(() => { const api = globalThis.chrome; if (!api) return; const done = () => Promise.resolve();
try { if (api.storage && api.storage.local) Object.defineProperty(api.storage, 'sync', { configurable: true, enumerable: true, get: () => api.storage.local }); } catch {}
try { if (!api.contextMenus) api.contextMenus = { create: () => 0, update: done, remove: done, removeAll: (then) => { if (then) then(); return done(); }, onClicked: { addListener() {}, removeListener() {}, hasListener: () => false } }; } catch {}
try { if (!api.sidePanel) api.sidePanel = { setPanelBehavior: done, setOptions: done, open: done, getOptions: () => Promise.resolve({}) }; } catch {} })();
`;

// biome-ignore lint/suspicious/noExplicitAny: a manifest holds whatever its author wrote.
async function readJson(path: string): Promise<Record<string, any> | undefined> {
  // An unreadable file counts as empty text. The byte order mark goes first because JSON has no
  // place for it.
  const json = parseJson(String(await readRegular(path).catch(() => '')).replace(/^\uFEFF/, ''));
  return isRecord(json) ? json : undefined;
}

async function readName(dir: string, name: string, defaultLocale = 'en'): Promise<string> {
  // `__MSG_appName__` gives the key `appname`, compared without regard to case. A plain name gives
  // no key, skips the loop and is returned as it is.
  const key = /^__MSG_(.+)__$/.exec(name)?.[1]?.toLowerCase();
  for (const locale of key ? ['zh_CN', String(defaultLocale), 'en'] : []) {
    const messages = (await readJson(join(dir, '_locales', locale, 'messages.json'))) ?? {};
    const message = Object.entries(messages).find(([name]) => name.toLowerCase() === key)?.[1]?.message;
    if (message) return String(message);
  }
  return name;
}

export async function infoOf(id: string, dir: string, enabled: boolean, error?: string): Promise<ExtensionInfo> {
  const manifest = await readJson(join(dir, 'manifest.json'));
  // An extension whose manifest is gone still gets an entry, under its id and with an error.
  if (!manifest) return { id, name: id, version: '', enabled, error: error ?? tx('读不到 manifest.json') };
  const { icons, action = manifest.browser_action } = manifest;
  // With icons for 16 and 128 only, the one for 128 is taken; the first listed is the last resort.
  const iconFile = icons?.[48] ?? icons?.[32] ?? icons?.[128] ?? Object.values(icons ?? {})[0];
  const icon =
    typeof iconFile === 'string' &&
    !iconFile.includes('..') &&
    (await readRegular(join(dir, iconFile)).catch(() => null));
  return {
    ...{ id, enabled, error, version: String(manifest.version ?? '') },
    name: (await readName(dir, String(manifest.name ?? ''), manifest.default_locale)) || id,
    icon: icon ? `data:image/png;base64,${Buffer.from(icon).toString('base64')}` : undefined,
    popup: action?.default_popup,
    options: manifest.options_ui?.page ?? manifest.options_page,
  };
}

/** What is installed stays until the new version lies whole beside it. */
export async function unpackTo(zip: Uint8Array, dir: string): Promise<void> {
  const { unzip } = await import('fflate');
  const entries = await promisify<Uint8Array, Unzipped>(unzip)(zip);
  const [fresh, old] = [`${dir}.new`, `${dir}.old`];
  const clear = () => Promise.all([fresh, old].map((folder) => rm(folder, { recursive: true, force: true })));
  // Leftovers of an interrupted run would otherwise mix with the new files, or stand in the way of
  // the renaming.
  await clear();
  try {
    for (const [name, bytes] of Object.entries(entries)) {
      // Folders are made as their files need them, and a name with `..` could lead out of the
      // target.
      if (name.endsWith('/') || name.includes('..') || name.startsWith('_metadata/')) continue;
      await mkdir(dirname(join(fresh, name)), { recursive: true });
      await writeFile(join(fresh, name), name.endsWith('.js') ? Buffer.concat([Buffer.from(SHIM), bytes]) : bytes);
    }
    // Checked before the installed version is touched, so a package without a readable manifest
    // changes nothing.
    if (!(await readJson(join(fresh, 'manifest.json')))) throw new Error(tx('读不到 manifest.json'));
    // Fails on a first installation, when there is nothing to move aside.
    await rename(dir, old).catch(() => {});
    await rename(fresh, dir).catch(async (error) => {
      // Puts the previous version back if the new one could not take its place.
      await rename(old, dir).catch(() => {});
      throw error;
    });
  } finally {
    await clear();
  }
}

export async function patchScripts(dir: string): Promise<void> {
  for (const entry of await readdir(dir, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile() || !entry.name.endsWith('.js')) continue;
    const file = join(entry.parentPath, entry.name);
    const bytes = await readFile(file);
    // The mark is plain ASCII, so its length in characters is also its length in bytes.
    if (bytes.toString('utf8', 0, SHIM_MARK.length) !== SHIM_MARK)
      await saveFile(file, Buffer.concat([Buffer.from(SHIM), bytes]));
  }
}
