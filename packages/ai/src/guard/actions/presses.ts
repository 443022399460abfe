// What a press on a page does: by the words on it, and by where it stands.
import type { ElementInfo } from '../../page-scripts/index.ts';
import {
  AMOUNT,
  isDismissLabel,
  isMessageLabel,
  isReadable,
  isReplyWord,
  isSearchLabel,
  isWordless,
  type Meaning,
  meaningsOf,
  namesSecurity,
  warns,
  withoutAnswer,
} from '../../ui-labels/index.ts';
import { hostOfUrl } from '../addresses.ts';
import { hasPrice, moneyBeside } from './sums.ts';
import type { Reason } from './surface.ts';

/** What pressing an element or typing into it sets off. */
export interface Press {
  element: Partial<ElementInfo>;
  /** Of its page. */
  url: string;
  /** It presses the button of the element's form, or Enter in a field. */
  submits: boolean;
  /** Its form sends with POST. */
  posts: boolean;
  /** It presses the element, or what Enter in it presses; typing alone sets nothing off. */
  presses: boolean;
  /** What is chosen in a list. */
  option?: string;
}

type Place =
  /** A link to another page. */
  | 'leads'
  | 'button'
  /** A form that posts what the page holds. */
  | 'posts'
  /** Behind all that somebody has written in a form. */
  | 'ends'
  | 'price'
  | 'sum'
  /** The page warns of a loss, or speaks of deleting or of an account's security. */
  | 'grave'
  /** The only button of a form that posts what somebody has written, or stands beside a sum. */
  | 'alone'
  /** The only button of a form in which somebody has written a text. */
  | 'written'
  /** "Cancel" or "No" stands beside it, so that this is the other answer. */
  | 'answers'
  /** A stored card is named there, by its last digits. */
  | 'card';

/**
 * Why somebody is asked, for each meaning and place. What stands in no list is `unknown`: it asks near money and where a form
 * ends, and passes elsewhere, since people who are asked too often allow blindly.
 */
const ASKS: Record<Meaning | 'unknown', Partial<Record<Place, Reason>>> = {
  secures: { button: 'secures' },
  pays: { button: 'pays' },
  orders: { button: 'orders' },
  deals: { price: 'orders', sum: 'orders' },
  deletes: { leads: 'deletes', button: 'deletes' },
  sends: { button: 'sends', sum: 'beside-sum' },
  acts: { button: 'acts', sum: 'beside-sum' },
  yes: { button: 'agrees', sum: 'beside-sum' },
  clears: {},
  goesOn: { grave: 'unclear', ends: 'ends-form', price: 'beside-price', sum: 'beside-sum' },
  unknown: {
    answers: 'unclear',
    card: 'unclear',
    written: 'ends-form',
    grave: 'unclear',
    posts: 'ends-form',
    ends: 'ends-form',
    price: 'beside-price',
    sum: 'beside-sum',
  },
  finishes: {
    written: 'ends-form',
    grave: 'unclear',
    posts: 'ends-form',
    ends: 'ends-form',
    price: 'beside-price',
    sum: 'beside-sum',
  },
  saves: { grave: 'unclear', posts: 'ends-form', price: 'beside-price', sum: 'beside-sum' },
  leads: { ends: 'ends-form' },
  basket: {},
  coupon: {},
  finds: { alone: 'ends-form' },
  shows: { written: 'ends-form' },
  closes: { alone: 'ends-form' },
};

/** The gravest first. */
const REASONS = 'pays orders beside-sum beside-price secures deletes sends acts agrees unclear ends-form'.split(
  ' ',
) as Reason[];

const DOES: readonly Meaning[] = ['pays', 'orders', 'deals', 'secures', 'deletes', 'sends', 'acts', 'yes'];

export const hostOf = (url: string | undefined) => (/^https?:/i.test(url ?? '') ? hostOfUrl(url!) : null);

export const namesOf = ({ name, words, title }: Partial<ElementInfo>): string[] =>
  [name, words, title].filter((text): text is string => Boolean(text?.trim()));

const withoutFragment = (url = '') => url.split('#')[0];
const isBox = ({ role = '' }: Partial<ElementInfo>) => /^(?:tab|checkbox|radio|slider|combobox)$/.test(role);

