import { readKana, readRomaji, toHiragana } from '../kana.ts';
import { readPinyin } from '../pinyin.ts';
import type { Consonant, Syllable } from '../syllable.ts';
import { type BankFolder, type Entry, isChained } from './folder.ts';
import { unlikeness } from './likeness.ts';

/** What was found for a syllable. */
export interface Choice {
  entry: Entry;
  /** What the recording has. */
  syllable: Syllable;
  /** How unlike it is to what was asked for; 0 for the same. */
  unlike: number;
  /** Its recording begins with the end of the sound before. */
  isChained: boolean;
}

/** `a か` and `- か`: with the end of the sound before it, or with silence. */
const CONTEXT = /^(?:[a-zN]{1,3}|-) /;
/** A pitch that is part of the name: `か_F4`. */
const PITCH = /[_ ]?[A-G][#♯]?\d$/;
/** Such a share of names that only Chinese has makes a Chinese voice. */
const LEAST_PINYIN = 0.3;

/** The letter by which a chain knows the sound before. */
const ENDINGS = new Map(
  Object.entries({ a: 'aæʌ', i: 'iɪɨ', u: 'uʊü', e: 'eEəer', o: 'oɔ' }).flatMap(([letter, vowels]) =>
    [...vowels].map((vowel) => [vowel, letter] as const),
  ),
);
const endingOf = ({ vowels, coda }: Syllable) =>
  coda.length > 0 ? 'n' : (ENDINGS.get(vowels.at(-1)?.slice(0, 1) ?? '') ?? 'n');

const NASALS: ReadonlySet<Consonant> = new Set(['m', 'n', 'ng']);
/** From here on everybody hears another syllable. */
const CLEARLY = 0.7;

const nameOf = ({ kana, romaji, pinyin, alias }: Syllable) => kana ?? pinyin ?? romaji ?? alias ?? '';

const choiceOf = (entry: Entry, syllable: Syllable, unlike: number): Choice => ({
  entry,
  syllable,
  unlike,
  isChained: isChained(entry),
});

/** Knows the names of a voice's recordings, and which of them is sung for a syllable. */
export class Aliases {
  readonly isChinese: boolean;
  private readonly affixes: BankFolder['affixes'];
  private readonly entries = new Map<string, Entry>();
  /** In any of its forms. */
  private readonly anyForm = new Map<string, Entry>();
  /** Each syllable that the voice has, by its name. */
  private readonly syllables = new Map<string, Syllable>();
  private readonly nearest = new Map<string, { name: string; unlike: number }>();

  constructor({ entries, affixes }: Pick<BankFolder, 'entries' | 'affixes'>) {
    this.affixes = affixes;
    const remember = (name: string, entry: Entry) => {
      if (!this.entries.has(name)) this.entries.set(name, entry);
    };
    for (const [alias, entry] of entries) remember(toHiragana(alias), entry);
    const names = [...this.entries].map(([alias, entry]) => {
      const name = this.withoutPitch(alias);
      remember(name, entry);
      const plain = name.replace(CONTEXT, '');
      if (!this.anyForm.has(plain)) this.anyForm.set(plain, entry);
      return plain;
    });
    const onlyChinese = names.filter((name) => readPinyin(name) && !readRomaji(name));
    this.isChinese = onlyChinese.length > LEAST_PINYIN * names.length;
    const read = this.isChinese ? readPinyin : (name: string) => readRomaji(name) ?? readKana(name);
    for (const name of new Set(names)) {
      const syllable = read(name);
      if (syllable) this.syllables.set(name, syllable);
    }
  }

  /** Nothing can be sung with a voice whose names nobody can read. */
  get isReadable(): boolean {
    return this.syllables.size > 0;
  }

  private withoutPitch(alias: string): string {
    for (const { prefix, suffix } of new Set(this.affixes.values()))
      if ((prefix || suffix) && alias.startsWith(prefix) && alias.endsWith(suffix))
        return alias.slice(prefix.length, alias.length - suffix.length);
    return alias.replace(PITCH, '');
  }

  private named(name: string, pitch: number | undefined): Entry | undefined {
    const affix = pitch === undefined ? undefined : this.affixes.get(Math.round(pitch));
    return (affix && this.entries.get(affix.prefix + name + affix.suffix)) ?? this.entries.get(name);
  }

  /** By a name, in the best of the forms that the voice may have. `before` is what is sung right before. */
  private inContext(name: string, before: Syllable | undefined, pitch: number | undefined): Entry | undefined {
    const chained = before && this.named(`${endingOf(before)} ${name}`, pitch);
    return chained ?? this.named(`- ${name}`, pitch) ?? this.named(name, pitch) ?? this.anyForm.get(name);
  }

  /** The recording for a syllable, or for the one that is least unlike. */
  find(syllable: Syllable, before?: Syllable, pitch?: number): Choice | undefined {
    const typed = syllable.alias === undefined ? undefined : this.named(toHiragana(syllable.alias), pitch);
    if (typed) return choiceOf(typed, syllable, 0);
    const names = this.isChinese ? [syllable.pinyin] : [syllable.kana, syllable.romaji];
    for (const name of names) {
      const entry = name && this.inContext(name, before, pitch);
      if (entry) return choiceOf(entry, syllable, 0);
    }
    const found = this.nearestTo(syllable);
    const entry = found && this.inContext(found.name, before, pitch);
    return entry && choiceOf(entry, this.syllables.get(found.name)!, found.unlike);
  }

  /**
   * What is sung one after the other for a syllable. Voices of single kana have none that closes: a vowel or ん follows.
   */
  piecesOf(syllable: Syllable): [Syllable, ...Syllable[]] {
    const { vowels, main, coda } = syllable;
    if (this.isChinese || vowels.length === 0 || this.knows(syllable)) return [syllable];
    const ending = { onset: [], main: 0 };
    const nasal = coda.find((one) => NASALS.has(one));
    const isOpen = vowels.length === main + 1 && coda.length === 0;
    return [
      isOpen ? syllable : { ...syllable, vowels: vowels.slice(0, main + 1), coda: [] },
      ...vowels.slice(main + 1).map((vowel): Syllable => ({ ...ending, vowels: [vowel], coda: [] })),
      ...(nasal ? [{ ...ending, vowels: [], coda: [nasal] }] : []),
    ];
  }

  /** Whether somebody has typed the name of a recording. */
  knows({ alias }: Syllable): boolean {
    return alias !== undefined && this.named(toHiragana(alias), undefined) !== undefined;
  }

  /** How a word sounds in this voice, where that is not as it is written. */
  soundsLike(syllable: Syllable): string | undefined {
    if (this.knows(syllable)) return undefined;
    const choices = this.piecesOf(syllable).map((piece) => this.find(piece));
    const isLost = syllable.coda.some((one) => !NASALS.has(one)) && !this.isChinese;
    if (!isLost && choices.every((choice) => choice && choice.unlike < CLEARLY)) return undefined;
    return choices.map((choice) => choice && nameOf(choice.syllable)).join('');
  }

  private nearestTo(syllable: Syllable): { name: string; unlike: number } | undefined {
    const { onset, vowels, main, coda } = syllable;
    const key = [onset, vowels, main, coda].join('|');
    let nearest = this.nearest.get(key);
    if (nearest) return nearest;
    for (const [name, candidate] of this.syllables) {
      const unlike = unlikeness(syllable, candidate);
      if (!nearest || unlike < nearest.unlike) nearest = { name, unlike };
    }
    if (nearest) this.nearest.set(key, nearest);
    return nearest;
  }

  /** By the first of some names that the voice has. */
  first(names: readonly string[]): Entry | undefined {
    return names.flatMap((name) => this.entries.get(name) ?? [])[0];
  }
}
