import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';

/** `protected` is a file that the system encrypts for the user. */
export type KeyStorage = 'keychain' | 'protected' | 'file';

export interface KeyStore {
  /** Null only when it is certain that there is no key. */
  read(): Promise<Buffer | null>;
  write(key: Buffer): Promise<void>;
}

/** `unreachable` is a keychain that may be open, where the program fails that would ask it. */
type Refusal = 'locked' | 'missing' | 'unreachable';

/** The key can't be had just now. What it protects is intact and must not be replaced. */
export class KeychainRefused extends Error {
  readonly reason: Refusal;

  constructor(reason: Refusal, cause?: unknown) {
    super(`The keychain is ${reason}`, { cause });
    this.reason = reason;
  }
}

export const KEY_BYTES = 32;

/** The first four bytes say where the key lies, so that a keychain that is away is not taken for a lost key. */
const MARKS = { keychain: 'LV1K', protected: 'LV1W', file: 'LV1F' };
const NONCE_END = 4 + 12;
const TAG_BYTES = 16;

/** AES-256-GCM with one random key, which is made when the first text is encrypted. */
export function createEncryption(stores: Record<KeyStorage, KeyStore>, storageNow: () => Promise<KeyStorage>) {
  const keys: Partial<Record<KeyStorage, Buffer | null>> = {};
  const queues: Partial<Record<KeyStorage, Promise<unknown>>> = {};

  /**
   * One caller at a time: two first encryptions must not make two keys. None waits for a question that another storage asks
   * the user.
   */
  function keyOf(storage: KeyStorage, create: boolean): Promise<Buffer | null> {
    const turn = (queues[storage] ?? Promise.resolve()).then(async () => {
      keys[storage] ??= await stores[storage].read();
      if (!keys[storage] && create) {
        const key = randomBytes(KEY_BYTES);
        await stores[storage].write(key);
        keys[storage] = key;
      }
      return keys[storage];
    });
    queues[storage] = turn.catch(() => {});
    return turn;
  }

  return {
    /** Rejects with `KeychainRefused` when the keychain is locked or says no. */
    async encryptString(text: string): Promise<Uint8Array> {
      const storage = await storageNow();
      const nonce = randomBytes(NONCE_END - 4);
      const cipher = createCipheriv('aes-256-gcm', (await keyOf(storage, true)) as Buffer, nonce);
      const encrypted = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
      return Buffer.concat([Buffer.from(MARKS[storage]), nonce, encrypted, cipher.getAuthTag()]);
    },

    /** Null when, and only when, these bytes can never be decrypted; rejects with `KeychainRefused` when not now. */
    async decryptStored(bytes: Uint8Array): Promise<string | null> {
      const mark = String.fromCharCode(...bytes.subarray(0, 4));
      const storage = (['keychain', 'protected', 'file'] as const).find((candidate) => MARKS[candidate] === mark);
      if (!storage || bytes.length < NONCE_END + TAG_BYTES) return null;
      const key = await keyOf(storage, false);
      if (!key) return null;
      const decipher = createDecipheriv('aes-256-gcm', key, bytes.subarray(4, NONCE_END));
      decipher.setAuthTag(bytes.subarray(-TAG_BYTES));
      try {
        return Buffer.concat([decipher.update(bytes.subarray(NONCE_END, -TAG_BYTES)), decipher.final()]).toString();
      } catch {
        return null;
      }
    },
  };
}
