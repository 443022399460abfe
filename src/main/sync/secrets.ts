import { existsSync } from 'node:fs';
import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { CloudId } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { StatusError } from '@lumivane/core/sync';
import { inOrder } from '../save/index.ts';

/** A stored secret that can never be decrypted again; it counts as a refused sign-in. */
export class BadSecret extends StatusError {
  constructor() {
    super(tx('保存的登录信息已失效，请重新连接'), 401);
  }
}

export interface Keychain {
  encrypt(text: string): Promise<Uint8Array>;
  /** Null only for bytes that can't be decrypted; a keychain that refuses throws. */
  decrypt(bytes: Uint8Array): Promise<string | null>;
}

export const PASSWORD_FILE = 'sync-password.bin';
export const tokenFile = (id: CloudId): string => `cloud-${id}-token.bin`;
export const clientSecretFile = (id: CloudId): string => `cloud-${id}-secret.bin`;

/** Encrypted files in the data folder. Only `readSecret` and saving ask the keychain. */
export function createSecrets(folder: string, keychain: Keychain) {
  /** An empty text deletes the file. */
  function saveSecret(name: string, text: string): Promise<void> {
    const file = join(folder, name);
    return inOrder([file], async ({ save }) =>
      text ? save(file, await keychain.encrypt(text), { mode: 0o600 }) : rm(file, { force: true }),
    );
  }

  return {
    has: (name: string): boolean => existsSync(join(folder, name)),
    async readSecret(name: string): Promise<string> {
      const file = join(folder, name);
      const text = await keychain.decrypt(await inOrder([file], () => readFile(file)));
      if (text === null) throw new BadSecret();
      return text;
    },
    saveSecret,
    savePassword: (text: string) => saveSecret(PASSWORD_FILE, text),
    saveToken: (id: CloudId, text: string) => saveSecret(tokenFile(id), text),
  };
}

export type Secrets = ReturnType<typeof createSecrets>;
