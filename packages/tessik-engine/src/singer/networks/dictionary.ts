import { existsSync } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { isRecord, listOf } from '@lumivane/core/formats';
import { unlikeness, versionOfVoice } from '../bank/index.ts';
import { ENGLISH_VOWELS } from '../english.ts';
import { readKana, readRomaji } from '../kana.ts';
import { readPinyin } from '../pinyin.ts';
import type { Syllable } from '../syllable.ts';
import { readPart } from './bank.ts';
import { BankFault } from './fault.ts';
import { readSettings, type Settings } from './settings.ts';

/** The sounds of a syllable by the names that the singer has for them. */
export interface Spelled {
  /** What lies before the beat. */
  before: string[];
  /** From the vowel on. */
  from: string[];
}

/** A dictionary of the singer's, and its language where it says that. */
interface Source {
  language: string;
  /** Absent where it is too large to be read. */
  settings?: Settings;
}

const FILE = /^dsdict(?:-([\w-]+))?\.yaml$/i;
/** Where dictionaries lie, the best first. */
const FOLDERS = ['dsdur', '.', 'dspitch', 'dsvariance'];
/** Larger ones list the words of English, which is read by its sounds. */
const LARGEST = 2 ** 20;
/** From here on everybody hears another syllable. */
const CLEARLY = 0.7;
const LANGUAGES = ['zh', 'ja', 'en'];

const readers: Record<string, (name: string) => Syllable | undefined> = {
  zh: readPinyin,
  ja: (name) => readRomaji(name) ?? readKana(name),
};

export const dictionariesIn = async (bank: string): Promise<{ file: string; language: string }[]> => {
  for (const folder of FOLDERS.map((name) => join(bank, name))) {
    const names = existsSync(folder) ? await readdir(folder) : [];
    const found = names.flatMap((name) => {
      const [matched, language = ''] = FILE.exec(name) ?? [];
      return matched ? [{ file: join(folder, name), language: language.toLowerCase() }] : [];
    });
    if (found.length > 0) return found;
  }
  return [];
};

const keyOf = ({ onset, vowels, main, coda }: Syllable) => [onset, vowels, main, coda].join('|');

/** Knows how a singer spells syllables. */
export class Dictionary {
  private readonly tokens: ReadonlySet<string>;
  private readonly vowels = new Set<string>();
  /** Each syllable's sounds, by language and name. */
  private readonly entries = new Map<string, string[]>();
  private readonly syllables: { name: string; sounds: string[]; syllable: Syllable }[] = [];
  private readonly nearest = new Map<string, { name: string; sounds: string[]; unlike: number }>();

  constructor(tokens: Iterable<string>, sources: readonly Source[]) {
    this.tokens = new Set(tokens);
    for (const { language, settings } of sources) {
      if (!settings) {
        for (const vowel of ENGLISH_VOWELS) this.vowels.add(this.soundNamed(vowel, 'en') ?? vowel);
        continue;
      }
      for (const { symbol, type } of listOf(settings.symbols).filter(isRecord)) {
        const sound = typeof symbol === 'string' ? this.soundNamed(symbol, language) : undefined;
        if (sound !== undefined && type === 'vowel') this.vowels.add(sound);
      }
      const entries = listOf(settings.entries).filter(isRecord);
      const names = entries.map(({ grapheme }) => String(grapheme));
      const languages = language ? [language] : languagesOf(names);
      for (const [index, { phonemes }] of entries.entries()) {
        const sounds = listOf(phonemes).map((one) => this.soundNamed(String(one), language));
        if (sounds.length === 0 || sounds.includes(undefined)) continue;
        for (const own of languages) this.add(own, names[index], sounds as string[]);
      }
    }
  }

  private add(language: string, name: string, sounds: string[]): void {
    const key = `${language} ${name}`;
    if (this.entries.has(key)) return;
    this.entries.set(key, sounds);
    const syllable = readers[language]?.(name);
    if (syllable) this.syllables.push({ name, sounds, syllable });
  }

