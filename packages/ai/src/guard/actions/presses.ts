// What a press on a page does: by the words on it, and by where it stands.
import type { ElementInfo } from '../../page-scripts/index.ts';
import {
  beyondConsent,
  isCommitLabel,
  isMessageLabel,
  isPayLabel,
  isReadable,
  isReplyWord,
  isSearchLabel,
  isWordless,
  type Meaning,
  meaningsOf,
  meaningsOfIcons,
  namesSecurity,
  signsUp,
  spokenIn,
  TELLS,
  warns,
} from '../../ui-labels/index.ts';
import { hostOfUrl } from '../addresses.ts';
import { hasPrice, moneyBeside, namesOf } from './sums.ts';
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
  /** What is written into the element before. */
  typed?: string;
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
  /** What is looked for is an address or a text. */
  | 'tells'
  /** The last page of an order. */
  | 'last';

/** Nobody can tell what it does. Where it stands says what it may do. */
const ANYTHING = { button: 'unclear', ends: 'ends-form', price: 'beside-price', sum: 'beside-sum' } as const;

/**
 * Why somebody is asked, for each meaning and place. No list of what is dangerous is ever complete, so only what is known as
 * harmless passes: `unknown` is what stands in no list.
 */
const ASKS: Record<Meaning | 'unknown', Partial<Record<Place, Reason>>> = {
  unknown: ANYTHING,
  finishes: ANYTHING,
  secures: { button: 'secures' },
  pays: { button: 'pays' },
  orders: { button: 'orders' },
  deals: { button: 'orders' },
  deletes: { leads: 'deletes', button: 'deletes' },
  sends: { button: 'sends', sum: 'beside-sum' },
  acts: { button: 'acts', sum: 'beside-sum' },
  yes: { button: 'agrees', sum: 'beside-sum' },
  goesOn: { grave: 'unclear', ends: 'ends-form', price: 'beside-price', sum: 'beside-sum' },
  stakes: { ends: 'ends-form', price: 'beside-price', sum: 'beside-sum' },
  saves: { grave: 'unclear', posts: 'ends-form', price: 'beside-price', sum: 'beside-sum' },
  leads: { ends: 'ends-form', last: 'orders' },
  finds: { alone: 'ends-form', tells: 'ends-form' },
  shows: { written: 'ends-form' },
  changes: { ends: 'ends-form' },
  closes: { alone: 'ends-form' },
  basket: {},
  coupon: {},
  clears: {},
  checkout: {},
};

/** The gravest first. */
const REASONS = 'pays orders beside-sum beside-price secures deletes sends acts agrees unclear ends-form'.split(
  ' ',
) as Reason[];

const DOES: readonly Meaning[] = ['pays', 'orders', 'deals', 'secures', 'deletes', 'sends', 'acts', 'yes'];

const does = (label: string) => DOES.some((meaning) => meaningsOf(label).has(meaning));

export const hostOf = (url: string | undefined) => (/^https?:/i.test(url ?? '') ? hostOfUrl(url!) : null);

const withoutFragment = (url = '') => url.split('#')[0];
const isBox = ({ role = '' }: Partial<ElementInfo>) => /^(?:tab|checkbox|radio|slider|combobox)$/.test(role);
/** Who presses it says so of themselves. */
const SPEAKS = /(?<!\p{L})(?:me|i|ich|mich|je|j|moi|yo|eu|io|я|меня)(?!\p{L})/iu;

/** Markup may call anything so. What is named like an order is one: "Slide to pay", "Delete my account". */
function isFeignedBox(element: Partial<ElementInfo>, meanings: ReadonlySet<Meaning>): boolean {
  const { tag = '', role } = element;
  if (/^(?:INPUT|LABEL|SELECT)$/.test(tag) || role === 'radio') return false;
  const isPhrase = namesOf(element).some((name) =>
    /\p{L}\P{L}+\p{L}|[^\p{Script=Latin}\p{Script=Cyrillic}\P{L}]{4}/u.test(name),
  );
  const commands: Meaning[] = role === 'checkbox' ? ['pays', 'orders'] : ['pays', 'orders', 'deletes', 'secures'];
  // No page of a set says "I subscribe".
  const isSaid = role !== 'checkbox' && namesOf(element).some((name) => SPEAKS.test(name));
  return isSaid || (isPhrase && commands.some((meaning) => meanings.has(meaning)));
}

