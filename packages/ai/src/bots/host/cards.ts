/*
 * Card lines from the chats keep the maps of waiting and expired cards up to date, and the owner's
 * answer to a card is carried out from here. noteCard takes in card events and places each card by
 * its status, while showWaiting refills the runs and cards from the paused and interrupted runs in
 * store. answerCard then finds the card in those maps and passes the choice on: to the rules for a
 * late "always", to the drafts, to an open question, or to the run that waits. The set
 * library.answering is shared between calls, so that a run gets one answer to a card at a time.
 */
import type { BotChatCard, BotEvent, BotId, BotMessage, CardAnswer, PendingCard } from '@lumivane/core/bots';
import { recordOf } from '@lumivane/core/formats';
import { reduceChatEvents } from '../lines/index.ts';
import { answerDraft, noteDraft } from './chats/drafts.ts';
import type { HostClient } from './clients.ts';
import { botOf, isWaitingCard, type VaultState } from './engine.ts';
import { followRun } from './followed-runs.ts';
import { cardTitle, noticeOwner } from './notices.ts';
import { HostError, idOf, type Params, textOf, textsOf, wordListOf } from './params.ts';
import { awaitOwner } from './push.ts';
import { alwaysAllowExpired } from './rules.ts';
import { finishTakeOver, settleScreenCards } from './screens/screens.ts';
import { workChanged } from './status.ts';

/** Keeps the list of waiting cards with every line about a card. */
export function noteCard(library: VaultState, botId: BotId, event: BotEvent & { t: 'card' | 'card_update' }): void {
  const { chatId } = event;
  if (event.t === 'card') {
    if (isWaitingCard(event.card)) showCard(library, { botId, chatId, card: event.card });
    return;
  }
  const { cardId, patch } = event;
  // An update can arrive after the card has stopped waiting, so the expired cards and the drafts
  // are searched too. An update for a card in none of the three maps is dropped.
  const old = library.cards.get(cardId) ?? library.expired.get(cardId) ?? library.drafts.get(cardId);
  if (!old) return;
  // Kind and id stand after the patch, so no patch can turn a card into another one.
  const card = { ...old.card, ...patch, kind: old.card.kind, id: cardId } as BotChatCard;
  const next = { ...old, card };
  // The card leaves both maps first and is then placed by its new status. One that waited and is
  // patched to 'expired' moves from cards to expired; one that is settled ends up in neither.
  library.cards.delete(cardId);
  library.expired.delete(cardId);
  if (isWaitingCard(card)) library.cards.set(cardId, next);
  else if (card.status === 'expired') library.expired.set(cardId, next);
  cardsChanged(library, next);
}

/** The owner is told of a card that has begun to wait. */
function showCard(library: VaultState, pending: PendingCard): void {
  const { botId, chatId, card } = pending;
  // This has to be read before the card is set below. A card that is shown again replaces its
  // entry, but the owner gets no second notice.
  const isNew = !library.cards.has(card.id);
  library.cards.set(card.id, pending);
  cardsChanged(library, pending);
  if (!isNew) return;
  const title = library.bots.get(botId)?.bot.name ?? '';
  noticeOwner(library, { kind: 'needs-you', botId, chatId, title, body: cardTitle(card) });
  awaitOwner(library, pending);
}

/** The runs that wait, with their cards: all of them, or those of one bot. */
export async function showWaiting(library: VaultState, bot?: BotId): Promise<void> {
  const { rt, bots, chats, runs, cards } = library;
  for (const { run } of await rt.open({ status: ['paused', 'interrupted'], ...(bot && { botId: bot }) })) {
    const { id, botId, chatId, status, pause } = run;
    if (!chats.has(chatId) || !bots.get(botId)?.mine) continue;
    runs.set(id, { botId, chatId, status });
    const card = pause?.card;
    // The card goes straight into the map and not through showCard, so refilling the list sends no
    // notices.
    if (card && isWaitingCard(card)) cards.set(card.id, { botId, chatId, card });
  }
}

