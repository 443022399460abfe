/*
 * Runs group chats, in which several bots share one conversation with the owner. groupSend picks
 * the members that a message is for, puts one turn for each into the inbox, writes the owner's
 * line and wakes the chat. turnRequest then makes of the waiting turns what a run starts from,
 * together with the lines that the member has not been told yet. When a run has ended,
 * queueMentions queues turns for the members that its text addresses. The two share live.botTurns,
 * which the owner's message sets back to zero. After a crash, restoreGroups rebuilds that count
 * and the owner's missing lines from the turns still in the inbox.
 */
import { type BotChat, type BotId, GROUP_OWNER, type GroupTurn } from '@lumivane/core/bots';
import { mt, tx } from '@lumivane/core/i18n';
import { mentionedMembers } from '../../groups/index.ts';
import type { RunEnd } from '../../runs/index.ts';
import { escapeMarkers, markedBlock } from '../../texts/index.ts';
import { type BotEntry, type LiveChat, ownBotOf, saveChat, type VaultState } from '../engine.ts';
import { dropRun } from '../followed-runs.ts';
import { HostError, type Params, textOf, textsOf } from '../params.ts';
import { appendChatLine, chatChanged, emitLine } from './chat-log.ts';
import { addToInbox, keepInInbox, leaveInbox } from './inbox.ts';
import { newChat } from './live-chats.ts';
import type { StartOf } from './wakes.ts';

/**
 * Handed to textsOf as the limit when a member list is read; checkMembers adds the lower bound of
 * two.
 */
const MOST_MEMBERS = 12;
/** Turns that members may ask for until the owner speaks again. */
const MOST_BOT_TURNS = 8;
/**
 * Where several turns are taken together, the latest 20 texts are kept.
 */
const MOST_SAID = 20;
const TITLE = 80;
/**
 * How far back groupNews and restoreGroups read. What lies before these lines counts for them as
 * not there.
 */
const LINES = 200;

/**
 * A type guard, so that filtering the mixed inbox gives items whose botId, by and said can be
 * read.
 */
const isTurnIn =
  (chatId: string) =>
  (item: VaultState['inbox'][number]): item is GroupTurn =>
    item.kind === 'turn' && item.chatId === chatId;

/**
 * Members that can take a turn now: known, of this computer and with a config. The others stay in
 * the group but are passed over, and the order of the member list is kept.
 */
const usable = ({ bots }: VaultState, { chat }: LiveChat): BotEntry[] =>
  (chat.members ?? []).flatMap((id) => {
    const entry = bots.get(id);
    return entry?.mine && entry.config ? entry : [];
  });
const named = (entries: BotEntry[]) => entries.map(({ bot: { id, name } }) => ({ id, name }));

/** Bots of this computer. Who is in the group already may stay, wherever it runs. */
function checkMembers(library: VaultState, value: unknown, current: readonly BotId[] = []): BotId[] {
  const members = textsOf(value, MOST_MEMBERS);
  // Newcomers have to pass ownBotOf. Ids in current skip it, so a title or member change does not
  // fail over a member that runs elsewhere.
  for (const id of members) if (!current.includes(id)) ownBotOf(library, id);
  if (members.length < 2) throw new HostError('invalid', tx('群聊里至少要有两个 Bot'));
  return members;
}

function checkTitle(value: unknown): string {
  // Trimmed before it is cut, so that blanks in front do not use up the 80 characters. A title of
  // blanks alone is refused.
  const title = textOf(value, 400).trim().slice(0, TITLE);
  if (!title) throw new HostError('invalid', 'title');
  return title;
}

export async function createGroup(library: VaultState, params: Params): Promise<BotChat> {
  const members = checkMembers(library, params.members);
  // The lookup relies on checkMembers: no current members are given here, so each id has gone
  // through ownBotOf.
  const names = members.map((id) => library.bots.get(id)!.bot.name).join(tx('、'));
  const title = params.title === undefined ? names.slice(0, TITLE) : checkTitle(params.title);
  const live = newChat(library, GROUP_OWNER, { kind: 'group', title, members });
  try {
    await saveChat(library, live);
  } catch (error) {
    // Without this, a group that was never saved would stay in memory until the next start.
    library.chats.delete(live.chat.id);
    throw error;
  }
  return live.chat;
}

export async function updateGroup(library: VaultState, live: LiveChat, { title, members }: Params): Promise<BotChat> {
  const { chat } = live;
  if (chat.kind !== 'group') throw new HostError('invalid', 'group');
  // Both checks run before the chat is touched, so a bad title or member leaves it as it was.
  // Fields that were not given are absent here and keep their old value.
  const next = {
    ...(title !== undefined && { title: checkTitle(title) }),
    ...(members !== undefined && { members: checkMembers(library, members, chat.members) }),
  };
  // Going from a, b, c to a, b gives c. Without a new member list nobody is gone.
  const gone = (chat.members ?? []).filter((id) => next.members && !next.members.includes(id));
  Object.assign(chat, next);
  // The waiting turns go before the runs are dropped, so that none of them is left to start
  // another run for a bot that has gone.
  const turns = library.inbox.filter(isTurnIn(chat.id)).filter(({ botId }) => gone.includes(botId));
  await leaveInbox(library, new Set(turns.map(({ id }) => id)));
  await chatChanged(library, live);
  const runs = [...library.runs].filter(([, run]) => run.chatId === chat.id && gone.includes(run.botId));
  await Promise.all(runs.map(([id]) => dropRun(library, id)));
  return chat;
}

