// The check sums and forms that keep the scanner quiet on random digits and letters.
import { hash } from 'node:crypto';

const BASE58 = '123456789ABCDEFGHJKLMNPQRSTUVWXYZabcdefghijkmnopqrstuvwxyz';
const DIGITS = Uint8Array.from({ length: 128 }, (_, code) => BASE58.indexOf(String.fromCharCode(code)));
/** So many digits are taken in at once. A byte times 58 ** 3 is a small number yet. */
const CHUNK = 3;

function fromBase58(text: string): Buffer {
  const bytes = Buffer.allocUnsafe(text.length).fill(0);
  let first = bytes.length;
  for (let from = 0; from < text.length; from += CHUNK) {
    let [carry, shift] = [0, 1];
    for (let at = from; at < from + CHUNK && at < text.length; at++) {
      carry = carry * 58 + DIGITS[text.charCodeAt(at)]!;
      shift *= 58;
    }
    for (let at = bytes.length - 1; at >= first || carry > 0; at--) {
      carry += bytes[at]! * shift;
      bytes[at] = carry;
      carry >>= 8;
      if (at < first) first = at;
    }
  }
  return bytes.subarray(first - /^1*/.exec(text)![0].length);
}

const SUM = 4;

/** The payload, where the text is sound Base58Check. Bytes that don't look as `wanted` are spared the slow sum. */
export function base58check(text: string, wanted = (_bytes: Buffer): boolean => true): Buffer | undefined {
  if (!/^[1-9A-HJ-NP-Za-km-z]+$/.test(text)) return undefined;
  const bytes = fromBase58(text);
  if (bytes.length <= SUM || !wanted(bytes)) return undefined;
  const payload = bytes.subarray(0, -SUM);
  const sum = hash('sha256', hash('sha256', payload, 'buffer'), 'buffer');
  return bytes.subarray(-SUM).equals(sum.subarray(0, SUM)) ? payload : undefined;
}

const looksLikeWif = (bytes: Buffer) =>
  (bytes[0] === 0x80 || bytes[0] === 0xef) &&
  (bytes.length === 33 + SUM || (bytes.length === 34 + SUM && bytes[33] === 1));

export const isWif = (run: string): boolean =>
  /^(?:[59].{50}|[KLc].{51})$/.test(run) && base58check(run, looksLikeWif) !== undefined;

/** Of xprv, yprv, zprv and tprv. */
const XPRV_VERSIONS = [0x0488ade4, 0x049d7878, 0x04b2430c, 0x04358394];

const looksLikeXprv = (bytes: Buffer) =>
  bytes.length === 78 + SUM && XPRV_VERSIONS.includes(bytes.readUInt32BE()) && bytes[45] === 0;

export const isXprv = (run: string): boolean =>
  /^[xyzt]prv.{107}$/.test(run) && base58check(run, looksLikeXprv) !== undefined;

const ID_CARD =
  /^(?:1[1-5]|2[1-3]|3[1-7]|4[1-6]|5[0-4]|6[1-5]|71|8[12]|91)\d{4}(19\d\d|20\d\d|2100)(\d\d)(\d\d)\d{3}[\dXx]$/;

/** A Chinese resident identity number. */
export function isIdCard(text: string): boolean {
  const birth = ID_CARD.exec(text);
  if (!birth) return false;
  let rest = 0;
  for (const char of text) rest = (rest * 2 + (char === 'X' || char === 'x' ? 10 : Number(char))) % 11;
  if (rest !== 1) return false;
  const [, year = 0, month = 0, day = 0] = birth.map(Number);
  const born = new Date(Date.UTC(year, month - 1, day));
  return born.getUTCMonth() === month - 1 && born.getUTCDate() === day;
}

export function luhn(digits: string): boolean {
  let sum = 0;
  for (let place = 0; place < digits.length; place++) {
    const value = (digits.charCodeAt(digits.length - 1 - place) - 48) * (1 + (place % 2));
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
