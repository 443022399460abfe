import { decryptStored, encryptString, KeychainRefused } from '@lumivane/runtime';
import type { Cipher } from './seal-key.ts';

const isIsolated = () => Boolean(process.env.KQ_USER_DATA);

/** What can't be opened with this key is lost; what the keychain refuses just now is not. */
export const cipher: Cipher = {
  encrypt: async (text) => (isIsolated() ? Buffer.from(text) : encryptString(text)),
  async decrypt(bytes) {
    if (isIsolated()) return Buffer.from(bytes).toString();
    try {
      return await decryptStored(Buffer.from(bytes));
    } catch (error) {
      if (error instanceof KeychainRefused) throw error;
      return null;
    }
  },
};
