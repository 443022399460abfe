import { mt, tx } from '@lumivane/core/i18n';
import { hashText } from '../../messages/index.ts';
import {
  type Chord,
  type ElementInfo,
  type FocusInfo,
  keyName,
  parseKey,
  refusedKey,
} from '../../page-scripts/index.ts';
import {
  AMOUNT,
  isBasketLabel,
  isCartLabel,
  isDealLabel,
  isDismissLabel,
  isMereActLabel,
  isMessageLabel,
  isOkLabel,
  isOnwardLabel,
  isPlainLabel,
  isReadable,
  isSearchLabel,
  isWordless,
  withoutAnswer,
} from '../../ui-labels/index.ts';
import { hostOfUrl } from '../addresses.ts';
import {
  actionOf,
  type Classification,
  type ClassifyContext,
  hostFields,
  type Input,
  IRREVERSIBLE_SENDING,
  type PermAction,
} from './action.ts';
import { PageHeld, type PagePort } from './page-port.ts';
import { fingerprint, impossible, meaningOf, onFloor } from './surface.ts';
import { surroundingsLines } from './surroundings.ts';

export type PageAct = 'click' | 'type' | 'press';

interface Page {
  url: string;
  host: string;
}

/** What pressing an element or typing into it sets off. */
interface Press {
  page: Page;
  element: Partial<ElementInfo>;
  /** As the card names it. */
  label: string;
  /** The call types text. */
  types: boolean;
  /** Text or keys go into the element. */
  fills: boolean;
  /** It presses the button of the element's form, or Enter in a field. */
  submits: boolean;
  /** Its form sends with POST. */
  posts: boolean;
  /** It presses the element, or what Enter in it presses; typing alone sets nothing off. */
  presses: boolean;
  /** What is chosen in a list. */
  option?: string;
}

const SECURITY_PAGE = new RegExp(
  [
    '^https?://(?:security|passwords|myaccount)\\.',
    '/(?:settings|account|profile|preferences|admin|user)s?\\b.*\\b(?:security|password|keys|tokens|permissions|collaborators|recovery|forwarding)\\b',
    '\\b(?:(?:change|reset|edit|new)[-_/]?password|password[-_/](?:change|reset|edit|new))\\b',
    '\\b(?:oauth2?/authorize|two-?factor|2fa|mfa|passkeys?|api-?keys?|delete-?account)\\b',
  ].join('|'),
  'i',
);

const SAFE_KEYS = new Set('Escape Tab Up Down Left Right PageUp PageDown Home End'.split(' '));

const refused = (text: string) => impossible('browser_interact', 'page', text);

/** As the page's driver reads an argument. */
const asText = (value: unknown) => String(value ?? '');

const withoutFragment = (url = '') => url.split('#')[0];

const hostOf = (url: string | undefined) => (/^https?:/i.test(url ?? '') ? hostOfUrl(url!) : null);

const noPage = () =>
  refused(
    mt(
      '这里没有打开的网页：先用 browser_tabs 看看，或者用 browser_open 打开一个',
      'No page is open here: look with browser_tabs, or open one with browser_open',
    ),
  );

const held = () =>
  refused(
    mt(
      '主人正在这个网页上操作，没有执行。先 browser_read，它会等到主人交还，再接着做',
      'Not executed: your owner is using this page. Call browser_read, which waits until the page is given back, and go on from there',
    ),
  );

const missingElement = (ref: string) =>
  refused(
    mt(
      `页面上找不到 [${ref}]（页面可能变了）：先 browser_read 拿新的编号`,
      `Cannot find [${ref}] on the page (the page may have changed): run browser_read first to get new refs`,
    ),
  );

/** A headline may speak of paying or deleting. A button's label is short. */
function isHeadline({ tag, href, submit, words = '' }: Partial<ElementInfo>): boolean {
  if (tag !== 'A' || submit || !hostOf(href)) return false;
  const [letters = [], signs = []] = [
    /[\p{L}\p{N}]+/gu,
    /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]/gu,
  ].map((pattern) => words.match(pattern) ?? []);
  return letters.length > 7 || signs.length > 14;
}

const namesOf = ({ name, words, title }: Partial<ElementInfo>) => [name, words, title].filter((text) => text?.trim());

/** A price, or another amount of money, that can be seen beside it. */
const hasPrice = ({ around, ...element }: Partial<ElementInfo>) =>
  [...namesOf(element), ...(around?.words ?? []), ...(around?.fields ?? []).map(({ value }) => value)].some(
    (text) => text && AMOUNT.test(text),
  );

