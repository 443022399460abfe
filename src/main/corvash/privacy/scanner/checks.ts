// The check sums and forms that keep the scanner quiet on random digits and letters.
import { hash } from 'node:crypto';

const BASE58 = '123456789ABCDEFGHJKLMNPQRSTUVWXYZabcdefghijkmnopqrstuvwxyz';
/** So many digits of base 58 fit into an exact number. */
const CHUNK = 9;
const SHIFTS = Array.from({ length: CHUNK + 1 }, (_, digits) => 58n ** BigInt(digits));

/** The payload, where the text is sound Base58Check. */
export function base58check(text: string): Buffer | undefined {
  if (!/^[1-9A-HJ-NP-Za-km-z]+$/.test(text)) return undefined;
  let number = 0n;
  for (let from = 0; from < text.length; from += CHUNK) {
    const digits = Math.min(CHUNK, text.length - from);
    let chunk = 0;
    for (let at = from; at < from + digits; at++) chunk = chunk * 58 + BASE58.indexOf(text[at]!);
    number = number * SHIFTS[digits]! + BigInt(chunk);
  }
  const hex = number ? number.toString(16) : '';
  const all = '00'.repeat(/^1*/.exec(text)![0].length) + (hex.length % 2 ? `0${hex}` : hex);
  const payload = Buffer.from(all.slice(0, -8), 'hex');
  return payload.length > 0 && hash('sha256', hash('sha256', payload, 'buffer')).startsWith(all.slice(-8))
    ? payload
    : undefined;
}

export function isWif(run: string): boolean {
  const payload = /^(?:[59].{50}|[KLc].{51})$/.test(run) && base58check(run);
  if (!payload || (payload[0] !== 0x80 && payload[0] !== 0xef)) return false;
  return payload.length === 33 || (payload.length === 34 && payload[33] === 1);
}

/** Of xprv, yprv, zprv and tprv. */
const XPRV_VERSIONS = [0x0488ade4, 0x049d7878, 0x04b2430c, 0x04358394];

export function isXprv(run: string): boolean {
  const payload = /^[xyzt]prv.{107}$/.test(run) ? base58check(run) : undefined;
  return payload?.length === 78 && XPRV_VERSIONS.includes(payload.readUInt32BE()) && payload[45] === 0;
}

const ID_CARD =
  /^(?:1[1-5]|2[1-3]|3[1-7]|4[1-6]|5[0-4]|6[1-5]|71|8[12]|91)\d{4}(19\d\d|20\d\d|2100)(\d\d)(\d\d)\d{3}[\dXx]$/;

/** A Chinese resident identity number. */
export function isIdCard(text: string): boolean {
  const [, year = 0, month = 0, day = 0] = ID_CARD.exec(text)?.map(Number) ?? [];
  const born = new Date(Date.UTC(year, month - 1, day));
  if (born.getUTCMonth() !== month - 1 || born.getUTCDate() !== day) return false;
  return [...text].reduce((rest, char) => (rest * 2 + (/x/i.test(char) ? 10 : Number(char))) % 11, 0) === 1;
}

export function luhn(digits: string): boolean {
  let sum = 0;
  for (let place = 0; place < digits.length; place++) {
    const value = Number(digits.at(-1 - place)) * (1 + (place % 2));
    sum += value > 9 ? value - 9 : value;
  }
  return sum % 10 === 0;
}

/** The ranges of the first four digits, with the lengths that the network issues. */
const NETWORKS: [from: number, to: number, lengths: number[]][] = [
  [4000, 4999, [13, 16, 19]],
  [5100, 5599, [16]],
  [2221, 2720, [16]],
  [3400, 3499, [15]],
  [3700, 3799, [15]],
  [3528, 3589, [16, 17, 18, 19]],
  [6000, 6099, [16, 17, 18, 19]],
  [6200, 6299, [16, 17, 18, 19]],
  [6440, 6599, [16, 17, 18, 19]],
  [8100, 8199, [16, 17, 18, 19]],
  [9500, 9599, [19]],
];

export function isBankCard(digits: string): boolean {
  const first = Number(digits.slice(0, 4));
  return (
    NETWORKS.some(([from, to, lengths]) => first >= from && first <= to && lengths.includes(digits.length)) &&
    luhn(digits)
  );
}

/** A Chinese mobile number. */
export const isPhone = (digits: string): boolean => /^(?:86)?1[3-9]\d{9}$/.test(digits);