  /** With several languages a sound is called `zh/a`. */
  private soundNamed(name: string, language: string): string | undefined {
    const prefixes = language ? [language] : LANGUAGES;
    return [name, ...prefixes.map((one) => `${one}/${name}`)].find((one) => this.tokens.has(one));
  }

  private soundsOf(names: readonly string[] | undefined, language: string): string[] | undefined {
    const sounds = names?.map((name) => this.soundNamed(name, language));
    return sounds?.length && !sounds.includes(undefined) ? (sounds as string[]) : undefined;
  }

  /** As somebody has typed it, or as the dictionary has it. */
  private find({ alias, pinyin, romaji, kana, arpabet }: Syllable): string[] | undefined {
    return (
      this.typed(alias) ??
      this.entries.get(`zh ${pinyin}`) ??
      this.entries.get(`ja ${romaji}`) ??
      this.entries.get(`ja ${kana}`) ??
      this.soundsOf(arpabet, 'en')
    );
  }

  private typed(alias: string | undefined): string[] | undefined {
    if (alias === undefined) return undefined;
    const languages = ['', ...LANGUAGES];
    return (
      this.soundsOf(alias.split(' '), '') ?? languages.flatMap((one) => [this.entries.get(`${one} ${alias}`) ?? []])[0]
    );
  }

  private nearestTo(syllable: Syllable) {
    const key = keyOf(syllable);
    let nearest = this.nearest.get(key);
    if (nearest) return nearest;
    for (const { name, sounds, syllable: other } of this.syllables) {
      const unlike = unlikeness(syllable, other);
      if (!nearest || unlike < nearest.unlike) nearest = { name, sounds, unlike };
    }
    // A singer without syllables still has vowels.
    const [vowel = 'SP'] = this.vowels;
    nearest ??= { name: vowel, sounds: [vowel], unlike: CLEARLY };
    this.nearest.set(key, nearest);
    return nearest;
  }

  spell(syllable: Syllable): Spelled {
    const sounds = this.find(syllable) ?? this.nearestTo(syllable).sounds;
    const found = sounds.findIndex((sound) => this.vowels.has(sound));
    const vowel = Math.max(0, found);
    return { before: sounds.slice(0, vowel), from: sounds.slice(vowel) };
  }

  isVowel(sound: string): boolean {
    return this.vowels.has(sound);
  }

  /** Whether somebody has typed what the singer knows. */
  knows({ alias }: Syllable): boolean {
    return this.typed(alias) !== undefined;
  }

  /** How a word sounds with this singer, where that is not as it is written. */
  soundsLike(syllable: Syllable): string | undefined {
    if (this.find(syllable)) return undefined;
    const { name, unlike } = this.nearestTo(syllable);
    return unlike < CLEARLY ? undefined : name;
  }
}

/** A dictionary that doesn't say whose it is: most names are read in one language only. */
function languagesOf(names: readonly string[]): string[] {
  const readIn = (language: string) => names.filter((name) => readers[language](name)).length;
  const [chinese, japanese] = [readIn('zh'), readIn('ja')];
  return chinese + japanese === 0 ? ['en'] : [chinese >= japanese ? 'zh' : 'ja'];
}

async function readDictionary(bank: string): Promise<Dictionary> {
  const [part, files] = [await readPart(bank, '.'), await dictionariesIn(bank)];
  if (!part || files.length === 0) throw new BankFault('缺了词典 dsdict.yaml', 'The dictionary dsdict.yaml is missing');
  const sources: Source[] = [];
  for (const { file, language } of files) {
    const isLarge = (await stat(file)).size > LARGEST;
    sources.push({ language, ...(!isLarge && { settings: await readSettings(file, LARGEST) }) });
  }
  return new Dictionary(part.tokens.keys(), sources);
}

let open: { key: string; dictionary: Promise<Dictionary> } | undefined;

/** That of the last singer stays open: it may be large. */
export function dictionaryOf(bank: string): Promise<Dictionary> {
  const key = `${bank}\n${versionOfVoice(bank)}`;
  if (open?.key !== key) open = { key, dictionary: readDictionary(bank) };
  return open.dictionary;
}
