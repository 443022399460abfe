import { readEnglish } from './english.ts';
import { readRomaji } from './kana.ts';
import { readPinyin } from './pinyin.ts';
import { readSpanish } from './spanish.ts';
import type { Syllable } from './syllable.ts';

/** A word in Latin letters, as it is spread over notes. A piece without letters takes a syllable that is left. */
export type Pieces = string[];

type ReadPiece = (piece: string) => Syllable[] | undefined | Promise<Syllable[] | undefined>;

const asPinyin: ReadPiece = (piece) => {
  const syllable = readPinyin(piece);
  return syllable && [syllable];
};

/** Kitte and konna: a doubled consonant is only held longer, an n stands by itself. */
const asRomaji: ReadPiece = (piece) => {
  const parts = piece.replace(/([^aiueon])\1/gi, '$1').match(/n(?![aiueoy])'?|[^aiueo]*[aiueo]|.+/gi) ?? [];
  const syllables = parts.flatMap((part) => readRomaji(part) ?? []);
  return syllables.length === parts.length ? syllables : undefined;
};

const withoutAccents = (text: string) => text.normalize('NFD').replace(/\p{M}/gu, '');

const asEnglish: ReadPiece = (piece) => readEnglish(piece, 1);

/** Each piece by itself, where all can be read so. */
async function readEach(pieces: Pieces, read: ReadPiece): Promise<Syllable[][] | undefined> {
  const syllables = await Promise.all(pieces.map((piece) => (piece ? read(piece) : [])));
  return syllables.every((found) => found !== undefined) ? syllables : undefined;
}

/** One syllable for each note; the last takes what is left. */
async function readWhole(pieces: Pieces): Promise<Syllable[][] | undefined> {
  const syllables = await readEnglish(pieces.join(''), pieces.length);
  const last = pieces.length - 1;
  return syllables && pieces.map((_, index) => syllables.slice(index, index < last ? index + 1 : undefined));
}

/** The syllables of each piece, or undefined for a word that nobody can read. */
export async function readWord(pieces: Pieces, language: string): Promise<Syllable[][] | undefined> {
  const ownRead = { zh: asPinyin, yue: asPinyin, ja: asRomaji, es: readSpanish }[language.split('-')[0]];
  return (
    (ownRead && (await readEach(pieces, ownRead))) ??
    (await readWhole(pieces)) ??
    (await readEach(pieces, asEnglish)) ??
    // One syllable with an accent is rather pinyin with its tone.
    (pieces.length > 1 ? await readWhole(pieces.map(withoutAccents)) : undefined) ??
    (await readEach(pieces, asRomaji)) ??
    (await readEach(pieces, asPinyin)) ??
    (await readWhole(pieces.map(withoutAccents))) ??
    // Its letters sound as in most languages.
    (await readEach(pieces, readSpanish))
  );
}
