import { copyFile, readFile } from 'node:fs/promises';
import type { AsyncEntry } from '@napi-rs/keyring';
import { savePrivately } from '../application/index.ts';
import { KEY_BYTES, KeychainRefused, type KeyStore } from './encryption.ts';

export const decodeKey = (text: string | null) => {
  const key = Buffer.from(text ?? '', 'base64');
  return key.length === KEY_BYTES ? key : null;
};

const loadLibrary = () => import('@napi-rs/keyring');

/** Whether the keychain's library runs here. It may lack files of the system. */
export const canAskKeychain = (load = loadLibrary): Promise<boolean> =>
  load().then(
    () => true,
    () => false,
  );

interface KeychainPorts {
  isThere(): Promise<boolean>;
  load?: typeof loadLibrary;
  /** Makes a place for the first key. */
  prepare?(): Promise<void>;
  /** Reads what the library has stored where it can't be loaded. */
  readOtherwise?(service: string, user: string): Promise<string>;
}

export function keyInKeychain(
  service: string,
  { isThere, load = loadLibrary, prepare, readOtherwise }: KeychainPorts,
): KeyStore {
  const user = 'storage-key';

  async function ask<T>(question: (entry: AsyncEntry) => Promise<T>, otherwise?: () => Promise<T>): Promise<T> {
    if (!(await isThere())) throw new KeychainRefused('missing');
    const library = await load().catch((error) => {
      if (!otherwise) throw new KeychainRefused('unreachable', error);
    });
    if (!library) return otherwise!();
    try {
      // Its fallback, the kernel's keyring, forgets everything at the next boot.
      return await question(new library.AsyncEntry(service, user, { linux: { store: 'secret-service' } }));
    } catch (error) {
      throw new KeychainRefused('locked', error);
    }
  }

  return {
    read: async () =>
      decodeKey(await ask((entry) => entry.getPassword(), readOtherwise && (() => readOtherwise(service, user)))),
    write: (key) =>
      ask(async (entry) => {
        await prepare?.();
        await entry.setPassword(key.toString('base64'));
      }),
  };
}

interface Coding {
  encode(key: Buffer): string | Promise<string>;
  decode(text: string): Buffer | null | Promise<Buffer | null>;
}

const plain: Coding = { encode: (key) => key.toString('base64'), decode: decodeKey };

/** A file that only its owner may read. One that holds no key is kept aside. */
export const keyInFile = (path: () => string, { encode, decode } = plain): KeyStore => ({
  read: () =>
    readFile(path(), 'utf8').then(decode, (error: NodeJS.ErrnoException) => {
      if (error.code === 'ENOENT') return null;
      throw error;
    }),
  async write(key) {
    const text = await encode(key);
    await copyFile(path(), `${path()}.unreadable-${Date.now()}`).catch((error: NodeJS.ErrnoException) => {
      if (error.code !== 'ENOENT') throw error;
    });
    await savePrivately(path(), text);
  },
});