function cardsChanged(library: VaultState, pending: PendingCard): void {
  workChanged(library, pending.botId);
  if (pending.card.kind === 'draft') noteDraft(library, pending);
}

/** For whom an "always" counts. Absent: the card's own bot. */
function ruleBotsOf(library: VaultState, value: unknown): 'all' | BotId[] | undefined {
  if (value === undefined || value === 'all') return value;
  const bots = textsOf(value, 100);
  // An empty list or one unknown bot refuses the whole value; the list is not narrowed to the bots
  // that exist.
  if (bots.length === 0 || !bots.every((bot) => library.bots.has(bot))) throw new HostError('invalid');
  return bots;
}

const answersOf = (value: unknown): string[][] | undefined =>
  Array.isArray(value) ? value.slice(0, 20).map((texts) => wordListOf(texts, 50, 10_000)) : undefined;

/** A card whose wait expired before the last start stands only in its chat. */
async function findExpired(
  { vs, chats }: VaultState,
  chatId: string,
  cardId: string,
): Promise<PendingCard | undefined> {
  const chat = chats.get(chatId)?.chat;
  if (!chat) return undefined;
  const messages: BotMessage[] = [];
  // Replaying the lines applies the later updates to the card, so its status below is the latest
  // one. A card outside the 2000 lines read is not found.
  for (const line of await vs.chats.events(chat.botId, chatId, { limit: 2000 })) reduceChatEvents(messages, line);
  for (const message of messages) {
    const card = message.role === 'assistant' && message.cards?.find(({ id }) => id === cardId);
    // An expired card that already got its "always" does not count as late, so the same choice is
    // not carried out twice.
    const isLate = card && card.status === 'expired' && (card as { choice?: string }).choice !== 'always';
    if (isLate) return { botId: message.bot ?? chat.botId, chatId, card };
  }
  return undefined;
}

/** Carries out what the owner chose on a card. */
export async function answerCard(library: VaultState, client: HostClient, params: Params): Promise<CardAnswer> {
  const cardId = idOf(params.cardId);
  const choice = textOf(params.choice, 50);
  const extra = recordOf(params.extra);
  const pending = library.cards.get(cardId);
  // Only "always" still has a use once the wait is over. Any other choice on such a card, or an
  // "always" whose card is not found, falls through to 'answered'.
  if (choice === 'always' && !pending) {
    const late = library.expired.get(cardId) ?? (await findExpired(library, idOf(extra.chatId), cardId));
    if (late) return alwaysAllowExpired(library, late, ruleBotsOf(library, extra.ruleBots), client.device);
  }
  if (!pending || library.answering.has(cardId)) return { ok: false, why: 'answered' };
  const { botId, chatId, card } = pending;
  const entry = botOf(library, botId);
  if (!entry.mine) throw new HostError('not-mine');
  if (card.kind === 'draft') return answerDraft(library, client, entry, { ...pending, card }, choice, extra);

  const { runId = '' } = card;
  const answers = answersOf(extra.answers);
  const asked = library.questions.get(cardId);
  // The run is still in the middle of its call here, so the function registered with the question
  // takes the answer and nothing is resumed.
  if (asked) return asked(choice, answers);
  const ruleBots = ruleBotsOf(library, extra.ruleBots);
  // There is no await between the check of this set and this line, so two requests at the same
  // moment cannot both get through. The rule bots are read before it, because a refusal there
  // would otherwise leave the mark behind.
  library.answering.add(cardId);
  library.by.set(runId, client.device);
  try {
    await finishTakeOver(library, client, pending);
    const result = await library.rt.answer({
      runId,
      cardId,
      choice,
      by: client.device,
      ...(answers && { answers }),
      ...(ruleBots && { ruleBots }),
    });
    if (!result.ok) return { ok: false, why: result.why };
    if (result.done) followRun(library, chatId, { runId: result.runId ?? runId, done: result.done });
    return { ok: true };
  } finally {
    // The mark goes even when the run refuses the answer or something throws, so the owner can try
    // again.
    library.answering.delete(cardId);
    await settleScreenCards(library, botId);
  }
}
