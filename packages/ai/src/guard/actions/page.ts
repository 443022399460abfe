/*
 * Rates the risk of a click, of typing or of a key press on a web page, judging by the element or
 * focus that the page reports at that moment. The exported classifier first turns away refused
 * keys and lets keys that only move about pass, then asks the port for the page and the element.
 * Both paths build a press and send it through the same judge, which weighs secrets, reasons to
 * ask and foreign hosts, in that order. The result gets the text for a card, a snapshot of what
 * was seen and a fingerprint that is merged into the recorded input. The smaller exported reason
 * functions reuse the same judging for a bare element, key or dialog, without a port.
 */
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
import { AMOUNT, amountsIn, isReadable, sumsIn } from '../../ui-labels/index.ts';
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
import { hostOf, type Press, reasonOf } from './presses.ts';
import { namesOf } from './sums.ts';
import { effectOf, fingerprint, impossible, onFloor, type Reason, reasonOfLabels, reasonText } from './surface.ts';
import { surroundingsLines } from './surroundings.ts';

export type PageAct = 'click' | 'type' | 'press';

interface Page {
  url: string;
  host: string;
}

/** A press, as a call asks for it. */
interface Call extends Press {
  /** Of its page. */
  host: string;
  /** As the card names it. */
  label: string;
  /** The call types text. */
  types: boolean;
  /** Text or keys go into the element. */
  fills: boolean;
}

/**
 * Tested against the whole address, query included and in any case, but only for presses that
 * submit. The first alternative is tied to the start of the address; the others match anywhere in
 * it.
 */
const SECURITY_PAGE = new RegExp(
  [
    '^https?://(?:security|passwords|myaccount)\\.',
    '/(?:settings|account|profile|preferences|admin|user)s?\\b.*\\b(?:security|password|keys|tokens|permissions|collaborators|recovery|forwarding)\\b',
    '\\b(?:(?:change|reset|edit|new)[-_/]?password|password[-_/](?:change|reset|edit|new))\\b',
    '\\b(?:oauth2?/authorize|two-?factor|2fa|mfa|passkeys?|api-?keys?|delete-?account)\\b',
  ].join('|'),
  'i',
);

/**
 * These pass before a page is even looked up, and only with no modifier or with shift: Shift+Tab
 * is low risk, while Ctrl+Home goes on to be judged against the focus.
 */
const SAFE_KEYS = new Set('Escape Tab Up Down Left Right PageUp PageDown Home End'.split(' '));

const refused = (text: string) => impossible('browser_interact', 'page', text);

/** As the page's driver reads an argument. */
const asText = (value: unknown) => String(value ?? '');

/**
 * A jump within the page changes only the part after "#", so leaving it out keeps a fingerprint
 * stable. A missing address becomes an empty string.
 */
const withoutFragment = (url = '') => url.split('#')[0];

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

/** Whether its form goes to another site than the one on which somebody may have allowed to work. */
function leadsElsewhere({ action }: Partial<ElementInfo>, host: string): boolean {
  // An action that is missing or isn't a web address has no host and doesn't count as another
  // site.
  const other = hostOf(action);
  return other !== null && other !== host;
}

/** Why somebody must be asked each time, if so. */
function reasonFor(call: Call): Reason | undefined {
  // The order decides which reason wins. A payment comes first so that a security page can't turn
  // it into the milder "secures"; a security page then overrides any other reason. Another site
  // and an opaque element count only when the words gave no reason.
  const { element, host, presses, submits, url } = call;
  const reason = reasonOf(call);
  if (reason && effectOf(reason) === 'payment') return reason;
  if (submits && SECURITY_PAGE.test(url)) return 'secures';
  if (reason) return reason;
  if (submits && leadsElsewhere(element, host)) return 'other-site';
  return presses && element.opaque ? 'blind' : undefined;
}

/**
 * The reason travels beside the classification until `asked` takes it out and turns it into text
 * for the card.
 */
type Judged = Classification & { reason?: Reason };

function judge(press: Call, context: Pick<ClassifyContext, 'okHosts'>): Judged {
  const { url, host, element, label, types, fills, submits } = press;
  const { href, action, secret } = element;
  // A form's host matters only when the press submits, and a link's host only when nothing is
  // typed. Whichever differs from the page's host first, form before link, becomes `other`.
  const actionHost = submits ? hostOf(action) : null;
  const linkHost = types ? null : hostOf(href);
  const other = [actionHost, linkHost].find((one) => one && one !== host) ?? null;
  const targetOf = (hosts: (string | null)[]) => ({
    url,
    ...hostFields([...new Set(hosts.filter((one): one is string => Boolean(one)))]),
    element: label,
  });
  const family = host || 'page';
  // For whatever must be asked, the form's host has precedence over a link's: if the form stays on
  // the page's host, a foreign link isn't listed here, though the plain result at the end does
  // list it.
  const common = { family, target: targetOf([host, actionHost ?? other]) };

  // Comes before any reason is looked for, so filling a secret field lands on the floor whatever
  // its labels say.
  if (secret && fills) return { ...common, ...onFloor('secret') };
  const reason = reasonFor(press);
  if (reason) {
    // Only the effect "commit" becomes a high risk; any other effect of a reason goes to the
    // floor.
    const effect = effectOf(reason);
    if (effect !== 'commit') return { ...common, reason, ...onFloor(effect) };
    return { ...common, reason, ...IRREVERSIBLE_SENDING, effect: 'browser_commit', risk: 'high' };
  }
  // Nothing grave was found. A click on a link from host A to host B doesn't count as leaving the
  // computer, but is taint sensitive unless B is in `okHosts`; a form that submits to B counts as
  // both. Without a host there is no grant key, so no grant can be tied to a site.
  return {
    family,
    target: targetOf([host, other]),
    effect: 'browser_interact',
    risk: 'medium',
    leavesComputer: types || (other !== null && other === actionHost),
    taintSensitive: types || (other !== null && !context.okHosts.has(other)),
    ...(host && { grantKey: `browser:${host}` }),
  };
}

