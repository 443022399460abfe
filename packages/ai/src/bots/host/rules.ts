/*
 * Reads and changes a library's rule book, which decides when bots ask and what they may do alone.
 * Changes run in the library's rule queue and follow one path: bookOf refuses without a key or
 * with a broken seal, the rules helpers compute the next book, saveBook writes and announces it,
 * and an audit line follows. safeStore supplies the sealed store beneath. Approval cards and hit
 * counts end in the same queue, so that no change overwrites another.
 */
import type { BotId, BotRule, BotRun, CardAnswer, PendingCard, RuleBook, RulesView } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import type { PermAction } from '../../guard/index.ts';
import { ruleText } from '../cards/index.ts';
import type { BotPack } from '../placement/index.ts';
import type { VaultRef, VaultStore } from '../ports/index.ts';
import {
  grantFor,
  importRules,
  normalizeBook,
  type ReadRule,
  type RuleContext,
  type RuleInput,
  type RuleList,
  ruleFromText,
  upsertRule,
} from '../rules/index.ts';
import { brokenText, createSealedRules, type SealedRules, sealedRecords } from '../seal/index.ts';
import { emitLine } from './chats/chat-log.ts';
import { type Engine, type VaultState, writeAudit } from './engine.ts';
import { type KeptChats, keepLines } from './kept-lines.ts';
import { noticeOwner } from './notices.ts';
import { HostError } from './params.ts';

/** A library's store, in which nothing that somebody else has written gives bots a right. */
export interface SafeStore {
  store: VaultStore & { chats: KeptChats };
  /** Nothing on a computer that can't keep a key. */
  seal?: SealedRules;
}

/** Made once for each library, since the seal remembers the last book that was the owner's. */
export function safeStore(host: Engine, library: VaultRef): SafeStore {
  // Key and root both count, so the same library at another root gets a store and a seal of its
  // own.
  const id = `${library.key} ${library.root}`;
  const known = host.stores.get(id);
  if (known) return known;
  const { store, seal: port, clock, log } = host.ports;
  const { now } = clock;
  const plain = store.vault(library);
  const read = {
    ...plain,
    chats: keepLines(plain.chats, host.ports),
    // Books are normalized on each read, before the seal gets to see them.
    rules: async () => normalizeBook(await plain.rules(), now()),
  };
  const made: SafeStore = { store: read };
  if (port) {
    const common = { library, port, now, log };
    // Cuts the last path segment with either kind of slash: /work/Bot becomes /work.
    const home = host.options.workspace('Bot').replace(/[\\/][^\\/]*$/, '');
    const changed = (view: RulesView) => rulesChanged(host, library, view);
    const conflict = (message: string) => new HostError('conflict', message);
    const seal = createSealedRules({ ...common, store: read, changed, conflict });
    made.seal = seal;
    // Order matters: the sealed records and rule methods must come after the plain ones to replace
    // them.
    made.store = { ...read, ...sealedRecords(read, { ...common, home }), rules: seal.rules, saveRules: seal.saveRules };
  }
  host.stores.set(id, made);
  return made;
}

function rulesChanged({ current, clients }: Engine, { key }: VaultRef, view: RulesView): void {
  // The seal can report on a library that is no longer the open one; its view must not reach
  // clients showing another.
  if (current?.v.key !== key) return;
  clients.push({ t: 'rules', view }, { kind: 'state' });
  if (view.broken)
    noticeOwner(current, {
      kind: 'problem',
      title: brokenText(view.broken.why),
      body: tx('在你确认之前，Bot 做事都会先问你'),
    });
}

/** The rule book as its owner sees it. */
export async function rulesView({ host, v, vs }: VaultState): Promise<RulesView> {
  const { seal } = safeStore(host, v);
  return seal ? seal.state() : { book: await vs.rules() };
}

/** Without the key no change of the rules would count. */
export const needKey = async ({ ports }: Engine): Promise<void> =>
  void (await ports.seal?.key().catch(() => {
    // Whatever the reason, a key that can't be read becomes a conflict the owner can act on. On a
    // host without a seal port there is nothing to wait for and the check passes.
    throw new HostError('conflict', tx('现在读不到规则的密钥，钥匙串可能锁着：解锁以后再试'));
  }));

export async function resolveSeal(library: VaultState, trust: boolean, rev: string | undefined, by: string) {
  const { seal } = safeStore(library.host, library.v);
  if (!seal) throw new HostError('invalid');
  await needKey(library.host);
  const { view, resolved } = await seal.resolve(trust, rev);
  // Audited only when the seal really was resolved, so a call that changes nothing leaves no
  // trace.
  if (resolved) await writeAudit(library, { by, k: 'rules-seal', op: trust ? 'trusted' : 'reset' });
  return view;
}

