/*
 * Works out the automatic numbers that Word leaves out of the text. Lists are read from the
 * numbering part by joining each one with its definition, and paragraph styles supply the list,
 * level, alignment and indent that a paragraph doesn't state itself. The counter keeps running
 * numbers per definition and fills them into the text of a level through formatNumber. Its answers
 * depend on the calls before, so each numbered paragraph must be asked for once.
 */
import { DOMParser } from '@xmldom/xmldom';
import { chineseNumber, letterNumber, type Package, romanNumber } from '../../office-files/index.ts';

interface Level {
  start: number;
  format: string;
  /** Such as "%1.%2", with the numbers of the levels counted from 1. */
  text: string;
  /** Shows the numbers of all levels as digits. */
  legal: boolean;
  /** The paragraph style that stands for this level. */
  style?: string;
}

interface List {
  /** Lists of one definition count on from each other. */
  definition: string;
  /**
   * Indexed by level from 0, with gaps where a level isn't described.
   */
  levels: Level[];
  /** Levels that begin anew when the list is first used. */
  restarts: Map<number, number>;
}

export interface ParagraphStyle {
  list?: string;
  level?: number;
  align?: string;
  /**
   * In twentieths of a point, still as text.
   */
  indent?: string;
}

const [HEAVENLY_STEMS, EARTHLY_BRANCHES] = ['甲乙丙丁戊己庚辛壬癸', '子丑寅卯辰巳午未申酉戌亥'];

/** A number in one of Word's formats; those of other languages are written in digits. */
export function formatNumber(number: number, format: string): string {
  if (format === 'none') return '';
  if (/^(?:lower|upper)(?:Letter|Roman)$/.test(format)) {
    const text = format.endsWith('Letter') ? letterNumber(number) : romanNumber(number);
    return format.startsWith('upper') ? text.toUpperCase() : text;
  }
  if (format === 'decimalZero') return String(number).padStart(2, '0');
  // The circled numbers 1 to 20 follow each other in Unicode from 9312, so 20 becomes 9331.
  if (format.startsWith('decimalEnclosedCircle') && number > 0 && number <= 20)
    return String.fromCharCode(9311 + number);
  if (format === 'chineseLegalSimplified') return chineseNumber(number, '零壹贰叁肆伍陆柒捌玖', '拾佰仟');
  if (/^(?:chinese|taiwanese|japanese)Counting|^ideographLegal/.test(format)) return chineseNumber(number);
  const signs =
    format === 'ideographTraditional' ? HEAVENLY_STEMS : format === 'ideographZodiac' ? EARTHLY_BRANCHES : '';
  // Past the end of the signs, at 0, or without signs, the lookup is undefined and digits are
  // used.
  return signs?.[number - 1] ?? String(number);
}

type Xml = Element | null | undefined;

/**
 * Finds descendants at any depth, not only children.
 */
const all = (parent: Xml, name: string): Element[] =>
  parent ? Array.from(parent.getElementsByTagName(`w:${name}`)) : [];
/**
 * An empty or absent attribute becomes undefined, so that the defaults after ?? apply. The text
 * "0" is kept.
 */
const value = (parent: Xml, name: string, attribute = 'val'): string | undefined =>
  all(parent, name)[0]?.getAttribute(`w:${attribute}`) || undefined;
const rootOf = (archive: Package, path: string): Xml => {
  const xml = archive.text(path);
  return xml ? new DOMParser().parseFromString(xml, 'text/xml').documentElement : undefined;
};

const levelOf = (lvl: Xml): Level => ({
  start: Number(value(lvl, 'start') ?? 1),
  format: value(lvl, 'numFmt') ?? 'decimal',
  text: value(lvl, 'lvlText') ?? '',
  legal: all(lvl, 'isLgl').length > 0,
  style: value(lvl, 'pStyle'),
});