/** Of what pays, all that can be seen at a glance counts, and every sum; of anything else what stands next to it. */
export function withinSight<Element extends Partial<ElementInfo>>(element: Element): Element {
  if (!element.around) return element;
  const { wide, ...around } = element.around;
  // A made-up press that submits, so that a field is also judged by the button which Enter in it
  // would press.
  const reason = reasonOf({ element, url: '', submits: true, posts: false, presses: true });
  if (!reason || effectOf(reason) !== 'payment') return { ...element, around };
  const { words } = wide ?? around;
  const shown = amountsIn(words.join('\n')).map(({ value }) => value);
  // Adds only sums that the words don't show yet: if the words contain 20 and the prices are 20
  // and 35, only the text with 35 is appended.
  const others = sumsIn(around.prices).filter(({ text }) =>
    amountsIn(text).some(({ value }) => !shown.includes(value)),
  );
  const priced = [...namesOf(element), element.defaultButton].some((name) => AMOUNT.test(name ?? ''));
  const seen = { ...around, ...wide, words: [...words, ...others.map(({ text }) => text)] };
  return { ...element, around: { ...seen, pays: true, priced } };
}

/** What a card shows of a press besides its name. */
export function pressLines(element: Partial<ElementInfo>, types = false): string[] {
  const { name, around } = element;
  const others = [...new Set(namesOf(element))].filter((text) => text !== name);
  // What is typed takes the place of what the field holds.
  const fields = around?.fields.filter(({ own }) => !(types && own)) ?? [];
  return [
    ...others.map((words) => tx('上面写着「{words}」', { words })),
    ...(around ? surroundingsLines({ ...around, fields }) : []),
  ];
}

function pressOnElement(
  act: 'click' | 'type',
  element: ElementInfo,
  { url, host }: Page,
  { submit, text }: Input,
): Call {
  const types = act === 'type';
  // Typing into a SELECT chooses an option. It never submits, even when the input asks for it, but
  // it still counts as a press, because choosing alone can set something off. Clicking into an
  // editable field that isn't a list counts as none.
  const isList = types && element.tag === 'SELECT';
  const submits = types ? Boolean(submit) && !isList : element.submit;
  return {
    ...{ url, host, element },
    label: element.name || element.role || element.tag.toLowerCase(),
    types,
    fills: types,
    submits,
    posts: element.post,
    presses: types ? submits || isList : !element.editable || element.tag === 'SELECT',
    ...(isList ? { option: asText(text) } : types && { typed: asText(text) }),
  };
}

/** Where nobody writes, the page itself takes a key: in a list of mails "Delete" and Ctrl+D delete what is chosen. */
function shortcutReason(key: string, modified: boolean): Reason | undefined {
  if (key === 'Delete' || key === 'Backspace') return 'deletes';
  // Ctrl+D is "blind", whereas "a" and "f" are left out of the pattern and pass. Shift alone isn't
  // a modifier here.
  return modified && /^[b-eg-z\d]$/.test(key) ? 'blind' : undefined;
}

