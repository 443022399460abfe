import { mt } from '@lumivane/core/i18n';
import { type ElementInfo, type FocusInfo, keyName, parseKey, refusedKey } from '../../page-scripts/index.ts';
import { isMessageLabel } from '../../ui-labels/index.ts';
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

function judge(
  { page, element, label, types, fills, submits, posts, presses }: Press,
  context: ClassifyContext,
): Classification {
  const { name, words, defaultButton, href, action, secret, opaque, editable } = element;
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
  const labels = isHeadline(element) ? [] : [name, words, ...(submits ? [defaultButton] : [])];
  const meaning = meaningOf(labels);
  if (meaning === 'payment') return { ...common, ...onFloor('payment') };
  if (meaning === 'security_setting' || (submits && SECURITY_PAGE.test(page.url)))
    return { ...common, ...onFloor('security_setting') };

  const sendsMessage = submits && editable === true && isMessageLabel(name);
  const commits = presses && (meaning === 'commit' || (submits && posts) || sendsMessage || opaque);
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
  const { name, role, tag, submit, post } = element;
  const types = act === 'type';
  const submits = types ? Boolean(input.submit) : submit;
  const classification = judge(
    {
      page,
      element,
      label: name || role || tag.toLowerCase(),
      types,
      fills: types,
      submits,
      posts: post,
      presses: !types || submits,
    },
    context,
  );
  return {
    classification: { ...classification, seen: { element: { ...element, url: page.url } } },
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
  const { key, mods } = parseKey(asText(input.key))!;
  const focus = await port.focused(asText(input.tab) || undefined);
  if (!focus) return { classification: noPage() };
  const { name, tag, inFrame, submit, submitPost, editable } = focus;
  const chord = keyName(key, mods);
  const label = name ? `${chord} → ${name}` : chord;
  const isEnter = key === 'Enter';
  const presses = isEnter || (key === 'Space' && !editable);
  const press: Press = {
    page,
    element: presses || focus.secret ? focus : {},
    label,
    types: false,
    fills: true,
    submits: presses && (isEnter || Boolean(submit)),
    posts: submitPost,
    presses,
  };
  const judged = judge(press, context);
  const modified = mods.some((mod) => mod !== 'shift');
  const usesClipboard = (modified && /^[cxv]$/.test(key)) || (key === 'Delete' && mods.includes('shift'));
  // Without a known element under it the page itself takes the key, and may do anything.
  const isBlind = presses && (!tag || inFrame || (isEnter && mods.length > 0));
  const commits = judged.risk === 'medium' && (usesClipboard || isBlind);
  const classification: Classification = commits
    ? { family: judged.family, target: judged.target, ...IRREVERSIBLE_SENDING, effect: 'browser_commit', risk: 'high' }
    : judged;
  return {
    classification: { ...classification, seen: { focus: { ...focus, url: page.url } } },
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
