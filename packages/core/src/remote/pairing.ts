import { gcm } from '@noble/ciphers/aes.js';
import { x25519 } from '@noble/curves/ed25519.js';
import { hkdf } from '@noble/hashes/hkdf.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { utf8ToBytes } from '@noble/hashes/utils.js';
import { base64urlOf, bytesOfBase64url } from './base64url.ts';

// The answer to a pairing holds the device's login. On a plain network address anybody may listen, so a page sends a
// fresh public key along and gets the answer sealed for it. Each pair of keys serves one answer, so the nonce may stand.

export interface SealedAnswer {
  /** The computer's public key for this one answer. */
  key: string;
  sealed: string;
}

export interface PairingKeys {
  /** Goes into the pairing request as `key`. */
  key: string;
  /** The answer's text; throws when it was sealed for somebody else or changed on the way. */
  open(answer: SealedAnswer): string;
}

const NONCE = new Uint8Array(12);

const cipher = (shared: Uint8Array, page: string, host: string) =>
  gcm(hkdf(sha256, shared, utf8ToBytes(`${page}.${host}`), utf8ToBytes('lumivane pairing v1'), 32), NONCE);

export function pairingKeys(): PairingKeys {
  const { secretKey, publicKey } = x25519.keygen();
  const key = base64urlOf(publicKey);
  return {
    key,
    open: (answer) => {
      const shared = x25519.getSharedSecret(secretKey, bytesOfBase64url(answer.key));
      return new TextDecoder().decode(cipher(shared, key, answer.key).decrypt(bytesOfBase64url(answer.sealed)));
    },
  };
}

/** Makes ready to answer the page that sent `key`; throws when that is no key. */
export function answerSealer(key: string): (text: string) => SealedAnswer {
  const own = x25519.keygen();
  const ownKey = base64urlOf(own.publicKey);
  const shared = x25519.getSharedSecret(own.secretKey, bytesOfBase64url(key));
  return (text) => ({ key: ownKey, sealed: base64urlOf(cipher(shared, key, ownKey).encrypt(utf8ToBytes(text))) });
}
