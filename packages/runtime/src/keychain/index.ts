import { join } from 'node:path';
import { getFolder } from '../application/index.ts';
import { createEncryption, type KeyStorage } from './encryption.ts';
import { canAskKeychain, keyInFile, keyInKeychain } from './key-stores.ts';
import { hasKeychain, needKeyring } from './secret-service.ts';
import { keyInProtectedFile, readCredential } from './windows.ts';

export { KeychainRefused } from './encryption.ts';
export { onKde, openKeyring } from './secret-service.ts';

const isWindows = process.platform === 'win32';
const inData = (name: string) => () => join(getFolder('userData'), name);

let keychainFound = false;

/** An isolated instance never touches the user's keychain. */
async function isThere(): Promise<boolean> {
  keychainFound ||= !process.env.KQ_USER_DATA && (await hasKeychain());
  return keychainFound;
}

/** Where the key for new secrets lies. */
async function storageNow(): Promise<KeyStorage> {
  if (!(await isThere())) return 'file';
  if (await canAskKeychain()) return 'keychain';
  return isWindows ? 'protected' : 'file';
}

/** Whether the system guards that key, or only the rights of its file. */
export const keyStorage = async (): Promise<'keychain' | 'file'> =>
  (await storageNow()) === 'file' ? 'file' : 'keychain';

export const { encryptString, decryptStored } = createEncryption(
  {
    keychain: keyInKeychain('Lumivane', {
      isThere,
      ...(process.platform === 'linux' && { prepare: needKeyring }),
      ...(isWindows && { readOtherwise: readCredential }),
    }),
    // Elsewhere it holds no key: it was copied from a Windows.
    protected: (isWindows ? keyInProtectedFile : keyInFile)(inData('storage-protected.key')),
    file: keyInFile(inData('storage.key')),
  },
  storageNow,
);