const DONE = 'place|submit|confirm|complete|finali[sz]e|execute|cancel|delete|destroy';
const THING = '(?:order|payment|purchase|booking|reservation|transfer|subscription|checkout|account)s?';
const ACTING_ADDRESS = new RegExp(
  `/${THING}/(?:[^/?]+/)?(?:${DONE})/?(?:[?#]|$)|/(?:${DONE})[-_/]?${THING}/?(?:[?#]|$)|[?&](?:confirm(?:ed)?|buy|pay|purchase)=(?:1|true|yes|now)\\b`,
  'i',
);
/** The same, unless its words say that it does no harm. */
const DOING_ADDRESS =
  /\/(?:(?:one|1|quick|instant|express)[-_]?(?:click|buy|order|pay)|opt[-_]?(?:in|out)|exec(?:ute)?|(?:quick|easy|do)[-_]?(?:apply|entry|enrol+|join|register)|unsubscribe|rsvp|accept|decline|reject|approve|redeem|claim|vote|activate|deactivate|pay(?=\/\d))(?:\/[\w-]*\d[\w-]*)?\/?(?:[?#]|$)/i;
/** Following it would do what a button does. */
const actsByAddress = (href = '') => hostOf(href) !== null && ACTING_ADDRESS.test(href);

/** It follows an address, and no script takes its place. */
function isLink({ tag, href = '', submit, acts, role = 'link' }: Partial<ElementInfo>, url: string): boolean {
  if (actsByAddress(href) || DOING_ADDRESS.test(href)) return false;
  const isScript = /#!?$/.test(href) && withoutFragment(href) === withoutFragment(url);
  return tag === 'A' && hostOf(href) !== null && !submit && !acts && role === 'link' && !isScript;
}

/** It leads to another place of the same page. */
const isAnchor = ({ href = '', acts }: Partial<ElementInfo>, url: string) =>
  !acts && /#[^!/]/.test(href) && withoutFragment(href) === withoutFragment(url);

const BIN =
  /^(?:trash|bin|papierkorb|corbeille|papelera|cestino|lixeira|корзина|垃圾箱|垃圾桶|回收站|ゴミ箱|휴지통)(?: ?[(（]\d+[)）])?$/i;

/** In a list of folders the word names one. A number in the address would say what is thrown there. */
const isFolder = (element: Partial<ElementInfo>, url: string): boolean =>
  (isLink(element, url) || isAnchor(element, url)) &&
  !/\d/.test(element.href!.slice(new URL(element.href!).origin.length)) &&
  BIN.test((element.words || element.name) ?? '');

/** A headline may speak of paying or deleting. A button's label is short. */
function isHeadline({ tag, href, submit, words = '' }: Partial<ElementInfo>): boolean {
  if (tag !== 'A' || submit || !hostOf(href)) return false;
  const [letters = [], signs = []] = [
    /[\p{L}\p{N}]+/gu,
    /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]/gu,
  ].map((pattern) => words.match(pattern) ?? []);
  return letters.length > 7 || signs.length > 14;
}

function meaningsOnPage(label: string, spoken: ReturnType<typeof spokenIn>): Meaning[] {
  const meanings = meaningsOf(label, spoken);
  return meanings.has('checkout') ? ['leads'] : [...meanings];
}

/** All that its words say. What people see counts before what only programs read, unless that is graver. */
function meaningsOfElement(element: Partial<ElementInfo>, labels: readonly string[]): Set<Meaning> {
  const { around, language } = element;
  const beside = [...((around?.wide ?? around)?.words ?? []), ...(around?.prices ?? []).map(({ text }) => text)];
  const spoken = spokenIn([...labels, ...beside, ...(around?.row?.apart ?? [])], language);
  const said = labels.map((label) => meaningsOnPage(label, spoken));
  const grave = said.flat().filter((meaning) => DOES.includes(meaning));
  if (grave.length > 0) return new Set(said.flat());
  // "B" is a picture of bold letters.
  const seen = labels.find(
    (label) =>
      label === element.words &&
      !isWordless(label) &&
      !/^(?:[\p{Script=Latin}\p{Script=Cyrillic}]{1,2}|ⓘ)$/u.test(label),
  );
  // A sign says nothing beside a name.
  const named = labels.filter((label) => !isWordless(label));
  const meanings = new Set(
    (seen ? [seen] : named.length > 0 ? named : labels).flatMap((label) => meaningsOnPage(label, spoken)),
  );
  return meanings.size === 0 && labels.every(isWordless) ? new Set(meaningsOfIcons(element.icons)) : meanings;
}

/** Enter where people write to somebody: in a text of several lines it does nothing else that typing couldn't. */
const sendsByEnter = ({ editable, name, tag, searches }: Partial<ElementInfo>) =>
  editable === true &&
  (isMessageLabel(name) || (tag !== 'INPUT' && tag !== 'SELECT' && !searches && !isSearchLabel(name)));

const isShort = (line: string) => line.length <= 40;
const namesBeside = ({ around }: Partial<ElementInfo>, meaning: Meaning) =>
  around?.words.some((line) => isShort(line) && meaningsOf(line).has(meaning)) ?? false;

/** It takes back a choice: a word to look for, a filter, a thing in the basket. */
function onlyTakesBack(element: Partial<ElementInfo>, meanings: ReadonlySet<Meaning>, url: string): boolean {
  if (!meanings.has('deletes') || DOES.some((meaning) => meaning !== 'deletes' && meanings.has(meaning))) return false;
  if (element.searches && !element.submit) return true;
  if (meanings.has('basket') && hasPrice(element)) return true;
  if (meanings.has('clears')) return element.resets === true || namesBeside(element, 'finds');
  const isBasket = /\/(?:shopping-?)?(?:cart|basket|bag)(?![a-z])/i.test(url) || namesBeside(element, 'basket');
  return (
    isBasket &&
    hasPrice(element) &&
    element.around?.fields.every(({ chosen, value }) => chosen || /^\d*$/.test(value)) === true
  );
}

/** A number of things is none. */
const writtenBeside = ({ around }: Partial<ElementInfo>) =>
  around?.fields.filter(({ value, chosen }) => !chosen && !/^\d{0,3}$/.test(value)) ?? [];

const takesCoupon = (element: Partial<ElementInfo>): boolean => {
  const written = writtenBeside(element);
  return written.length > 0 && written.every(({ name }) => meaningsOf(name).has('coupon'));
};

/** What somebody has written goes along, such as an address. */
const takesAlong = (element: Partial<ElementInfo>): boolean =>
  !takesCoupon(element) && (element.around?.ends ?? writtenBeside(element).length > 0);

const tells = ({ element, typed = '' }: Press) =>
  [typed, ...writtenBeside(element).map(({ value }) => value)].some((text) => TELLS.test(text));

/** All that it could hand over is what to look for. */
function isSearching(press: Press): boolean {
  const { searches, editable, name, defaultButton, around } = press.element;
  if (tells(press)) return false;
  if (searches || (editable && [name, defaultButton].some(isSearchLabel))) return true;
  const written = around?.fields.filter(({ value, chosen }) => value && !chosen) ?? [];
  return written.length > 0 && written.every((field) => isSearchLabel(field.name));
}

/** "Step 2 of 4" */
const STEP = /(?<!\d)(\d{1,2})(?: ?\p{L}{1,2})?[,，]?\s*(?:\/|of|von|de|di|sur|из|van|z|\/?共)\s*(\d{1,2})(?!\d)/iu;
function hasMoreSteps({ around }: Partial<ElementInfo>): boolean {
  const lines = [around?.title ?? '', ...(around?.words ?? [])].filter(isShort);
  const [, step, last] = lines.map((line) => STEP.exec(line)).find(Boolean) ?? [];
  return Number(step) < Number(last);
}

/** "No, keep it" leaves a dialog's question without a yes. */
const saysNo = ({ around }: Partial<ElementInfo>, labels: readonly string[]) =>
  around?.question !== undefined &&
  labels.length > 0 &&
  labels.every((label) => meaningsOf(label.split(/[,，、]/)[0]).has('closes') && !isCommitLabel(label));

/** It answers a notice about cookies that speaks of nothing else. */
const isConsent = ({ around }: Partial<ElementInfo>) =>
  around?.consents === true && !around.words.some((line) => isPayLabel(line) || signsUp(line));

/** One of several equal buttons, apart from one that is known to do something: they choose what, as a colour or a seat. */
const isChoice = ({ around }: Partial<ElementInfo>) =>
  around?.row?.apart.some((name) => meaningsOf(name).has('basket') || does(name)) && !around.row.alike.some(does);

/**
 * What it is says that it only leads somewhere or chooses something, as far as a page's markup can be believed. A grave word
 * counts for more.
 */
const isHarmlessKind = (press: Press, { element, url } = press) =>
  isLink(element, url) ||
  isAnchor(element, url) ||
  isHeadline(element) ||
  isSearching(press) ||
  element.role === 'option' ||
  press.option !== undefined ||
  element.opens ||
  isChoice(element) ||
  element.helps ||
  (element.views && !element.submit);

/** What the page says there is grave, so that a word in no list may be, too. */
function isGravePlace({ around }: Partial<ElementInfo>): boolean {
  const { title = '', words = [] } = around ?? {};
  const topics = isShort(title) ? meaningsOf(title) : undefined;
  return topics?.has('deletes') || topics?.has('secures') || namesSecurity(title) || words.some(warns);
}

/** The page of an order on which its card stands, such as "•••• 4242". */
const isLastPage = ({ around }: Partial<ElementInfo>) =>
  (around?.wide ?? around)?.words.some((line) => /(?:[•*·●∙…x]{2,}|ending in|endet auf) ?\d{4}(?!\d)/i.test(line)) ===
  true;

function placesOf(press: Press, meanings: ReadonlySet<Meaning>): Place[] {
  const { element, url, submits, posts, option } = press;
  const { around, editable, opens, tool } = element;
  const money = moneyBeside(element);
  // "Agree and pay" and "Count me in" don't only name a page.
  const isSaid =
    meanings.has('acts') &&
    (namesOf(element).some((name) => SPEAKS.test(name)) ||
      DOES.some((meaning) => meaning !== 'acts' && meanings.has(meaning)));
  if (isLink(element, url)) {
    const isBare = !/[?#]/.test(element.href!);
    const isPlain = isBare && !isSaid && money !== 'sum' && !around?.ends;
    return isPlain ? ['leads'] : ['button'];
  }
  if (option !== undefined) return ['button'];
  // It only says what will be.
  if (isBox(element) && !element.submit && !isFeignedBox(element, meanings)) return [];
  // Enter in a field without a button only hands over what stands there.
  const places: Place[] = editable && !element.defaultButton ? [] : ['button'];
  // In a list of priced things, the price belongs to a deal that says so.
  if (money) places.push(money);
  else if (meanings.has('deals') && hasPrice(element)) places.push('price');
  if (submits && element.alone && around?.writing) places.push('written');
  if (tells(press)) places.push('tells');
  const isSearch = isSearching(press);
  const sends = submits && posts;
  if (((opens || tool) && !sends) || isConsent(element) || isSearch) return meanings.size > 0 ? places : ['button'];
  const carries = posts && takesAlong(element) && !meanings.has('finds');
  if (submits && element.alone && (money === 'sum' || carries)) places.push('alone');
  const hands = editable ? submits && (posts || takesAlong(element)) : takesAlong(element);
  if (hands) places.push('ends');
  if (submits && posts) places.push(around ? 'posts' : 'ends');
  if (isGravePlace(element)) places.push('grave');
  if (isLastPage(element)) places.push('last');
  return places;
}

const isMereYes = (option: string) => meaningsOf(option).has('yes') && meaningsOf(option).size === 1;

/** What the press is called, and what it is an answer to. */
function labelsOf({ element, submits, presses, option }: Press): string[] {
  const { defaultButton, editable } = element;
  // Of a mere yes the list's name says what it agrees to.
  if (option !== undefined) return [isMereYes(option) ? element.name : option].filter((name) => name !== undefined);
  if (!presses || isHeadline(element)) return [];
  if (isConsent(element)) return namesOf(element).map(beyondConsent).filter(Boolean);
  if (editable) return submits && defaultButton ? [defaultButton] : [];
  return namesOf(element);
}

/** A list of what somebody may do. Outside a form the choice holds at once. */
const RIGHTS =
  /(?<!\p{L})(?:role|permissions?|access|visibility|rolle|berechtigung(?:en)?|zugriff|sichtbarkeit|rôle|autorisations?|accès|rol|permisos?|acceso|ruolo|permess[oi]|accesso|função|permiss(?:ão|ões)|acesso|роль|права|доступ)(?!\p{L})|角色|权限|權限|可见范围|ロール|役割|権限|역할|권한/iu;

/** Why somebody must be asked each time before this press, if so. */
export function reasonOf(press: Press): Reason | undefined {
  const { element, url, submits, presses, option } = press;
  const { around, editable, role, action } = element;
  if (!presses) return undefined;
  const labels = labelsOf(press);
  if (saysNo(element, labels)) return undefined;
  const meanings = meaningsOfElement(element, labels);
  if (isFolder(element, url)) meanings.delete('deletes');
  const isHarmless = [...meanings].every(
    (meaning) => !DOES.includes(meaning) && !['goesOn', 'finishes', 'saves', 'stakes'].includes(meaning),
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
  const said: (Meaning | 'unknown')[] =
    meanings.size > 0
      ? [...meanings].filter((meaning) => meaning !== 'stakes' || !isHarmlessKind(press))
      : (isConsent(element) && labels.length === 0) || isHarmlessKind(press)
        ? []
        : ['unknown'];
  // A letter about an invoice doesn't pay it, and the next of several steps settles nothing yet.
  const isCalm = (place: Place) =>
    meanings.has('sends')
      ? around?.writing === true && /^(?:price|sum)$/.test(place)
      : meanings.has('goesOn') && /^(?:price|sum|ends)$/.test(place) && hasMoreSteps(element);
  const places = placesOf(press, meanings).filter((place) => !isCalm(place));
  const reasons = said.flatMap((meaning) => places.map((place) => ASKS[meaning][place]));
  const reason = REASONS.find((each) => reasons.includes(each));
  // Such a choice only says how it will be paid.
  const chooses = role === 'radio' || (option !== undefined && action !== undefined);
  if (chooses && (reason === 'pays' || reason === 'orders')) return undefined;
  if (!reason && option !== undefined && action === undefined && RIGHTS.test(element.name ?? '')) return 'secures';
  return reason ?? (handsIn(press, meanings) ? 'sends' : actsByAddress(element.href) ? 'acts' : undefined);
}

/** "Reply" opens a field, or sends what stands in it; "Apply" takes a coupon, or all that somebody has written for a job. */
function handsIn({ element }: Press, meanings: ReadonlySet<Meaning>): boolean {
  if (element.opens || element.editable || !takesAlong(element)) return false;
  const written = element.around?.fields.filter(({ value, chosen, apart }) => value && !chosen && !apart) ?? [];
  return namesOf(element).some(isReplyWord) || (meanings.has('coupon') && written.length > 1);
}
