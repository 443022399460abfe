import { soundTable } from './sounds.ts';
import type { Consonant, Syllable, Vowel } from './syllable.ts';

const VOWELS = soundTable<Vowel>(
  'AA a; AE æ; AH ʌ; AO ɔ; AW a ʊ; AY a ɪ; EH E; ER er; EY E ɪ; IH ɪ; IY i; OW o ʊ; OY ɔ ɪ; UH ʊ; UW u',
);
const CONSONANTS = soundTable<Consonant>(`B b; CH ch; D d; DH ð; F f; G g; HH h; JH zh; K k; L l; M m; N n; NG ng; P p
  R r; S s; SH sh; T t; TH θ; V v; W w; Y y; Z z; ZH ʒ`);

/** Its vowels by the names that singers have for them. */
export const ENGLISH_VOWELS: readonly string[] = [...VOWELS.keys()].map((name) => name.toLowerCase());

/** Whether a syllable can begin with these. */
const opens = (sounds: Consonant[]) =>
  /^(?:\S+|(?:[bdgptkfθ]|sh) r|[bgpkfs] l|s [ptkmnf]|s [ptk] [rlwy]|[dgtksθ] w|\S+ y)$/.test(sounds.join(' ')) &&
  !sounds.includes('ng');

/** Syllables of sounds as a dictionary of English names them, `L AH1 V`; undefined where one of them is unknown. */
export function readArpabet(phones: string[]): Syllable[] | undefined {
  const syllables: (Syllable & { arpabet: string[] })[] = [];
  let consonants: Consonant[] = [];
  let names: string[] = [];
  for (const phone of phones) {
    const name = phone.replace(/[0-2]$/, '');
    const vowels = VOWELS.get(name);
    const sounds = CONSONANTS.get(name);
    names.push(name.toLowerCase());
    if (sounds) consonants.push(...sounds);
    else if (!vowels) return;
    else {
      const before = syllables.at(-1);
      // As many as can begin the new syllable go to it.
      const first = consonants.findIndex((_, index) => opens(consonants.slice(index)));
      const cut = first < 0 ? consonants.length : first;
      before?.coda.push(...consonants.slice(0, cut));
      before?.arpabet.push(...names.splice(0, cut));
      const stress = /[0-2]$/.exec(phone);
      syllables.push({
        ...{ onset: before ? consonants.slice(cut) : consonants, vowels, main: 0, coda: [], arpabet: names },
        ...(stress && { stress: Number(stress[0]) }),
      });
      consonants = [];
      names = [];
    }
  }
  if (!syllables.length)
    return consonants.length ? [{ onset: [], vowels: [], main: 0, coda: consonants, arpabet: names }] : undefined;
  syllables.at(-1)?.coda.push(...consonants);
  syllables.at(-1)?.arpabet.push(...names);
  return syllables;
}

/** The dictionary waits for the first English word: it takes some 20 MB. */
let loading: Promise<Record<string, string>> | undefined;

/** As it is written, and as the dictionary may know it: singin', ohhh. */
const spellingsOf = (word: string) => [
  word,
  word.replace(/in'$/, 'ing'),
  word.replace(/(.)\1{2,}/g, '$1$1'),
  word.replace(/(.)\1+/g, '$1'),
];

/** A word's syllables. Of several ways to say it the one that suits so many notes. */
export async function readEnglish(text: string, notes: number): Promise<Syllable[] | undefined> {
  loading ??= import('cmu-pronouncing-dictionary').then(({ dictionary }) => dictionary);
  const dictionary = await loading;
  const word = spellingsOf(text.toLowerCase()).find((spelling) => Object.hasOwn(dictionary, spelling));
  if (!word) return;
  const ways = [word, `${word}(2)`, `${word}(3)`]
    .filter((name) => Object.hasOwn(dictionary, name))
    .flatMap((name) => {
      const syllables = readArpabet(dictionary[name].split(' '));
      return syllables ? [syllables] : [];
    });
  const chosen = ways.find(({ length }) => length === notes) ?? ways[0];
  // A noun may be stressed otherwise than its verb.
  const alike = ways.filter(({ length }) => length === chosen?.length);
  return chosen?.map((syllable, at) =>
    alike.every((way) => way[at].stress === syllable.stress) ? syllable : { ...syllable, stress: 2 },
  );
}
