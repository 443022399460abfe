// Which words on a button are known to do no harm. Nothing else passes without a question.
import { ENGLISH, LANGUAGES, type Language, type Meaning } from './languages/index.ts';
import { bounded, compile, either, LETTER, longest, onFirstUse } from './patterns.ts';

/** What can be taken back, or changes nothing. */
export const HARMLESS: readonly Meaning[] = ['basket', 'coupon', 'finds', 'shows', 'changes', 'closes'];

/** They stand between a noun and what it is of. */
const JOINS = either(
  'of, from, on, in, by, with, near, about, per, and, von, vom, der, des, im, bei, beim, mit, auf, aus, pro, und, am, le, la, les, el, los, il',
);
const FOR = '(?:for|für|zum|zur|zu) (?!(?:me|us|mich|uns|heute|tonight|today|now|two|four|\\d))';
/** "Photo to Grandma" sends it, and "Server stopped" stops it. */
const AWAY = either(
  'a(?! (?:venir|proximite|emporter|lire|faire|voir|noite|tarde|\\d)), al, alla, para, pra, pro, pour, per',
);
const STATES = either(`
  apagad[oa], encendid[oa], parad[oa], bloquead[oa], cerrad[oa], desligad[oa], ligad[oa], fechad[oa], spent[oa], acces[oa], ferm[oa], chius[oa], bloccat[oa], pres[oa], liber[oa], libre
  ya, ahora, subito, adesso, já, agora, maintenant, tout de suite, сейчас, сразу
  éteinte?, allumée?, arrêtée?, bloquée?, fermée?, en marche, à l['’]arrêt, en ligne, en vivo, en directo, no ar, in onda, online, malade, выкл, вкл, стоп, назад, в эфир, на замок, беру, мо[её]`);

/** What stands before a noun that German has joined to others. "Auszahlen" is a verb, no kind of "Zahlen". */
const JOINED =
  '(?:|(?!(?:ab|an|auf|aus|be|ein|ent|er|hin|her|hoch|los|nach|über|um|up|down|ver|vor|weg|zer|zu)\\S{3,6}en(?!\\S))\\S+)';

/** Whatever may follow in an entry. */
const ANYTHING = /(?: ?\.\*|\(\?: \.\*\)\?)(?=\||$)/g;
const WORDS = /[\p{L}\p{N}\p{M}]+/gu;

const ORDER = /^(\p{L}+) (?:this|these|that|those|the|my|your|our|all) /u;

/** `isForeign`: its page speaks another language, so each word must be known. */
type Reader = (label: string, isForeign: boolean) => Meaning[];

/** Verbs count where the language puts them. */
function verbsOf({ joined, verbsLast, ...language }: Language): [Meaning, RegExp][] {
  return HARMLESS.flatMap((meaning): [Meaning, RegExp][] => {
    const words = language[meaning];
    if (!words) return [];
    if (words instanceof RegExp) return [[meaning, compile(words.source)]];
    const known = longest(words, (meaning === 'shows' && language.looks) || '');
    // Who says no or later may go on as they like.
    const list = `(?:${meaning === 'closes' ? known : known.replace(ANYTHING, '')})`;
    const first = `^${list}${joined ? '' : `(?!${LETTER})`}`;
    const last = `${joined ? '' : `(?<!${LETTER})`}${list}$`;
    return [[meaning, compile(verbsLast ? `${first}|${last}` : first)]];
  });
}

