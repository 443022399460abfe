import { readArpabet } from './english.ts';
import { readRomaji } from './kana.ts';
import { readPinyin } from './pinyin.ts';
import type { Consonant, Syllable, Vowel } from './syllable.ts';

const VOWELS: ReadonlySet<string> = new Set('a o e i u ü E ə ɨ er ʌ æ ɔ ʊ ɪ'.split(' '));
const CONSONANTS: ReadonlySet<string> = new Set(
  'm n ng l r ɾ w y b d g p t k s sh x f h z ʒ v θ ð zh ch j q dz ts'.split(' '),
);
const isVowel = (sound: string): sound is Vowel => VOWELS.has(sound);
const isConsonant = (sound: string): sound is Consonant => CONSONANTS.has(sound);

/** Sounds by the names that we use ourselves: consonants, vowels, consonants. */
function readSounds(sounds: string[]): Syllable | undefined {
  const start = sounds.findIndex(isVowel);
  const end = sounds.findLastIndex(isVowel) + 1;
  const onset = start < 0 ? [] : sounds.slice(0, start).filter(isConsonant);
  const vowels = sounds.slice(Math.max(0, start), end).filter(isVowel);
  const coda = sounds.slice(end).filter(isConsonant);
  if (onset.length + vowels.length + coda.length < sounds.length) return;
  const isGlide = vowels.length > 1 && /[iuü]/.test(vowels[0]);
  return { onset, vowels, main: isGlide ? 1 : 0, coda };
}

/**
 * What was typed as a note's phonemes. The language decides what a name means that several use: the i of `zh i`. A
 * recorded voice may know the whole by a name of its own.
 */
export function readPhonemes(phonemes: string[], language: string): Syllable | undefined {
  const joined = phonemes.join('');
  const syllable =
    (language.startsWith('zh') ? readPinyin(joined) : undefined) ??
    (language.startsWith('ja') ? readRomaji(joined) : undefined) ??
    readSounds(phonemes) ??
    readArpabet(phonemes)?.[0] ??
    readPinyin(joined) ??
    readRomaji(joined);
  return syllable && { ...syllable, alias: phonemes.join(' ') };
}
