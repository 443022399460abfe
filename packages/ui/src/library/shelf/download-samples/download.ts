import { isRecord, parseJson, SET_FILE } from '@lumivane/core/formats';
import { getLang, tx } from '@lumivane/core/i18n';
import { joinPath, type Vault } from '@lumivane/core/library';
import { useAppStore } from '../../../frame/app/index.ts';
import { downloadAddress } from '../../../kit/download-site/index.ts';

type Files = Map<string, Uint8Array>;

async function fetchBytes(name: string): Promise<Uint8Array<ArrayBuffer>> {
  const reply = await fetch(downloadAddress(`samples/${name}`), { cache: 'no-store' }).catch(() => {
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

/** Folders in which sets are being written. No window takes one for a set, and by its ending no sync takes it along. */
const BEGUN = /^\.adding-(\d+)\.partial$/;
/** Milliseconds after which nobody writes in such a folder any more. */
const ABANDONED = 10 * 60_000;

const folded = (name: string): string => name.normalize('NFC').toLowerCase();

async function takenNames(vault: Vault): Promise<Set<string>> {
  const there = (await vault.fs.list('')).map(({ name }) => name);
  return new Set([...vault.sets.keys(), ...there].map(folded));
}

/** Writes a set's files under a free name and takes the set in; gives its id. */
async function addSampleSet(vault: Vault, files: Files): Promise<string> {
  const meta = parseJson(textOf(files.get(SET_FILE)));
  const textIn = (field: string) => (isRecord(meta) && typeof meta[field] === 'string' ? meta[field] : '');
  const name = textIn('name');
  const made = textIn('created');
  const added = new Date().toISOString();
  const stem = clean(name) || tx('未命名集合');
  const taken = await takenNames(vault);
  let id = stem;
  for (let count = 2; taken.has(folded(id)); count++) id = `${stem} ${count}`;

  const begun = `.adding-${Date.now()}.partial`;
  const entries = [...files].filter(([path]) => path !== '' && !path.endsWith('/') && staysInside(path));
  entries.sort(([a], [b]) => Number(a === SET_FILE) - Number(b === SET_FILE));
  const write = (path: string, bytes: Uint8Array) => {
    const target = joinPath(begun, path);
    if (!isText(path)) return vault.fs.writeBinary(target, bytes);
    // All that came with it was made today as well.
    const text = made ? textOf(bytes).replaceAll(made, added) : textOf(bytes);
    const isRenamed = name !== '' && id !== name && namesTheSet(path);
    return vault.fs.writeText(target, isRenamed ? text.replaceAll(name, () => id) : text);
  };
  try {
    for (const [path, bytes] of entries) await write(path, bytes);
    // Another window may have taken the name meanwhile.
    if ((await takenNames(vault)).has(folded(id))) {
      await vault.fs.remove(begun);
      return addSampleSet(vault, files);
    }
    await vault.fs.rename(begun, id);
  } catch (error) {
    // Nobody would see what is there by now, and a full disk would stay full.
    await vault.fs.remove(begun).catch(() => {});
    throw error;
  }
  return (await vault.importSet(id)).id;
}

async function removeAbandoned({ fs }: Vault): Promise<void> {
  for (const { name } of await fs.list('')) {
    const begun = BEGUN.exec(name)?.[1];
    if (begun && Number(begun) < Date.now() - ABANDONED) await fs.remove(name).catch(() => {});
  }
}

/** Adds the sample sets of the download site; gives their ids. `progress` hears how many of them are done. */
export async function downloadSampleSets(progress: (done: number, total: number) => void): Promise<string[]> {
  const { vault } = useAppStore.getState();
  if (!vault) throw new Error(tx('还没打开书库'));
  const listed = readIndex(textOf(await fetchBytes('index.json')));
  progress(0, listed.length);
  await removeAbandoned(vault);
  const added: string[] = [];
  for (const set of listed) {
    added.push(await addSampleSet(vault, await fetchSet(set)));
    progress(added.length, listed.length);
  }
  return added;
}
