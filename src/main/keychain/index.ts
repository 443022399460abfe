import { tx } from '@lumivane/core/i18n';
import { decryptStored, encryptString, KeychainRefused } from '@lumivane/runtime';

/** Encrypts secrets on this computer. `refusal` says what is kept while the keychain is locked, refuses or is missing. */
export function keychain(refusal: (reason: 'locked' | 'missing') => string) {
  function explain(error: unknown): never {
    if (!(error instanceof KeychainRefused)) throw error;
    const { reason, cause } = error;
    const why = cause instanceof Error ? cause.message : '';
    const text =
      reason === 'unreachable'
        ? tx('问不到系统钥匙串：要用的程序在这台电脑上运行不了（{why}）。已保存的内容都没有动', { why })
        : refusal(reason);
    throw new Error(text, { cause: error });
  }
  return {
    encrypt: (text: string) => encryptString(text).catch(explain),
    /** Null only for bytes that can never be decrypted. */
    decrypt: (bytes: Uint8Array) => decryptStored(bytes).catch(explain),
  };
}
