export interface LyricToken {
  text: string;
  lang: string;
}

const HAN = '\\u4e00-\\u9fff\\u3400-\\u4dbf';
const HANGUL = '\\uac00-\\ud7af';
const KANA = '\\u3041-\\u3096\\u30a1-\\u30fa';
const LATIN = 'A-Za-z\\u00c0-\\u024f';
const CYRILLIC = '\\u0400-\\u04ff';
const word = (letters: string) => `[${letters}]+(?:['’-][${letters}]+)*-?`;
/** What can be sung on a note: a character, a kana with its small ones, a word, a digit, or a sign that holds the last note. */
const TOKEN = new RegExp(
  `[_~]|\\d|[${HAN}${HANGUL}]|[${KANA}][ぁぃぅぇぉゃゅょァィゥェォャュョ]?ー?|${word(LATIN)}|${word(CYRILLIC)}|-`,
  'gu',
);

const CYRILLIC_VOWEL = /[аеёиоуыэюяіїє]/giu;
/** Neighbouring vowels sound as one; a y before a vowel and the u of qu are none. */
const LATIN_VOWELS = /(?:[aeioà-åæè-ïò-öøœù-üāăēĕīōŏūőű]|(?<!q)u|y(?![aeiou]))+/giu;
/** Consonants that begin a syllable together. */
const ONSET = /^(?:[bcdfgkpt]r|[bcfgkps]l|[cgpstw]h|qu?|s[ckmnptqw]|s[cpt]r|spl|thr|shr|[dt]w)$/iu;

/** In Spanish an i or u glides to the vowel beside it, unless it has an accent. */
const SPANISH_VOWELS =
  /(?:u(?=i))?[iuüy]?[aeoáéóíú](?:[iu](?![aeoáéóíú])|y(?![aeiouáéíóú]))?|[iuü](?:[iu]|y(?![aeiouáéíóú]))?|y(?![aeiouáéíóú])/giu;
const SPANISH_ONSET = /^(?:[bcdfgkpt]r|[bcfgkp]l|ch|ll|rr|qu?)$/iu;

/** Where the consonants between two vowels part: as many as can go to the second syllable. */
function cutOf(consonants: string, onset = ONSET): number {
  const start = [...consonants].findIndex((_, index) => onset.test(consonants.slice(index)));
  return start >= 0 ? start : Math.max(0, consonants.length - 1);
}

/** An e that is written but not sung, at the end of an English word. */
const isSilent = (text: string, at: number) =>
  /^e$/i.test(text.slice(at))
    ? !/[^aeiou]l$/i.test(text.slice(0, at))
    : /^e(?:d(?<![td]ed)|s(?<![cgsxzh]es))$/i.test(text.slice(at));

function spanishSyllables(text: string): string[] {
  const vowels = [...text.matchAll(SPANISH_VOWELS)];
  const cuts = vowels.slice(1).map(({ index }, before) => {
    const start = vowels[before].index + vowels[before][0].length;
    return start + cutOf(text.slice(start, index), SPANISH_ONSET);
  });
  return [0, ...cuts].map((start, index) => text.slice(start, cuts[index]));
}

/** Syllables by their vowels: near enough to sing, and corrected by a typed hyphen. */
function syllablesOf(text: string, lang?: string): string[] {
  if (lang === 'es') return spanishSyllables(text);
  const vowels = [...text.matchAll(/\p{Script=Cyrillic}/u.test(text) ? CYRILLIC_VOWEL : LATIN_VOWELS)];
  const last = vowels.at(-1);
  if (vowels.length > 1 && last && isSilent(text, last.index)) vowels.pop();
  const cuts = vowels.slice(1).map(({ index }, before) => {
    const start = vowels[before].index + vowels[before][0].length;
    const consonants = text.slice(start, index);
    // As in lit-tle: the l is sung with what stands before it.
    return /^[^aeiou]+l$/i.test(consonants) && /^e$/i.test(text.slice(index)) ? index - 2 : start + cutOf(consonants);
  });
  return [0, ...cuts].map((start, index) => text.slice(start, cuts[index]));
}

function langOf(token: string, lang: string | undefined): string {
  if (new RegExp(`[${KANA}]`, 'u').test(token)) return 'ja';
  if (new RegExp(`[${HANGUL}]`, 'u').test(token)) return 'ko';
  if (new RegExp(`[${HAN}]`, 'u').test(token)) return lang === 'ja' || lang === 'yue' ? lang : 'zh';
  if (new RegExp(`[${CYRILLIC}]`, 'u').test(token)) return 'ru';
  if (!/\p{L}/u.test(token)) return lang ?? 'zh';
  return lang && !['zh', 'ja', 'ko', 'ru', 'yue'].includes(lang) ? lang : 'en';
}

/** Han characters that stand together with kana are Japanese, whatever the song's language. */
const JAPANESE = new RegExp(`[${HAN}々〆]*[${KANA}][${HAN}${KANA}々〆ー]*`, 'gu');

/** A line as it is spread over notes, one token each. */
export function splitLyrics(text: string, lang?: string): LyricToken[] {
  const written = text.normalize('NFKC');
  const japanese = [...written.matchAll(JAPANESE)].map(({ 0: run, index }) => [index, index + run.length] as const);
  const tokens = [...written.matchAll(TOKEN)].flatMap(({ 0: token, index: at }) => {
    const own = japanese.some(([start, end]) => at >= start && at < end) ? 'ja' : lang;
    const isWord = /\p{Script=Latin}|\p{Script=Cyrillic}/u.test(token);
    const typed = token.split(/(?<=-)/u);
    const parts = isWord && typed.length === 1 && !token.endsWith('-') ? syllablesOf(token, langOf(token, own)) : typed;
    return parts.map((part, index) => ({
      text: index < parts.length - 1 && !part.endsWith('-') ? `${part}-` : part,
      lang: langOf(token, own),
    }));
  });
  // A number is read in the language of what it counts.
  const isNumber = ({ text }: LyricToken) => /^\d$/.test(text);
  return tokens.map((token, index) => {
    if (!isNumber(token)) return token;
    const beside =
      tokens.slice(index).find((one) => !isNumber(one)) ?? tokens.slice(0, index).findLast((one) => !isNumber(one));
    return beside ? { ...token, lang: beside.lang } : token;
  });
}
