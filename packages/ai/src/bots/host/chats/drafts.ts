/*
 * Holds messages that bots want to send until their owner sends or discards them. createDraft puts
 * a card into a chat and into `library.drafts`, which is stored as one whole list; answerDraft
 * claims the card in `library.answering`, checks it and lets sendDraft go on in the background,
 * where callTool reaches the connector. At a start, restoreDrafts reads the list and recoverDrafts
 * the chats, and both hand over to restore, which replays the chat's patches over each card. A
 * card is marked 'sending' before its tool is called, so one found in that state may have gone out
 * and returns with a warning.
 */
import {
  BOT_MS,
  type BotChatCard,
  type BotEvent,
  type BotId,
  type CardAnswer,
  type OutboundDraft,
  type PendingCard,
} from '@lumivane/core/bots';
import { isRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { classifyAction, keyOfCall, type PermAction, recipientValues, splitAddressList } from '../../../guard/index.ts';
import { textOf as wordsOf } from '../../../messages/index.ts';
import { openCards } from '../../lines/index.ts';
import type { McpElicitation, McpElicitResult } from '../../ports/index.ts';
import { oneLine } from '../../texts/index.ts';
import type { HostClient } from '../clients.ts';
import { type BotEntry, chatOf, isWaitingCard, type VaultState, writeAudit } from '../engine.ts';
import { HostError, type Params } from '../params.ts';
import { emitLine } from './chat-log.ts';
import { mainChat } from './chats.ts';
import { askForConnector } from './connector-questions.ts';

type DraftCard = BotChatCard & { kind: 'draft' };
type Args = Record<string, unknown>;

/**
 * The most characters kept of an error or of a subject in the audit.
 */
const ERROR = 300;

/** Strict: who can't keep a draft must not act on it. */
const storeDrafts = (library: VaultState): Promise<void> =>
  library.draftQ(() => library.vs.drafts.put([...library.drafts.values()]));

/**
 * Brings the list in line with a card's status: 'pending' and 'sending' stay, others leave it. A
 * failed write is only logged; the map is already right, and the next write stores all of it.
 */
export function noteDraft(library: VaultState, pending: PendingCard): void {
  const { id, status } = pending.card;
  if (status === 'pending' || status === 'sending') library.drafts.set(id, pending);
  else library.drafts.delete(id);
  storeDrafts(library).catch((error) => library.host.ports.log('bot-drafts', String(error).slice(0, ERROR)));
}

/**
 * The part that all audit entries about a draft share; callers add `op`, `by` and the recipients.
 * The body stays out, and an empty subject is left away.
 */
const auditOf = ({ botId, chatId, card }: PendingCard & { card: DraftCard }) => ({
  k: 'draft',
  botId,
  chatId,
  cardId: card.id,
  channel: card.channel,
  server: card.server,
  tool: card.tool,
  ...(card.subject && { subject: card.subject.slice(0, ERROR) }),
});

/** What the guard makes of sending it. */
async function factsOf(library: VaultState, entry: BotEntry, card: DraftCard, args: Args): Promise<PermAction> {
  const computer = library.host.ports.computer(entry.bot.computer);
  const [{ caps }, roots] = await Promise.all([computer.info(), computer.fs.roots(entry.bot.id)]);
  const { server, tool } = card;
  // `chatId` is the chat of the run that wrote the draft, which can differ from the one where the
  // card waits.
  const context = {
    botId: entry.bot.id,
    chatId: card.runChat,
    runId: card.runId,
    caps,
    roots,
    okHosts: new Set<string>(),
    mcpUsed: new Set([server]),
  };
  return classifyAction(`mcp__${server}__${tool}`, args, context, { family: 'mcp', server, tool });
}

/** Where a draft waits: in its own conversation, or with the bot's owner when the run had none. */
async function draftChat(library: VaultState, entry: BotEntry, chatId: string): Promise<string> {
  const { kind } = chatOf(library, chatId).chat;
  return kind === 'chat' ? chatId : mainChat(library, entry);
}

const RECIPIENT = /^[\w.+#@-]{1,64}$/;

/**
 * To whom the bot's waiting messages go. Subjects and texts may be somebody else's words, so no run is told of them. An
 * address can be a whole sentence, too: `afterWeb` says that others may have chosen one.
 */
export function waitingRecipients({ drafts }: VaultState, botId: BotId): { names: string[]; afterWeb: boolean } {
  // The limit of 20 comes before duplicates are removed, so there may be fewer names. `afterWeb`
  // looks at the same 20, hence only at recipients that are really told.
  const told = [...drafts.values()]
    .flatMap(({ botId: writer, card }) => (writer === botId && card.kind === 'draft' ? card : []))
    .flatMap(({ to, tags }) => to.map((name) => ({ name, afterWeb: tags?.includes('after-web') === true })))
    .filter(({ name }) => RECIPIENT.test(name))
    .slice(0, 20);
  return { names: [...new Set(told.map(({ name }) => name))], afterWeb: told.some(({ afterWeb }) => afterWeb) };
}

/** The same message of an earlier run, which still waits: a routine may come to it each hour. */
const equalDraft = ({ drafts }: VaultState, { botId, runId, server, tool, args }: OutboundDraft) =>
  [...drafts.values()].find(
    ({ botId: writer, card }) =>
      writer === botId &&
      card.kind === 'draft' &&
      card.status === 'pending' &&
      card.runId !== runId &&
      card.server === server &&
      keyOfCall(card.tool, card.args) === keyOfCall(tool, args),
  );

/** Leaves a message for the owner to send. Nothing when this computer doesn't run the bot. */
export async function createDraft(library: VaultState, draft: OutboundDraft): Promise<string | undefined> {
  // The chat is taken out of the content because the card carries it as `runChat`; the `chatId` of
  // the pending card is where it waits.
  const { botId, chatId: runChat, ...content } = draft;
  const { newId, clock } = library.host.ports;
  const entry = library.bots.get(botId);
  if (!entry?.mine || !entry.config) return undefined;
  const chatId = await draftChat(library, entry, runChat);

  // Searched in the chat where the card would stand, so that a call which is repeated within one
  // run doesn't leave a second card.
  const earlier = await library.vs.chats.events(chatOf(library, chatId).chat.botId, chatId, { limit: 500 });
  // Runs of different chats may leave drafts here, and the ids of their calls may be the same.
  const repeated = earlier.find(
    (line) =>
      line.t === 'card' &&
      line.card.kind === 'draft' &&
      line.card.runId === draft.runId &&
      line.card.callId === draft.callId,
  );
  // The status is not looked at: a repeated call gets its old card even if that was sent or
  // discarded meanwhile.
  if (repeated?.t === 'card') return repeated.card.id;
  /** A draft that waits elsewhere is told of in the chat that led to it. */
  function pointTo(place: string): void {
    // Says nothing when the draft waits in the run's own chat, or when the run's chat is no
    // conversation that could show a line.
    if (place === runChat || chatOf(library, runChat).chat.kind !== 'chat') return;
    const open = { botId, chatId: place };
    void emitLine(library, botId, runChat, { t: 'line', icon: 'send', text: tx('有一份草稿等你发'), open });
  }
  // This skips cards of the same run, so a bot that writes one message twice in a run, under two
  // call ids, gets two cards. An equal one from another run is returned instead of a new one.
  const equal = equalDraft(library, draft);
  if (equal) {
    pointTo(equal.chatId);
    return equal.card.id;
  }

  const id = `c${newId()}`;
  const card: DraftCard = { ...content, kind: 'draft', id, runChat, at: clock.now(), status: 'pending' };
  const pending = { botId, chatId, card };
  // Goes into the map first, since storeDrafts writes what the map holds. The list is stored
  // before the card is shown: if the application ends in between, restore finds no card in the
  // chat and adds it.
  library.drafts.set(id, pending);
  try {
    await storeDrafts(library);
    await emitLine(
      library,
      botId,
      chatId,
      { t: 'card', card, ...(chatId === runChat && { runId: draft.runId }) },
      true,
    );
  } catch (error) {
    // Neither the map nor the next stored list may hold a draft whose creation was reported as
    // failed.
    library.drafts.delete(id);
    throw error;
  }
  pointTo(chatId);
  // The audit names the recipients as the guard reads them. If it can't tell, the draft stays and
  // the entry goes without them.
  const to = await factsOf(library, entry, card, card.args).then(
    ({ target }) => target?.to,
    () => undefined,
  );
  await writeAudit(library, { by: 'bot', op: 'created', ...auditOf(pending), ...(to && { recipients: to }) });
  return id;
}

/** Why the draft can't go out any more, or to whom it would go. */
async function draftSendable(
  library: VaultState,
  entry: BotEntry,
  card: DraftCard,
  args: Args,
): Promise<{ error: string } | { to: string[] }> {
  // Checked again at sending, as the owner may have changed the tools since. 'none' or a list
  // without this server refuses; a missing setting limits nothing here.
  const mcp = entry.config?.tools.mcp;
  if (mcp === 'none' || (mcp && !mcp.includes(card.server))) return { error: tx('这个 Bot 已经不能用这个 MCP 了') };
  try {
    // Judges the edited arguments, not those that the bot wrote, because the owner may have put in
    // another address.
    const { effect, risk, target } = await factsOf(library, entry, card, args);
    if (effect === 'network_private') return { error: tx('参数里有内网地址，不能发') };
    // All three must hold: it is a message going out, its risk is not 'floor' and its target is
    // not outside. A missing target passes with no recipients.
    const isFine = effect === 'outbound_message' && risk !== 'floor' && !target?.outside;
    return isFine ? { to: target?.to ?? [] } : { error: tx('这一条不能替你发') };
  } catch (error) {
    // A check that fails counts as a refusal, and only the log holds the reason.
    library.host.ports.log('bot-draft-facts', card.id, String(error).slice(0, ERROR));
    return { error: tx('这一条不能替你发') };
  }
}

/** The record that holds the field at a dotted path, and the field's key. */
function placeOf(args: Args, path: string): [Args, string] | undefined {
  // For 'mail.to' in { mail: { to: 'eve' } } this gives [{ to: 'eve' }, 'to']. The record is the
  // one inside `args`, so edited can write through it. A missing step gives undefined, and
  // `hasOwn` keeps inherited names such as 'constructor' from being found.
  const keys = path.split('.');
  const last = keys.pop()!;
  let record: unknown = args;
  for (const key of keys) record = isRecord(record) && Object.hasOwn(record, key) ? record[key] : undefined;
  return isRecord(record) && Object.hasOwn(record, last) ? [record, last] : undefined;
}

/**
 * Undefined stands for both a field without a path and a path that leads nowhere.
 */
function fieldOf(args: Args, path: string | undefined): unknown {
  const place = path === undefined ? undefined : placeOf(args, path);
  return place?.[0][place[1]];
}

/** The owner's words for the fields that the draft lets them change. */
function editsOf(card: DraftCard, value: unknown): { to?: string; subject?: string; body?: string } {
  // Without edits the message goes as the bot wrote it.
  if (!isRecord(value)) return {};
  const edits = Object.entries(value).filter(([, words]) => words !== undefined);
  for (const [field, words] of edits) {
    // One unknown field, one without a path in this draft or one that isn't text refuses the whole
    // answer, so edits are never applied in part.
    const isField = field === 'to' || field === 'subject' || field === 'body';
    if (!isField || card.fields[field] === undefined || typeof words !== 'string')
      throw new HostError('invalid', field);
  }
  return Object.fromEntries(edits);
}

function edited(
  card: DraftCard,
  edits: ReturnType<typeof editsOf>,
): Pick<DraftCard, 'args' | 'to' | 'subject' | 'body'> {
  // Works on a copy: the card in the map must keep its old arguments if the edited ones are
  // refused.
  const args = structuredClone(card.args);
  for (const field of ['to', 'subject', 'body'] as const) {
    const words = edits[field];
    const place = placeOf(args, card.fields[field] ?? '');
    if (words === undefined || !place) continue;
    const [record, key] = place;
    // Keeps the shape that the tool expects: a list of recipients stays a list, with the owner's
    // text split into addresses, and a plain string stays a string.
    record[key] = Array.isArray(record[key]) ? splitAddressList(words) : words;
  }
  const { fields } = card;
  // What the card shows is read back from the arguments, so the two can't differ. Only a field
  // without a path keeps the card's own text.
  const subject = fields.subject ? fieldOf(args, fields.subject) : card.subject;
  const body = fields.body ? fieldOf(args, fields.body) : card.body;
  return {
    args,
    to: fields.to ? recipientValues(fieldOf(args, fields.to)) : card.to,
    ...(typeof subject === 'string' && { subject }),
    body: typeof body === 'string' ? body : card.body,
  };
}

/**
 * Writes only what changed. restore replays these patches in order, so the last value of a field
 * counts.
 */
const update = (library: VaultState, { botId, chatId, card }: PendingCard, patch: Record<string, unknown>) =>
  emitLine(library, botId, chatId, { t: 'card_update', cardId: card.id, patch });

/**
 * Resolves before the message is out: the outcome comes as a later card update. A refusal by the
 * checks also gives `ok: true`, since the reason stands on the card.
 */
export async function answerDraft(
  library: VaultState,
  client: HostClient,
  entry: BotEntry,
  pending: PendingCard & { card: DraftCard },
  choice: string,
  extra: Params,
): Promise<CardAnswer> {
  const { card } = pending;
  // Comes before the claim below, so an invalid edit throws and leaves the card free for another
  // try.
  const edits = choice === 'send' ? editsOf(card, extra.draft) : {};
  if (choice !== 'send' && choice !== 'discard') throw new HostError('invalid', 'choice');
  if (card.status !== 'pending' || library.answering.has(card.id)) return { ok: false, why: 'answered' };
  // No await lies between the check and this line, so only one of two answers gets through. After
  // a discard or a successful send the id stays in the set; a refusal or a failed send takes it
  // out.
  library.answering.add(card.id);
  if (choice === 'discard') {
    await update(library, pending, { status: 'discarded', error: '' });
    await writeAudit(library, { by: client.device, op: 'discarded', ...auditOf(pending) });
    return { ok: true };
  }

  const content = edited(card, edits);
  const sendable = await draftSendable(library, entry, card, content.args);
  // Only the error is written: the owner's edits are not kept, and the card can be answered again.
  if ('error' in sendable) {
    await update(library, pending, { error: sendable.error });
    library.answering.delete(card.id);
    return { ok: true };
  }
  const next = { ...pending, card: { ...card, ...content, status: 'sending' } };
  // The chat must say 'sending', with the final content, before the tool can be called. An empty
  // error clears that of an earlier try.
  await update(library, pending, { status: 'sending', ...content, error: '' });
  // Not awaited. `sends` holds the promise while it runs, and its removal always comes later than
  // the line that sets it.
  const done = sendDraft(library, next, sendable.to, client.device)
    .catch((error) => library.host.ports.log('bot-draft-send', card.id, String(error).slice(0, ERROR)))
    .finally(() => library.sends.delete(card.id));
  library.sends.set(card.id, { botId: pending.botId, done });
  return { ok: true };
}

/**
 * `unsure` marks a call that was made but brought no answer, so the message may be out although
 * `ok` is false.
 */
type Sent = { ok: true; text: string } | { ok: false; error: string; unsure?: true };

/** Once the tool was called, only its own answer tells whether the message went out. */
async function callTool(
  library: VaultState,
  { botId, chatId, card }: PendingCard & { card: DraftCard },
): Promise<Sent> {
  const { mcp, clock } = library.host.ports;
  const session = `bot-draft:${botId}:${card.id}`;
  const abort = new AbortController();
  // Each start grants the full time again, so a question to the owner doesn't use up what the
  // connector has left.
  const startTimer = () => clock.after(BOT_MS.mcp, () => abort.abort());
  let stopTimer = startTimer();
  const run = { id: card.runId, botId, chatId, unattended: false };
  // Its owner has just sent it. The time that they take to answer is none of the connector's.
  async function elicit(request: McpElicitation, withdrawn = abort.signal): Promise<McpElicitResult> {
    stopTimer();
    try {
      return await askForConnector(library, run, request, withdrawn);
    } finally {
      stopTimer = startTimer();
    }
  }
  // Raced against the port's calls, so that a connector which ignores the signal can't hold the
  // card in 'sending' for ever.
  const timeout = new Promise<never>((_, reject) =>
    abort.signal.addEventListener('abort', () => reject(new Error('timeout'))),
  );
  // Gives the promise a handler of its own, so that its rejection never counts as unhandled.
  timeout.catch(() => {});
  const { server, tool, args, callId = '' } = card;
  let called = false;
  try {
    // The tool may have gone since the draft was written. Up to here a failure is certain: nothing
    // was sent.
    const tools = await Promise.race([mcp.tools([server]), timeout]);
    if (!tools.some((one) => one.server === server && one.tool === tool))
      return { ok: false, error: tx('这个 MCP 工具不在了') };
    // Set right before the call. From here on an exception or the time limit means that nobody
    // knows, and the catch below says so.
    called = true;
    const options = { signal: abort.signal, elicit };
    const { content, isError } = await Promise.race([mcp.call(session, callId, server, tool, args, options), timeout]);
    const text = oneLine(wordsOf({ content }, ' '));
    // An error that the tool itself reports is an answer, so it counts as not sent and carries no
    // doubt.
    return isError ? { ok: false, error: text.slice(0, ERROR) || tx('发送失败') } : { ok: true, text };
  } catch (error) {
    const reason = oneLine(error instanceof Error ? error.message : String(error)).slice(0, ERROR);
    if (called) return { ok: false, error: tx('不确定有没有发出去'), unsure: true };
    return { ok: false, error: reason || tx('发送失败') };
  } finally {
    stopTimer();
    mcp.endTurn(session).catch(() => {});
  }
}

async function sendDraft(
  library: VaultState,
  pending: PendingCard & { card: DraftCard },
  recipients: string[],
  device: string,
): Promise<void> {
  const { botId, chatId, card } = pending;
  const facts = { by: device, ...auditOf(pending), recipients };
  const args = JSON.stringify(card.args).slice(0, 2000);
  // Both the list and the audit entry must be written before the tool is called. A failed list, a
  // failed audit or one that reports false all keep the message here.
  const isRecorded = await storeDrafts(library).then(
    () => writeAudit(library, { ...facts, op: 'sending', args }),
    () => false,
  );
  const sent: Sent = isRecorded ? await callTool(library, pending) : { ok: false, error: tx('记录写不进去，没有发') };
  if (sent.ok) {
    // The id is not taken out of `answering` on this path, so a late answer can't send the message
    // again.
    await update(library, pending, { status: 'sent', sentBy: device });
    const text = sent.text ? tx('已发送：{result}', { result: sent.text.slice(0, 200) }) : tx('已发送');
    await emitLine(library, botId, chatId, { t: 'line', icon: 'send', text });
    await writeAudit(library, { ...facts, op: 'sent', args });
    return;
  }
  // Looked up anew, because the bot may have left this computer while the message was being sent.
  // Its card is then closed, as it could not be sent from here.
  const isMine = library.bots.get(botId)?.mine;
  await update(library, pending, { status: isMine ? 'pending' : 'discarded', error: sent.error });
  await writeAudit(library, { ...facts, op: 'failed', error: sent.error, ...(sent.unsure && { unsure: true }) });
  // Freed only after the card and the audit are written, so a new answer can't overlap with the
  // end of this try.
  library.answering.delete(card.id);
}

/** Brings back what waited when the application ended, or while a bot was away. */
export async function restoreDrafts(library: VaultState, bot?: BotId): Promise<void> {
  // Rejects for what can't be read: the next draft would replace all others.
  const all = await library.vs.drafts.get();
  await restore(library, bot === undefined ? all : all.filter(({ botId }) => botId === bot));
}

/** The same from the chats alone, where the list of drafts is damaged. */
export async function recoverDrafts(library: VaultState): Promise<void> {
  // Takes the cards as they were first written, even those sent long ago. restore replays their
  // patches and drops what is closed.
  const found: PendingCard[] = [];
  for (const { chat } of library.chats.values()) {
    const { id: chatId, botId } = chat;
    if (chat.kind !== 'chat' || !library.bots.get(botId)?.mine) continue;
    // A chat that can't be read adds nothing but doesn't keep the others from being searched.
    const lines = await library.vs.chats.events(botId, chatId, { limit: 500 }).catch(() => []);
    for (const line of lines)
      if (line.t === 'card' && line.card.kind === 'draft') found.push({ botId, chatId, card: line.card });
  }
  await restore(library, found);
}

/** What the connector of a draft asked while it was sent, and nobody has answered. */
const questionsAbout = ({ runId }: DraftCard, lines: readonly BotEvent[]): BotChatCard[] =>
  openCards(lines).filter((card) => card.kind === 'question' && card.from && card.runId === runId);

async function restore(library: VaultState, stored: readonly PendingCard[]): Promise<void> {
  for (const old of stored) {
    const { botId, chatId, card } = old;
    const entry = library.bots.get(botId);
    const live = library.chats.get(chatId);
    // A bot or chat that is there but could not be read comes with a later start.
    const isUnread = entry ? entry.mine && !live : await library.defs.has(`${botId}/bot.md`).catch(() => true);
    // Kept in the map untouched, since the list is rewritten at the end and would lose it
    // otherwise. The same holds for a bot whose handover is 'given'.
    if (entry?.handover === 'given' || isUnread) {
      library.drafts.set(card.id, old);
      continue;
    }
    // What is skipped here is not put into the map: closed cards, and those whose chat or bot is
    // no longer here.
    const isOpen = card.kind === 'draft' && (card.status === 'pending' || card.status === 'sending');
    if (!isOpen || !live || !entry?.mine) continue;
    const lines = await library.vs.chats.events(live.chat.botId, chatId).catch(() => null);
    // It may have been sent. Only the chat tells.
    if (!lines) {
      library.drafts.set(card.id, old);
      continue;
    }
    // Missing when the application ended after the list was stored but before the card was shown.
    const shown = lines.find((line) => line.t === 'card' && line.card.id === card.id);
    const patches = lines.flatMap((line) => (line.t === 'card_update' && line.cardId === card.id ? line.patch : []));
    // Later sources win: the list, then the chat's card, then its patches. With the list at
    // 'pending' and patches to 'sending' and 'sent', the result is 'sent' and the card is dropped
    // below.
    const told = Object.assign({}, card, shown?.t === 'card' && shown.card, ...patches) as DraftCard;
    // Whatever stands in the chat's file, the card shows what would be sent.
    const now = { ...told, ...edited(told, {}) };
    if (now.status !== 'pending' && now.status !== 'sending') continue;
    const pending = { botId, chatId, card: now };
    library.drafts.set(card.id, pending);
    if (isWaitingCard(now)) library.cards.set(card.id, pending);
    if (!shown) await emitLine(library, botId, chatId, { t: 'card', card: now });
    // Either side may be behind: the list can still say 'pending' when the chat says 'sending', or
    // the other way round. One of them is enough to warn.
    if (now.status !== 'sending' && card.status !== 'sending') continue;
    await update(library, pending, { status: 'pending', error: tx('不确定有没有发出去') });
    // The call that waited for these answers ended with the old process, so an answer would reach
    // nobody.
    for (const { id: cardId } of questionsAbout(now, lines))
      await emitLine(library, botId, chatId, { t: 'card_update', cardId, patch: { status: 'cancelled' } });
  }
  // One write for all of them. If it fails, the map still holds everything, and the next change
  // stores it.
  if (stored.length > 0) await storeDrafts(library).catch(() => {});
}
