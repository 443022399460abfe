import { createHash } from 'node:crypto';
import { type Dirent, readdirSync, statSync } from 'node:fs';
import { open, readdir } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import { pitchOfName } from '@lumivane/core/music';
import { decodeText } from '@lumivane/core/text';
import type { VoiceAbout } from '../about.ts';

/** One sound of a recorded voice: where it lies in which file, in milliseconds. */
export interface Entry {
  alias: string;
  file: string;
  /** Where it begins. */
  offset: number;
  /** From its beginning: what is played as it was recorded; behind that lies the vowel. */
  fixed: number;
  /** From its beginning when negative, else from the file's end. */
  cutoff: number;
  /** From its beginning: what belongs on the beat. */
  preutterance: number;
  /** From its beginning: how long the sound before it goes on. */
  overlap: number;
}

/** Whether a recording begins with the end of the sound before it, as that of `a か` does. */
export const isChained = ({ alias }: Pick<Entry, 'alias'>): boolean => /^[a-zN]{1,3} /.test(alias);

/** What goes around an alias at a pitch, by its note number. */
type Affixes = ReadonlyMap<number, { prefix: string; suffix: string }>;

export interface BankFolder extends VoiceAbout {
  entries: ReadonlyMap<string, Entry>;
  affixes: Affixes;
}

const SETTINGS = 'oto.ini';
const DEEPEST = 3;
const MOST_FOLDERS = 200;
const MOST_ENTRIES = 50_000;
const LARGEST_TEXT = 8 * 2 ** 20;
const LONGEST_ALIAS = 100;
/** No recording of a syllable is longer; what claims to be is broken. */
const LONGEST_MS = 600_000;

const SOUNDS = ['.wav', '.flac', '.ogg', '.opus', '.mp3', '.m4a', '.aif', '.aiff'];
const PICTURES = ['.png', '.jpg', '.jpeg', '.bmp', '.webp', '.gif'];

const folded = (name: string) => name.normalize('NFC').toLowerCase();

async function textOf(path: string): Promise<string> {
  await using file = await open(path);
  const { size } = await file.stat();
  const bytes = new Uint8Array(Math.min(size, LARGEST_TEXT));
  const { bytesRead } = await file.read(bytes, 0, bytes.length, 0);
  return decodeText(bytes.subarray(0, bytesRead));
}

interface Listing {
  folder: string;
  /** Each file's path by its name without regard to case, and each sound's also by its name without ending. */
  files: ReadonlyMap<string, string>;
}

const listingOf = (folder: string, entries: readonly Dirent[]): Listing => {
  const files = new Map<string, string>();
  for (const { name } of entries.filter((entry) => entry.isFile())) {
    const ending = extname(name).toLowerCase();
    if (SOUNDS.includes(ending)) files.set(folded(name.slice(0, -ending.length)), join(folder, name));
  }
  for (const { name } of entries.filter((entry) => entry.isFile())) files.set(folded(name), join(folder, name));
  return { folder, files };
};

/** The folder and those below it that hold sounds of the voice. */
async function settingsBelow(folder: string, depth = 0): Promise<Listing[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const own = listingOf(folder, entries);
  const found = own.files.has(SETTINGS) ? [own] : [];
  if (depth === DEEPEST) return found;
  for (const entry of entries) {
    if (!entry.isDirectory() || entry.name.startsWith('.') || found.length >= MOST_FOLDERS) continue;
    found.push(...(await settingsBelow(join(folder, entry.name), depth + 1)));
  }
  return found;
}

/** `FILE=ALIAS,offset,fixed,cutoff,preutterance,overlap` */
function readEntry(line: string, { files }: Listing): Entry | undefined {
  const equals = line.indexOf('=');
  if (equals < 1) return undefined;
  const name = folded(line.slice(0, equals).trim());
  // Only what lies in the folder itself: a name never becomes part of a path.
  const file = files.get(name) ?? files.get(name.slice(0, name.length - extname(name).length));
  if (!file || !SOUNDS.includes(extname(file).toLowerCase())) return undefined;
  const [alias, ...written] = line.slice(equals + 1).split(',');
  const [offset, fixed, cutoff, preutterance, overlap] = [0, 1, 2, 3, 4].map((index) => {
    const value = Number.parseFloat(written[index] ?? '');
    return Number.isFinite(value) ? Math.min(Math.max(value, -LONGEST_MS), LONGEST_MS) : 0;
  });
  return {
    alias: (alias.trim() || basename(file, extname(file))).normalize('NFC').slice(0, LONGEST_ALIAS),
    file,
    offset: Math.max(0, offset),
    fixed: Math.max(0, fixed),
    cutoff,
    preutterance: Math.max(0, preutterance),
    overlap: Math.max(0, overlap),
  };
}

