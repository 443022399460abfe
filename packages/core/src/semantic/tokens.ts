import { germanSpellings, pointedLetter, RIGHT_TO_LEFT } from '../text/index.ts';
import { foldJapanese, spellingsOf } from './japanese.ts';

const CJK = '\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}\\p{Script=Hangul}ー';
const RUN = new RegExp(`[${CJK}]+`, 'gu');
/** The same over the ends of lines, where a word may be broken anywhere. */
const RUN_OVER_LINES = new RegExp(`[${CJK}]+(?:[ \\t]*\\n[ \\t]*[${CJK}]+)*`, 'gu');
const ONE = new RegExp(`^[${CJK}]$`, 'u');
const PAIR = new RegExp(`^[${CJK}]{2}$`, 'u');
/** An apostrophe ends a word, and the `s` after it is too short to count. */
const WORD = /[\p{L}\p{M}\p{N}]+/gu;
/** Names such as C++ and C#, whose signs tell them from their letter. */
const SIGNED = /(?<![\p{L}\p{M}\p{N}])\p{L}+(?:\+\+|#)(?![\p{L}+#])/gu;
/** Scripts whose words can do without the signs above and below their letters. */
const BARE = /[\p{Script=Latin}\p{Script=Greek}\p{Script=Cyrillic}\p{Script=Arabic}\p{Script=Hebrew}]/u;
/** Scripts that leave no blanks between their words. */
const UNBROKEN = /[\p{Script=Thai}\p{Script=Lao}\p{Script=Khmer}\p{Script=Myanmar}]/u;
/** Articles, prepositions and the like that Hebrew and Arabic write as one with the next word. */
const ATTACHED = /^(?:[והבלכמש]|[وف]?[بك]?ال|[وف]?لل|و)(?=.{3})/;
/** Within abbreviations and foreign names, as in צה״ל. */
const HEBREW_QUOTE = /["'’״׳](?<=[א-ת].)(?=[א-ת])/g;
/** Letters that stand for each other, as keyboards and habits have them. */
const ARABIC_TWINS: Record<string, string> = { ة: 'ه', ۀ: 'ه', ى: 'ي', ی: 'ي', ک: 'ك' };
const SHORT_SYLLABLE = /^[^aeiou]*[aeiou][^aeiouwxy]$/;

/** Without accents and the endings of English plurals and verbs: the first step of Porter's algorithm. */
function stemOf(word: string): string {
  if (!BARE.test(word)) return word;
  let stem = word.normalize('NFD').replace(/\p{M}/gu, '').replaceAll('ß', 'ss');
  if (RIGHT_TO_LEFT.test(stem)) return stem.replace(/[ةۀىیک]/g, (letter) => ARABIC_TWINS[letter]!);
  if (stem.length < 4 || stem.length > 40) return stem;
  stem = stem
    .replace(/(?<=..)ie[sd]$/, 'y')
    .replace(/(?<=ss|x|ch|sh)es$/, '')
    .replace(/(?<![sui])s$/, '');
  const [, verb] = /^(.*[aeiouy].*?)(?:ing|(?<!e)ed)$/.exec(stem) ?? [];
  if (verb && verb.length > 2)
    stem = SHORT_SYLLABLE.test(verb) ? `${verb}e` : verb.replace(/(?<=..)([^aeiouflsz])\1$/, '$1');
  return stem.length > 5 ? stem.replace(/e$/, '') : stem;
}

const stems = new Map<string, string>();
const MOST_STEMS = 32_000;

function knownStem(word: string): string {
  let stem = stems.get(word);
  if (stem === undefined) {
    if (stems.size === MOST_STEMS) stems.clear();
    stem = stemOf(word);
    stems.set(word, stem);
  }
  return stem;
}

let segmenter: Intl.Segmenter | undefined;

function wordsIn(text: string): string[] {
  const words = text.match(WORD) ?? [];
  if (!UNBROKEN.test(text)) return words;
  segmenter ??= new Intl.Segmenter('th', { granularity: 'word' });
  return words.flatMap((word) =>
    UNBROKEN.test(word) ? Array.from(segmenter!.segment(word), ({ segment }) => segment) : word,
  );
}

function addPairs(run: string, tokens: string[]): void {
  const characters = /[\ud800-\udbff]/.test(run) ? [...run] : run;
  if (characters.length === 1) tokens.push(run);
  for (let at = 1; at < characters.length; at++) tokens.push(characters[at - 1]! + characters[at]!);
}

/** Whether a token is a single Chinese, Japanese or Korean character, or two of them side by side. */
export const isCharacter = (token: string): boolean => token.length <= 2 && ONE.test(token);
export const isCharacterPair = (token: string): boolean => token.length <= 4 && PAIR.test(token);

/** TeX commands, then the pairs of Chinese, Japanese and Korean characters, then the other words with their stems. */
export function tokenize(text: string): string[] {
  const tokens: string[] = [];
  let rest = text.normalize('NFKC');
  if (rest.includes('\\')) {
    for (const command of text.match(/\\[A-Za-z]{2,}/g) ?? []) tokens.push(command.toLowerCase());
    rest = rest.replace(/\\[A-Za-z]+/g, ' ');
  }
  rest = rest.replace(RUN_OVER_LINES, (run) => {
    addPairs(foldJapanese(run.replace(/\s+/g, '')), tokens);
    return ' ';
  });
  rest = rest.replace(HEBREW_QUOTE, '');
  if (/\+\+|#/.test(rest)) tokens.push(...(rest.toLowerCase().match(SIGNED) ?? []));
  for (const word of wordsIn(rest.toLowerCase())) {
    if (word.length < 2 && !/\p{N}/u.test(word)) continue;
    const stem = knownStem(word);
    tokens.push(word);
    if (stem !== word) tokens.push(stem);
    for (let root = stem; ATTACHED.test(root); tokens.push(root)) root = root.replace(ATTACHED, '');
  }
  return tokens;
}

/** A Hebrew or Arabic word as it may be written with more points than it was typed with. */
const withPoints = (word: string): string =>
  Array.from(word.normalize('NFD').replace(/\p{M}/gu, ''), (letter) => pointedLetter(letter) ?? letter).join(
    '["\'’״׳]?',
  );

/** Finds the words of a query in a text as it is written, for showing them; null when it has none. */
export function wordPattern(query: string): RegExp | null {
  const phrases = query.normalize('NFKC').match(RUN) ?? [];
  const words = [...new Set([...phrases, ...tokenize(query).flatMap(germanSpellings)])]
    .sort((a, b) => b.length - a.length)
    .slice(0, 60);
  // The text may have its accents and syllables in parts.
  const sources = [...new Set(words.flatMap((word) => [word, word.normalize('NFD')]))]
    .map((found) => (RIGHT_TO_LEFT.test(found) ? withPoints(found) : found.replace(/[\\+]/g, '\\$&')))
    .map((word) => (/^[a-z\d]/.test(word) ? `(?<![a-z\\d])${word}` : word))
    // A line may end within it.
    .map((word) => (word.search(RUN) === 0 ? Array.from(word, spellingsOf).join('\\s?') : word));
  return words.length > 0 ? new RegExp(sources.join('|'), 'gi') : null;
}
