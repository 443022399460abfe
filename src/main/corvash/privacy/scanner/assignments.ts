// Secrets that are known by the name that they are assigned to.
import { ALNUM, B64U, isAt, type Sink, span, spanBack, WS } from './sink.ts';

const NAME_HINT = /key|secret|token|passw|credential/i;
/** True where a name with such a hint stands before a delimiter. Looking for their rarest letters is twice as fast. */
const MAY_ASSIGN = /(?:k(?:ey|(?<=tok)en)|w(?<=passw)|cre(?:(?<=secre)t|dential))[\w-]{0,64}["']?[ \t]*[=:]/i;
const SECRET_SEG = /^(?:(?:KEY|SECRET|TOKEN|CREDENTIAL)S?|PASS(?:WORD|WD|PHRASE)|(?:API|SECRET|ACCESS|PRIVATE)KEY)$/;
/** These say something about a secret, and hold none. */
const NOT_SECRET_SEG = new Set([
  ...'PATH FILE DIR URL URI NAME LIMIT MAX MIN COUNT SIZE TTL SECONDS MS TYPE'.split(' '),
  ...'MODE LENGTH ENV HEADER FIELD ID PUBLIC ENDPOINT HOST PORT PREFIX SUFFIX EXPIRY EXPIRES TIMEOUT'.split(' '),
]);
const PLACEHOLDER =
  /^(?:x+|[*._0-]|change[-_]?me|placeholder|example|redacted|null|none|undefined|true|false|todo|secret|password|token|<.*>|%.*%)$|^(?:your[-_ ]|\$[{(]|\{\{|process\.env|env\()/is;
const QUOTED = /"[^"\n]{0,600}"|'[^'\n]{0,600}'/y;
const UNQUOTED = /[^ \t\n\r"'`;,]{0,600}/y;
/** What stands before the name in source code, where a value without quotes is an expression or a type. */
const IN_CODE = /(?:(?:^|\n|export | {2}|\t)(?:const|let|var)|\S \?) $/;
const TYPE_ALIAS = /(?:^|\n|export )type $/;
/** The start of an interface text, in Chinese or with a blank to fill. */
const PHRASE = /[\u4e00-\u9fff}][^"'\n]* $/;
/** Keys that name an entry of a store or a list, and hold words. */
const ENTRY_KEY = /^(?:[\w-]*(?:storage|cache|query)[_-]?)?keys?$/i;
const WORDS = /^[a-z]+(?:[-_.:/+ ][a-z]+)*$/i;
const LOOK_BACK = 16;
const SPOKEN =
  /(?:\bpass(?:word|wd|code|phrase)(?: is\b| ?:)|(?:密码|口令)[是为:：]) ?([^\s"'`()[\]{}<>,;，。；]{5,63}[^\s"'`()[\]{}<>,;，。；.!?！？])/gi;

export const isPlaceholder = (value: string): boolean => PLACEHOLDER.test(value) || /^(.)\1+$/s.test(value);

export const mixesLettersAndDigits = (value: string): boolean => /\d/.test(value) && /[a-z]/i.test(value);

function secretName(name: string): boolean {
  if (!NAME_HINT.test(name)) return false;
  const segments = name
    .replace(/(?<=[a-z\d])(?=[A-Z])/g, '_')
    .toUpperCase()
    .split(/[_.-]+/);
  return (
    segments.some((segment) => SECRET_SEG.test(segment)) && !segments.some((segment) => NOT_SECRET_SEG.has(segment))
  );
}

const isQuote = (char?: string) => char === '"' || char === "'";
const isUpperCase = (name: string) => /^[A-Z\d][A-Z\d_]*$/.test(name);

const looksRandom = (value: string) => /^[\w.+/=~-]{16,}$/.test(value) && mixesLettersAndDigits(value);

/** A dictionary's line, whose two sides both speak of a key or token. */
const isTranslation = (before: string, name: string, value: string) =>
  PHRASE.test(before) && value.includes(' ') && value.toLowerCase().includes(name.toLowerCase());

function scanDelimiter(sink: Sink, delimiter: '=' | ':'): void {
  const { text } = sink;
  // Code and logs assign to the same few names over and over.
  const known = new Map<string, boolean>();

  function secretNameBefore(at: number): { name: string; nameAt: number } | undefined {
    const afterName = spanBack(text, at, WS, at);
    const isQuoted = isQuote(text[afterName - 1]);
    const end = isQuoted ? afterName - 1 : afterName;
    const start = spanBack(text, end, B64U, 64);
    if (end - start < 3 || isAt(text, start - 1, ALNUM)) return undefined;
    const name = text.slice(start, end);
    const isSecret = known.get(name) ?? secretName(name);
    if (known.size < 1000) known.set(name, isSecret);
    return isSecret && (delimiter === '=' || isQuoted || isUpperCase(name)) ? { name, nameAt: start } : undefined;
  }

  sink.eachPlace(delimiter, (at) => {
    const named = secretNameBefore(at);
    if (!named) return undefined;
    const from = span(text, at + 1, WS, 3);
    const isQuoted = isQuote(text[from]);
    const reader = isQuoted ? QUOTED : UNQUOTED;
    reader.lastIndex = from;
    if (!reader.test(text)) return undefined;
    const [start, end] = isQuoted ? [from + 1, reader.lastIndex - 1] : [from, reader.lastIndex];
    if (end - start < (delimiter === ':' && !isQuoted ? 16 : 8)) return end;
    const value = text.slice(start, end);
    const { name, nameAt } = named;
    if (isQuoted && ENTRY_KEY.test(name) && WORDS.test(value)) return end;
    const before = text.slice(Math.max(0, nameAt - LOOK_BACK), nameAt);
    // Else every call and identifier that code assigns would be one.
    const isLiteral = isQuoted
      ? !(delimiter === '=' ? TYPE_ALIAS.test(before) : isTranslation(before, name, value))
      : (isUpperCase(name) && !IN_CODE.test(before)) || looksRandom(value);
    if (isLiteral && /\D/.test(value) && !isPlaceholder(value)) sink.add('env_secret', start, end);
    return end;
  });
}

/** As people tell each other a password. A word alone may be anything, so it must hold a digit as well. */
function scanSpoken(sink: Sink): void {
  sink.eachMatch(SPOKEN, ({ index, 0: all, 1: value = '' }) => {
    const end = index + all.length;
    if (mixesLettersAndDigits(value) && !isPlaceholder(value)) sink.add('env_secret', end - value.length, end);
  });
}

export function scanEnv(sink: Sink): void {
  scanSpoken(sink);
  if (!MAY_ASSIGN.test(sink.text)) return;
  scanDelimiter(sink, '=');
  scanDelimiter(sink, ':');
}
