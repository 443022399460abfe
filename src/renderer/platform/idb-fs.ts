/*
 * Stores files in a flat key-value store, where the key is 'f:' and the path, and the value is a
 * string or an array of bytes. Folders have no entries of their own: list derives them from the
 * keys below a path, and mkdir writes a mark so that an empty one can be found. Renaming a folder
 * therefore means moving every key below it, one after another.
 */
import type { ListEntry, VaultFS } from '@lumivane/core/library';
import { createStore, del, get, keys, set, type UseStore } from 'idb-keyval';

const keyOf = (path: string): string => `f:${path}`;
const folderMark = '.dir';

/** The browser preview's library: one entry of the browser's own database for each file. */
export class IdbFS implements VaultFS {
  #store: UseStore;

  constructor(store: UseStore = createStore('lumivane-preview', 'files')) {
    this.#store = store;
  }

  async readText(path: string): Promise<string | null> {
    const value: unknown = await get(keyOf(path), this.#store);
    return typeof value === 'string' ? value : null;
  }

  async readBinary(path: string): Promise<Uint8Array | null> {
    const value: unknown = await get(keyOf(path), this.#store);
    return value instanceof Uint8Array ? value : null;
  }

  writeText(path: string, text: string): Promise<void> {
    return set(keyOf(path), text, this.#store);
  }

  async writeBinary(path: string, bytes: Uint8Array, anew = false): Promise<boolean> {
    // Compared with undefined because an empty text is stored as '' and still counts as a file.
    if (anew && (await get(keyOf(path), this.#store)) !== undefined) return false;
    await set(keyOf(path), bytes, this.#store);
    return true;
  }

  async list(path: string): Promise<ListEntry[]> {
    const prefix = path === '' ? keyOf('') : `${keyOf(path)}/`;
    const found = new Map<string, ListEntry>();
    for (const key of await keys<string>(this.#store)) {
      if (!key.startsWith(prefix)) continue;
      // For the path 'a', the key 'f:a/c/d.md' leaves 'c/d.md': the name is 'c', and the rest
      // below it makes it a folder.
      const [name = '', ...below] = key.slice(prefix.length).split('/');
      if (name === '' || name === folderMark) continue;
      const entry = found.get(name) ?? { name, dir: false };
      entry.dir ||= below.length > 0;
      found.set(name, entry);
    }
    return [...found.values()];
  }

  /** Deletes the one file; what lies below a folder's path stays. */
  remove(path: string): Promise<void> {
    return del(keyOf(path), this.#store);
  }

  mkdir(path: string): Promise<void> {
    return set(`${keyOf(path)}/${folderMark}`, '', this.#store);
  }

  async rename(from: string, to: string, anew = false): Promise<boolean> {
    // Below, an entry is set and then its old key deleted; with equal paths that would lose the
    // file.
    if (from === to) return true;
    if (anew && (await get(keyOf(to), this.#store)) !== undefined) return false;
    const source = keyOf(from);
    for (const key of await keys<string>(this.#store)) {
      if (key !== source && !key.startsWith(`${source}/`)) continue;
      // From 'a' to 'z', 'f:a/c/d.md' becomes 'f:z' and '/c/d.md'. For a single file the slice is
      // empty. Copying comes before deleting, so a failed write leaves the old entry in place.
      await set(keyOf(to) + key.slice(source.length), await get(key, this.#store), this.#store);
      await del(key, this.#store);
    }
    return true;
  }
}