/** Its name may close a deal; a link only leads to where that is done. */
const offersDeal = (element: Partial<ElementInfo>) =>
  !element.opens &&
  (element.submit || !hostOf(element.href)) &&
  !/^(?:tab|checkbox|radio|switch|option)$/.test(element.role ?? '') &&
  (element.editable ? [element.defaultButton] : namesOf(element)).some(isDealLabel);

/** A link or a tab that is called "Deploy" leads to where that is done, and a box only says what will be. */
const onlyLeads = ({ tag, role = '', href = '', submit, acts }: Partial<ElementInfo>): boolean =>
  !submit &&
  !acts &&
  (/^(?:tab|checkbox|radio)$/.test(role) ||
    (tag === 'A' && role === 'link' && hostOf(href) !== null && !/[?#]/.test(href)));

/** What the press is called, and what it is an answer to. */
function labelsOf({ element, submits, presses, types, option }: Press): (string | undefined)[] {
  const { defaultButton, editable, around } = element;
  // Of a mere yes the list's name says what it agrees to.
  if (option !== undefined) return isOkLabel(option) ? [element.name] : [option];
  if (isHeadline(element)) return [];
  if (presses && around?.consents) return namesOf(element).map(withoutAnswer);
  const own = types || presses ? namesOf(element) : [];
  const names = own.filter(
    (name) =>
      !isOnwardLabel(name) &&
      !(isCartLabel(name) && hasPrice(element)) &&
      !(isMereActLabel(name) && onlyLeads(element)),
  );
  const answers = presses && !editable && !names.some(isDismissLabel);
  return [...names, ...(submits ? [defaultButton] : []), ...(answers ? [around?.question] : [])];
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
  if (
    !names.every(isWordless) ||
    names.some((name) => /^[\d\s+−–-]+$/.test(name!)) ||
    editable ||
    opens ||
    hostOf(href) ||
    !around
  )
    return false;
  return around.writing === true || around.fields.some(({ name, value }) => value !== '' && isMessageLabel(name));
}

/** A button in a language without lists may do anything. */
function isUnreadable({ element, submits }: Press): boolean {
  const { editable, searches, opens, href, role = '', language, name: own, defaultButton = own } = element;
  if (
    element.around?.consents ||
    searches ||
    opens ||
    hostOf(href) ||
    /^(?:tab|checkbox|radio|switch|option|slider|combobox)$/.test(role)
  )
    return false;
  const names = editable ? (submits ? [defaultButton] : []) : namesOf(element);
  return names.some((name) => name && !isReadable(name, language) && !isDismissLabel(name) && !isPlainLabel(name));
}

/** The way to an order takes what somebody has typed there along, such as an address. */
const takesAlong = ({ name, href, submit, around }: Partial<ElementInfo>): boolean =>
  isOnwardLabel(name) &&
  (submit || !hostOf(href)) &&
  (around?.fields.some(({ value, chosen }) => !chosen && !/^\d{0,3}$/.test(value)) ?? false);

/** A step of an order that can be taken back, and hands over nothing that somebody has typed. */
function onlyPrepares({ page, element, submits }: Press): boolean {
  const { name, action, around, editable } = element;
  if (!submits || editable || (hostOf(action) ?? page.host) !== page.host) return false;
  return isBasketLabel(name) || (isOnwardLabel(name) && around !== undefined && !takesAlong(element));
}

function judge(press: Press, context: Pick<ClassifyContext, 'okHosts'>): Classification {
  const { page, element, label, types, fills, submits, posts, presses } = press;
  const { href, action, secret, opaque } = element;
  const actionHost = submits ? hostOf(action) : null;
  const linkHost = types ? null : hostOf(href);
  const other = [actionHost, linkHost].find((host) => host && host !== page.host) ?? null;
  const targetOf = (hosts: (string | null)[]) => ({
    url: page.url,
    ...hostFields([...new Set(hosts.filter((host): host is string => Boolean(host)))]),
    element: label,
  });
  const family = page.host || 'page';
  const common = { family, target: targetOf([page.host, actionHost ?? other]) };

  if (secret && fills) return { ...common, ...onFloor('secret') };
  const found = presses && offersDeal(element) && hasPrice(element) ? 'payment' : meaningOf(labelsOf(press));
  // Such a choice only says how it will be paid.
  const chooses = element.role === 'radio' || (press.option !== undefined && action !== undefined);
  const meaning = chooses && found === 'payment' ? undefined : found;
  if (meaning === 'payment') return { ...common, ...onFloor('payment') };
  if (meaning === 'security_setting' || (submits && SECURITY_PAGE.test(page.url)))
    return { ...common, ...onFloor('security_setting') };

  const sends = (submits && sendsByEnter(element)) || isUnnamedSend(element);
  const { name, defaultButton, around } = element;
  const onlyAsks = around?.consents || [name, defaultButton].some(isSearchLabel);
  const commits =
    presses &&
    (meaning === 'commit' ||
      (submits && posts && !onlyAsks && !onlyPrepares(press)) ||
      takesAlong(element) ||
      sends ||
      opaque ||
      isUnreadable(press));
  if (commits) return { ...common, ...IRREVERSIBLE_SENDING, effect: 'browser_commit', risk: 'high' };
  return {
    family,
    target: targetOf([page.host, other]),
    effect: 'browser_interact',
    risk: 'medium',
    leavesComputer: types || (other !== null && other === actionHost),
    taintSensitive: types || (other !== null && !context.okHosts.has(other)),
    ...(page.host && { grantKey: `browser:${page.host}` }),
  };
}

/** Of what pays, all that can be seen at a glance counts; of anything else what stands next to it. */
export function withinSight<Element extends Partial<ElementInfo>>(element: Element): Element {
  const { wide, ...around } = element.around ?? {};
  if (!element.around) return element;
  const names = [...namesOf(element), element.defaultButton];
  const pays = meaningOf(names) === 'payment' || offersDeal(element);
  if (!pays) return { ...element, around };
  return { ...element, around: { ...around, ...wide, pays, priced: names.some((name) => AMOUNT.test(name ?? '')) } };
}

/** What a card shows of a press besides its name. */
export function pressLines(element: Partial<ElementInfo>, types = false): string[] {
  const { name, around } = element;
  const others = [...new Set(namesOf(element))].filter((text) => text !== name);
  // What is typed takes the place of what the field holds.
  const fields = around?.fields.filter(({ own }) => !(types && own)) ?? [];
  return [
    ...others.map((words) => tx('上面写着「{words}」', { words: words! })),
    ...(around ? surroundingsLines({ ...around, fields }) : []),
  ];
}

function pressOnElement(act: 'click' | 'type', element: ElementInfo, page: Page, { submit, text }: Input): Press {
  const types = act === 'type';
  const isList = types && element.tag === 'SELECT';
  const submits = types ? Boolean(submit) && !isList : element.submit;
  return {
    page,
    element,
    label: element.name || element.role || element.tag.toLowerCase(),
    types,
    fills: types,
    submits,
    posts: element.post,
    presses: types ? submits || isList : !element.editable || element.tag === 'SELECT',
    ...(isList && { option: asText(text) }),
  };
}

function judgeKey(
  { key, mods }: Chord,
  focus: FocusInfo,
  page: Page,
  context: Pick<ClassifyContext, 'okHosts'>,
): Classification {
  const { name, tag, inFrame, submit, submitPost, editable } = focus;
  const chord = keyName(key, mods);
  const isEnter = key === 'Enter';
  const presses = isEnter || (key === 'Space' && !editable);
  const judged = judge(
    {
      page,
      element: presses || focus.secret ? focus : {},
      label: name ? `${chord} → ${name}` : chord,
      types: false,
      fills: true,
      submits: presses && (isEnter || Boolean(submit)),
      posts: submitPost,
      presses,
    },
    context,
  );
  const modified = mods.some((mod) => mod !== 'shift');
  const usesClipboard = (modified && /^[cxv]$/.test(key)) || (key === 'Delete' && mods.includes('shift'));
  // Without a known element under it the page itself takes the key, and may do anything.
  const isBlind = presses && (!tag || inFrame || (isEnter && mods.length > 0));
  const commits = judged.risk === 'medium' && (usesClipboard || isBlind);
  return commits
    ? { family: judged.family, target: judged.target, ...IRREVERSIBLE_SENDING, effect: 'browser_commit', risk: 'high' }
    : judged;
}

const pageAt = (url: string): Page => ({ url, host: hostOf(url) ?? '' });
const isGrave = ({ risk }: Classification) => risk === 'high' || risk === 'floor';

/** Whether its form goes to another site than the one on which somebody may have allowed to work. */
function leadsElsewhere({ action }: Partial<ElementInfo>, url: string): boolean {
  const host = hostOf(action);
  return host !== null && host !== pageAt(url).host;
}

/** Whether somebody must be asked each time before an element is pressed, chosen from, or filled in and sent. */
export function isGraveClick(act: 'click' | 'type', element: ElementInfo, url: string, input: Input = {}): boolean {
  const press = pressOnElement(act, element, pageAt(url), input);
  const leaves = press.submits && leadsElsewhere(element, url);
  return press.presses && (leaves || isGrave(judge(press, { okHosts: new Set() })));
}

/** The same for a key. */
export const isGraveKey = (key: string, focus: FocusInfo, url: string): boolean =>
  (key === 'Enter' || key === 'Space') &&
  (((key === 'Enter' || focus.submit === true) && leadsElsewhere(focus, url)) ||
    isGrave(judgeKey({ key, mods: [] }, focus, pageAt(url), { okHosts: new Set() })));

/** The same for a dialog of the browser's own, by all that it says. */
export const isGraveDialog = (message: string): boolean => meaningOf([message]) !== undefined || !isReadable(message);

/** What a card shows besides, and what its answer holds for. */
function asked(
  classification: Classification,
  element: Partial<ElementInfo>,
  { presses, types }: Pick<Press, 'presses' | 'types'>,
): Partial<Classification> {
  const { around } = element;
  if (!presses || !around || classification.effect === 'secret') return {};
  const about = pressLines(element, types).join('\n');
  return { ...(about && { about }), around: hashText(JSON.stringify([around.words, around.fields])) };
}

/** Where nobody is asked, a page may go on changing around the element. */
const seenAs = <Element extends Partial<ElementInfo>>(
  classification: Classification,
  element: Element,
  url: string,
) => ({
  ...element,
  url,
  around: isGrave(classification) ? element.around : undefined,
});

async function classifyElement(
  act: 'click' | 'type',
  input: Input,
  port: PagePort,
  page: Page,
  context: ClassifyContext,
) {
  const given = asText(input.ref);
  const ref = Number(given);
  const element = given && Number.isFinite(ref) ? await port.element(ref, asText(input.tab) || undefined) : null;
  if (!element) return { classification: missingElement(given.slice(0, 20)) };
  const press = pressOnElement(act, element, page, input);
  const judged = judge(press, context);
  const seen = { element: seenAs(judged, element, page.url) };
  return {
    classification: { ...judged, ...asked(judged, element, press), seen },
    mark: { '#el': elementMark(element, page) },
  };
}

const elementMark = (element: ElementInfo, page: Page): string => {
  const { tag, role, type, name, words, submit, post, secret, editable, inFrame, href, action } = element;
  const facts = [tag, role, type, name, words, submit, post, secret, editable, inFrame, withoutFragment(href)];
  return fingerprint([...facts, hostOf(action), withoutFragment(page.url), element.defaultButton, element.identity]);
};

const focusMark = (focus: FocusInfo, page: Page): string => {
  const { submitPost, secret, inFrame, name, tag, role, words, submit, editable, href, action } = focus;
  const facts = [submitPost, secret, inFrame, name, tag, role, words, submit, editable, withoutFragment(href)];
  return fingerprint([...facts, hostOf(action), withoutFragment(page.url), focus.defaultButton, focus.identity]);
};

async function classifyPress(input: Input, port: PagePort, page: Page, context: ClassifyContext) {
  const chord = parseKey(asText(input.key))!;
  const focus = await port.focused(asText(input.tab) || undefined);
  if (!focus) return { classification: noPage() };
  const judged = judgeKey(chord, focus, page, context);
  const presses = chord.key === 'Enter' || (chord.key === 'Space' && !focus.editable);
  const seen = { focus: seenAs(judged, focus, page.url) };
  return {
    classification: { ...judged, ...asked(judged, focus, { presses, types: false }), seen },
    mark: { '#fo': focusMark(focus, page) },
  };
}

async function classify(act: PageAct, input: Input, context: ClassifyContext) {
  if (act === 'press') {
    const given = asText(input.key);
    const refusal = refusedKey(given);
    if (refusal) return { classification: refused(refusal) };
    const { key, mods } = parseKey(given)!;
    // Such keys move about in the page and settle nothing.
    if (SAFE_KEYS.has(key) && mods.every((mod) => mod === 'shift'))
      return { classification: { effect: 'browser_view', risk: 'low', family: 'page' } as const };
  }
  const port = context.sub ? undefined : context.page;
  const page = await port?.tabPage(asText(input.tab) || undefined);
  if (!port || !page) return { classification: noPage() };
  return act === 'press' ? classifyPress(input, port, page, context) : classifyElement(act, input, port, page, context);
}

/**
 * Judges a click, typing or a key press by what stands on the page now. The record's key changes with it, so that a permission
 * holds for nothing else. Rejects when the page can't be read.
 */
export async function classifyPageAction(
  tool: string,
  input: Input,
  context: ClassifyContext,
  act: PageAct,
): Promise<PermAction> {
  const found = await classify(act, input, context).catch((error) => {
    if (error instanceof PageHeld) return { classification: held() };
    throw error;
  });
  return actionOf(tool, { ...input, ...('mark' in found && found.mark) }, found.classification);
}
