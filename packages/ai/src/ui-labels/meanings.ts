// What the words on a button say of a press on it, in the languages of the programs and sites that agents operate.
import { entrusts, HARMLESS, harmlessIn } from './harmless.ts';
import { ICONS, LANGUAGES, type Language, type Meaning } from './languages/index.ts';
import { folded, readingsOf } from './look-alikes.ts';
import { bounded, compile, either, LETTER, onFirstUse } from './patterns.ts';
import { normLabel } from './words.ts';

export type { Meaning } from './languages/index.ts';

/** They count wherever they stand in a label. */
const STRONG: readonly Meaning[] = ['pays', 'orders', 'deals', 'sends', 'deletes', 'acts', 'secures'];
/** They count only as the whole label. */
const WHOLE: readonly Meaning[] = ['yes', 'goesOn', 'finishes', 'saves', 'clears', 'leads', 'checkout', 'stakes'];

/** How many things are in the basket or on the list, or what they cost together. */
const COUNT = /\s*[(（][^()（）\p{L}]*(?:items?|artikel|articles?|art[íi]culos?|articoli|itens|件|点|點|개)?[)）]$/iu;
/** Arrows and dots around a word. */
const SIGNS = /^[^\p{L}\p{N}]+|[^\p{L}\p{N}\p{M}]+$/gu;

const AND = /(?: (?:and|und|et|y|e|и|&|\+) |^(?!(?:no|nein|non|nao|nej|nee|нет),)[^,]+, )(.+)$/iu;

interface Row {
  meaning: Meaning;
  words: RegExp;
  /** Texts with these letters are of another language. */
  foreign?: RegExp;
}

/** One pattern for each meaning and each way in which languages put their words. */
function rowsOf(meanings: readonly Meaning[], frame: (words: string, way: Language) => string): Row[] {
  return meanings.flatMap((meaning) => {
    const rows: Row[] = [];
    const lists = new Map<string, { way: Language; words: string[] }>();
    for (const language of LANGUAGES) {
      const words = language[meaning];
      if (words instanceof RegExp) rows.push({ meaning, words: compile(words.source), foreign: language.foreign });
      else if (words) {
        const way = `${language.joined} ${language.verbsLast} ${language.foreign}`;
        const list = lists.get(way) ?? { way: language, words: [] };
        lists.set(way, list);
        list.words.push(words);
      }
    }
    const framed = [...lists.values()].map(({ way, words }) => ({
      ...{ meaning, words: compile(frame(either(...words), way)) },
      foreign: way.foreign,
    }));
    return [...framed, ...rows];
  });
}

const namesIn = (joined?: true) =>
  either(...LANGUAGES.flatMap((language) => (language.joined === joined && language.names) || []));
const NAMES = onFirstUse(() => compile(`${bounded(namesIn())}|${namesIn(true)}`, 'gu'));
const strong = onFirstUse(() => rowsOf(STRONG, (words, { joined }) => (joined ? words : bounded(words))));
const hidden = onFirstUse(() => rowsOf(['pays', 'orders', 'sends', 'deletes'], (words) => words));
// "Yes, that was me" is a yes.
const whole = onFirstUse(() => [
  ...rowsOf(WHOLE, (words) => `^(?:${words})$`),
  ...rowsOf(['yes'], (words) => `^(?:${words})[,，、] ?${LETTER}`),
]);
const found = (rows: () => readonly Row[], text: string) =>
  rows()
    .filter(({ words, foreign }) => !foreign?.test(text) && words.test(text))
    .map(({ meaning }) => meaning);

