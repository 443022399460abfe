import { isRecord, parseJson, SET_FILE } from '@lumivane/core/formats';
import { getLang, tx } from '@lumivane/core/i18n';
import { joinPath, type Vault } from '@lumivane/core/library';
import { useAppStore } from '../../../frame/app/index.ts';
import { preference } from '../../../kit/preferences/index.ts';

/** Address of the folder with the sample sets, ending in a slash. While it is empty there is nothing to download. */
export const sampleSite = preference('sample-sets-site', '');

type Files = Map<string, Uint8Array>;

async function fetchBytes(name: string): Promise<Uint8Array<ArrayBuffer>> {
  const reply = await fetch(new URL(name, sampleSite.get()), { cache: 'no-store' }).catch(() => {
    throw new Error(tx('下载示例集合需要联网'));
  });
  if (!reply.ok) throw new Error(tx('下载示例集合失败（{code}）', { code: reply.status }));
  return reply.bytes();
}

async function fetchArchive(name: string): Promise<Files> {
  const { unzipSync } = await import('fflate');
  return new Map(Object.entries(unzipSync(await fetchBytes(name))));
}

const textOf = (bytes: Uint8Array | undefined): string => new TextDecoder().decode(bytes);

interface Listed {
  key: string;
  langs: string[];
}

function readIndex(text: string): Listed[] {
  const index = parseJson(text);
  const sets = isRecord(index) && Array.isArray(index.sets) ? index.sets : [];
  return sets
    .filter(isRecord)
    .flatMap(({ key, langs }) =>
      typeof key === 'string' ? [{ key, langs: Array.isArray(langs) ? langs.map(String) : [] }] : [],
    );
}

/** One set's files in the interface's language, with those that all languages share. */
async function fetchSet({ key, langs }: Listed): Promise<Files> {
  const lang = langs.includes(getLang()) ? getLang() : 'en';
  const files = await fetchArchive(`${key}/${lang}.zip`);
  const shared = parseJson(textOf(files.get('.common.json')));
  files.delete('.common.json');
  if (!isRecord(shared)) return files;
  const common = await fetchArchive(`${key}/common.zip`);
  for (const [entry, target] of Object.entries(shared)) {
    const bytes = common.get(entry);
    if (bytes && typeof target === 'string') files.set(target, bytes);
  }
  return files;
}

/** Whether a path stays inside the folder that it is joined to. */
const staysInside = (path: string): boolean =>
  !/^[\\/]|\\|^[a-z]:/i.test(path) && !path.split('/').some((part) => part === '..' || part === '.');

const clean = (name: string): string =>
  name
    .trim()
    .replace(/[\\/:*?"<>|]/g, '-')
    .replace(/^\.+/, (dots) => '-'.repeat(dots.length));

const isText = (path: string): boolean => !/^(?:sources|assets)\//.test(path) && /\.(?:json|md)$/i.test(path);
const namesTheSet = (path: string): boolean => path === SET_FILE || path.startsWith('practice/items/');

/** Writes a set's files under a free name and takes the set in; gives its id. */
export async function addSampleSet(vault: Vault, files: Files): Promise<string> {
  const meta = parseJson(textOf(files.get(SET_FILE)));
  const name = isRecord(meta) && typeof meta.name === 'string' ? meta.name : '';
  const stem = clean(name) || tx('未命名集合');
  const folded = (other: string) => other.normalize('NFC').toLowerCase();
  const there = (await vault.fs.list('')).map((entry) => entry.name);
  const taken = new Set([...vault.sets.keys(), ...there].map(folded));
  let id = stem;
  for (let count = 2; taken.has(folded(id)); count++) id = `${stem} ${count}`;

  const entries = [...files].filter(([path]) => path !== '' && !path.endsWith('/') && staysInside(path));
  // The set file comes last: until then no window takes the folder for a set.
  entries.sort(([a], [b]) => Number(a === SET_FILE) - Number(b === SET_FILE));
  const write = (path: string, bytes: Uint8Array) => {
    const target = joinPath(id, path);
    if (!isText(path)) return vault.fs.writeBinary(target, bytes);
    const text = textOf(bytes);
    return vault.fs.writeText(
      target,
      name && id !== name && namesTheSet(path) ? text.replaceAll(name, () => id) : text,
    );
  };
  try {
    for (const [path, bytes] of entries) await write(path, bytes);
  } catch (error) {
    // Nobody would see what is there by now, and a full disk would stay full.
    await vault.fs.remove(id).catch(() => {});
    throw error;
  }
  return (await vault.importSet(id)).id;
}

/** Adds the sample sets of the download site; gives their ids. `progress` hears how many of them are done. */
export async function downloadSampleSets(progress: (done: number, total: number) => void): Promise<string[]> {
  const { vault } = useAppStore.getState();
  if (!vault) throw new Error(tx('还没打开书库'));
  const listed = readIndex(textOf(await fetchBytes('index.json')));
  progress(0, listed.length);
  const added: string[] = [];
  for (const set of listed) {
    added.push(await addSampleSet(vault, await fetchSet(set)));
    progress(added.length, listed.length);
  }
  return added;
}
