// Wallet keys, numbers and addresses.
import { isBankCard, isIdCard, isPhone, isWif, isXprv } from './checks.ts';
import {
  ALNUM,
  DIGIT,
  DOMAIN,
  hasRun,
  isAt,
  LETTER,
  LOCAL,
  type PrivacyRule,
  type Sink,
  span,
  spanBack,
} from './sink.ts';

/** No part of a name, nor of a decimal number. */
const bounded = (text: string, start: number, end: number) =>
  text[start - 1] !== '_' &&
  text[end] !== '_' &&
  !(text[start - 1] === '.' && isAt(text, start - 2, DIGIT)) &&
  !(text[end] === '.' && isAt(text, end + 1, DIGIT));

type Test = [rule: PrivacyRule, test: (run: string) => boolean];

const NUMBERS: Test[] = [
  ['id_card', (run) => run.length === 18 && isIdCard(run)],
  ['phone', isPhone],
  ['bank_card', (run) => /^\d+$/.test(run) && isBankCard(run)],
];
const WALLETS: Test[] = [
  ['wif', isWif],
  ['xprv', isXprv],
];
const GROUPED: Test[] = [
  [
    'bank_card',
    (groups) => /^(?:(?:\d{4}\D){3,4}\d{1,4}|\d{4}\D\d{6}\D\d{5})$/.test(groups) && isBankCard(digitsOf(groups)),
  ],
  ['phone', (groups) => /^(?:86\D)?\d{3}\D\d{4}\D\d{4}$/.test(groups) && isPhone(digitsOf(groups))],
];

const digitsOf = (groups: string) => groups.replace(/\D/g, '');

function claim(sink: Sink, tests: Test[], start: number, end: number, len?: number): boolean {
  const found = sink.text.slice(start, end);
  const rule = tests.find(([rule, test]) => sink.wanted.includes(rule) && test(found))?.[0];
  return rule !== undefined && sink.add(rule, start, end, len);
}

/** One or two stray numbers before a card's groups do not hide it. */
function evalChain(sink: Sink, first: number, end: number, groups: number): void {
  for (let start = first, left = groups; left >= 3 && left >= groups - 2; left--) {
    const digits = end - start - (left - 1);
    if (digits >= 11 && digits <= 19 && bounded(sink.text, start, end) && claim(sink, GROUPED, start, end, digits))
      return;
    start = span(sink.text, start, DIGIT, 6) + 1;
  }
}

/** All that `scanTokens` finds has one of these, or the length of a wallet's key. */
const LONG_NUMBER = /\d\d\d\d(?:\d{6}|[ -]\d{4})/;
const mayHoldToken = (text: string) => LONG_NUMBER.test(text) || hasRun(text, ALNUM, 51);

/** One pass over the runs of letters and digits. Short numbers with one blank or hyphen between them form a chain. */
export function scanTokens(sink: Sink): void {
  const { text } = sink;
  if (!mayHoldToken(text)) return;
  let [chainStart, chainEnd, groups] = [0, 0, 0];
  for (let start = 0; start < text.length && !sink.full; start++) {
    if (!isAt(text, start, ALNUM)) continue;
    const digitsEnd = span(text, start, DIGIT, text.length);
    const end = span(text, digitsEnd, ALNUM, text.length);
    const length = end - start;
    const isGroup = digitsEnd === end && length <= 6;
    if (groups > 0 && !(isGroup && start === chainEnd + 1 && (text[chainEnd] === ' ' || text[chainEnd] === '-'))) {
      evalChain(sink, chainStart, chainEnd, groups);
      groups = 0;
    }
    if (isGroup) {
      if (groups++ === 0) chainStart = start;
      chainEnd = end;
    } else if (length === 51 || length === 52 || length === 111) claim(sink, WALLETS, start, end);
    else if (length >= 11 && length <= 19 && end - digitsEnd <= 1 && bounded(text, start, end))
      claim(sink, NUMBERS, start, end);
    start = end;
  }
  evalChain(sink, chainStart, chainEnd, groups);
}

const MAIL_SKIP_LOCAL = /^(?:git|no-?reply|donotreply|do-not-reply)$/i;
const MAIL_SKIP_DOMAIN =
  /(?:^|\.)(?:example\.(?:com|org|net)|test\.com|localhost|invalid|users\.noreply\.github\.com)$/i;

/** Not the version behind a package's name. */
function isMailDomain(domain: string): boolean {
  if (/^\d+\.\d+\.|(?:^|\.)[.-]/.test(domain) || MAIL_SKIP_DOMAIN.test(domain)) return false;
  const [, name = ''] = /(?:^|\.)([^.]+)\.[a-z]{2,24}$/i.exec(domain) ?? [];
  // Chinese providers have names such as 163.
  return /[a-z]/i.test(name) || /^\d{3}\.[a-z]{2,24}$/i.test(domain);
}

/** The part of an address before its host, such as `mysql://root:root@db.acme.org`. */
const LOGIN = /:\/\/[^\s/@]*$/;
const LONGEST_LOGIN = 200;

export function scanEmail(sink: Sink): void {
  const { text } = sink;
  sink.eachPlace('@', (at) => {
    let end = span(text, at + 1, DOMAIN, 255);
    while (text[end - 1] === '.' || text[end - 1] === '-') end--;
    if (end - at < 5 || !isAt(text, end - 2, LETTER) || !isAt(text, at - 1, LOCAL)) return undefined;
    const local = text.slice(spanBack(text, at, LOCAL, 64), at).replace(/^[.+%-]+/, '');
    const isLogin = LOGIN.test(text.slice(Math.max(0, at - LONGEST_LOGIN), at));
    if (local && !isLogin && !MAIL_SKIP_LOCAL.test(local) && isMailDomain(text.slice(at + 1, end)))
      sink.add('email', at - local.length, end);
    return undefined;
  });
}