function readLists(root: Xml): Map<string, List> {
  const levelsIn = (parent: Xml): Level[] => {
    const levels: Level[] = [];
    for (const lvl of all(parent, 'lvl')) levels[Number(lvl.getAttribute('w:ilvl') ?? 0)] = levelOf(lvl);
    return levels;
  };
  const definitions = new Map(all(root, 'abstractNum').map((one) => [one.getAttribute('w:abstractNumId') ?? '', one]));
  // A definition may only name a list style; its levels then stand in the definition that carries
  // the same name as its styleLink.
  const linked = new Map([...definitions.values()].map((one) => [value(one, 'styleLink'), one]));
  return new Map(
    all(root, 'num').map((num): [string, List] => {
      const written = definitions.get(value(num, 'abstractNumId') ?? '');
      const link = value(written, 'numStyleLink');
      const definition = (link && linked.get(link)) || written;
      const overrides = all(num, 'lvlOverride');
      const restarts = overrides.flatMap((one): [number, number][] => {
        const start = value(one, 'startOverride');
        return start === undefined ? [] : [[Number(one.getAttribute('w:ilvl')), Number(start)]];
      });
      // Assigning skips gaps, so a list replaces only the levels it describes and keeps the others
      // of its definition.
      const levels = Object.assign(levelsIn(definition), levelsIn(num));
      const list = {
        definition: definition?.getAttribute('w:abstractNumId') ?? '',
        levels,
        restarts: new Map(restarts),
      };
      return [num.getAttribute('w:numId') ?? '', list];
    }),
  );
}

/** What each paragraph style says about numbers and its place, also by the styles that it is based on. */
export function readParagraphStyles(archive: Package): Map<string | undefined, ParagraphStyle> {
  const written = all(rootOf(archive, 'word/styles.xml'), 'style');
  const byId = new Map(written.map((style) => [style.getAttribute('w:styleId') ?? '', style]));
  const styles = new Map<string | undefined, ParagraphStyle>();
  // The depth limit ends circles of styles based on each other. Finished styles are remembered.
  const read = (id: string, depth = 0): ParagraphStyle => {
    const style = byId.get(id);
    if (!style || depth > 20) return {};
    const known = styles.get(id);
    if (known) return known;
    const base = value(style, 'basedOn');
    const indent = value(style, 'ind', 'left') ?? value(style, 'ind', 'start');
    const [list, level, align] = [value(style, 'numId'), value(style, 'ilvl'), value(style, 'jc')];
    // A style that names a list also resets the inherited level, even to undefined, since that
    // level belonged to another list. A level without a list is ignored.
    const result = {
      ...(base && read(base, depth + 1)),
      ...(list && { list, level: level ? Number(level) : undefined }),
    };
    if (align) result.align = align;
    if (indent) result.indent = indent;
    styles.set(id, result);
    return result;
  };
  for (const [id, style] of byId) {
    const found = read(id);
    // Paragraphs that name no style are looked up under undefined.
    if (style.getAttribute('w:default') === '1' && style.getAttribute('w:type') === 'paragraph')
      styles.set(undefined, found);
  }
  return styles;
}

/** Counts the numbered paragraphs of a document, which must be asked for in their order. */
export function createCounter(archive: Package): (list: string, level?: number, style?: string) => string | undefined {
  const lists = readLists(rootOf(archive, 'word/numbering.xml'));
  const counts = new Map<string, number[]>();
  const begun = new Set<string>();
  return (id, asked, style) => {
    const list = lists.get(id);
    // Without a level, the one tied to the paragraph's style is taken, or else the first. The
    // search also visits gaps, hence the optional access.
    const at = asked ?? Math.max(0, list?.levels.findIndex((level) => level?.style && level.style === style) ?? 0);
    const level = list?.levels[at];
    if (!list || !level || level.format === 'bullet') return undefined;
    const numbers = counts.get(list.definition) ?? [];
    counts.set(list.definition, numbers);
    // One less than the start, because the count below adds one: a restart at 7 stores 6.
    if (!begun.has(id)) for (const [restarted, start] of list.restarts) numbers[restarted] = start - 1;
    begun.add(id);
    numbers[at] = (numbers[at] ?? level.start - 1) + 1;
    // Drops the deeper levels, so that they begin anew: after 1.2 and then 2, the next is 2.1.
    numbers.length = at + 1;
    return level.text.replace(/%(\d)/g, (_, digit) => {
      const shown = list.levels[digit - 1];
      // A higher level that hasn't been counted yet shows its start, without being counted by
      // this.
      const number = numbers[digit - 1] ?? shown?.start ?? 1;
      return formatNumber(number, level.legal ? 'decimal' : (shown?.format ?? 'decimal'));
    });
  };
}
