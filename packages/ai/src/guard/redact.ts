const SECRET_NAME = /key|token|secret|passw|pwd|credential|authorization|cookie|密码|密钥/i;
/** The look-behind keeps a long name from being tried again at each of its letters. */
const NAMED = /(?<![\w-])([\w-]{1,64}|密码|密钥)["']?[ \t]{0,8}[:=：][ \t]{0,8}/g;
/** True where one of these words stands before a delimiter. Looking for their rarest letters is twice as fast. */
const MAY_BE_NAMED =
  /(?:k(?:ey|(?<=tok)en|(?<=cook)ie)|w(?:(?<=passw)|(?<=pw)d)|cre(?:(?<=secre)t|dential)|z(?<=authoriz)ation|密[码钥])[\w-]{0,64}["']?[ \t]{0,8}[:=：]/i;
const VALUE = /"(?:[^"\\\n]|\\.)*"?|'[^'\n]*'?|(?:(?:Bearer|Basic) )?[^\s,;&"'}]+/y;
const SHAPES = [
  /-----BEGIN [A-Z\d ]{0,30}PRIVATE KEY-----[\s\S]*?(?:-----END [A-Z\d ]{0,30}PRIVATE KEY-----|$)/g,
  /(?<![\w-])(?:sk-|[sr]k_(?:live|test)_|gh[pousr]_|github_pat_|glpat-|xox[abprs]-|hf_|AIza)[\w-]{8,}/g,
  /\bA[KS]IA[A-Z\d]{12,}/g,
  /(?<![\w-])eyJ[\w-]{5,}\.[\w-]{5,}\.[\w-]*/g,
];
const BEARER = /(?<=\bBearer )[\w.~+/=-]{8,}/g;
const ADDRESS_PASSWORD = /(:\/\/[^\s/@:]{1,64}:)[^\s/@]{1,256}(?=@)/g;

function maskShapes(text: string): string {
  const rest = SHAPES.reduce((each, shape) => each.replace(shape, '***'), text);
  return (rest.includes('Bearer ') ? rest.replace(BEARER, '***') : rest).replace(ADDRESS_PASSWORD, '$1***');
}

/** Letters and digits that nobody would write by hand: a key, not an expression, a word or a number. */
function looksRandom(value: string): boolean {
  const word = value.replace(/^["']|["']$/g, '');
  if (!/^[\w+/=.~-]{16,}$/.test(word)) return false;
  const runs = word.match(/[a-z]+|[A-Z]+|\d+/g) ?? [];
  const digits = runs.filter((run) => /\d/.test(run));
  return digits.length > 1 && runs.length > word.length * 0.3 && !/[a-z]{7}/i.test(runs.join(' '));
}

function maskNamedValues(text: string, isSecret: (value: string) => boolean = Boolean): string {
  if (!MAY_BE_NAMED.test(text)) return text;
  let masked = '';
  let copied = 0;
  for (const { 0: head, 1: name, index } of text.matchAll(NAMED)) {
    if (index < copied || !SECRET_NAME.test(name) || /tokens$|^keyword/i.test(name)) continue;
    VALUE.lastIndex = index + head.length;
    const value = VALUE.exec(text)?.[0];
    if (!value || !isSecret(value)) continue;
    const quote = /^["']/.exec(value)?.[0] ?? '';
    masked += `${text.slice(copied, index + head.length)}${quote}***${quote}`;
    copied = VALUE.lastIndex;
  }
  return masked + text.slice(copied);
}

/** Masks what looks like a key, token or password, and then cuts the text to `max` characters. */
export const redact = (text: string, max = Number.POSITIVE_INFINITY): string =>
  maskNamedValues(maskShapes(text)).slice(0, max);

/** Masks only such values as look random: in source code most of what is assigned to a `key` or a `token` is no secret. */
export const redactRandom = (text: string): string => maskNamedValues(text, looksRandom);