const DONE = 'place|submit|confirm|complete|finali[sz]e|execute|cancel|delete|destroy';
const THING = '(?:order|payment|purchase|booking|reservation|transfer|subscription|checkout|account)s?';
const ACTING_ADDRESS = new RegExp(
  `/${THING}/(?:[^/?]+/)?(?:${DONE})/?(?:[?#]|$)|/(?:${DONE})[-_/]?${THING}/?(?:[?#]|$)|[?&](?:confirm(?:ed)?|buy|pay|purchase)=(?:1|true|yes|now)\\b`,
  'i',
);
/** Following it would do what a button does. */
const actsByAddress = (href = '') => hostOf(href) !== null && ACTING_ADDRESS.test(href);

/** It follows an address, and no script takes its place. */
function isLink({ tag, href = '', submit, acts, role = 'link' }: Partial<ElementInfo>, url: string): boolean {
  if (actsByAddress(href)) return false;
  const isScript = /#!?$/.test(href) && withoutFragment(href) === withoutFragment(url);
  return tag === 'A' && hostOf(href) !== null && !submit && !acts && role === 'link' && !isScript;
}

/** A headline may speak of paying or deleting. A button's label is short. */
function isHeadline({ tag, href, submit, words = '' }: Partial<ElementInfo>): boolean {
  if (tag !== 'A' || submit || !hostOf(href)) return false;
  const [letters = [], signs = []] = [
    /[\p{L}\p{N}]+/gu,
    /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]/gu,
  ].map((pattern) => words.match(pattern) ?? []);
  return letters.length > 7 || signs.length > 14;
}

/** Of a button without words, what its pictures are called. Only a bin, a cross and the like say anything. */
function iconMeanings({ icons = '' }: Partial<ElementInfo>): Meaning[] {
  const said = icons.split(' ').flatMap((icon) => [...meaningsOf(icon)]);
  return said.filter((meaning) => ['deletes', 'finds', 'shows', 'closes', 'basket'].includes(meaning));
}

/** All that its words say. What people see counts before what only programs read, unless that is graver. */
function meaningsOfElement(element: Partial<ElementInfo>, labels: readonly string[]): Set<Meaning> {
  const said = labels.map((label) => [...meaningsOf(label)]);
  const grave = said.flat().filter((meaning) => DOES.includes(meaning));
  if (grave.length > 0) return new Set(said.flat());
  // "B" is a picture of bold letters.
  const seen = labels.find(
    (label) => label === element.words && !isWordless(label) && !/^\p{Script=Latin}{1,2}$/u.test(label),
  );
  const meanings = new Set(seen ? meaningsOf(seen) : said.flat());
  return meanings.size === 0 && labels.every(isWordless) ? new Set(iconMeanings(element)) : meanings;
}

/** Enter where people write to somebody: in a text of several lines it does nothing else that typing couldn't. */
const sendsByEnter = ({ editable, name, tag, searches }: Partial<ElementInfo>) =>
  editable === true &&
  (isMessageLabel(name) || (tag !== 'INPUT' && tag !== 'SELECT' && !searches && !isSearchLabel(name)));

/** An arrow beside a text that somebody is writing. */
function isUnnamedSend(element: Partial<ElementInfo>): boolean {
  const { editable, around, opens, href } = element;
  const names = namesOf(element);
  // Numbers turn pages, and a plus adds something.
  const isOther = names.some((name) => !isWordless(name) || /^[\d\s+−–-]+$/.test(name) || meaningsOf(name).size > 0);
  if (isOther || iconMeanings(element).length > 0 || editable || opens || hostOf(href) || !around) return false;
  return around.writing === true || around.fields.some(({ name, value }) => value !== '' && isMessageLabel(name));
}

const isShort = (line: string) => line.length <= 40;
const namesBeside = ({ around }: Partial<ElementInfo>, meaning: Meaning) =>
  around?.words.some((line) => isShort(line) && meaningsOf(line).has(meaning)) ?? false;

