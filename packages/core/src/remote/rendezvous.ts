import { gcm } from '@noble/ciphers/aes.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { randomBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { isRecord } from '../formats/index.ts';
import { base64urlOf, bytesOfBase64url } from './base64url.ts';
import { sha256Hex } from './login.ts';

/** Where the computer can be reached, as it tells each of its devices through the push relay. */
export interface Announcement {
  /** The public tunnel. */
  u: string | null;
  /** Addresses in the local network. */
  l: string[];
  /** The tailnet's address. */
  t: string | null;
  at: number;
}

/** The relay's topic of one device: only who knows the device's pairing key can compute it. */
export const rendezvousTopic = (rv: string): string =>
  `jxr${sha256Hex(`lumivane rendezvous topic v1${rv}`).slice(0, 32)}`;

const keyOf = (rv: string): Uint8Array => sha256(utf8ToBytes(`lumivane rendezvous key v1${rv}`));

export function sealAnnouncement(rv: string, announcement: Announcement): string {
  const nonce = randomBytes(12);
  const sealed = gcm(keyOf(rv), nonce).encrypt(utf8ToBytes(JSON.stringify(announcement)));
  const whole = new Uint8Array(nonce.length + sealed.length);
  whole.set(nonce);
  whole.set(sealed, nonce.length);
  return base64urlOf(whole);
}

/** What a message of the relay says, or null when it was not sealed for this device. */
export function openAnnouncement(rv: string, text: string): Announcement | null {
  try {
    const whole = bytesOfBase64url(text);
    const plain = gcm(keyOf(rv), whole.subarray(0, 12)).decrypt(whole.subarray(12));
    const said: unknown = JSON.parse(new TextDecoder().decode(plain));
    if (!isRecord(said)) return null;
    return {
      u: typeof said.u === 'string' ? said.u : null,
      l: Array.isArray(said.l) ? said.l.filter((address) => typeof address === 'string') : [],
      t: typeof said.t === 'string' ? said.t : null,
      at: typeof said.at === 'number' ? said.at : 0,
    };
  } catch {
    return null;
  }
}
