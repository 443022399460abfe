import { readKana } from './kana.ts';
import { readPhonemes } from './phonemes.ts';
import { isHold, type SungNote, type SungPhrase } from './phrase.ts';
import { readPinyin } from './pinyin.ts';
import type { Reading, Syllable } from './syllable.ts';
import { readWord } from './words.ts';

const BREATH = /^(?:AP|br\d*)$/i;
const REST = /^(?:SP|R|[っッ])$/i;
const HAN = /^\p{Script=Han}/u;
const KANA = /^[ぁ-ゖァ-ヺ]/;
/**
 * A Chinese character, a kana with the small one that belongs to it, or the letters of a word: a hyphen at their end
 * goes on with the next note.
 */
const TOKENS =
  /\p{Script=Han}|[ぁ-ゖァ-ヺ][ぁぃぅぇぉゃゅょゎァィゥェォャュョヮ]?|[\p{Script=Latin}'’]+(?:-(?!\p{Script=Latin}))?/gu;

const LA = readPinyin('la') as Syllable;

/** Seconds of a syllable that shares its note with others. */
const SHORTEST = 0.02;

/** How digits are sung, one by one. Those behind a letter belong to its name or tell a tone. */
const DIGIT = /(?<!\p{Script=Latin}\d*)\d/gu;
const DIGITS = {
  zh: '零 一 二 三 四 五 六 七 八 九'.split(' '),
  ja: 'ゼロ いち に さん よん ご ろく なな はち きゅう'.split(' '),
  en: 'zero one two three four five six seven eight nine'.split(' '),
  es: 'cero uno dos tres cuatro cinco seis siete ocho nueve'.split(' '),
};

function digitsOf(language: string): readonly string[] {
  if (language.startsWith('ja')) return DIGITS.ja;
  if (language.startsWith('es')) return DIGITS.es;
  return /^(?:zh|yue|mixed|$)/.test(language) ? DIGITS.zh : DIGITS.en;
}

/** What one note holds of a text; without syllables nobody can read it. */
interface Token {
  note: number;
  text: string;
  language: string;
  syllables?: Syllable[];
  /** See `Reading`. */
  stressed?: number;
}

function tokensOf(notes: SungNote[], primaryLanguage: string | undefined): Token[] {
  const tokens: Token[] = [];
  for (const [note, { text, lang }] of notes.entries()) {
    const language = lang ?? primaryLanguage ?? '';
    // A + takes the next syllable of a word.
    if (text.trim() === '+' && /^\p{Script=Latin}?$/u.test(tokens.at(-1)?.text[0] ?? '-'))
      tokens.push({ note, text: '', language });
    if (isHold(text) || BREATH.test(text.trim()) || REST.test(text.trim())) continue;
    // Wide letters and narrow kana are the usual ones.
    const written = text.normalize('NFKC').replace(DIGIT, (digit) => `${digitsOf(language)[Number(digit)]} `);
    for (const [found] of written.matchAll(TOKENS)) tokens.push({ note, text: found, language });
  }
  return tokens;
}

/** The phrase's characters at once: how one is read depends on those around it. */
async function readCharacters(tokens: Token[]): Promise<void> {
  if (!tokens.length) return;
  const { pinyin } = await import('pinyin-pro');
  const names = pinyin(tokens.map(({ text }) => text).join(''), { toneType: 'none', type: 'array', v: true });
  for (const [index, token] of tokens.entries()) {
    // Sung words nearly never mean "must" by 得.
    const syllable = readPinyin(names[index] === 'dei' ? 'de' : (names[index] ?? ''));
    token.syllables = syllable && [syllable];
  }
}

/** Only where each syllable has a note of its own. */
function findStress(word: Token[]): void {
  const heard = word.filter(({ syllables }) => syllables?.length !== 0);
  const stressOf = ({ syllables }: Token) => (syllables?.length === 1 ? syllables[0].stress : undefined);
  const main = heard.filter((token) => stressOf(token) === 1);
  if (main.length !== 1 || heard.some((token) => stressOf(token) === undefined)) return;
  for (const token of heard) if (stressOf(token) === 0) token.stressed = main[0].note;
}

async function readWords(tokens: Token[]): Promise<void> {
  const words: Token[][] = [];
  for (const token of tokens) {
    const isOpen = !token.text || words.at(-1)?.at(-1)?.text.endsWith('-');
    if (isOpen) words.at(-1)?.push(token);
    else words.push([token]);
  }
  for (const word of words) {
    const pieces = word.map(({ text }) => text.replace(/-$/, '').replaceAll('’', "'"));
    const syllables = await readWord(pieces, word[0].language);
    for (const [index, token] of word.entries()) token.syllables = syllables?.[index];
    findStress(word);
  }
}

/**
 * What each note of a phrase is sung as, in the same order. Give the whole phrase: readings depend on neighbours, and
 * words reach over notes.
 */
export async function readPhrase(notes: SungNote[], primaryLanguage?: string): Promise<Reading[]> {
  const tokens = tokensOf(notes, primaryLanguage);
  const isJapanese = ({ language }: Token) => language.startsWith('ja');
  for (const token of tokens.filter(({ text }) => KANA.test(text))) {
    const syllable = readKana(token.text);
    token.syllables = syllable && [syllable];
  }
  await readCharacters(tokens.filter((token) => HAN.test(token.text) && !isJapanese(token)));
  await readWords(tokens.filter(({ text }) => !HAN.test(text) && !KANA.test(text)));

  const found = Map.groupBy(tokens, ({ note }) => note);
  const asWritten = (text: string, index: number): Reading => {
    const own = found.get(index);
    if (!own && isHold(text)) return { kind: 'hold' };
    if (!own || own.some(({ syllables }) => !syllables)) return { kind: 'sung', syllable: LA, unread: true };
    const [syllable, ...more] = own.flatMap(({ syllables }) => syllables ?? []);
    // A word that has fewer syllables than notes.
    if (!syllable) return { kind: 'hold' };
    if (more.length) return { kind: 'sung', syllable, more };
    const { stressed } = own[0];
    return { kind: 'sung', syllable, ...(stressed !== undefined && { stressed }) };
  };
  return notes.map(({ text, lang, phonemes }, index): Reading => {
    if (BREATH.test(text.trim())) return { kind: 'breath' };
    if (REST.test(text.trim())) return { kind: 'rest' };
    const reading = asWritten(text, index);
    if (!phonemes?.length) return reading;
    const typed = readPhonemes(phonemes, lang ?? primaryLanguage ?? '');
    if (typed) return { kind: 'sung', syllable: typed };
    // Only a recorded voice may know what is meant.
    if (reading.kind !== 'sung') return reading;
    return { ...reading, syllable: { ...reading.syllable, alias: phonemes.join(' ') } };
  });
}

/** The phrase with a note for each syllable, and their readings: all that a voice has to know. */
export function separateSyllables(
  phrase: SungPhrase,
  readings: Reading[],
): { phrase: SungPhrase; readings: Reading[] } {
  const parts = phrase.notes.flatMap((note, index) => {
    const reading = readings[index];
    if (reading.kind !== 'sung' || !reading.more) return [{ note, reading }];
    // A whole verse on one note would be but noise.
    const most = Math.max(1, Math.floor((note.off - note.on) / SHORTEST));
    const syllables = [reading.syllable, ...reading.more].slice(0, most);
    const length = (note.off - note.on) / syllables.length;
    return syllables.map((syllable, part) => ({
      note: { ...note, on: note.on + part * length, off: note.on + (part + 1) * length, phonemeOffsets: undefined },
      reading: { kind: 'sung' as const, syllable, unread: reading.unread },
    }));
  });
  return {
    phrase: { ...phrase, notes: parts.map(({ note }) => note) },
    readings: parts.map(({ reading }) => reading),
  };
}
