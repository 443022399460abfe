import { readFile } from 'node:fs/promises';
import type { AuthOperationOptions, Credential, CredentialInfo, CredentialStore } from '@earendil-works/pi-ai';
import { unreadableCopy } from '@lumivane/core/formats';
import { createQueue } from '@lumivane/core/queue';
import { inOrder } from '../save/index.ts';

export interface Keychain {
  encrypt(text: string): Promise<Uint8Array>;
  /** Null for bytes that can never be decrypted; rejects when the keychain refuses. */
  decrypt(bytes: Uint8Array): Promise<string | null>;
}

type Credentials = ReadonlyMap<string, Credential>;

function parse(text: string | null): Credentials | null {
  try {
    const record: unknown = JSON.parse(text ?? '');
    return typeof record === 'object' && record && !Array.isArray(record) ? new Map(Object.entries(record)) : null;
  } catch {
    return null;
  }
}

/** The providers' keys and sign-ins, in one encrypted file. Nothing is read before the first call. */
export class EncryptedStore implements CredentialStore {
  readonly #path: string;
  readonly #keychain: Keychain;
  readonly #readOnly: boolean;
  #loaded?: Credentials;
  #loading?: Promise<Credentials>;
  #unreadable = false;
  readonly #inTurn = createQueue();

  constructor(path: string, keychain: Keychain, readOnly = false) {
    this.#path = path;
    this.#keychain = keychain;
    this.#readOnly = readOnly;
  }

  /** Whether what is stored can't be read, with the key as it is. The next save keeps it aside. */
  get isUnreadable(): boolean {
    return this.#unreadable;
  }

  async read(provider: string, options?: AuthOperationOptions): Promise<Credential | undefined> {
    options?.signal?.throwIfAborted();
    return (await this.#current()).get(provider);
  }

  async list(options?: AuthOperationOptions): Promise<CredentialInfo[]> {
    options?.signal?.throwIfAborted();
    return [...(await this.#current())].map(([providerId, { type }]) => ({ providerId, type }));
  }

  modify(
    provider: string,
    update: (current: Credential | undefined) => Promise<Credential | undefined>,
    options?: AuthOperationOptions,
  ): Promise<Credential | undefined> {
    return this.#change(options, async (credentials) => {
      const updated = await update(credentials.get(provider));
      // Saved even if the caller has given up by now: a refreshed sign-in has made the old one worthless.
      if (updated) await this.#save(new Map(credentials).set(provider, updated));
      return updated ?? credentials.get(provider);
    });
  }

  delete(provider: string, options?: AuthOperationOptions): Promise<void> {
    return this.#change(options, (credentials) =>
      this.#save(new Map([...credentials].filter(([id]) => id !== provider))),
    );
  }

  #change<T>(options: AuthOperationOptions | undefined, job: (credentials: Credentials) => Promise<T>): Promise<T> {
    return this.#inTurn(async () => {
      options?.signal?.throwIfAborted();
      return job(await this.#current());
    });
  }

  async #current(): Promise<Credentials> {
    if (this.#loaded) return this.#loaded;
    this.#loading ??= this.#load().finally(() => {
      this.#loading = undefined;
    });
    return this.#loading;
  }

  async #load(): Promise<Credentials> {
    const bytes = await readFile(this.#path).catch((error: NodeJS.ErrnoException) => {
      if (error.code !== 'ENOENT') throw error;
    });
    const credentials = bytes ? parse(await this.#keychain.decrypt(bytes)) : new Map();
    // Saved anew in the meantime.
    if (this.#loaded) return this.#loaded;
    this.#unreadable = !credentials;
    // The file or its key may still be put back, so nothing is remembered of one that is damaged.
    if (credentials) this.#loaded = credentials;
    return credentials ?? new Map();
  }

  async #save(credentials: Credentials): Promise<void> {
    if (this.#readOnly) throw new Error('read-only credential store');
    const bytes = await this.#keychain.encrypt(JSON.stringify(Object.fromEntries(credentials)));
    await inOrder([this.#path], async ({ save, copy }) => {
      if (this.#unreadable) await copy(this.#path, unreadableCopy(this.#path));
      await save(this.#path, bytes, { mode: 0o600 });
    });
    this.#loaded = credentials;
    this.#unreadable = false;
  }
}
