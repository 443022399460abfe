import { readFile, rm } from 'node:fs/promises';
import { isRecord, parseJson } from '@lumivane/core/formats';
import type { OAuthClientInformationMixed, OAuthTokens } from '@modelcontextprotocol/sdk/shared/auth.js';
import { inOrder, setAside } from '../save/index.ts';

export interface Saved {
  /** Of the server for which all the rest was given. No other may have it, whatever its name. */
  origin?: string;
  client?: OAuthClientInformationMixed;
  tokens?: OAuthTokens;
  verifier?: string;
  /** A pasted access token. */
  bearer?: string;
}

export interface Keychain {
  encrypt(text: string): Promise<Uint8Array>;
  /** Null only for bytes that can't be decrypted; a keychain that refuses throws. */
  decrypt(bytes: Uint8Array): Promise<string | null>;
}

type Store = Map<string, Saved>;

const originOf = (url: string) => URL.parse(url)?.origin ?? url;

function entryOf(store: Store, key: string, url: string): Saved {
  const entry = store.get(key);
  return entry?.origin === originOf(url) ? entry : {};
}

/** The sign-ins of all servers, in one encrypted file. */
export function createLogins(file: string, keychain: Keychain) {
  /** Null for a file that will never be readable again. */
  async function read(): Promise<Store | null> {
    const bytes = await readFile(file).catch((error) => {
      if (error.code !== 'ENOENT') throw error;
    });
    if (!bytes) return new Map();
    const parsed = parseJson((await keychain.decrypt(bytes)) ?? '');
    return isRecord(parsed) ? new Map(Object.entries(parsed) as [string, Saved][]) : null;
  }

  const current = async (): Promise<Store> => (await inOrder([file], read)) ?? new Map();

  /** `edit` says whether it has changed anything. */
  const change = (edit: (store: Store) => boolean): Promise<void> =>
    inOrder([file], async ({ save }) => {
      const found = await read();
      const store = found ?? new Map();
      if (!edit(store)) return;
      if (!found) setAside(file);
      if (store.size === 0) await rm(file, { force: true });
      else await save(file, await keychain.encrypt(JSON.stringify(Object.fromEntries(store))), { mode: 0o600 });
    });

  return {
    get: async (key: string, url: string): Promise<Saved> => entryOf(await current(), key, url),

    /** Reads once, to tell of many servers whether they are signed in. */
    async snapshot(): Promise<(key: string, url: string) => boolean> {
      const store = await current();
      return function hasLogin(key, url) {
        const { tokens, bearer } = entryOf(store, key, url);
        return Boolean(tokens || bearer);
      };
    },

    /** A field given as undefined is removed. */
    merge: (key: string, url: string, fields: Saved) =>
      change((store) => Boolean(store.set(key, { ...entryOf(store, key, url), ...fields, origin: originOf(url) }))),

    forgetLogin: (key: string) => change((store) => store.delete(key)),

    rename: (from: string, to: string) =>
      change((store) => {
        const entry = store.get(from);
        return entry !== undefined && store.set(to, entry).delete(from);
      }),
  };
}

export type Logins = ReturnType<typeof createLogins>;
