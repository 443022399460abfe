/*
 * Reads, edits and merges the owner's book of rules: what a bot must ask about, what it may do
 * unasked, and what waits for the owner. Stored data goes through `normalizeBook`, which drops or
 * narrows what is damaged. `upsertRule` and `importRules` build a new book and leave the given one
 * unchanged, so the caller has to store the result. An id stands for one rule across the lists,
 * and each change raises `updated`.
 */
import { BOT_MAX, type BotId, type BotRule, type RuleBook } from '@lumivane/core/bots';
import { isRecord } from '@lumivane/core/formats';
import { charCount } from '../texts/index.ts';
import { checkBotList, compileRuleMatch, type RuleContext, type RuleList } from './match.ts';

/**
 * Anything but a finite number becomes 0, which the callers treat as missing.
 */
const number = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : 0);
const SOURCES = ['card', 'editor', 'import'] as const;

/**
 * Expects `id` and `text` to have been checked by the caller. A rule whose filter can't be
 * compiled stays in the book with a null match, so its words aren't lost.
 */
function readRule(raw: Record<string, unknown>, list: RuleList): BotRule {
  const { id, text, match, createdBy, source, lastHit } = raw;
  const bots = checkBotList(raw.bots);
  // A damaged permission must not widen to every bot, or to every call.
  const compiled = match && (bots !== 'invalid' || list === 'ask') ? compileRuleMatch(match, list) : null;
  return {
    id: id as string,
    list,
    text: text as string,
    match: compiled?.match ?? null,
    ...(Array.isArray(bots) && { bots }),
    createdAt: number(raw.createdAt),
    createdBy: typeof createdBy === 'string' ? createdBy : 'host',
    source: SOURCES.find((known) => known === source) ?? 'import',
    hits: Math.max(0, Math.floor(number(raw.hits))),
    ...(number(lastHit) !== 0 && { lastHit: number(lastHit) }),
  };
}

/** A valid book from whatever was stored. Damaged permissions allow nothing any more. */
export function normalizeBook(stored: unknown, now: number): RuleBook {
  const raw = isRecord(stored) ? stored : {};
  // Shared by the three reads, so their order matters: when an id appears twice, ask wins over
  // allow, and allow over pending.
  const used = new Set<unknown>();
  const read = (name: 'ask' | 'allow' | 'pending') =>
    (Array.isArray(raw[name]) ? (raw[name] as unknown[]) : []).flatMap((element) => {
      const rule = isRecord(element) ? element : {};
      const { id, text } = rule;
      if (typeof id !== 'string' || !id || used.has(id) || typeof text !== 'string' || !text.trim()) return [];
      used.add(id);
      // A waiting rule names the list it is meant for; anything other than `ask` is read as
      // `allow`.
      const list = name === 'pending' ? (rule.list === 'ask' ? 'ask' : 'allow') : name;
      return readRule(rule, list);
    });
  const ask = read('ask');
  // Permissions beyond the limit are cut off, but no ask rule is, since losing one would let the
  // bot do more.
  const allow = read('allow').slice(0, BOT_MAX.rules);
  const pending = read('pending');
  return {
    v: 1,
    ask,
    allow,
    ...(pending.length > 0 && { pending }),
    updated: number(raw.updated) || now,
    ...(typeof raw.seal === 'string' && { seal: raw.seal }),
  };
}

export interface RuleInput {
  id?: string;
  list: RuleList;
  text: string;
  match?: unknown;
  bots?: unknown;
  source?: BotRule['source'];
}

export type RuleChange =
  | { ok: true; rule: BotRule; book: RuleBook; before?: BotRule }
  | { ok: false; why: 'invalid' | 'not-found' | 'rules-full' };