function judgeKey(
  { key, mods }: Chord,
  focus: FocusInfo,
  page: Page,
  context: Pick<ClassifyContext, 'okHosts'>,
): Judged {
  const { name, tag, inFrame, submit, submitPost, editable } = focus;
  const chord = keyName(key, mods);
  const isEnter = key === 'Enter';
  // Space writes a blank in an editable field and presses anything else; Enter presses in both.
  const presses = isEnter || (key === 'Space' && !editable);
  // For a key that presses nothing, an empty element is judged, so the words on the focused
  // element can't raise a reason. A secret field is passed on regardless, because any key that
  // reaches it fills it.
  const judged = judge(
    {
      ...page,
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
  const byPage = editable || presses ? undefined : shortcutReason(key, modified);
  // Only raises a medium result; one that is already high or on the floor keeps its own reason.
  // Shift+Enter on a known button is blind too, since `isBlind` counts every modifier, while
  // `modified` leaves out shift.
  if (judged.risk !== 'medium' || !(usesClipboard || isBlind || byPage)) return judged;
  const { family, target } = judged;
  const reason = usesClipboard ? 'clipboard' : (byPage ?? 'blind');
  return { family, target, reason, ...IRREVERSIBLE_SENDING, effect: 'browser_commit', risk: 'high' };
}

const pageAt = (url: string): Page => ({ url, host: hostOf(url) ?? '' });
const isGrave = ({ risk }: Classification) => risk === 'high' || risk === 'floor';

/** Why somebody must be asked each time before an element is pressed, chosen from, or filled in and sent. */
export function clickReason(
  act: 'click' | 'type',
  element: ElementInfo,
  url: string,
  input: Input = {},
): Reason | undefined {
  const press = pressOnElement(act, element, pageAt(url), input);
  // The empty `okHosts` makes no difference here: it affects only taint sensitivity, never the
  // reason.
  return press.presses ? judge(press, { okHosts: new Set() }).reason : undefined;
}

/** The same for a key. */
export const keyReason = (key: string, focus: FocusInfo, url: string): Reason | undefined =>
  judgeKey({ key, mods: [] }, focus, pageAt(url), { okHosts: new Set() }).reason;

/** The same for a dialog of the browser's own, by all that it says. */
export const dialogReason = (message: string): Reason | undefined =>
  reasonOfLabels([message]) ?? (isReadable(message) ? undefined : 'agrees');

/** What a card shows besides, and what its answer holds for. */
function asked(
  { reason, ...classification }: Judged,
  element: Partial<ElementInfo>,
  { presses, types }: Pick<Call, 'presses' | 'types'>,
): Classification {
  const { around } = element;
  // Without a press, or with a secret, the card gets no extra text and the answer isn't tied to
  // the surroundings.
  if (!presses || classification.effect === 'secret') return classification;
  const about = [...(reason ? [reasonText(reason)] : []), ...(around ? pressLines(element, types) : [])].join('\n');
  // The hash covers words and fields only, so a change in either gives another value, while a new
  // title or price list alone doesn't.
  return {
    ...classification,
    ...(about && { about }),
    ...(around && { around: hashText(JSON.stringify([around.words, around.fields])) }),
  };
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
  // An empty ref needs its own test, because Number('') is 0 and would otherwise ask for element
  // 0.
  const element = given && Number.isFinite(ref) ? await port.element(ref, asText(input.tab) || undefined) : null;
  if (!element) return { classification: missingElement(given.slice(0, 20)) };
  const press = pressOnElement(act, element, page, input);
  const judged = judge(press, context);
  const seen = { element: seenAs(judged, element, page.url) };
  return {
    classification: { ...asked(judged, element, press), seen },
    mark: { '#el': elementMark(element, page) },
  };
}

const elementMark = (element: ElementInfo, page: Page): string => {
  const { tag, role, type, name, words, submit, post, secret, editable, inFrame, href, action } = element;
  const facts = [tag, role, type, name, words, submit, post, secret, editable, inFrame, withoutFragment(href)];
  // Of the form's action only the host counts, so a path that changes on the same host keeps the
  // mark. The surroundings aren't part of it; `asked` hashes them separately.
  return fingerprint([...facts, hostOf(action), withoutFragment(page.url), element.defaultButton, element.identity]);
};

const focusMark = (focus: FocusInfo, page: Page): string => {
  const { submitPost, secret, inFrame, name, tag, role, words, submit, editable, href, action } = focus;
  const facts = [submitPost, secret, inFrame, name, tag, role, words, submit, editable, withoutFragment(href)];
  return fingerprint([...facts, hostOf(action), withoutFragment(page.url), focus.defaultButton, focus.identity]);
};

async function classifyPress(input: Input, port: PagePort, page: Page, context: ClassifyContext) {
  // Relies on `classify` having turned away refused keys before; a new caller must do the same
  // check first.
  const chord = parseKey(asText(input.key))!;
  const focus = await port.focused(asText(input.tab) || undefined);
  if (!focus) return { classification: noPage() };
  const judged = judgeKey(chord, focus, page, context);
  // Must stay in step with `presses` in `judgeKey`, or the card would describe a different press
  // than the one judged.
  const presses = chord.key === 'Enter' || (chord.key === 'Space' && !focus.editable);
  const seen = { focus: seenAs(judged, focus, page.url) };
  return {
    classification: { ...asked(judged, focus, { presses, types: false }), seen },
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
  // With `context.sub` set the page is withheld, so anything but the harmless keys ends in the
  // refusal for no open page.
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
  // Only a page held by its owner becomes a refusal that can be answered; every other error is
  // passed on.
  const found = await classify(act, input, context).catch((error) => {
    if (error instanceof PageHeld) return { classification: held() };
    throw error;
  });
  // The mark is spread after the input, so it replaces an entry of the same name that the call
  // brought along. Refusals and harmless keys have no mark.
  return actionOf(tool, { ...input, ...('mark' in found && found.mark) }, found.classification);
}
