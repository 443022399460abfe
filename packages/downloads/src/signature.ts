import { createPublicKey, verify } from 'node:crypto';

/** Whether one of the keys, each an Ed25519 key in base64 (SPKI), has signed these very bytes. */
export const isSigned = (bytes: Uint8Array, signature: string, keys: readonly string[]): boolean =>
  keys.some((key) => {
    try {
      const known = createPublicKey({ key: Buffer.from(key, 'base64'), format: 'der', type: 'spki' });
      return (
        known.asymmetricKeyType === 'ed25519' && verify(null, bytes, known, Buffer.from(signature.trim(), 'base64'))
      );
    } catch {
      return false;
    }
  });
