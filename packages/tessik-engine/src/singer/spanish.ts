import { soundTable } from './sounds.ts';
import type { Consonant, Syllable, Vowel } from './syllable.ts';

/** How consonants sound: an h not at all, and c and z as in America. */
const CONSONANTS =
  soundTable<Consonant>(`b b; c k; ch ch; d d; f f; g g; gu g; h; j h; k k; l l; ll y; m m; n n; ñ n y; p p
  q k; qu k; r ɾ; rr ɾ; s s; t t; v b; w w; x k s; y y; z s`);
/** Before an e or i. */
const SOFT = soundTable<Consonant>('c s; g h');

const LETTERS = /(?<consonant>ch|ll|rr|[qg]u(?=[eiéí])|y(?=[aeiouáéíóú])|[bcdfghjklmnñpqrstvwxz])|[aeiouyáéíóúü]+/g;
/** An i or u glides to the vowel beside it, unless it has an accent. */
const NUCLEUS = /[iuüy]?[aeoáéóíú](?:[iuy](?![aeoáéóíú]))?|[iuü][iuy]|[iuüy]/g;
/** They begin a syllable together. */
const JOINED = /^(?:[bcdfgkpt]r|[bcfgkp]l)$/;

const plainVowel = (letter: string) => letter.normalize('NFD')[0].replace('y', 'i') as Vowel;

function syllableOf(onset: Consonant[], nucleus: string): Syllable {
  const glides = nucleus.length > 1 && /^[iuüy]/.test(nucleus);
  const vowels = [...(glides ? nucleus.slice(1) : nucleus)].map(plainVowel);
  const glide = plainVowel(nucleus) === 'i' ? 'y' : 'w';
  return { onset: glides ? [...onset, glide] : onset, vowels, main: 0, coda: [] };
}

/** The syllables of a word or a part of one; undefined where a letter is no Spanish one, or no vowel is there. */
export function readSpanish(text: string): Syllable[] | undefined {
  const word = text.toLowerCase().normalize('NFC');
  const syllables: Syllable[] = [];
  let waiting: { letters: string; sounds: Consonant[] }[] = [];
  const soundsOf = (from: number, to?: number) => waiting.slice(from, to).flatMap(({ sounds }) => sounds);
  let end = 0;
  for (const { 0: letters, index, groups } of word.matchAll(LETTERS)) {
    if (index !== end) return;
    end += letters.length;
    if (groups?.consonant) {
      const soft = /[eiéí]/.test(word[end] ?? '') ? SOFT.get(letters) : undefined;
      waiting.push({ letters, sounds: soft ?? CONSONANTS.get(letters) ?? [] });
      continue;
    }
    const last = waiting.slice(-2).map((one) => one.letters);
    const cut = syllables.length ? Math.max(0, waiting.length - (JOINED.test(last.join('')) ? 2 : 1)) : 0;
    syllables.at(-1)?.coda.push(...soundsOf(0, cut));
    const [first = letters, ...others] = letters.match(NUCLEUS) ?? [];
    syllables.push(syllableOf(soundsOf(cut), first), ...others.map((nucleus) => syllableOf([], nucleus)));
    waiting = [];
  }
  syllables.at(-1)?.coda.push(...soundsOf(0));
  return end === word.length && syllables.length ? syllables : undefined;
}