/** Who spoke last, where the chat's lines must tell. */
async function lastSpeaker(library: VaultState, live: LiveChat): Promise<BotId | undefined> {
  // Held in memory by queueMentions. After a start it is unset, and the last 50 lines are searched
  // instead; if they cannot be read, there is no last speaker.
  if (live.lastSpeaker) return live.lastSpeaker;
  const lines = await library.vs.chats.events(GROUP_OWNER, live.chat.id, { limit: 50 }).catch(() => []);
  return lines.findLast(({ t, bot }) => t === 'text' && bot)?.bot;
}

/**
 * The first rule that fits decides: the bot replied to, then those named in the text, then the
 * last speaker, then the primary bot, then the first usable member. Only naming can give more than
 * one. A reply to A that also mentions B goes to A alone.
 */
async function chooseMembers(library: VaultState, live: LiveChat, text: string, replyTo: unknown): Promise<BotId[]> {
  const members = usable(library, live);
  const [first] = members;
  if (!first) throw new HostError('not-mine', tx('群里没有在这台电脑上运行的 Bot'));
  const isIn = (id: unknown) => members.some(({ bot }) => bot.id === id);
  if (isIn(replyTo)) return [replyTo as BotId];
  const addressed = mentionedMembers(named(members), text);
  if (addressed.length > 0) return addressed;
  const last = await lastSpeaker(library, live);
  if (last && isIn(last)) return [last];
  return [(members.find(({ bot }) => bot.primary) ?? first).bot.id];
}

/** The owner writes to a group. Each of the members that this is for gets a turn. */
export async function groupSend(
  library: VaultState,
  live: LiveChat,
  device: string,
  { id, text, replyTo }: { id: string; text: string; replyTo?: unknown },
): Promise<{ runId: string }> {
  const { host, inbox, rt } = library;
  const chatId = live.chat.id;
  const members = await chooseMembers(library, live, text, replyTo);
  // Turns that members asked for, taken before the new ones are added. They are dropped once the
  // owner's line is written, because the owner's words come first; turns from the owner have no
  // "by" and stay.
  const asked = inbox.filter(isTurnIn(chatId)).filter(({ by }) => by);
  const at = host.ports.clock.now();
  const turns = members.map((botId): GroupTurn => {
    const turn = { id: `t${host.ports.newId()}`, kind: 'turn', botId, chatId, count: 0, at } as const;
    return { ...turn, said: [text], ...(id && { message: id }), from: device };
  });
  // Nothing else is written in between, so that a turn without its line tells of a crash.
  await live.q(async () => {
    await addToInbox(library, turns);
    try {
      await appendChatLine(library, live, { t: 'user', text, ...(id && { id }), from: device });
    } catch (error) {
      // Takes the turns back, so that nobody answers words that the chat does not show. A failure
      // here is swallowed to let the first error reach the caller.
      await leaveInbox(library, new Set(turns.map(({ id }) => id))).catch(() => {});
      throw error;
    }
  });
  // The owner has spoken, so members may call on each other eight times again.
  live.botTurns = 0;
  await leaveInbox(library, new Set(asked.map(({ id }) => id))).catch(() => {});
  for (const [id, run] of [...library.runs])
    if (run.chatId === chatId && run.status === 'interrupted') await rt.cancel(id);
  library.wake(chatId);
  // Empty when no run is live for the chat at this moment.
  return { runId: library.liveRun.get(chatId) ?? '' };
}

/** Adds the owner's words to a group that a crash kept from being written there. */
export async function restoreGroups(library: VaultState): Promise<void> {
  for (const live of library.chats.values()) {
    const { id, kind } = live.chat;
    const turns = kind === 'group' ? library.inbox.filter(isTurnIn(id)) : [];
    if (turns.length === 0) continue;
    // The highest count is the latest: waiting turns with 3 and 4 give 4. The check above keeps
    // Math.max from an empty list, for which it gives -Infinity.
    live.botTurns = Math.max(...turns.map(({ count }) => count));
    for (const { said, message, from, at } of turns) {
      // Read anew for each turn. A message to three members left three turns with the same words,
      // and the line written for the first must be found by the other two.
      const lines = await library.vs.chats.events(GROUP_OWNER, id, { limit: LINES });
      // Turns that a member asked for have an empty said and add nothing. The comparison with "at"
      // keeps the same words from an earlier day from passing for this message.
      for (const text of said)
        if (!lines.some((line) => line.t === 'user' && line.text === text && line.at >= at))
          await emitLine(library, GROUP_OWNER, id, {
            t: 'user',
            text,
            ...(message && { id: message }),
            ...(from && { from }),
          });
    }
  }
}

