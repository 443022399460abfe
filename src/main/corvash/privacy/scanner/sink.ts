import type { PrivacyHit, PrivacyKind } from '@lumivane/core/channels';

export type PrivacyRule = Exclude<PrivacyKind, 'secret_file'>;

export const MAX_HITS = 100;

/** The state of one scan. A stretch of the text belongs to the first rule that claims it. */
export class Sink {
  readonly hits: PrivacyHit[] = [];
  readonly text: string;
  readonly wanted: readonly PrivacyRule[];
  readonly #spans: [start: number, end: number][] = [];
  full = false;

  constructor(text: string, wanted: readonly PrivacyRule[]) {
    this.text = text;
    this.wanted = wanted;
  }

  add(rule: PrivacyRule, start: number, end: number, len = end - start): boolean {
    if (this.full || this.#spans.some(([from, to]) => start < to && from < end)) return false;
    this.#spans.push([start, end]);
    this.full = this.hits.push({ rule, len, head: this.text.charAt(start) }) >= MAX_HITS;
    return true;
  }

  /** Visits each place of `mark`. A visit may answer with the place from which the search goes on. */
  eachPlace(mark: string, visit: (at: number) => number | undefined): void {
    let at = this.text.indexOf(mark);
    while (at >= 0 && !this.full) at = this.text.indexOf(mark, visit(at) ?? at + mark.length);
  }

  eachMatch(pattern: RegExp, visit: (match: RegExpExecArray) => unknown): void {
    // Most texts have none, and `matchAll` would copy the pattern first.
    if (this.text.search(pattern) < 0) return;
    for (const match of this.text.matchAll(pattern)) {
      if (this.full) return;
      visit(match);
    }
  }
}

/** Whether each ASCII character belongs to it; nothing else does. */
export type CharClass = Uint8Array;

const classOf = (members: RegExp): CharClass =>
  Uint8Array.from({ length: 128 }, (_, code) => Number(members.test(String.fromCharCode(code))));

export const DIGIT = classOf(/\d/);
export const LETTER = classOf(/[a-z]/i);
export const ALNUM = classOf(/[a-z\d]/i);
export const WORD = classOf(/\w/);
export const B64U = classOf(/[\w-]/);
export const B64U_DOT = classOf(/[\w.-]/);
export const BASE64 = classOf(/[a-z\d+/=]/i);
export const ALNUM_DASH = classOf(/[a-z\d-]/i);
export const UPNUM = classOf(/[A-Z\d]/);
export const LOCAL = classOf(/[\w.%+-]/);
export const DOMAIN = classOf(/[a-z\d.-]/i);
export const WS = classOf(/[ \t]/);
export const HEX = classOf(/[a-f\d]/i);

export function isAt(text: string, at: number, members: CharClass): boolean {
  if (at < 0 || at >= text.length) return false;
  const code = text.charCodeAt(at);
  return code < 128 && members[code] === 1;
}

/** Whether so many of these characters stand in a row. It looks only at each so-manieth character, and around those. */
export function hasRun(text: string, members: CharClass, length: number): boolean {
  for (let at = length - 1; at < text.length; at += length) {
    if (!isAt(text, at, members)) continue;
    const start = spanBack(text, at, members, length);
    const end = span(text, at, members, length);
    if (end - start >= length) return true;
    at = end;
  }
  return false;
}

/** Where the run that begins at `start` ends, after `cap` characters at the latest. */
export function span(text: string, start: number, members: CharClass, cap: number): number {
  let end = start;
  while (end - start < cap && isAt(text, end, members)) end++;
  return end;
}

/** Where the run that ends at `end` begins. */
export function spanBack(text: string, end: number, members: CharClass, cap: number): number {
  let start = end;
  while (end - start < cap && isAt(text, start - 1, members)) start--;
  return start;
}
