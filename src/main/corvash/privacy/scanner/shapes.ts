// Secrets that are known by their shape and by the words before them.
import { isPlaceholder, mixesLettersAndDigits } from './assignments.ts';
import { isIdCard } from './checks.ts';
import { HEX, hasRun, type PrivacyRule, type Sink } from './sink.ts';

interface Shape {
  rule: PrivacyRule;
  /** Quick to ask, and true of every text that the pattern finds something in. */
  mayMatch(text: string): boolean;
  /** Its group, which ends the match, is the finding. */
  pattern: RegExp;
  test(found: string, before: string): boolean;
  len?: number;
}

/** Written out, it is found three times sooner than with a count. */
const EIGHT_DIGITS = /\d\d\d\d\d\d\d\d/;

const SEED_NAME = /mnemonic|(?:seed|recovery)[ -]?phrase|seed words|助记词|助記詞|恢复短语/i;

const SHAPES: Shape[] = [
  {
    rule: 'api_key',
    mayMatch: (text) => /[Bb]earer/.test(text),
    pattern: /\b[Bb]earer[ \t]+([\w.~+/=-]{20,512})/g,
    test: (token) => mixesLettersAndDigits(token) && !isPlaceholder(token),
  },
  {
    rule: 'api_key',
    mayMatch: (text) => text.includes('://'),
    pattern:
      /\b(?:postgres(?:ql)?|mysql|mariadb|mongodb(?:\+srv)?|rediss?|amqps?|mssql):\/\/[^\s:@/]{1,64}:([^\s@/]{3,128})(?=@)/g,
    test: (password) => !isPlaceholder(password) && !/^[<{$*]|^(?:pass|pwd|user|root|admin)$/i.test(password),
  },
  // A Telegram bot's token.
  {
    rule: 'api_key',
    mayMatch: (text) => EIGHT_DIGITS.test(text),
    pattern: /(?<![\w:])(\d{8,10}:[\w-]{35})(?![\w-])/g,
    test: () => true,
  },
  {
    rule: 'eth_key',
    mayMatch: (text) => hasRun(text, HEX, 64),
    pattern: /(?<![A-Za-z\d])((?:0x)?[\dA-Fa-f]{64})(?![A-Za-z\d])/g,
    // A transaction's hash looks the same, and is public.
    test: (key, before) => /priv|secret|私钥|密钥/i.test(before) && !/^(?:0x)?(.)\1+$/.test(key),
  },
  {
    rule: 'mnemonic',
    mayMatch: (text) => SEED_NAME.test(text),
    pattern: new RegExp(
      String.raw`(?:${SEED_NAME.source})[^\n\w]{0,6}([a-z]{3,8}(?:[ \t]+[a-z]{3,8}){11,23})(?![a-z])`,
      'gi',
    ),
    test: (words) => words.split(/[ \t]+/).length % 3 === 0,
  },
  {
    rule: 'id_card',
    mayMatch: (text) => EIGHT_DIGITS.test(text),
    pattern: /\b([1-9]\d{5}[ -]\d{8}[ -]\d{3}[\dXx])\b/g,
    test: (groups) => isIdCard(groups.replace(/[ -]/g, '')),
    len: 18,
  },
];

export function scanShapes(sink: Sink): void {
  const { text, wanted } = sink;
  for (const { rule, mayMatch, pattern, test, len } of SHAPES) {
    if (!wanted.includes(rule) || !mayMatch(text)) continue;
    sink.eachMatch(pattern, ({ 0: all, 1: found = '', index }) => {
      const end = index + all.length;
      if (test(found, text.slice(Math.max(0, index - 48), index))) sink.add(rule, end - found.length, end, len);
    });
  }
}