/** The book that a change may build on. */
export async function bookOf(library: VaultState): Promise<RuleBook> {
  // The key is checked first, so a locked keychain is reported as such and not as a broken book.
  await needKey(library.host);
  const { book, broken } = await rulesView(library);
  if (broken) throw new HostError('conflict', brokenText(broken.why));
  return book;
}

async function saveBook(library: VaultState, book: RuleBook): Promise<RulesView> {
  // Callers hold the rule queue. The write comes first, so clients are never shown a book that
  // failed to save.
  await library.vs.saveRules(book);
  const view: RulesView = { book };
  if (library.active) library.host.clients.push({ t: 'rules', view }, { kind: 'state' });
  return view;
}

async function ruleContext({ host, v, bots }: VaultState): Promise<RuleContext> {
  const sets = await host.options.sets?.(v);
  return { bots: [...bots.keys()], ...(sets && { sets }) };
}

/** What the owner's sentence would cover as a rule. */
export async function readRuleText(library: VaultState, text: string, list: RuleList): Promise<ReadRule> {
  const names = [...library.bots.values()].map(({ bot: { id, name } }) => ({ id, name }));
  return ruleFromText(text, list, { ...(await ruleContext(library)), names, models: library.host.ports.models });
}

/** Adds a rule or changes one. What is wrong with it comes back. */
const putRule = (
  library: VaultState,
  input: RuleInput,
  by: string,
): Promise<BotRule | 'invalid' | 'not-found' | 'rules-full'> =>
  library.rq(async () => {
    // Everything from reading the book to the audit line happens in one queue turn, so the book
    // can't change between check and save. Problems are returned, not thrown, because the owner's
    // editor and the approval cards answer them differently.
    const { clock, newId } = library.host.ports;
    const known = await ruleContext(library);
    const change = upsertRule(await bookOf(library), input, { known, now: clock.now(), by, newId });
    if (!change.ok) return change.why;
    const { rule, book, before } = change;
    await saveBook(library, book);
    // The earlier version is there only if the input matched an existing rule, and so tells an
    // update from an addition.
    const op = before ? 'update' : 'add';
    await writeAudit(library, { by, k: 'rule', op, ...(before && { before }), after: rule });
    return rule;
  });

export async function saveRule(library: VaultState, input: RuleInput, by: string): Promise<BotRule> {
  const rule = await putRule(library, input, by);
  if (rule === 'rules-full') throw new HostError(rule, tx('这张表满了：先删掉一条'));
  // A string is always a reason for failure here, since a stored rule is an object.
  if (typeof rule === 'string') throw new HostError(rule);
  return rule;
}

export const removeRule = (library: VaultState, id: string, by: string): Promise<void> =>
  library.rq(async () => {
    const book = await bookOf(library);
    // Looks only at rules in force; a pending one is turned away through acceptRules.
    const before = [...book.ask, ...book.allow].find((rule) => rule.id === id);
    if (!before) throw new HostError('not-found');
    const without = (rules: BotRule[]) => rules.filter((rule) => rule !== before);
    // Grows even when the clock stands still or runs behind: at clock 1000 and a book of 1000 it
    // becomes 1001.
    const updated = Math.max(library.host.ports.clock.now(), book.updated + 1);
    await saveBook(library, { ...book, ask: without(book.ask), allow: without(book.allow), updated });
    await writeAudit(library, { by, k: 'rule', op: 'remove', before });
  });

/** Takes imported rules, or turns them away. */
export const acceptRules = (library: VaultState, ids: string[], accept: boolean, by: string): Promise<RulesView> =>
  library.rq(async () => {
    // Pending is taken out of the book so that the key comes back only while some rules are left
    // waiting.
    const { pending = [], ...book } = await bookOf(library);
    // Ids that are no longer pending are ignored.
    const chosen = pending.filter(({ id }) => ids.includes(id));
    const left = pending.filter((rule) => !chosen.includes(rule));
    const updated = Math.max(library.host.ports.clock.now(), book.updated + 1);
    const rest: RuleBook = { ...book, updated, ...(left.length > 0 && { pending: left }) };
    // Turned-away rules just leave the pending list; they never were in force, so no audit line is
    // written.
    if (!accept) return saveBook(library, rest);
    const { book: next, skipped } = importRules(rest, chosen, 'direct', updated);
    // Thrown before anything is saved: if one chosen rule doesn't fit, none is taken and all stay
    // pending.
    if (skipped > 0) throw new HostError('rules-full', tx('规则表满了：先删掉几条'));
    const view = await saveBook(library, next);
    for (const after of chosen) await writeAudit(library, { by, k: 'rule', op: 'add', after });
    return view;
  });

