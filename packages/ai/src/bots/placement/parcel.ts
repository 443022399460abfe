import { scryptAsync } from '@noble/hashes/scrypt.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { utf8ToBytes } from '@noble/hashes/utils.js';
import { base64Of } from '../texts/index.ts';
import { type BotPack, readPack } from './pack.ts';

/*
 * A pack on its way through the shared library. Whoever can write there, or keeps a copy of it, could read the bot's
 * conversations or send rights along: only a person who carries the code from one computer to the other opens it.
 */

/** Without characters that people take for each other. */
const ALPHABET = '23456789ABCDEFGHJKLMNPQRSTUVWXYZ';
const LENGTH = 12;
const WORK = { N: 2 ** 14, r: 8, p: 1, dkLen: 32 };

/** Sixty bits of what `random` holds, in groups that can be read out. */
export function parcelCode(random: string): string {
  const digits = [...sha256(utf8ToBytes(random)).subarray(0, LENGTH)].map((byte) => ALPHABET[byte % ALPHABET.length]);
  return (digits.join('').match(/.{4}/g) ?? []).join('-');
}

const lettersOf = (code: string) => code.toUpperCase().replace(/[^A-Z0-9]/g, '');

async function keyOf(code: string, salt: string): Promise<CryptoKey> {
  const bytes = await scryptAsync(lettersOf(code), `lumivane bot ${salt}`, WORK);
  return crypto.subtle.importKey('raw', new Uint8Array(bytes), 'AES-GCM', false, ['encrypt', 'decrypt']);
}

function fromBase64(text: string): Uint8Array<ArrayBuffer> {
  const binary = atob(text);
  const bytes = new Uint8Array(binary.length);
  for (let i = 0; i < binary.length; i++) bytes[i] = binary.charCodeAt(i);
  return bytes;
}

export async function sealParcel(pack: BotPack, code: string): Promise<string> {
  const data = new TextEncoder().encode(JSON.stringify(pack));
  // From the content, since the same code may lock a second version.
  const iv = new Uint8Array(sha256(data).subarray(0, 12));
  const locked = await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, await keyOf(code, pack.bot.id), data);
  return JSON.stringify({ v: 1, iv: base64Of(iv), data: base64Of(new Uint8Array(locked)) });
}

/** Null for another code, and for what is no parcel of this bot. */
export async function openParcel(text: string, code: string, botId: string): Promise<BotPack | null> {
  try {
    const { iv, data } = JSON.parse(text) as { iv: string; data: string };
    const how = { name: 'AES-GCM', iv: fromBase64(iv) } as const;
    const open = await crypto.subtle.decrypt(how, await keyOf(code, botId), fromBase64(data));
    const pack = readPack(JSON.parse(new TextDecoder().decode(new Uint8Array(open))));
    return pack?.bot.id === botId ? pack : null;
  } catch {
    return null;
  }
}