/** It takes back a choice: a word to look for, a filter, a thing in the basket. */
function onlyTakesBack(element: Partial<ElementInfo>, meanings: ReadonlySet<Meaning>, url: string): boolean {
  if (!meanings.has('deletes') || DOES.some((meaning) => meaning !== 'deletes' && meanings.has(meaning))) return false;
  if (element.searches && !element.submit) return true;
  if (meanings.has('basket') && hasPrice(element)) return true;
  if (meanings.has('clears')) return namesBeside(element, 'finds');
  const isBasket = /\/(?:shopping-?)?(?:cart|basket|bag)(?![a-z])/i.test(url) || namesBeside(element, 'basket');
  return (
    isBasket &&
    hasPrice(element) &&
    element.around?.fields.every(({ chosen, value }) => chosen || /^\d*$/.test(value)) === true
  );
}

/** What somebody has written goes along, such as an address. A number of things is none, nor is a coupon. */
function takesAlong({ around }: Partial<ElementInfo>): boolean {
  const written = around?.fields.filter(({ value, chosen }) => !chosen && !/^\d{0,3}$/.test(value)) ?? [];
  const isOnlyCoupon = written.length > 0 && written.every(({ name }) => meaningsOf(name).has('coupon'));
  return !isOnlyCoupon && (around?.ends ?? written.length > 0);
}

/** All that it could hand over is what to look for. */
function isSearching({ searches, editable, name, defaultButton, around }: Partial<ElementInfo>): boolean {
  if (searches || (editable && [name, defaultButton].some(isSearchLabel))) return true;
  const written = around?.fields.filter(({ value, chosen }) => value && !chosen) ?? [];
  return written.length > 0 && written.every((field) => isSearchLabel(field.name));
}

/** "Step 2 of 4" */
const STEP = /(?<!\d)(\d{1,2})\s*(?:\/|of|von|de|di|sur|из|van|z|共|\/共)\s*(\d{1,2})(?!\d)/iu;
function hasMoreSteps({ around }: Partial<ElementInfo>): boolean {
  const [, step, last] = around?.words.map((line) => isShort(line) && STEP.exec(line)).find(Boolean) || [];
  return Number(step) < Number(last);
}

const buys = (name: string) =>
  AMOUNT.test(name) || (['pays', 'orders', 'deals', 'basket'] as const).some((one) => meaningsOf(name).has(one));

/** What is chosen of a thing stands before the button that buys it. */
const standsBeforeBuying = ({ around }: Partial<ElementInfo>) =>
  around?.buttons?.some(({ name, behind }) => behind && buys(name)) ?? false;

const CARD =
  /(?:[•*·●∙]{2,}|[xX]{4}|(?:ending|endet|final|finale|尾号|尾號|末尾|끝자리)(?: (?:in|with|auf|en|em|par))?)\s?\d{4}(?!\d)/u;

/** At most three buttons answer a question, as in a dialog. */
const isOtherAnswer = ({ around }: Partial<ElementInfo>) => {
  const beside = around?.buttons?.filter((each) => each.beside) ?? [];
  return beside.length > 0 && beside.length <= 2 && beside.some(({ name }) => isDismissLabel(name));
};

/** What the page says there is grave, so that a word in no list may be, too. */
function isGravePlace({ around }: Partial<ElementInfo>): boolean {
  const { title = '', words = [] } = around ?? {};
  const topics = isShort(title) ? meaningsOf(title) : undefined;
  return topics?.has('deletes') || topics?.has('secures') || namesSecurity(title) || words.some(warns);
}