/** Words that may stand beside a harmless one. Any other may make it grave: "Another day" is one more to pay. */
function companionsOf({ views = '', endings = '', verbsLast, joined, ...language }: Language): RegExp {
  const verbs = HARMLESS.map((meaning) => language[meaning]).filter((words) => typeof words === 'string');
  // Not whole families of words, by which only the language is known.
  const joining = (language.common ?? '').split(/[,\n]/).filter((word) => !/[\\[]/.test(word));
  const words = [...verbs, ...joining, language.small ?? '', language.handles ?? '', language.besides ?? ''];
  if (joined) {
    const known = [...words, views].flatMap((list) => list.split(/[,\n]/));
    return compile(longest(...known.filter((word) => !/[*^$]/.test(word))) || '(?!)', 'gu');
  }
  const noun = `${verbsLast ? JOINED : ''}(?:${either(views) || '(?!)'})${endings}`;
  return compile(`^(?:${either(...words)}|${noun}|\\d+\\p{L}?)$`);
}

/** What a button only leads to. */
function nounsOf({ views, joined, nounsFirst, verbsLast, deeds = '(?!)', endings = '' }: Language): RegExp {
  const noun = `(?:${either(views ?? '(?!)')})${endings}`;
  if (joined) return compile(`^(?!${either(deeds)}).*${noun}$`);
  if (nounsFirst) return compile(`^${noun}(?!${LETTER})(?! (?:${AWAY}) )(?!.* (?:${STATES})$)`);
  // German joins nouns to one word.
  const before = `^(?!(?:${either(deeds)})(?!${LETTER}))(?:(?!(?:${JOINS}|to|for|at|an|für|nach|zu[rm]?) )\\S+ ){0,3}`;
  return compile(`${before}${verbsLast ? JOINED : ''}${noun}(?:$| (?:${JOINS}) | ${FOR})`);
}

/** "Table of contents", where what a thing is of stands behind it: whatever that is, it stays a thing. */
const belongingsOf = ({ views, of, endings = '' }: Language): RegExp =>
  compile(views && of ? `^(?:${either(views)})${endings} (?:${either(of)})$` : '(?!)');

/** Gives the thing that is opened, changed or chosen. */
function handlesOf({ handles = '(?!)', joined, verbsLast }: Language): RegExp {
  const verbs = `(?:${either(handles)})`;
  if (verbsLast) return compile(`^(.*?)(?:[をはに을를]|(?<!${LETTER}))? ?${verbs}$`);
  return compile(`^${verbs}${joined ? '' : `(?!${LETTER})`} ?(.*)$`);
}

function readerOf(language: Language): Reader {
  const [verbs, nouns, handles] = [verbsOf(language), nounsOf(language), handlesOf(language)];
  const small = compile(`^(?:(?:${either(language.small ?? '(?!)')})(?: |(?<=['’])))+`);
  const readingsOf = (label: string) => [...new Set([label, label.replace(small, '')])];
  const companions = companionsOf(language);
  const looking = (language.joined ? String : bounded)(`(?:${either(language.looks ?? '(?!)')})`);
  const looks = compile(language.verbsLast ? `^${looking}|${looking}$` : `^${looking}`);
  const belongs = belongingsOf(language);
  const isKnown = (text: string, words: RegExp) => {
    const rest = text.replace(words, ' ');
    if (looks.test(text) || belongs.test(text)) return true;
    if (language.joined) return !/\p{L}/u.test(rest.replace(companions, ''));
    return (rest.match(WORDS) ?? []).every((word) => companions.test(word));
  };
  /** "Grab this room": before such a word stands a verb, and this one is in no list. */
  const isOrder = (text: string) => {
    const [, verb] = ORDER.exec(text) ?? [];
    return verb !== undefined && !companions.test(verb);
  };
  /** Where words are joined, an unknown one before a noun may be what is done to it: "花掉余额" spends the balance. */
  const isWhole = (text: string) =>
    language.joined ? isKnown(text, /(?!)/) : !language.nounsFirst || isKnown(text, nouns);
  const knowsAll = (text: string) => (text.match(WORDS) ?? []).every((word) => companions.test(word));
  return (label, isForeign) => {
    const said = readingsOf(label).flatMap((text) =>
      verbs.flatMap(([meaning, words]) => (words.test(text) && isKnown(text, words) ? meaning : [])),
    );
    if (said.length > 0) return said;
    const things = readingsOf(label).flatMap((text) => handles.exec(text)?.[1] ?? []);
    const isView = [label, ...things].some(
      (thing) =>
        thing === '' ||
        readingsOf(thing).some(
          (text) => nouns.test(text) && !isOrder(text) && (isForeign ? knowsAll(text) : isWhole(text)),
        ),
    );
    if (!isView) return [];
    return [things.length > 0 ? 'changes' : 'shows'];
  };
}

/** Made on first use, since the lists are long. */
const readers = new Map<Language, Reader>();

/** A word of one language may do harm in another, so only the page's own counts, and English. */
export function harmlessIn(label: string, spoken?: Language): Meaning[] {
  const languages = LANGUAGES.filter((each) => !spoken || !each.common || each === spoken || each === ENGLISH);
  return languages.flatMap((language) => {
    const reader = readers.get(language) ?? readerOf(language);
    readers.set(language, reader);
    return reader(label, spoken !== undefined && language !== spoken && language.common !== undefined);
  });
}

/** Beside them these make a new one: "New payee". */
const ADDING = onFirstUse(() =>
  compile(
    `${bounded('new|neue[nrs]?|nouve(?:au|lle)|nuev[oa]|nuov[oa]|nov[oa]|нов\\p{L}+|hinzufügen|speichern|festlegen')}|新|增加|追加|추가|새 `,
  ),
);
/** These still only look or choose. */
const CHOOSING = onFirstUse(() =>
  compile('^(?:different|manage|accepted|acceptés|akzeptierte|mis)$|更多|常用|全部|群|管理'),
);

const trustedIn = onFirstUse(() =>
  LANGUAGES.flatMap((language) => {
    if (!language.trusted) return [];
    const things = either(language.trusted);
    const words = compile(language.joined ? things : bounded(things));
    return [{ language, words, companions: companionsOf(language) }];
  }),
);

/** More than looking at those who get money, or choosing one: "Add payee". */
export const entrusts = (label: string): boolean =>
  trustedIn().some(({ language, words, companions }) => {
    const rest = label.replace(words, ' ').replace(/[:：].*/, '');
    if (!words.test(label)) return false;
    if (ADDING().test(rest)) return true;
    if (language.joined) return /\p{L}/u.test(rest.replace(CHOOSING(), '').replace(companions, ''));
    return (rest.match(WORDS) ?? []).some((word) => !CHOOSING().test(word) && !companions.test(word));
  });

const commonIn = onFirstUse(() =>
  LANGUAGES.flatMap((language) => {
    const { common, joined } = language;
    return common ? { language, words: new RegExp(joined ? either(common) : bounded(either(common)), 'giu') } : [];
  }),
);

/** The language that a page speaks, where its words leave no doubt. `declared`: what it says itself, which is often wrong. */
export function spokenIn(texts: readonly string[], declared?: string): Language | undefined {
  const code = declared?.slice(0, 2).toLowerCase();
  // It may be one of those that are only known by a few words.
  if (code && !LANGUAGES.some((language) => language.code === code)) return undefined;
  const text = texts.join(' ').normalize().toLowerCase();
  const [most, second] = commonIn()
    .map(({ language, words }) => ({
      language,
      count: new Set(text.match(words)).size + (code && language.code === code ? 1 : 0),
    }))
    .toSorted((one, other) => other.count - one.count);
  return most!.count >= 2 && most!.count >= 1.5 * second!.count ? most!.language : undefined;
}
