import { hmac } from '@noble/hashes/hmac.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { base64urlOf } from './base64url.ts';

// How a paired device proves itself, and the computer to it. Both sides keep the same secret, `rv`, and sign with a key
// made from it; the secret itself is never sent after the pairing.

export const BODY_SHA_HEADER = 'x-jx-body-sha256';

export const sha256Hex = (data: string | Uint8Array): string =>
  bytesToHex(sha256(typeof data === 'string' ? utf8ToBytes(data) : data));

/** The digest that stands for "no body". */
export const EMPTY_SHA = sha256Hex('');

/** The key with which a device and this host sign, from the device's pairing key. */
export const kdOf = (rv: string): Uint8Array => hmac(sha256, utf8ToBytes(rv), utf8ToBytes('lumivane remote key v2'));

export const macOf = (key: Uint8Array, message: string): string => base64urlOf(hmac(sha256, key, utf8ToBytes(message)));

/** Compares two texts in a time that depends only on their length. */
export function ctEqual(a: string, b: string): boolean {
  if (a.length !== b.length) return false;
  let difference = 0;
  for (let index = 0; index < a.length; index++) difference |= a.charCodeAt(index) ^ b.charCodeAt(index);
  return difference === 0;
}

// A JSON list keeps fields apart whatever they contain, and its first item one kind of message from another.
const message = (...fields: (string | number)[]): string => JSON.stringify(fields);

export interface RequestToSign {
  method: string;
  /** Path and query exactly as sent. */
  target: string;
  t: number;
  n: string;
  d: string;
  hostId: string;
  /** The declared digest of the body; anything but a digest counts as "no body". */
  bodySha?: string | undefined;
}

export const reqMsg = ({ method, target, t, n, d, hostId, bodySha }: RequestToSign): string =>
  message('request', method, target, t, n, d, hostId, /^[0-9a-f]{64}$/.test(bodySha ?? '') ? bodySha! : EMPTY_SHA);

/** What the server takes for a page's id. */
export const pageIdOf = (cid: string | null | undefined): string => (cid ?? '').slice(0, 64) || 'default';

export const wsMsg = (ticket: string, cid: string, d: string, hostId: string): string =>
  message('socket', ticket, pageIdOf(cid), d, hostId);

export const pingMsg = (nonce: string, hostId: string, d: string, t: number): string =>
  message('ping', nonce, hostId, d, t);

export const botMsg = (t: number, nonce: string, d: string, hostId: string): string =>
  message('bot', t, nonce, d, hostId);

export const isDeviceId = (value: unknown): value is string =>
  typeof value === 'string' && /^[0-9a-f]{16}$/.test(value);

/** Whether a text has the shape of the nonce with which a device asks the host for its proof. */
export const isPageNonce = (value: unknown): value is string => typeof value === 'string' && /^[\w-]{22}$/.test(value);

/** The items of a signed request's authorization header. */
export interface Jx2 {
  d: string;
  t: number;
  n: string;
  s: string;
}

export const jx2Header = ({ d, t, n, s }: Jx2): string => `JX2 d=${d}, t=${t}, n=${n}, s=${s}`;

/** The header's items, or null when anything about it is odd. */
export function parseJx2(header: string): Jx2 | null {
  if (header.length > 400 || !header.startsWith('JX2 ')) return null;
  const items = new Map<string, string>();
  for (const part of header.slice(4).split(',')) {
    const [, key, value] = /^ *([a-z])=([\w-]+) *$/.exec(part) ?? [];
    if (!key || !value || items.has(key)) return null;
    items.set(key, value);
  }
  const d = items.get('d');
  const time = items.get('t') ?? '';
  const n = items.get('n');
  const s = items.get('s');
  const t = /^\d+$/.test(time) ? Number(time) : 0;
  if (!isDeviceId(d) || t < 1 || !Number.isSafeInteger(t) || !n || !s) return null;
  return { d, t, n, s };
}