/** Takes the rules that have come with a bot. */
export const takeRules = (
  library: VaultState,
  { rules, bot }: BotPack,
  mode: 'file' | 'handover',
  by: string,
): Promise<{ rules: number; pendingRules: number }> =>
  library.rq(async () => {
    const { clock } = library.host.ports;
    // Rules from a file are tied to the bot they came with and count as made by whoever imports
    // them. A handover keeps their bots and author.
    const arrived = rules.map((rule) => (mode === 'file' ? { ...rule, bots: [bot.id], createdBy: by } : rule));
    const old = await bookOf(library);
    const { book, added, pending } = importRules(old, arrived, mode === 'file' ? 'file' : 'direct', clock.now());
    if (added + pending > 0) await saveBook(library, book);
    // Ids from before the import tell which rules are new. Pending ones get no audit line here,
    // but acceptRules writes one once they are accepted.
    const known = new Set([...old.ask, ...old.allow].map(({ id }) => id));
    for (const after of [...book.ask, ...book.allow])
      if (!known.has(after.id)) await writeAudit(library, { by, k: 'rule', op: 'add', after });
    return { rules: added, pendingRules: pending };
  });

/** Adds the narrowest rule that covers an action which the owner always allows. */
export async function allowAlways(
  library: VaultState,
  action: PermAction,
  bots: BotId[] | undefined,
  { id, botId, origin }: BotRun,
): Promise<string> {
  const { ports } = library.host;
  const { bot } = library.bots.get(botId) ?? {};
  const roots = bot && (await ports.computer(bot.computer).fs.roots(botId));
  const match = roots && grantFor(action, origin, roots);
  // Without a known bot or a grant that fits the action, no rule is made, and the caller gets a
  // reason instead of an exception.
  if (!match) return 'invalid';
  const input: RuleInput = { list: 'allow', text: ruleText(action), match, source: 'card', ...(bots && { bots }) };
  // Credits whoever is noted for this run, or the host itself when nobody is.
  const rule = await putRule(library, input, library.by.get(id) ?? 'host');
  return typeof rule === 'string' ? rule : 'ok';
}

/** The owner always allows what an expired card asked for. */
export async function alwaysAllowExpired(
  library: VaultState,
  { botId, chatId, card }: PendingCard,
  ruleBots: 'all' | BotId[] | undefined,
  by: string,
): Promise<CardAnswer> {
  const { answering, expired } = library;
  const proposed = card.kind === 'approval' ? card.rule : undefined;
  // There is no await between this test and the add below, so two answers arriving together can't
  // both pass.
  if (!proposed || answering.has(card.id)) return { ok: false, why: 'answered' };
  answering.add(card.id);
  try {
    // 'all' leaves the bots out of the rule, a list is used as it is, and no choice at all limits
    // the rule to the card's own bot.
    const bots = ruleBots === 'all' ? undefined : (ruleBots ?? [botId]);
    // The card may come from its chat, where others can write: it must not name a rule that is there.
    const { text, match } = proposed;
    const rule = await putRule(library, { list: 'allow', text, match, source: 'card', ...(bots && { bots }) }, by);
    // The card stays among the expired ones, so the owner can make room and answer again.
    if (rule === 'rules-full') return { ok: false, why: rule };
    if (typeof rule === 'string') throw new HostError('invalid');
    // Only after the rule is stored is the card used up; the chat line then records the choice.
    expired.delete(card.id);
    const patch = { choice: 'always' };
    await emitLine(library, botId, chatId, { t: 'card_update', cardId: card.id, patch, runId: card.runId });
    return { ok: true };
  } finally {
    // Released on failure too, or the card would count as answered until the host restarts.
    answering.delete(card.id);
  }
}

const HITS = 30_000;

/** Counts how often rules decide, without a write for each call. */
export function countHits(library: VaultState): (rule: BotRule) => void {
  const { clock, log } = library.host.ports;
  const hits = new Map<string, { count: number; at: number }>();
  const counted = (rules: BotRule[]) =>
    rules.map((rule) => {
      const hit = hits.get(rule.id);
      // Adds to the stored count: 5 hits in the book and 3 gathered here give 8. Rules without new
      // hits stay the same object.
      return hit ? { ...rule, hits: rule.hits + hit.count, lastHit: hit.at } : rule;
    });

  async function save(): Promise<void> {
    const book = await library.vs.rules();
    const next = { ...book, ask: counted(book.ask), allow: counted(book.allow), updated: book.updated + 1 };
    // Counting and clearing happen without an await between them, so hits that arrive during the
    // write start a new batch and are not lost.
    hits.clear();
    await library.vs.saveRules(next);
  }
  return ({ id }) => {
    // Only the first hit of a batch starts the timer, so it must be tested before the hit is
    // added. Three hits within 30 seconds lead to one write.
    if (hits.size === 0)
      clock.after(
        HITS,
        () => void library.rq(save).catch((error) => log('bot-rule-hits', String(error).slice(0, 300))),
      );
    hits.set(id, { count: (hits.get(id)?.count ?? 0) + 1, at: clock.now() });
  };
}
