// Masks secrets in what shells print. No pattern may be tried again at each letter of a long word.
import { redact } from '@lumivane/ai/guard';

export const KEY_BLOCK_BEGIN = /-----BEGIN [A-Z\d ]{0,40}PRIVATE KEY(?: BLOCK)?-----/;
export const KEY_BLOCK_END = /-----END [A-Z\d ]{0,40}PRIVATE KEY(?: BLOCK)?-----/;

/** Code that looks for a key holds its first line alone, in quotes. */
const KEY_BLOCK = new RegExp(`${KEY_BLOCK_BEGIN.source}(?!["'\`/)]).*?(?:${KEY_BLOCK_END.source}|$)`, 'gs');
const HEADER_NAME = /^([ \t+-]*(?:(?:Proxy-)?Authorization|(?:Set-)?Cookie|X-Api-Key|X-Auth-Token)[ \t]*:[ \t]*)/
  .source;
const HEADER = new RegExp(String.raw`${HEADER_NAME}\S.*`, 'gim');
/** With a value of its own, where code has an expression or a string. */
const SURE_HEADER = new RegExp(String.raw`${HEADER_NAME}(?=(?:[a-z]+ +)?[\w.~+/%-]{0,200}(?:\d|=(?![=>]))).*`, 'gim');
/** Quick to try, and true wherever `SURE_HEADER` could match. */
const MAY_HOLD_HEADER = /(?:Authorization|Cookie|-Key|-Token)[ \t]*:/i;
/** But for a template's or a shell's variable. */
const ADDRESS_PASSWORD = /(:\/\/[^\s/@:]*:)(?![$%]?[{<(]|\$[A-Z_]+@|%s)[^\s/@]+@/g;
/** What follows must be more than a word, as in "Basic settings". */
const BEARER = /\b(Bearer|Basic)\s+(?=[\w.~+/=-]{0,99}?(?:[\d=]|[a-z][A-Z]))[\w.~+/=-]{8,}/g;
/** In JSON a line may begin behind the letter of an escape. */
const TOKEN =
  /(?:\b|(?<=\\[nrt]))(?:sk-(?=[\w-]{0,60}\d)[\w-]{8,}|(?:glpat-|xox[abprs]-|hf_)[\w-]{8,}|(?:[srp]k_(?:live|test)|gh[pousr]|github_pat)_\w{8,}|A[KS]IA[A-Z\d]{12,}|AIza[\w-]{20,})/g;
/** Quick to try, and true wherever `TOKEN` could match. */
const MAY_HOLD_TOKEN = /[-_](?<=sk-|glpat-|xox[abprs]-|hf_|k_(?:live|test)_|gh[pousr]_|github_pat_)|A[KS]IA|AIza/;
/** The first part is taken in any case, so that the search goes on behind it. */
const WEB_TOKEN = /(?:\b|(?<=\\[nrt]))eyJ[\w-]{5,}(\.[\w-]{5,}\.[\w-]*)?/g;
const ASSIGNMENT =
  /(?<!\w)(?=\w*?(?:SECRET|TOKEN|PASSW(?:OR)?D|PWD|(?:API|ACCESS|PRIVATE|_)KEY|KEY_|CREDENTIAL|AUTH|COOKIE|SESSION))(\w+\s*=\s*)(?:"[^"\n]*"|'[^'\n]*'|[^\s"']+)/gi;
/** Quick to try, and true wherever `ASSIGNMENT` could match. */
const MAY_ASSIGN = /(?:SECRET|TOKEN|PASSW|PWD|KEY|CREDENTIAL|AUTH|COOKIE|SESSION)(?:\w{0,64}\s*=|\w{65})/i;
const SECRET_QUERY = /[?&](?=[\w.-]*=)[\w.-]*?(?:auth|token|key|secret|pass|sig|credential)/i;

const maskTokens = (text: string) =>
  (MAY_HOLD_TOKEN.test(text) ? text.replace(TOKEN, '***') : text).replace(WEB_TOKEN, (all, rest) =>
    rest ? '***' : all,
  );

/** Looking for words of which every match holds one is several times as fast as trying the pattern. */
const replaceNear = (marks: string[], text: string, pattern: RegExp, by: string) =>
  marks.some((mark) => text.includes(mark)) ? text.replace(pattern, by) : text;

/** Only what is surely a secret, so that a diff of source code stays readable. */
export function redactTokens(text: string): string {
  const rest = replaceNear(['-----BEGIN '], text, KEY_BLOCK, '[PRIVATE KEY REDACTED]');
  const headless = MAY_HOLD_HEADER.test(rest) ? rest.replace(SURE_HEADER, '$1***') : rest;
  const open = replaceNear(['://'], headless, ADDRESS_PASSWORD, '$1***@');
  return maskTokens(replaceNear(['Bearer', 'Basic'], open, BEARER, '$1 ***'));
}

/** Also whatever is assigned to a secret-looking name. */
export function redactOutput(text: string): string {
  const rest = redactTokens(text.replace(HEADER, '$1***'));
  return redact(MAY_ASSIGN.test(rest) ? rest.replace(ASSIGNMENT, '$1***') : rest);
}

export const hasSecretShape = (value: string): boolean =>
  maskTokens(value) !== value ||
  [/(?:Bearer|Basic)\s+\S{8}|Authorization\s*:/i, KEY_BLOCK_BEGIN, ADDRESS_PASSWORD, SECRET_QUERY].some(
    (shape) => value.search(shape) >= 0,
  );
