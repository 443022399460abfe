import { gcm } from '@noble/ciphers/aes.js';
import { randomBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { base64urlOf, bytesOfBase64url } from './base64url.ts';

const NONCE_BYTES = 12;

const cipher = (key: Uint8Array, nonce: Uint8Array, context: string) => gcm(key, nonce, utf8ToBytes(context));

/** Encrypts a text with a key of 32 bytes. It opens only with the same key and context. */
export function sealText(key: Uint8Array, text: string, context = ''): string {
  const nonce = randomBytes(NONCE_BYTES);
  const sealed = cipher(key, nonce, context).encrypt(utf8ToBytes(text));
  const whole = new Uint8Array(nonce.length + sealed.length);
  whole.set(nonce);
  whole.set(sealed, nonce.length);
  return base64urlOf(whole);
}

/** Throws when the text was sealed with another key, for another context, or changed on the way. */
export function openText(key: Uint8Array, sealed: string, context = ''): string {
  const whole = bytesOfBase64url(sealed);
  const plain = cipher(key, whole.subarray(0, NONCE_BYTES), context).decrypt(whole.subarray(NONCE_BYTES));
  return new TextDecoder().decode(plain);
}
