import { RIGHT_TO_LEFT } from '@lumivane/core/text';
import { CLUSTERED, keepsWords, readClusters } from './clusters.ts';
import { type DrawnGlyph, drawnGlyphs } from './drawn-glyphs.ts';
import { glyphsByRun, placesOf, seenFrom, sizeOf } from './glyphs-by-run.ts';
import { loadPdfLibrary, type PdfDocument, withoutPictures } from './open.ts';
import type { TextRun } from './page-text.ts';

const SHAPED = /[\ufb1d-\ufdff\ufe70-\ufefc]/g;
/** Stretches a line; between two letters it is none itself. */
const KASHIDA = /(?<=\p{L}\p{M}*)\u0640+(?=\p{L})/gu;

const runsRightToLeft = (text: string): boolean => RIGHT_TO_LEFT.test(text);

/** A gap that parts words, as a share of the font's size. Some letters stand apart by an eighth of it. */
const BLANK = 0.16;
/** The same between letters that may be drawn so far apart, on pages that draw their blanks. */
const UNDRAWN_BLANK = 0.35;
/** A blank that takes no room was no blank. */
const NO_GAP = 0.05;
/** A wider gap sets two cells of a table apart. */
const CELL_GAP = 1.5;

/** A letter with the marks on it, or a blank. */
interface Letter {
  str: string;
  left: number;
  right: number;
  run: TextRun;
}

/** What a sign is for the order of a line. */
type Kind = 'right' | 'left' | 'number' | 'joint' | 'unit' | 'gap' | 'other';

