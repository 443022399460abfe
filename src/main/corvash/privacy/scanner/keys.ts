// Secrets that are known by a marker or a prefix.
import {
  ALNUM,
  ALNUM_DASH,
  B64U,
  B64U_DOT,
  BASE64,
  type CharClass,
  isAt,
  type Sink,
  span,
  UPNUM,
  WORD,
} from './sink.ts';

const KEY_HEADER = /^-----BEGIN (?:[A-Z\d]+ )*PRIVATE KEY(?: BLOCK)?-----/;
const LONGEST_BODY = 16_384;
const BODY_WITHOUT_END = 256;
const ENOUGH_BASE64 = 32;

/** A line with a colon is a header, such as `DEK-Info`, and counts nothing. A line break may be escaped. */
function hasKeyBody(text: string, start: number, end: number): boolean {
  let [counted, inLine, isHeader] = [0, 0, false];
  for (let at = start; at < end; at++) {
    const char = text[at];
    const isEscapedBreak = char === '\\' && text[at + 1] === 'n';
    if (char === '\n' || char === '\r' || isEscapedBreak) {
      [counted, inLine, isHeader] = [counted + inLine, 0, false];
      if (isEscapedBreak) at++;
    } else if (char === ':') [inLine, isHeader] = [0, true];
    else if (!isHeader && isAt(text, at, BASE64) && counted + ++inLine >= ENOUGH_BASE64) return true;
  }
  return false;
}

export function scanPrivateKey(sink: Sink): void {
  const { text } = sink;
  /** The next end marker. Many beginnings share one search for it. */
  let endMarker = 0;
  sink.eachPlace('-----BEGIN ', (at) => {
    const header = KEY_HEADER.exec(text.slice(at, at + 80))?.[0];
    if (!header) return undefined;
    const body = at + header.length;
    if (endMarker >= 0 && endMarker < body) endMarker = text.indexOf('-----END ', body);
    const isClosed = endMarker >= 0 && endMarker - body <= LONGEST_BODY;
    const bodyEnd = isClosed ? endMarker : Math.min(text.length, body + BODY_WITHOUT_END);
    // What follows the next beginning is that one's body. So no stretch is walked twice.
    const next = text.indexOf('-----BEGIN ', body);
    if (!hasKeyBody(text, body, next < 0 ? bodyEnd : Math.min(next, bodyEnd))) return undefined;
    const lineEnd = isClosed ? text.indexOf('\n', endMarker) : bodyEnd;
    const end = lineEnd < 0 ? text.length : lineEnd;
    sink.add('private_key', at, end);
    return end;
  });
}

type Vendor = [prefixes: string[], body: CharClass, least: number, test?: (body: string) => boolean];

const hasDigit = (body: string) => /\d/.test(body);

const PREFIXES: Vendor[] = [
  // So short a prefix begins ordinary names too.
  [['sk-'], B64U, 20, (body) => /[a-z\d]{16}/i.test(body) || (body.length >= 40 && hasDigit(body))],
  [['sk_live_', 'sk_test_', 'rk_live_'], ALNUM, 16],
  [['ghp_', 'gho_', 'ghu_', 'ghs_', 'ghr_'], ALNUM, 36],
  [['github_pat_'], WORD, 40],
  [['glpat-'], B64U, 20],
  [['AKIA', 'ASIA'], UPNUM, 16, (body) => body.length === 16],
  [['AIza'], B64U, 35],
  [['xoxb-', 'xoxp-', 'xoxa-', 'xoxs-', 'xapp-'], ALNUM_DASH, 10, hasDigit],
  [['hf_'], ALNUM, 30],
  [['npm_'], ALNUM, 36],
  [['ya29.'], B64U_DOT, 30],
  [['GOCSPX-'], B64U, 20],
  [['whsec_'], ALNUM, 24],
  [['gsk_'], ALNUM, 40],
  [['xai-'], ALNUM, 40],
  [['pypi-'], B64U, 50],
  [['dop_v1_', 'doo_v1_', 'dor_v1_'], ALNUM, 40],
];

const WEB_TOKEN = /eyJ[\w-]{7,4093}\.[\w-]{10,4096}\.[\w-]{10,4096}/y;
const SLACK_WEBHOOK = /hooks\.slack\.com\/(?:services|workflows|triggers)\/[\w/]{20,200}/y;
const SENDGRID = /SG\.[\w-]{22}\.[\w-]{43}(?![\w-])/y;

const MARKS = [...PREFIXES.flatMap(([prefixes]) => prefixes), 'eyJ', 'SG.', 'hooks.slack.com/'];
const anyOf = (marks: string[]) => marks.map((mark) => mark.replaceAll('.', '\\.')).join('|');
const endsInDash = (mark: string) => /[-_]$/.test(mark);
/** Two looks spare most texts a search for each mark. A hyphen or underscore at a mark's end is what finds it soonest. */
const MAY_HOLD_KEY = [
  new RegExp(`[-_](?<=${anyOf(MARKS.filter(endsInDash))})`),
  new RegExp(anyOf(MARKS.filter((mark) => !endsInDash(mark)))),
];

export function scanApiKey(sink: Sink): void {
  const { text } = sink;
  if (!MAY_HOLD_KEY.some((marks) => marks.test(text))) return;
  const eachToken = (prefix: string, endOf: (at: number) => number | false) =>
    sink.eachPlace(prefix, (at) => {
      const end = !isAt(text, at - 1, B64U) && endOf(at);
      return end && sink.add('api_key', at, end) ? end : undefined;
    });
  const matching = (pattern: RegExp) => (at: number) => {
    pattern.lastIndex = at;
    return pattern.test(text) && pattern.lastIndex;
  };

  for (const [prefixes, members, least, test = () => true] of PREFIXES)
    for (const prefix of prefixes)
      eachToken(prefix, (at) => {
        const start = at + prefix.length;
        const end = span(text, start, members, 300);
        return end - start >= least && test(text.slice(start, end)) && end;
      });
  eachToken('eyJ', matching(WEB_TOKEN));
  eachToken('SG.', matching(SENDGRID));
  eachToken('hooks.slack.com/', matching(SLACK_WEBHOOK));
}
