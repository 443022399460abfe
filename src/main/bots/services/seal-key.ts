/*
 * Keeps a random 32-byte key in one encrypted file, together with the libraries marked as sealed
 * or legacy. The first call that needs it starts the load, and later calls share the result. A
 * missing file, or one whose content can't be opened, leads to a new key; the rule books on disk
 * help decide whether it counts as new or as a replacement. Other errors while reading or
 * decrypting go to the caller, and the file stays as it is.
 */
import { randomBytes } from 'node:crypto';
import { copyFile, readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { SealPort } from '@lumivane/ai/bots/ports';
import { inOrder, makeFolder } from '../../save/index.ts';
import { readJson } from '../store/index.ts';

const LIBRARY_KEY = /^[\w-]{1,64}$/;

/** Turns the record into bytes and back. `decrypt` gives null for what this key can't open, and rejects where it may later. */
export interface Cipher {
  encrypt(text: string): Promise<Uint8Array>;
  decrypt(bytes: Uint8Array): Promise<string | null>;
}

interface Keys {
  key: Uint8Array;
  sealed: Set<string>;
  legacy: Set<string>;
  /**
   * Not saved: a key read from the file is 'ok', so 'new' and 'replaced' last only as long as the
   * port that made the key.
   */
  state: 'ok' | 'new' | 'replaced';
}

const keysOf = (value: unknown) =>
  new Set(
    (Array.isArray(value) ? value : []).filter(
      (one): one is string => typeof one === 'string' && LIBRARY_KEY.test(one),
    ),
  );

function parseKeys(text: string | null): Keys | null {
  try {
    const { k, sealed, legacy } = JSON.parse(text ?? '') as Record<string, unknown>;
    const key = typeof k === 'string' ? new Uint8Array(Buffer.from(k, 'base64')) : null;
    // Node's base64 decoder skips bad characters instead of throwing, so a damaged key shows by
    // its length.
    return key?.length === 32 ? { key, sealed: keysOf(sealed), legacy: keysOf(legacy), state: 'ok' } : null;
  } catch {
    return null;
  }
}

/** The key that seals what gives bots rights, in the bots' folder. Losing it makes the owner confirm their rules anew. */
export function createSealKey(folder: string, { encrypt, decrypt }: Cipher): SealPort {
  const file = join(folder, 'rules-key.bin');
  let loading: Promise<Keys> | undefined;

  const save = ({ key, sealed, legacy }: Keys) =>
    inOrder([file], async (writing) => {
      await makeFolder(folder);
      const record = { k: Buffer.from(key).toString('base64'), sealed: [...sealed], legacy: [...legacy] };
      await writing.save(file, await encrypt(JSON.stringify(record)), { mode: 0o600 });
    });

  /** The rule books that are there, by library. */
  async function books(): Promise<[string, Record<string, unknown>][]> {
    // Passes over folder names that keysOf would drop from the record at the next load.
    const names = (await readdir(join(folder, 'vaults')).catch(() => [])).filter((name) => LIBRARY_KEY.test(name));
    const found = await Promise.all(
      names.map(
        async (name) => [name, await readJson(join(folder, 'vaults', name, 'rules.json')).catch(() => null)] as const,
      ),
    );
    return found.flatMap(([name, book]) =>
      typeof book === 'object' && book !== null && !Array.isArray(book)
        ? [[name, book as Record<string, unknown>]]
        : [],
    );
  }

  async function renew(lost: boolean): Promise<Keys> {
    const found = await books();
    const has = (book: Record<string, unknown>, list: string) => Array.isArray(book[list]) && book[list].length > 0;
    // A seal, or an entry in allow or pending, shows that rules were already in use. With such a
    // book a missing key file gives 'replaced'; with no books, or only empty ones, it gives 'new'.
    const wasUsed = found.some(([, book]) => Object.hasOwn(book, 'seal') || has(book, 'allow') || has(book, 'pending'));
    const unsealed = found.filter(([, book]) => !Object.hasOwn(book, 'seal')).map(([name]) => name);
    const keys: Keys = {
      key: new Uint8Array(randomBytes(32)),
      sealed: new Set(),
      legacy: new Set(unsealed),
      state: lost || wasUsed ? 'replaced' : 'new',
    };
    if (keys.state === 'replaced') console.warn('[bot-seal] A new key for the bots’ rules: they need confirming');
    await save(keys);
    return keys;
  }

  async function load(): Promise<Keys> {
    const bytes = await readFile(file).catch((error) => {
      if (error.code === 'ENOENT') return null;
      throw error;
    });
    if (!bytes) return renew(false);
    const stored = parseKeys(await decrypt(bytes));
    if (stored) return stored;
    // Copied aside before renew writes over it. If the copy fails, no new key is made.
    await copyFile(file, `${file}.old-${Date.now()}`);
    return renew(true);
  }

  /** A load that failed is tried again by the next call: the keychain may only be locked. */
  const keys = () => {
    loading ??= load().catch((error) => {
      loading = undefined;
      console.warn('[bot-seal] load', String(error).slice(0, 200));
      throw error;
    });
    return loading;
  };

  return {
    // A copy, so that a caller who changes the bytes doesn't change the shared key.
    key: async () => (await keys()).key.slice(),
    state: async () => (await keys()).state,
    sealed: async (library) => (await keys()).sealed.has(library),
    legacy: async (library) => (await keys()).legacy.has(library),
    async markSealed(library) {
      if (!LIBRARY_KEY.test(library)) throw new Error(`bad vault key: ${library}`);
      const all = await keys();
      const before = { sealed: all.sealed.has(library), legacy: all.legacy.has(library) };
      // Nothing would change, so nothing is written.
      if (before.sealed && !before.legacy) return;
      all.sealed.add(library);
      all.legacy.delete(library);
      try {
        await save(all);
      } catch (error) {
        // Undoes just what this call changed: a library that was legacy and not sealed goes back
        // to exactly that, and the next call tries to save again.
        if (!before.sealed) all.sealed.delete(library);
        if (before.legacy) all.legacy.add(library);
        throw error;
      }
    },
  };
}