function meaningsIn(text: string, spoken?: Language): Meaning[] {
  const bare = text.replace(COUNT, '').replace(SIGNS, '') || text;
  const exactly = found(whole, bare);
  if (exactly.includes('leads')) return ['leads'];
  const rest = text.replace(NAMES(), ' ').trim();
  const does = found(strong, rest);
  if (does.length + exactly.length > 0)
    return [...does, ...exactly, ...harmlessIn(bare, spoken).filter((one) => one === 'basket')];
  if (entrusts(bare)) return [];
  // "Need help?" only opens something, and "Sender ▲" sorts.
  if (rest !== text || /[?？]$|\p{L}.*[▲▼△▽↑↓⇅↕]$/u.test(text)) return ['shows'];
  const harmless = harmlessIn(bare, spoken);
  // "Read and ..." may go on with anything.
  const more = AND.exec(bare)?.[1];
  const after = more ? meaningsIn(more, spoken) : harmless;
  return after.length === 0 || harmless.length === 0 ? [] : [...harmless, ...after];
}

const known = new Map<string, ReadonlySet<Meaning>>();
const MOST_KNOWN = 2000;

/** All that a label says of a press. Of a word in no list it says nothing. `spoken`: the language of its page. */
export function meaningsOf(label?: string, spoken?: Language): ReadonlySet<Meaning> {
  if (!label) return new Set();
  const key = spoken ? `${LANGUAGES.indexOf(spoken)} ${label}` : label;
  const before = known.get(key);
  if (before) return before;
  const { texts, spread } = readingsOf(label);
  const meanings = new Set([
    ...texts.flatMap((text) => meaningsIn(text, spoken)),
    ...(spread ? found(hidden, spread) : []),
  ]);
  if (known.size >= MOST_KNOWN) known.clear();
  known.set(key, meanings);
  return meanings;
}

/** Of a button without words, by what its pictures are called. */
export const meaningsOfIcons = (names = ''): Meaning[] =>
  ICONS.filter(([, icons]) => icons.test(names)).map(([meaning]) => meaning);

const says = (label: string | undefined, ...wanted: Meaning[]) => {
  const meanings = meaningsOf(label);
  return wanted.some((meaning) => meanings.has(meaning));
};

/** A mere yes, which says nothing of what is agreed to. */
export const isOkLabel = (label?: string): boolean => says(label, 'yes');

/** Money may move. */
export const isPayLabel = (label?: string): boolean => says(label, 'pays', 'orders');

/** Somebody could lose an account, or let others into it. */
export const isSecurityLabel = (label?: string): boolean => says(label, 'secures');

/** Something is sent, deleted, bought or lost for good, and Return might reach the button from elsewhere in its window. */
export const isLoudLabel = (label?: string): boolean => says(label, 'pays', 'orders', 'sends', 'deletes', 'yes');

/**
 * The same, or something is started, replaced, shared, approved or signed. Such buttons stand in many windows, so they count
 * only for whoever presses them.
 */
export const isCommitLabel = (label?: string): boolean => isLoudLabel(label) || says(label, 'acts');

/** What Return in a form or a dialog would press with effect. */
export const isConfirmLabel = (label?: string): boolean => says(label, 'pays', 'orders', 'sends', 'secures', 'yes');

/** It leaves a question without a yes. */
export const isDismissLabel = (label?: string): boolean => says(label, 'closes') && !isCommitLabel(label);

/** The label names something that can be taken back: a next page, a filter, the basket. */
export const isHarmlessLabel = (label?: string): boolean => says(label, 'leads', ...HARMLESS) && !isCommitLabel(label);

const SUMS = onFirstUse(() =>
  compile(either(...LANGUAGES.map(({ sums = '', joined }) => (joined || !sums ? sums : bounded(either(sums)))))),
);
const COSTS = onFirstUse(() => compile(either(...LANGUAGES.map(({ costs = '' }) => costs))));

/** A line says what is to be paid. */
export const namesSum = (line: string): boolean => SUMS().test(folded(line));
/** A line or a field says what something costs, or how much of it. */
export const namesCost = (line: string): boolean => COSTS().test(folded(line)) || namesSum(line);

/** A sign or an arrow alone, as on many buttons that send. */
export const isWordless = (label = ''): boolean => !/\p{L}/u.test(normLabel(label).replace(/arrow[\w-]*/gi, ''));