const KINDS: [Kind, RegExp][] = [
  ['number', /^\p{Nd}/u],
  ['right', RIGHT_TO_LEFT],
  ['left', /^\p{L}/u],
  ['joint', /^[.,:/+\-\u060c\u066b\u066c]/],
  ['unit', /^[#$%¢-¥°±\u066a\u2030-\u2034\u20a0-\u20cf∓]/],
  ['gap', /^\n/],
];
const kindOf = ({ str }: Letter): Kind => KINDS.find(([, pattern]) => pattern.test(str))?.[0] ?? 'other';
/** One sign for each, so that a line can be searched for them. */
const SIGNS: Record<Kind, string> = { right: 'R', left: 'L', number: 'N', joint: 'J', unit: 'U', gap: 'G', other: 'O' };

const BRACKETS = '()[]{}«»‹›';
const MIRRORED = `${BRACKETS}<>`;
const isOpening = (sign: string): boolean => MIRRORED.indexOf(sign) % 2 === 0;
const mirror = (sign: string): string => {
  const at = MIRRORED.indexOf(sign);
  return at < 0 ? sign : MIRRORED[at ^ 1]!;
};

interface Stretch {
  letters: Letter[];
  isRightToLeft: boolean;
}

/** What between letters that run to the left is read from left to right all the same. */
const FOREIGN = /U*[LN](?:[^RG]*[LN])?U*/g;
const NUMBER = /N+(?:JN+)*/g;
const NUMBER_WITH_UNIT = /U*N+(?:JN+)*U*/g;

/**
 * A unit and the number before it, which are drawn just as a name and the number after it are: "300 mg", "Windows 11".
 */
const MEASURED =
  /^((?:[kmcdnµμ]?(?:g|m[²³]?|l|L|mol|Eq)|[CF]°|[kMGT]B|[kMG]?Hz|k?Pa|k?cal|kWh?|mA|mV|mcg|mmHg|IU|USD|EUR)(?:\/(?:[kmcdµμ]?(?:g|m|l|L|s)|min|h))?) [\d.,:/+-]+$/;

const textOf = (letters: readonly Letter[]): string => letters.map(({ str }) => str).join('');
const signsOf = (letters: readonly Letter[]): string => letters.map((letter) => SIGNS[kindOf(letter)]).join('');

/** Whether a bracket that was opened in these letters is still open. */
const isOpen = (letters: readonly Letter[]): boolean =>
  letters.reduce((depth, { str }) => (BRACKETS.includes(str) ? depth + (isOpening(str) ? 1 : -1) : depth), 0) > 0;

/** The end of what is read from left to right: with its last bracket, and the hyphen at which a line was broken. */
function endOf(letters: readonly Letter[], signs: string, from: number, to: number): number {
  if (signs[to] === 'J' && signs[to + 1] !== 'R') return to + 1;
  return BRACKETS.includes(letters[to]?.str ?? ' ') && isOpen(letters.slice(from, to)) ? to + 1 : to;
}

/** The letters of a line, given from left to right, as they are read from the right. */
function readFromRight(letters: Letter[]): Stretch[] {
  const signs = signsOf(letters);
  const isArabic = letters.some(({ str }) => /\p{Script=Arabic}/u.test(str));
  const stretches: Stretch[] = [];
  let end = 0;
  const addUpTo = (to: number, isRightToLeft: boolean) => {
    const part = letters.slice(end, to);
    end = to;
    if (part.length > 0) stretches.unshift({ letters: isRightToLeft ? part.reverse() : part, isRightToLeft });
  };
  for (const { index, 0: between } of signs.matchAll(/[^RG]+/g)) {
    const pattern = between.includes('L') ? FOREIGN : isArabic ? NUMBER : NUMBER_WITH_UNIT;
    for (const found of between.matchAll(pattern)) {
      const from = index + found.index;
      const to = endOf(letters, signs, from, from + found[0].length);
      const unit = MEASURED.exec(textOf(letters.slice(from, to)))?.[1];
      addUpTo(from, true);
      if (unit) {
        addUpTo(from + unit.length, unit.endsWith('°'));
        addUpTo(from + unit.length + 1, true);
      }
      addUpTo(to, false);
    }
  }
  addUpTo(letters.length, true);
  return stretches;
}

/** The same for a line that is read from the left, and only quotes what runs to the left. */
function readFromLeft(letters: Letter[]): Stretch[] {
  const stretches: Stretch[] = [];
  let end = 0;
  for (const { index, 0: quoted } of signsOf(letters).matchAll(/R(?:[^LG]*R)?/g)) {
    stretches.push({ letters: letters.slice(end, index), isRightToLeft: false });
    end = index + quoted.length;
    stretches.push(...readFromRight(letters.slice(index, end)));
  }
  return [...stretches, { letters: letters.slice(end), isRightToLeft: false }];
}

/** Parts letters of a word that would otherwise be joined. */
const NON_JOINER = '\u200c';
/** Marks, and the signs that only keep letters apart or together, belong to the letter before them. */
const isMark = (str: string): boolean => /^[\p{M}\u200c\u200d]+$/u.test(str);
const isRoomlessBlank = (letter?: Letter): boolean => letter?.str.trim() === '' && letter.left === letter.right;

/** The letters of a line from left to right, with one blank between two words. */
function lettersOf(
  line: readonly TextRun[],
  glyphs: Map<TextRun, DrawnGlyph[]>,
  blank: number,
  blanks: readonly DrawnGlyph[],
): Letter[] {
  const [first] = line as [TextRun];
  const places = placesOf(blanks, first);
  const placed = line.flatMap((run) => {
    const size = sizeOf(run);
    return (glyphs.get(run) ?? []).flatMap((glyph): Letter[] => {
      const { str, width } = glyph;
      const { ahead, aside } = seenFrom(run, glyph);
      // What the renderer has left out lies elsewhere, and a foreign letter without width is a mark of which nothing is known.
      const isHere = aside < size && (!str.trim() || (ahead > -size && ahead < run.width + size));
      if (!isHere || (str.trim() && !isMark(str) && width === 0 && !runsRightToLeft(str))) return [];
      const left = seenFrom(first, glyph).ahead;
      return [{ str, left, right: left + width, run }];
    });
  });
  const written = placed.filter(({ str }) => runsRightToLeft(str));
  const steps = written.slice(1).map(({ left }, at) => Math.sign(left - written[at]!.left));
  const isDrawnFromLeft = steps.reduce((sum, step) => sum + step, 0) > 0;
  const letters: Letter[] = [];
  for (const letter of isDrawnFromLeft ? placed.reverse() : placed) {
    // Office programs write a blank without room for a mark that is drawn with the next one.
    while (isMark(letter.str) && isRoomlessBlank(letters.at(-1))) letters.pop();
    const last = letters.at(-1);
    if (isMark(letter.str) && last) last.str += letter.str;
    else letters.push(letter);
  }
  const spaced: Letter[] = [];
  let isBlank = false;
  // A blank without room stands where the letter after it does.
  const placeOf = ({ str, left, run }: Letter) => (str.trim() ? left : left - NO_GAP * sizeOf(run));
  // Half a ligature may have no width: then both stand at one place, the one that is read last at the left.
  for (const letter of letters.reverse().sort((one, other) => placeOf(one) - placeOf(other))) {
    if (!letter.str.trim()) {
      isBlank = true;
      continue;
    }
    const before = spaced.at(-1);
    const gap = before ? (letter.left - before.right) / sizeOf(letter.run) : 0;
    const isOneWord = before && runsRightToLeft(before.str) && runsRightToLeft(letter.str);
    isBlank ||= places.some((place) => before && place > before.right && place < letter.left);
    if (before && (isBlank || gap > (isOneWord ? blank : BLANK))) {
      const right = Math.max(before.right, letter.left);
      const str = gap > CELL_GAP ? '\n' : gap > NO_GAP ? ' ' : NON_JOINER;
      spaced.push({ str, left: before.right, right, run: before.run });
    }
    spaced.push(letter);
    isBlank = false;
  }
  return spaced;
}

/** The share of letters that run to the left. */
function shareOf(text: string): number {
  const letters = text.match(/\p{L}/gu) ?? [];
  return letters.filter(runsRightToLeft).length / (letters.length || 1);
}

const STOP = /^[.,:;!?\u060c\u061b\u061f\u06d4]/;

/** Whether a line begins at the right. Which one of its ends has a full stop tells; else what most letters do. */
function beginsAtRight(letters: Letter[], pageShare: number): boolean {
  const [first, last] = [letters[0], letters.at(-1)];
  if (first && last && STOP.test(first.str) !== STOP.test(last.str)) return STOP.test(first.str);
  return 2 * shareOf(textOf(letters)) + pageShare > 1.5;
}

/**
 * The fonts whose brackets are not the signs that are seen, but what was typed where such a line is read from its other
 * end: there they enclose something as they are.
 */
function fontsOfTypedBrackets(lines: Stretch[][]): Set<string> {
  const votes = new Map<string, number>();
  for (const stretches of lines) {
    const brackets = stretches
      .filter(({ isRightToLeft }) => isRightToLeft)
      .flatMap(({ letters }) => letters.filter(({ str }) => MIRRORED.includes(str)));
    const [first, last] = [brackets[0], brackets.at(-1)];
    if (!first || !last) continue;
    const vote = (isOpening(first.str) ? 1 : -1) + (isOpening(last.str) ? -1 : 1);
    votes.set(first.run.fontName, (votes.get(first.run.fontName) ?? 0) + vote);
  }
  return new Set([...votes].filter(([, lead]) => lead > 0).map(([font]) => font));
}

/** A word or a blank as the renderer would give it; letters are placed as seen from the line's first run. */
function runOf(letters: Letter[], isRightToLeft: boolean, line: TextRun, typed: ReadonlySet<string>): TextRun {
  const [{ run }] = letters as [Letter];
  const [a = 1, b = 0, c = 0, d = 1, x = 0, y = 0] = run.transform as number[];
  const left = Math.min(...letters.map((letter) => letter.left));
  const right = Math.max(...letters.map((letter) => letter.right));
  const ahead = (left - seenFrom(line, { x, y }).ahead) / (Math.hypot(a, b) || 1);
  const isMirrored = isRightToLeft !== typed.has(run.fontName);
  const str = letters.map((letter) => (isMirrored ? mirror(letter.str) : letter.str)).join('');
  return {
    ...run,
    str: str.replace('\n', ' ').replace(KASHIDA, ''),
    dir: isRightToLeft ? 'rtl' : 'ltr',
    transform: [a, b, c, d, x + ahead * a, y + ahead * b],
    width: right - left,
    hasEOL: false,
  };
}

const belongTogether = (one: Letter, other: Letter): boolean =>
  one.run.fontName === other.run.fontName &&
  sizeOf(one.run) === sizeOf(other.run) &&
  Boolean(one.str.trim()) === Boolean(other.str.trim());

function runsOf({ letters, isRightToLeft }: Stretch, line: TextRun, typed: ReadonlySet<string>): TextRun[] {
  const words: Letter[][] = [];
  for (const letter of letters) {
    const last = words.at(-1);
    if (last && belongTogether(last[0]!, letter)) last.push(letter);
    else words.push([letter]);
  }
  return words.map((word) => runOf(word, isRightToLeft, line, typed));
}

function linesOf(runs: readonly TextRun[]): TextRun[][] {
  const lines: TextRun[][] = [[]];
  for (const run of runs) {
    lines.at(-1)!.push(run);
    if (run.hasEOL) lines.push([]);
  }
  return lines;
}

/** Reads each line by the glyphs of its page. */
function readLines(runs: TextRun[], drawn: readonly DrawnGlyph[]): TextRun[][] {
  const glyphs = glyphsByRun(runs, drawn);
  const pageShare = shareOf(runs.map(({ str }) => str).join(''));
  const blanks = drawn.filter(({ str, width }) => str === ' ' && width > 0);
  const blank = blanks.length > 0 ? UNDRAWN_BLANK : BLANK;
  const lines = linesOf(runs).map((line) => {
    if (!line.some(({ str }) => runsRightToLeft(str)))
      return { line: line.some(({ str }) => CLUSTERED.test(str)) ? readClusters(line, glyphs, blanks) : line };
    const letters = lettersOf(line, glyphs, blank, blanks);
    return { line, stretches: beginsAtRight(letters, pageShare) ? readFromRight(letters) : readFromLeft(letters) };
  });
  const typed = fontsOfTypedBrackets(lines.flatMap(({ stretches }) => (stretches ? [stretches] : [])));
  return lines.map(({ line, stretches }) => {
    const read = stretches?.flatMap((stretch) => runsOf(stretch, line[0]!, typed)) ?? [];
    if (read.length === 0) return line;
    read.at(-1)!.hasEOL = line.at(-1)!.hasEOL;
    return read;
  });
}

/**
 * Puts lines with Hebrew or Arabic letters into the order in which they are read. Programs draw them from either end,
 * letter by letter or with gaps in place of blanks, so only the places of their glyphs tell how they read. What the file
 * says that glyphs are to be read as goes before what each of them stands for, also in Indian letters and their like.
 */
export async function readComplexScripts(opened: PdfDocument, number: number, runs: TextRun[]): Promise<TextRun[]> {
  if (!runs.some(({ str }) => runsRightToLeft(str) || CLUSTERED.test(str))) return runs;
  const { normalizeUnicode } = await loadPdfLibrary();
  const page = await (await withoutPictures(opened)).getPage(number);
  const drawn = await drawnGlyphs(page, async () => {
    const { markedTexts } = await import('./marked-texts.ts');
    return markedTexts(opened, number).catch(() => []);
  });
  // What the page draws is kept until then.
  page.cleanup();
  const single = drawn.flatMap((glyph) => glyph.parts ?? glyph);
  for (const glyph of single) {
    const plain = normalizeUnicode(glyph.str).replace(SHAPED, (sign: string) => sign.normalize('NFKC'));
    // Marks that have one glyph are a blank with marks on it.
    glyph.str = plain.trim() || plain;
  }
  const read = readLines(runs, drawn);
  if (single.length === drawn.length) return read.flat();
  const asDrawn = readLines(runs, single);
  return read.flatMap((line, at) => (keepsWords(line, asDrawn[at]!) ? line : asDrawn[at]!));
}
