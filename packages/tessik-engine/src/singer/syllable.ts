/**
 * The sounds that all languages and voices share. `E` is the e of Chinese ie, `ə` that of de, `ɨ` the i of zhi, `er`
 * the r of Chinese er; the last five are English: cut, cat, law, book, sit.
 */
export type Vowel = 'a' | 'o' | 'e' | 'i' | 'u' | 'ü' | 'E' | 'ə' | 'ɨ' | 'er' | 'ʌ' | 'æ' | 'ɔ' | 'ʊ' | 'ɪ';

type Sonorant = 'm' | 'n' | 'ng' | 'l' | 'r' | 'ɾ' | 'w' | 'y';
type Stop = 'b' | 'd' | 'g' | 'p' | 't' | 'k';
type Fricative = 's' | 'sh' | 'x' | 'f' | 'h' | 'z' | 'ʒ' | 'v' | 'θ' | 'ð';
/** Pinyin zh, ch, j, q, z and c. English ch and j are `ch` and `zh`. */
type Affricate = 'zh' | 'ch' | 'j' | 'q' | 'dz' | 'ts';
export type Consonant = Sonorant | Stop | Fricative | Affricate;

/** What one note is sung as. */
export interface Syllable {
  onset: Consonant[];
  /** The vowel, with those that it glides from and to. None for consonants that hum by themselves, such as ん: see `coda`. */
  vowels: Vowel[];
  /** Which of the vowels gets the length. */
  main: number;
  coda: Consonant[];
  /** As recorded voices name it; pinyin without tone, `v` for ü. */
  kana?: string;
  romaji?: string;
  pinyin?: string;
  /** The sounds of English, as its dictionaries name them, in small letters. */
  arpabet?: string[];
  /** Of an English word: 0 without stress, 1 with the word's main one, 2 where neither is sure. */
  stress?: number;
  /** Typed for this note: a name of the recorded voice itself, which goes before all else. */
  alias?: string;
}

export type Reading =
  /**
   * `more` are further syllables that share the note: `separateSyllables` gives each a note of its own. `unread`: nobody could
   * read it, and it is sung as la. `stressed`: the note with the main stress of the word, for a syllable that has none.
   */
  | { kind: 'sung'; syllable: Syllable; more?: Syllable[]; unread?: true; stressed?: number }
  /** Goes on with the sound before it. */
  | { kind: 'hold' }
  | { kind: 'breath' }
  | { kind: 'rest' };
