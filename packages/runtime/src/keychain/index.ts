import { join } from 'node:path';
import { getFolder } from '../application/index.ts';
import { createEncryption, type KeyStorage } from './encryption.ts';
import { hasKeychain, keyInFile, keyInKeychain } from './key-stores.ts';

export { KeychainRefused } from './encryption.ts';

let keychainFound = false;

/** Where the key for new secrets lies. An isolated instance never touches the user's keychain. */
export async function keyStorage(): Promise<KeyStorage> {
  keychainFound ||= !process.env.KQ_USER_DATA && (await hasKeychain());
  return keychainFound ? 'keychain' : 'file';
}

export const { encryptString, decryptStored } = createEncryption(
  { keychain: keyInKeychain('Lumivane'), file: keyInFile(() => join(getFolder('userData'), 'storage.key')) },
  keyStorage,
);