/** What has been said in a group since the member was last told. */
async function groupNews(library: VaultState, { chat }: LiveChat, member: BotId, said: string[]): Promise<string[]> {
  const lines = await library.vs.chats.events(GROUP_OWNER, chat.id, { limit: LINES });
  // The member's latest queued run marks what it has been told. If that is at index 6, the news
  // starts at 7; if there is none, the index is -1 and the news starts at 0.
  const last = lines.findLastIndex(
    ({ t, bot, ...line }) => t === 'run' && bot === member && 'status' in line && line.status === 'queued',
  );
  return lines.slice(last + 1).flatMap((line) => {
    if (line.t === 'user') {
      const title = mt('主人在群里说', 'Your owner, to the group');
      // Words that are part of this turn are left out, since turnRequest gives them as the text of
      // the run.
      return said.includes(line.text) ? [] : markedBlock(title, escapeMarkers(line.text));
    }
    if (line.t !== 'text' || !line.bot || line.bot === member) return [];
    const name = escapeMarkers(library.bots.get(line.bot)?.bot.name ?? '');
    return markedBlock(mt(`「${name}」在群里说`, `"${name}", to the group`), escapeMarkers(line.text));
  });
}

/** A member speaks: to the owner, or because another member has called on it. */
export async function turnRequest(
  library: VaultState,
  live: LiveChat,
  botId: BotId,
  turns: GroupTurn[],
): Promise<StartOf> {
  const said = turns.flatMap((turn) => turn.said).slice(-MOST_SAID);
  // Needs at least one turn. The first one decides whether the run counts as the owner's or as
  // called by a member.
  const { by, from } = turns[0]!;
  const before = await groupNews(library, live, botId, said);
  if (!by)
    return { trigger: 'owner', text: said.join('\n\n'), before, quiet: true, ownerSaid: said, ...(from && { from }) };
  const name = escapeMarkers(library.bots.get(by)?.bot.name ?? '');
  return {
    // Another bot's words are no more the owner's here than in a task that it hands over.
    trigger: 'handoff',
    source: name,
    text: mt(`「${name}」在群里叫你。接着说。`, `"${name}" calls on you in the group. Go on from there.`),
    before,
    quiet: true,
    ownerSaid: [],
  };
}

/** A member has spoken. Those that it addresses speak next, for a while. */
export async function queueMentions(library: VaultState, live: LiveChat, end: RunEnd): Promise<void> {
  const { chat } = live;
  // A run without text calls nobody and does not become the last speaker.
  if (!end.text) return;
  live.lastSpeaker = end.botId;
  // A member that already waits gets no second turn: its run will read the new lines through
  // groupNews anyway.
  const waiting = library.inbox.filter(isTurnIn(chat.id)).map(({ botId }) => botId);
  const called = mentionedMembers(named(usable(library, live)), end.text);
  for (const botId of called) {
    if (botId === end.botId || waiting.includes(botId)) continue;
    // With botTurns at 7 and two members called, the first gets count 8. The second would be 9, so
    // the chat gets a line about the stop and the loop ends.
    const count = (live.botTurns ?? 0) + 1;
    if (count > MOST_BOT_TURNS) {
      const text = tx('群里的 Bot 来回太多了，先停在这里');
      await emitLine(library, GROUP_OWNER, chat.id, { t: 'line', icon: 'handoff', text });
      return;
    }
    live.botTurns = count;
    const at = library.host.ports.clock.now();
    // Made of the run and the member, so the same end handled twice gives the same id.
    const id = `t${end.runId}-${botId}`;
    await keepInInbox(library, { id, kind: 'turn', botId, chatId: chat.id, said: [], by: end.botId, count, at });
  }
}

/** What a member must know of the others. */
export function groupNote(library: VaultState, chatId: string, botId: BotId): string | undefined {
  const { chat } = library.chats.get(chatId) ?? {};
  if (chat?.kind !== 'group') return undefined;
  // Unlike for turns, members on other computers are listed too; ids without a known bot are left
  // out.
  const others = (chat.members ?? []).flatMap((id) => {
    const bot = id === botId ? undefined : library.bots.get(id)?.bot;
    return bot ? `@${escapeMarkers(bot.name)}` : [];
  });
  const names = others.join(mt('、', ', '));
  return mt(
    `你在一个群里，和主人还有这些 Bot 一起：${names}。轮到你时说你那部分，别替别人说。要谁接着说，就在回复里写 @名字；不需要就别写，否则会没完没了。`,
    `You are in a group with your owner and these bots: ${names}. When it is your turn, do your part and do not speak for the others. To have one of them speak next, write @name in your reply; leave that out when it is not needed, or it never ends.`,
  );
}
