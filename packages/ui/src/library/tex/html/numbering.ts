import type { TexContext } from './context.ts';

const SECTIONS = ['part', 'chapter', 'section', 'subsection', 'subsubsection', 'paragraph', 'subparagraph'];
/** What LaTeX's books number within their chapters. */
const BY_CHAPTER = ['equation', 'figure', 'table'];

export const isSection = (name: string): boolean => SECTIONS.includes(name);

/** How deep a heading stands. Where a document has no chapters, its sections come first. */
export const sectionLevel = (name: string, { hasChapters }: TexContext): number =>
  Math.max(0, SECTIONS.indexOf(name) - (hasChapters ? 0 : 1));

const written = ([first = 0, ...others]: number[], { inAppendix }: TexContext): string =>
  [inAppendix && first > 0 && first <= 26 ? String.fromCharCode(64 + first) : first, ...others].join('.');

const numbersDownTo = (level: number, { counters }: TexContext): number[] =>
  Array.from({ length: level }, (_, index) => counters.sec[index] ?? 0);

/** The number of a heading that begins here; undefined for one that has none. */
export function sectionNumber(name: string, isStarred: boolean, context: TexContext): string | undefined {
  const level = sectionLevel(name, context);
  if (isStarred || level === 0 || name.endsWith('paragraph')) return undefined;
  const numbers = numbersDownTo(level, context);
  numbers[level - 1]!++;
  context.counters.sec = numbers;
  return written(numbers, context);
}

export function beginAppendix(context: TexContext): void {
  context.inAppendix = true;
  context.counters.sec = [];
}

/** The next number of a counter, within the section or chapter to which the document ties it. */
export function nextNumber(counter: string, context: TexContext): string {
  const { counters, within, hasChapters } = context;
  const around = within.get(counter);
  const level = around && isSection(around) ? sectionLevel(around, context) : 0;
  const chapter = !around && hasChapters && BY_CHAPTER.includes(counter) && counters.sec[0] ? 1 : 0;
  const prefix = written(numbersDownTo(level || chapter, context), context);
  const last = counters.own.get(counter);
  const count = last && (last.prefix === prefix || level + chapter === 0) ? last.count + 1 : 1;
  counters.own.set(counter, { prefix, count });
  return level + chapter > 0 ? `${prefix}.${count}` : String(count);
}

const TIES =
  /\\(?:numberwithin|counterwithin)\*?\s*\{(\w+)\}\s*\{(\w+)\}|\\renewcommand\*?\s*\{?\\the(\w+)\}?\s*\{\s*(?:\\thechapter\.|\\thesection\.)*\\the(chapter|section)\b/g;

/** Notes which counters a preamble ties to sections or chapters. */
export function readTies(preamble: string, { within }: TexContext): void {
  for (const [, counter, section, shown, around] of preamble.matchAll(TIES))
    within.set((counter ?? shown)!, (section ?? around)!);
}
