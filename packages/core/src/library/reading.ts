import { isInnerPath } from '../formats/index.ts';
import { tx } from '../i18n/index.ts';
import { VaultError } from './errors.ts';
import { isSameName } from './names.ts';
import { baseName, joinPath, parentOf } from './paths.ts';
import type { ListEntry, VaultFS } from './types.ts';

/**
 * Requests under way: enough to hide the time that each takes, which is long from a phone, and few enough to leave room
 * for others where each brings many texts.
 */
const AT_ONCE = { single: 64, batch: 8, large: 3 };
const PER_REQUEST = 32;

/** So often is a write tried again whose file changed meanwhile, or that must not fail. */
export const TRIES = 10;

/**
 * Writes a text, with `expected` only over that one; false when something else was there. Without it, the request
 * must not carry it either: on its way a missing value may become null, which stands for no file.
 */
export const writeOver = async (fs: VaultFS, path: string, text: string, expected?: string | null): Promise<boolean> =>
  (await (expected === undefined ? fs.writeText(path, text) : fs.writeText(path, text, expected))) !== false;

/** The same for removing a file; null stands for one that is gone already. */
export const removeFile = async (fs: VaultFS, path: string, expected?: string | null): Promise<boolean> =>
  expected === null || (await (expected === undefined ? fs.remove(path) : fs.remove(path, expected))) !== false;

interface Wish<Found> {
  path: string;
  take: (found: Found | null) => void;
}

interface Store<Found> {
  readText(path: string): Promise<Found | null>;
  readTexts?(paths: string[]): Promise<(Found | null)[]>;
  readonly textsPerRequest?: number;
}

/** Reads texts with a bounded number of requests under way, several to a request where the store allows it. */
export class TextReader<Found = string> {
  private readonly fs: Store<Found>;
  private readonly waiting: Wish<Found>[] = [];
  private underWay = 0;

  constructor(fs: Store<Found>) {
    this.fs = fs;
  }

  read(path: string): Promise<Found | null> {
    return new Promise((take) => {
      this.waiting.push({ path, take });
      // Wishes of the same moment can share a request.
      if (this.waiting.length === 1) Promise.resolve().then(() => this.send());
    });
  }

  private send(): void {
    const { readTexts, textsPerRequest } = this.fs;
    const [size, most] = textsPerRequest
      ? [textsPerRequest, AT_ONCE.large]
      : readTexts
        ? [PER_REQUEST, AT_ONCE.batch]
        : [1, AT_ONCE.single];
    while (this.waiting.length > 0 && this.underWay < most) {
      const wishes = this.waiting.splice(0, size);
      this.underWay++;
      this.fetch(wishes.map(({ path }) => path)).then((texts) => {
        this.underWay--;
        this.send();
        wishes.forEach(({ take }, index) => {
          take(texts[index] ?? null);
        });
      });
    }
  }

  private async fetch(paths: string[]): Promise<(Found | null)[]> {
    try {
      return this.fs.readTexts ? await this.fs.readTexts(paths) : [await this.fs.readText(paths[0] as string)];
    } catch {
      return [];
    }
  }
}

/**
 * What lies in the folder. A failed request looks like an empty folder, so an empty answer is asked for again: too
 * much would be given up for it.
 */
export async function listWell(
  fs: Pick<VaultFS, 'list'>,
  folder: string,
  options?: { times?: boolean },
): Promise<ListEntry[]> {
  const entries = await fs.list(folder, options);
  return entries.length > 0 ? entries : fs.list(folder, options);
}

/** True when the path is surely missing: its folder, or the one above that, can be listed and doesn't show it. */
export async function isGone(fs: VaultFS, path: string): Promise<boolean> {
  const folder = parentOf(path);
  const entries = await listWell(fs, folder);
  if (entries.length > 0) return !entries.some((entry) => entry.name === baseName(path));
  return folder !== '' && (await listWell(fs, parentOf(folder))).length > 0;
}

/** Whether something of that name is there, in any letter case; `moving` is what is about to go there and doesn't count. */
export async function isThere(fs: VaultFS, path: string, moving?: string): Promise<boolean> {
  const folder = parentOf(path);
  const entries = await listWell(fs, folder);
  return entries.some(({ name }) => isSameName(name, baseName(path)) && joinPath(folder, name) !== moving);
}

/** Removes a folder when nothing is in it. */
export async function removeEmptyFolder(fs: VaultFS, path: string): Promise<boolean> {
  if ((await listWell(fs, path)).length > 0) return false;
  if (await isThere(fs, path)) await fs.remove(path);
  return true;
}

/** Null for a source that is gone. */
export async function readSource({ fs }: { fs: VaultFS }, set: string, path: string): Promise<Uint8Array | null> {
  if (!isInnerPath(path)) return null;
  const file = joinPath(set, path);
  const bytes = await fs.readBinary(file);
  if (bytes) return bytes;
  // Stores in memory keep texts and bytes apart.
  const text = await fs.readText(file);
  if (text !== null) return new TextEncoder().encode(text);
  if (await isGone(fs, file)) return null;
  throw new VaultError(tx('现在读不到这份原文：{name}', { name: baseName(path) }));
}
