/*
 * Makes and checks the seals that tie a record to a key and to the place it is kept in. Both kinds
 * are an HMAC over one canonical text; a rule book's seal also names its key, so that a changed
 * book can be told from one sealed with another key.
 */
import type { RuleBook } from '@lumivane/core/bots';
import { hmac } from '@noble/hashes/hmac.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';

const LABEL = 'lumivane rule book 1';

/**
 * Sorts keys at every depth, so {b: 1, a: 2} and {a: 2, b: 1} give the same text. Arrays keep
 * their order, which therefore counts.
 */
const canonical = (value: unknown): string =>
  JSON.stringify(value, (_, part: unknown) =>
    part && typeof part === 'object' && !Array.isArray(part)
      ? Object.fromEntries(Object.entries(part).sort(([a], [b]) => (a < b ? -1 : 1)))
      : part,
  );

/**
 * The seal is left out, as it can't cover itself.
 */
const contentOf = ({ seal: _, ...book }: RuleBook): string => canonical(book);
const keyId = (key: Uint8Array) => bytesToHex(hmac(sha256, key, utf8ToBytes(`${LABEL} id`))).slice(0, 16);
const macOf = (book: RuleBook, key: Uint8Array, library: string) =>
  bytesToHex(hmac(sha256, key, utf8ToBytes(canonical([LABEL, library, contentOf(book)]))));

export const bookHash = (book: RuleBook): string => bytesToHex(sha256(utf8ToBytes(contentOf(book))));

export const sealed = (book: RuleBook, key: Uint8Array, library: string): RuleBook => ({
  ...book,
  seal: `${keyId(key)}.${macOf(book, key, library)}`,
});

export type SealCheck = 'ok' | 'other' | 'unknown' | 'bad';

/** `other` was made with another key, `unknown` names none. */
export function verifySeal(book: RuleBook, key: Uint8Array, library: string): SealCheck {
  // A seal of any other form, or none, leaves id undefined and ends as 'unknown'.
  const [, id, mac] = /^([\da-f]{16})\.([\da-f]{64})$/.exec(book.seal ?? '') ?? [];
  if (!id) return 'unknown';
  if (id !== keyId(key)) return 'other';
  return mac === macOf(book, key, library) ? 'ok' : 'bad';
}

/** A seal for any other record, which holds only in the place that it was made for. */
export const recordSeal = (value: object, key: Uint8Array, place: string): string =>
  bytesToHex(hmac(sha256, key, utf8ToBytes(canonical(['lumivane bot record 1', place, value]))));