export function upsertRule(
  book: RuleBook,
  input: RuleInput,
  { known = {}, now, by, newId }: { known?: RuleContext; now: number; by: string; newId(): string },
): RuleChange {
  const { id, list } = input;
  const text = typeof input.text === 'string' ? input.text.trim() : '';
  const bots = checkBotList(input.bots, known);
  // No match at all is fine and leaves a rule of words alone. One that was given but doesn't
  // compile refuses the whole change.
  const given = input.match !== undefined && input.match !== null;
  const compiled = given ? compileRuleMatch(input.match, list, known, true) : null;
  const listed = list === 'ask' || list === 'allow';
  if (!text || charCount(text) > BOT_MAX.ruleText || !listed || bots === 'invalid' || (given && !compiled))
    return { ok: false, why: 'invalid' };
  // Rules still pending aren't searched, so their ids give `not-found`.
  const before = id === undefined ? undefined : [...book.ask, ...book.allow].find((rule) => rule.id === id);
  if (id !== undefined && !before) return { ok: false, why: 'not-found' };
  // Only a new rule or one that changes lists needs room; a rule can be edited in place while its
  // list is full.
  if (before?.list !== list && book[list].length >= BOT_MAX.rules) return { ok: false, why: 'rules-full' };
  // Bots chosen outright win over those that the filter names.
  const forBots: BotId[] | undefined = bots ?? compiled?.bots;
  const rule: BotRule = {
    id: before?.id ?? `ru${newId()}`,
    list,
    text,
    match: compiled?.match ?? null,
    ...(forBots && { bots: forBots }),
    createdAt: before?.createdAt ?? now,
    createdBy: before?.createdBy ?? by,
    source: before?.source ?? input.source ?? 'editor',
    hits: before?.hits ?? 0,
    ...(before?.lastHit && { lastHit: before.lastHit }),
  };
  // An edited rule keeps its place in its list. One that changes lists is taken out of the old one
  // and put at the end of the new one, so it never stands in both.
  const without = (rules: BotRule[]) => rules.filter((one) => one.id !== rule.id);
  const other = list === 'ask' ? 'allow' : 'ask';
  const target =
    before?.list === list ? book[list].map((one) => (one.id === rule.id ? rule : one)) : [...without(book[list]), rule];
  // Never older than the book that it replaces, whatever the clock says: older ones count as put back by somebody.
  const updated = Math.max(now, book.updated + 1);
  return {
    ok: true,
    rule,
    book: { ...book, [list]: target, [other]: without(book[other]), updated },
    ...(before && { before }),
  };
}

/** Rules from another computer or a file. From a file they all wait for the owner. */
export function importRules(
  book: RuleBook,
  rules: readonly BotRule[],
  mode: 'file' | 'direct',
  now: number,
): { book: RuleBook; added: number; pending: number; skipped: number } {
  const pending = [...(book.pending ?? [])];
  const known = new Set([...book.ask, ...book.allow, ...pending].map(({ id }) => id));
  // Hits were counted elsewhere and start again at 0; a missing creation time becomes now.
  const fresh = rules
    .filter(({ id }) => !known.has(id))
    .map((rule): BotRule => ({ ...rule, source: 'import', hits: 0, createdAt: rule.createdAt || now }));
  const lists = { ask: [...book.ask], allow: [...book.allow] };
  let waiting = 0;
  for (const rule of fresh) {
    // Ask rules are taken in direct mode however many there are.
    const full = rule.list === 'allow' && lists.allow.length >= BOT_MAX.rules;
    if (mode === 'direct' && !full) lists[rule.list].push(rule);
    else {
      pending.push(rule);
      waiting++;
    }
  }
  const updated = Math.max(now, book.updated + 1);
  // In direct mode a rule that found no room counts twice, as pending and as skipped. With one
  // free place and two new permissions, each of the three numbers is 1.
  return {
    book: { ...book, ...lists, ...(pending.length > 0 && { pending }), updated },
    added: fresh.length - waiting,
    pending: waiting,
    skipped: mode === 'direct' ? waiting : 0,
  };
}
