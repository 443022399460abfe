import type { EventEmitter } from 'node:events';
import { copyFile, readFile } from 'node:fs/promises';
import { savePrivately } from '../application/index.ts';
import { KEY_BYTES, KeychainRefused, type KeyStore } from './encryption.ts';

const SECRET_SERVICE = 'org.freedesktop.secrets';

const decodeKey = (text: string | null) => {
  const key = Buffer.from(text ?? '', 'base64');
  return key.length === KEY_BYTES ? key : null;
};

/** On Linux: whether the session has a Secret Service, running or ready to be started. */
export async function hasKeychain(): Promise<boolean> {
  if (process.platform !== 'linux') return true;
  const { Message, sessionBus } = await import('@jellybrick/dbus-next');
  let bus: ReturnType<typeof sessionBus> | undefined;
  try {
    const session = sessionBus();
    bus = session;
    const broken = new Promise<never>((_, reject) => (session as EventEmitter).on('error', reject));
    const broker = 'org.freedesktop.DBus';
    const ask = (member: string) =>
      session.call(new Message({ destination: broker, interface: broker, path: '/org/freedesktop/DBus', member }));
    const lists = await Promise.race([Promise.all([ask('ListNames'), ask('ListActivatableNames')]), broken]);
    return lists.some((reply) => (reply?.body[0] as string[] | undefined)?.includes(SECRET_SERVICE));
  } catch {
    return false;
  } finally {
    bus?.disconnect();
  }
}

export function keyInKeychain(service: string): KeyStore {
  async function entry() {
    const { AsyncEntry } = await import('@napi-rs/keyring');
    // Its fallback, the kernel's keyring, forgets everything at the next boot.
    return new AsyncEntry(service, 'storage-key', { linux: { store: 'secret-service' } });
  }
  const refused = (cause: unknown): never => {
    throw new KeychainRefused('locked', cause);
  };
  return {
    read: () =>
      entry()
        .then((found) => found.getPassword())
        .then(decodeKey, refused),
    write: (key) =>
      entry()
        .then((found) => found.setPassword(key.toString('base64')))
        .catch(refused),
  };
}

/** A file that only its owner may read. One that holds no key is kept aside. */
export const keyInFile = (path: () => string): KeyStore => ({
  read: () =>
    readFile(path(), 'utf8').then(decodeKey, (error: NodeJS.ErrnoException) => {
      if (error.code === 'ENOENT') return null;
      throw error;
    }),
  async write(key) {
    await copyFile(path(), `${path()}.unreadable-${Date.now()}`).catch((error: NodeJS.ErrnoException) => {
      if (error.code !== 'ENOENT') throw error;
    });
    await savePrivately(path(), key.toString('base64'));
  },
});