function placesOf({ element, url, submits, posts, option }: Press, meanings: ReadonlySet<Meaning>): Place[] {
  const { around, editable, opens, tool } = element;
  const money = moneyBeside(element);
  // "Agree and pay" doesn't only name a page.
  const isSaid = meanings.has('acts') && DOES.some((meaning) => meaning !== 'acts' && meanings.has(meaning));
  if (isLink(element, url)) {
    const isBare = !/[?#]/.test(element.href!);
    const isPlain = isBare && !isSaid && money !== 'sum' && !around?.ends;
    return isPlain ? ['leads'] : ['button'];
  }
  if (option !== undefined) return ['button'];
  // It only says what will be.
  if (isBox(element) && !element.submit) return [];
  const places: Place[] = ['button'];
  // In a list of priced things, the price belongs to a deal that says so.
  if (money) places.push(money);
  else if (meanings.has('deals') && hasPrice(element)) places.push('price');
  if (submits && element.alone && around?.writing) places.push('written');
  const isSearch = isSearching(element);
  const sends = submits && posts;
  if (((opens || tool) && !sends) || around?.consents || isSearch) return meanings.size > 0 ? places : ['button'];
  if (submits && element.alone && (money === 'sum' || (posts && takesAlong(element)))) places.push('alone');
  const hands = editable ? submits && (posts || takesAlong(element)) : takesAlong(element);
  if (hands) places.push('ends');
  if (submits && posts) places.push(around ? 'posts' : 'ends');
  if (isGravePlace(element)) places.push('grave');
  if (isOtherAnswer(element)) places.push('answers');
  if (around?.words.some((line) => CARD.test(line))) places.push('card');
  return places;
}

const isMereYes = (option: string) => meaningsOf(option).has('yes') && meaningsOf(option).size === 1;

/** What the press is called, and what it is an answer to. */
function labelsOf({ element, submits, presses, option }: Press): string[] {
  const { defaultButton, editable, around } = element;
  // Of a mere yes the list's name says what it agrees to.
  if (option !== undefined) return [isMereYes(option) ? element.name : option].filter((name) => name !== undefined);
  if (!presses || isHeadline(element)) return [];
  if (around?.consents) return namesOf(element).map(withoutAnswer);
  if (editable) return submits && defaultButton ? [defaultButton] : [];
  return namesOf(element);
}

/** Why somebody must be asked each time before this press, if so. */
export function reasonOf(press: Press): Reason | undefined {
  const { element, url, submits, presses, option } = press;
  const { around, editable, role, action } = element;
  if (!presses) return undefined;
  const labels = labelsOf(press);
  const meanings = meaningsOfElement(element, labels);
  const isHarmless = [...meanings].every(
    (meaning) => !DOES.includes(meaning) && !['goesOn', 'finishes', 'saves'].includes(meaning),
  );
  // A question counts for whoever doesn't say no to it.
  if (around?.question && !editable && !(meanings.size > 0 && isHarmless)) {
    const asked = [...meaningsOf(around.question)].filter(
      (meaning) => DOES.includes(meaning) && !['acts', 'deals', 'yes'].includes(meaning),
    );
    for (const meaning of asked) meanings.add(meaning);
    if (meanings.has('goesOn') && !isReadable(around.question, element.language)) meanings.add('acts');
  }
  if (onlyTakesBack(element, meanings, url)) return undefined;
  if (editable && submits && sendsByEnter(element)) return 'sends';
  if (isUnnamedSend(element)) return 'sends';
  const isOther =
    isLink(element, url) ||
    isHeadline(element) ||
    around?.consents ||
    option !== undefined ||
    element.role === 'option';
  const said: (Meaning | 'unknown')[] = meanings.size > 0 ? [...meanings] : isOther ? [] : ['unknown'];
  // A letter about an invoice doesn't pay it, and the next of several steps doesn't yet either.
  const isCalm = meanings.has('sends') ? around?.writing === true : meanings.has('goesOn') && hasMoreSteps(element);
  const onlyPrepares = !namesOf(element).some((name) => AMOUNT.test(name)) && standsBeforeBuying(element);
  const places = placesOf(press, meanings).filter(
    (place) =>
      !(isCalm && /^(?:price|sum)$/.test(place)) &&
      !(place === 'price' && meanings.size === 0 && (element.pictured || onlyPrepares)),
  );
  const reasons = said.flatMap((meaning) => places.map((place) => ASKS[meaning][place]));
  const reason = REASONS.find((each) => reasons.includes(each));
  // Such a choice only says how it will be paid.
  const chooses = role === 'radio' || (option !== undefined && action !== undefined);
  if (chooses && (reason === 'pays' || reason === 'orders')) return undefined;
  return reason ?? (handsIn(press, meanings) ? 'sends' : actsByAddress(element.href) ? 'acts' : undefined);
}

/** "Reply" opens a field, or sends what stands in it; "Apply" takes a coupon, or all that somebody has written for a job. */
function handsIn({ element }: Press, meanings: ReadonlySet<Meaning>): boolean {
  if (element.opens || element.editable || !takesAlong(element)) return false;
  const written = element.around?.fields.filter(({ value, chosen, apart }) => value && !chosen && !apart) ?? [];
  return namesOf(element).some(isReplyWord) || (meanings.has('coupon') && written.length > 1);
}
