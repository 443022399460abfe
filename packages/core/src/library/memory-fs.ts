/*
 * Keeps files in a map and folders in a set, both under full slash-separated paths, and works out
 * listings by comparing prefixes. Whatever creates a path passes through `addParents` first, so a
 * name that is too long throws before an entry is stored or moved. Conditions that don't hold give
 * `false` instead. No method awaits anything, so a check and its change can't be interleaved with
 * another call.
 */
import { isTooLong } from './names.ts';
import { parentOf } from './paths.ts';
import type { ListEntry, VaultFS } from './types.ts';

/** A library in memory: for a single file opened on its own, and for tests. */
export class MemoryFS implements VaultFS {
  files = new Map<string, string | Uint8Array>();
  dirs = new Set<string>(['']);

  async readText(path: string): Promise<string | null> {
    const value = this.files.get(path);
    return typeof value === 'string' ? value : null;
  }

  async readBinary(path: string): Promise<Uint8Array | null> {
    const value = this.files.get(path);
    return value === undefined || typeof value === 'string' ? null : value;
  }

  async writeText(path: string, text: string, expected?: string | null): Promise<unknown> {
    // `null` demands that nothing is there yet, `undefined` skips the check; binary content never
    // equals an expected text.
    if (expected !== undefined && (this.files.get(path) ?? null) !== expected) return false;
    this.addParents(path);
    this.files.set(path, text);
    return true;
  }

  async writeBinary(path: string, bytes: Uint8Array, anew = false): Promise<unknown> {
    if (anew && this.files.has(path)) return false;
    this.addParents(path);
    this.files.set(path, bytes);
    return true;
  }

  async list(path: string): Promise<ListEntry[]> {
    const prefix = path === '' ? '' : `${path}/`;
    const found = new Map<string, ListEntry>();
    for (const below of [...this.files.keys(), ...this.dirs]) {
      if (!below.startsWith(prefix) || below === '') continue;
      const rest = below.slice(prefix.length);
      const name = rest.split('/', 1)[0] as string;
      const entry = found.get(name) ?? { name, dir: false };
      // One deeper path is enough to make a folder: for the root, `a/b.md` gives `a` with `dir`
      // true.
      entry.dir ||= rest.length > name.length || this.dirs.has(below);
      found.set(name, entry);
    }
    return [...found.values()];
  }

  /** Deletes the entry of exactly that path, nothing below it. */
  async remove(path: string, expected?: string): Promise<unknown> {
    if (expected !== undefined && this.files.get(path) !== expected) return false;
    this.files.delete(path);
    this.dirs.delete(path);
    return true;
  }

  async mkdir(path: string): Promise<void> {
    this.addParents(path);
    this.dirs.add(path);
  }

  async rename(from: string, to: string, anew = false): Promise<unknown> {
    if (anew && this.files.has(to)) return false;
    this.addParents(to);
    // The slash keeps lookalikes in place: from `a` to `b`, `a/x.md` becomes `b/x.md`, but `ab.md`
    // stays.
    const moved = (path: string) =>
      path === from || path.startsWith(`${from}/`) ? to + path.slice(from.length) : path;
    this.files = new Map([...this.files].map(([path, value]) => [moved(path), value]));
    this.dirs = new Set([...this.dirs].map(moved));
    return true;
  }

  /**
   * Up to 80 UTF-16 units take at most 240 bytes, below the limit of 255, so short paths skip the
   * measuring.
   */
  private addParents(path: string): void {
    // As on a disk, where it would be found out too late.
    if (path.length > 80 && path.split('/').some(isTooLong)) throw new Error(`ENAMETOOLONG: ${path}`);
    for (let folder = parentOf(path); folder !== ''; folder = parentOf(folder)) this.dirs.add(folder);
  }
}