/** As these files write them. */
const NOTE = /^(?:[ACDFG]#?|[BE])-?\d$/;

/** Lines of a note with what goes before and behind an alias there, parted by tabs. */
function readAffixes(text: string): Affixes {
  const rows = text.split(/\r?\n/).flatMap((line) => {
    const [note, prefix = '', suffix = ''] = line.split('\t').map((part) => part.trim());
    const key = NOTE.test(note) ? pitchOfName(note) : undefined;
    return key === undefined ? [] : [[key, { prefix, suffix }] as const];
  });
  return new Map(rows);
}

/** `name=` and its like. */
function readFields(text: string): Map<string, string> {
  const rows = text.split(/\r?\n/).flatMap((line) => {
    const [, key, value] = /^\s*(\w+)\s*[=:]\s*(.+?)\s*$/.exec(line) ?? [];
    return key ? [[key.toLowerCase(), value] as const] : [];
  });
  return new Map(rows);
}

/** Every name below a folder with the size and time of its file. */
function stampsBelow(folder: string, depth = 0): string[] {
  return readdirSync(folder, { withFileTypes: true }).flatMap((entry) => {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) return depth < DEEPEST && !entry.name.startsWith('.') ? stampsBelow(path, depth + 1) : [];
    const { size, mtimeMs } = statSync(path, { throwIfNoEntry: false }) ?? {};
    return [`${path} ${size} ${mtimeMs}`];
  });
}

const versions = new Map<string, { until: number; version: string | undefined }>();
const VERSION_MS = 3000;
/** Large voices on slow disks are looked at less often: so many times as long as a look takes. */
const REST_FACTOR = 50;

/** Changes with any file of the voice. Undefined when its folder is gone. */
export function versionOfVoice(path: string): string | undefined {
  const known = versions.get(path);
  const start = performance.now();
  if (known && start < known.until) return known.version;
  let version: string | undefined;
  try {
    version = createHash('sha256').update(stampsBelow(path).join('\n')).digest('hex').slice(0, 16);
  } catch {
    version = undefined;
  }
  const end = performance.now();
  versions.set(path, { until: end + Math.max(VERSION_MS, REST_FACTOR * (end - start)), version });
  return version;
}

/** Where a voice tells of itself, also when its sounds lie in folders below. */
const ABOUT = ['character.txt', 'prefix.map'];

/** In the folder of a singer of trained networks. */
const NETWORKS = 'dsconfig.yaml';

/** Whether a folder, with files of these names, is one singer. */
export async function holdsVoice(path: string, names: readonly string[]): Promise<boolean> {
  const own = names.map(folded);
  return (
    own.includes(SETTINGS) ||
    own.includes(NETWORKS) ||
    (ABOUT.some((name) => own.includes(name)) && (await settingsBelow(path)).length > 0)
  );
}

/** A recorded voice. Undefined for a folder that holds none. Sounds are not read here. */
export async function readBankFolder(path: string): Promise<BankFolder | undefined> {
  const listings = await settingsBelow(path);
  const entries = new Map<string, Entry>();
  for (const listing of listings) {
    const text = await textOf(listing.files.get(SETTINGS)!).catch(() => '');
    for (const line of text.split(/\r?\n/)) {
      const entry = entries.size < MOST_ENTRIES ? readEntry(line, listing) : undefined;
      if (entry && !entries.has(entry.alias)) entries.set(entry.alias, entry);
    }
  }
  if (entries.size === 0) return undefined;

  return { ...(await readAbout(path)), entries, affixes: readAffixes(await textNamed(path, 'prefix.map')) };
}

async function textNamed(folder: string, ...names: string[]): Promise<string> {
  const { files } = listingOf(folder, await readdir(folder, { withFileTypes: true }));
  const file = names.flatMap((name) => files.get(name) ?? [])[0];
  return file ? textOf(file).catch(() => '') : '';
}

export async function readAbout(path: string): Promise<VoiceAbout> {
  const { files } = listingOf(path, await readdir(path, { withFileTypes: true }));
  const fields = readFields(await textNamed(path, 'character.txt'));
  const author = fields.get('author');
  const terms = (await textNamed(path, 'readme.txt', 'readme.md', 'license.txt', 'license')).trim();
  const picture = files.get(folded(fields.get('image') ?? ''));
  const homepage = fields.get('web');
  return {
    path,
    name: fields.get('name') ?? basename(path),
    ...(author && { author }),
    ...(terms && { terms }),
    ...(picture && PICTURES.includes(extname(picture).toLowerCase()) && { picture }),
    ...(homepage && /^https:\/\/[^\s/]+/i.test(homepage) && { homepage }),
  };
}
