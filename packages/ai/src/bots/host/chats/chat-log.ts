/*
 * Lines are numbered, stored and shown to the clients here, and the record of their chat is kept
 * in step. emitLine checks that the bot may write and goes through the chat's queue for lines;
 * appendChatLine is the way in for jobs that already hold the chat's other queue. Both end in
 * appendNumbered, which hands the line to library.heard and then works out preview and attention.
 * The chat's lastSeq is shared by all of this, and seqOk says whether it has been compared with
 * the stored lines.
 */
import { type BotEvent, type BotId, GROUP_OWNER, type NewBotLine } from '@lumivane/core/bots';
import { plainText } from '@lumivane/core/text';
import { isActiveRun } from '../../lines/index.ts';
import { oneLine } from '../../texts/index.ts';
import { type LiveChat, saveChat, type VaultState } from '../engine.ts';
import { shownChat } from './inbox.ts';
import { noteSaid } from './owner-words.ts';

const PREVIEW = 200;

/** Whether the bot may write this line into the chat. */
function belongs(library: VaultState, live: LiveChat, botId: BotId, runId?: string): boolean {
  const { chat } = live;
  if (chat.botId === botId) return true;
  if (chat.kind !== 'group' || botId === GROUP_OWNER) return false;
  const run = runId === undefined ? undefined : library.runs.get(runId);
  // Besides the members, a bot may write for a run that belongs to this chat, so a bot that is no
  // longer a member can still finish its lines.
  return !!chat.members?.includes(botId) || run?.chatId === chat.id || library.liveRun.get(chat.id) === runId;
}

/**
 * Lines of one chat are numbered and written in the order of these calls. Answers whether the line was stored; with
 * `strict` one that was not rejects.
 */
export async function emitLine(
  library: VaultState,
  botId: BotId,
  chatId: string,
  line: NewBotLine,
  strict = false,
): Promise<boolean> {
  const { log } = library.host.ports;
  const live = library.chats.get(chatId);
  if (!live || !belongs(library, live, botId, line.runId)) {
    log('bot-emit-no-chat', botId, chatId, line.t);
    if (strict) throw new Error(`No chat ${chatId} of ${botId}`);
    // Nothing is missing that could be added later.
    return true;
  }
  // A group's record names one bot, so the line itself must say who speaks. Without it, the code
  // below takes the chat's own bot as the speaker.
  const speaker = live.chat.kind === 'group' && botId !== GROUP_OWNER ? { ...line, bot: botId } : line;
  try {
    if (!live.seqOk) void live.q(() => checkSeq(library, live));
    return await live.lines(() => appendNumbered(library, live, speaker, strict));
  } catch (error) {
    if (strict) throw error;
    log('bot-emit', chatId, String(error).slice(0, 300));
    return false;
  }
}

/** The record lags behind the lines after a crash. */
async function checkSeq({ vs }: VaultState, live: LiveChat): Promise<void> {
  if (live.seqOk) return;
  const { chat } = live;
  const stored = await vs.chats.events(chat.botId, chat.id, { limit: 1 }).catch(() => null);
  // The greater number wins: with 40 in the record and 43 in the last stored line, the next line
  // becomes 44. An empty chat yields 0 and counts as checked, but a failed read leaves seqOk
  // false, so that the next call checks again.
  chat.lastSeq = Math.max(chat.lastSeq, stored?.[0]?.seq ?? 0);
  live.seqOk = stored !== null;
}

/** For jobs that have the chat's queue. */
export async function appendChatLine(library: VaultState, live: LiveChat, line: NewBotLine): Promise<void> {
  await checkSeq(library, live);
  await appendNumbered(library, live, line, true);
}

async function appendNumbered(
  library: VaultState,
  live: LiveChat,
  line: NewBotLine,
  strict: boolean,
): Promise<boolean> {
  const { host, vs } = library;
  const { chat } = live;
  const at = host.ports.clock.now();
  const event: BotEvent = { ...line, seq: chat.lastSeq + 1, at, chatId: chat.id };
  chat.lastSeq = event.seq;
  // With strict, a failed append rejects, and nothing below happens. Otherwise the line is shown
  // and counted even if it was not stored, and only the answer tells the difference.
  const isStored = !strict && (await vs.chats.keep(chat.botId, chat.id, event));
  if (strict) await vs.chats.append(chat.botId, chat.id, [event]);
  noteSaid(live, event);
  chat.updated = new Date(at).toISOString();
  if (library.active) {
    const isCard = event.t === 'card' || event.t === 'card_update';
    const botId = line.bot ?? chat.botId;
    host.clients.push({ t: 'event', botId, ev: event }, { botId, chatId: chat.id, kind: isCard ? 'card' : 'chat' });
  }
  library.heard(event.bot ?? chat.botId, event);
  noteAttention(library, live, event);
  return strict || isStored;
}

function wordsOf(event: BotEvent): string {
  if (event.t === 'card') return event.card.kind === 'routine' ? event.card.summary : '';
  if (event.t === 'error') return event.message;
  // Empty words leave the preview as it is; messages marked auto are treated that way too.
  return event.t === 'text' || event.t === 'line' || (event.t === 'user' && !event.auto) ? event.text : '';
}

function noteAttention(library: VaultState, live: LiveChat, event: BotEvent): void {
  const { chat } = live;
  const words = wordsOf(event);
  const preview = words && oneLine(plainText(words)).slice(0, PREVIEW);
  if (preview && preview !== chat.preview) {
    chat.preview = preview;
    live.isStale = true;
  }
  const needsOwner = [...library.cards.values()].some(({ chatId }) => chatId === chat.id);
  // What a routine's run has to tell comes as a result into another chat.
  const isSeen = event.t === 'user' || chat.kind === 'routine-run' || library.host.clients.isWatched(chat.id);
  // A line without words, such as the state of a run, keeps a chat unread but does not make it so.
  // A waiting card outranks both.
  const isUnread = !isSeen && (preview !== '' || chat.attention === 'unread');
  const attention = needsOwner ? 'needs-you' : isUnread ? 'unread' : undefined;
  const hasSettled = event.t === 'user' || event.t === 'card' || (event.t === 'run' && !isActiveRun(event.status));
  // Text lines can change the preview many times in a run. The record is therefore saved when the
  // attention changes, or when a new preview is pending and a message, a card or the end of a run
  // arrives.
  if (attention === chat.attention && !(live.isStale && hasSettled)) return;
  chat.attention = attention;
  noteChat(library, live);
}

/** Stores a chat's record and shows it to all clients. */
export async function chatChanged(library: VaultState, live: LiveChat): Promise<void> {
  const { botId, id } = live.chat;
  // A chat deleted in the meantime must not get its record back through a late save.
  if (!library.chats.has(id)) return;
  // Cleared before the save is awaited, so a preview that changes during it is marked again.
  live.isStale = false;
  if (library.active)
    library.host.clients.push({ t: 'chat', chat: shownChat(library, live.chat) }, { botId, kind: 'state' });
  await saveChat(library, live);
}

/** As above, for what nobody waits for. */
export const noteChat = (library: VaultState, live: LiveChat): void =>
  void chatChanged(library, live).catch((error) =>
    library.host.ports.log('bot-chat-save', live.chat.id, String(error).slice(0, 300)),
  );
