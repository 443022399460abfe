/*
 * Carries tasks, notes and results between bots through the inbox. sendToBot checks a handoff,
 * queues it for a chat of the other bot and wakes that chat; taskRequest makes the start of a run
 * from it. When such a run has ended for good, handoffReply sends one result back as an inbox item
 * that resumes the asking run. The chain travels with each item: its root is where the task began,
 * its "from" the step before. It decides where a stop is told and, through noteHelpers, which
 * chats show a bot at work.
 */
import {
  type BotChat,
  type BotId,
  type BotRun,
  type ChatRef,
  GROUP_OWNER,
  type HandoffChain,
  type HandoffItem,
  type HandoffKind,
} from '@lumivane/core/bots';
import { mt, tx } from '@lumivane/core/i18n';
import { checkHandoff, handoffReplyText, handoffText, unfinishedText } from '../../handoffs/index.ts';
import { isFinalRun } from '../../lines/index.ts';
import type { RunEnd } from '../../runs/index.ts';
import { cutText, oneLine } from '../../texts/index.ts';
import { type LiveChat, saveChat, taintChat, type VaultState } from '../engine.ts';
import { chatChanged, emitLine } from './chat-log.ts';
import { addToInbox, botOfItem, keepInInbox, leaveInbox } from './inbox.ts';
import { newChat } from './live-chats.ts';
import { failureIn, hasExpired, linesOfRun } from './run-lines.ts';
import type { StartOf } from './wakes.ts';

/** How much may wait for one bot. */
const MOST_WAITING = 20;
/** Out of one task, however it branches. */
const MOST_TASKS = 24;
const TAINT_NAMES = 80;

/**
 * Handoffs have "to" where group turns have botId, so the field tells them apart and narrows the
 * type.
 */
const isHandoff = (item: VaultState['inbox'][number]): item is HandoffItem => 'to' in item;
const requestsIn = ({ inbox }: VaultState) => inbox.filter(isHandoff).filter(({ kind }) => kind === 'request');
/**
 * Falls back on the id when the bot is no longer known, so that a text about it can still be
 * written.
 */
const nameOf = ({ bots }: VaultState, id: BotId) => bots.get(id)?.bot.name ?? id;

/** Where a bot does what one chat hands to it: apart from what its owner has said and allowed elsewhere. */
async function handoffChat(library: VaultState, to: BotId, asker: ChatRef): Promise<BotChat> {
  // One chat for each pair of receiving bot and asking chat. A second task from the same chat goes
  // on where the first was done; after archiving, a new chat is made.
  const known = [...library.chats.values()].find(
    ({ chat }) => chat.botId === to && chat.asker?.chatId === asker.chatId && !chat.archived,
  );
  if (known) return known.chat;
  const live = newChat(library, to, { title: tx('来自「{name}」', { name: nameOf(library, asker.botId) }), asker });
  // Saved first, because the inbox item that follows refers to this chat by its id.
  await saveChat(library, live);
  return live.chat;
}

/**
 * Keeps runs that have a chain, which is why noteHelpers may read it without a check.
 */
const openRequests = async ({ rt }: VaultState): Promise<BotRun[]> =>
  (await rt.open()).flatMap(({ run }) => (run.handoff === 'request' && run.chain ? run : []));

/** Shows in a chat which bots still work on what came out of it. */
export async function noteHelpers(library: VaultState, chatId: string): Promise<void> {
  const live = library.chats.get(chatId);
  if (!live) return;
  // A chat shows work that began in it and work that it handed on itself. If Ada asks Ben and Ben
  // asks Cleo, Cleo's chain has Ada's chat as root and Ben's as "from", so both show Cleo.
  const isOurs = (chain: HandoffChain) => chain.root.chatId === chatId || chain.from?.chatId === chatId;
  const atWork = (await openRequests(library)).filter(({ status }) => !isFinalRun(status));
  // A task is in the inbox first and in a run later; both are looked at so that the helper does
  // not vanish in between.
  const places = [
    ...requestsIn(library).flatMap((item) => (isOurs(item.chain) ? { botId: item.to, chatId: item.chatId } : [])),
    ...atWork.flatMap((run) => (isOurs(run.chain!) ? { botId: run.botId, chatId: run.chatId } : [])),
  ];
  // Keyed by chat, so a chat with one task waiting and one running is listed once. The chat itself
  // is left out.
  const helpers = [...new Map(places.map((place) => [place.chatId, place])).values()].filter(
    (place) => place.chatId !== chatId,
  );
  // A missing list equals an empty one here, and an unchanged list is not written again.
  if (JSON.stringify(helpers) === JSON.stringify(live.chat.helpers ?? [])) return;
  live.chat.helpers = helpers.length > 0 ? helpers : undefined;
  await chatChanged(library, live);
}

/**
 * Does not wait for the update, and a failure is logged and not thrown: the display must not hold
 * up or break a handoff. The set holds one entry when root and "from" are the same chat.
 */
export function chainChanged(library: VaultState, { root, from }: HandoffChain): void {
  for (const chatId of new Set([root.chatId, from?.chatId ?? root.chatId]))
    noteHelpers(library, chatId).catch((error) =>
      library.host.ports.log('bot-helpers', chatId, String(error).slice(0, 300)),
    );
}

/** A bot hands work or news to another one. The answer is for the model. */
export async function sendToBot(
  library: VaultState,
  run: BotRun,
  { bot: wanted, text, kind }: { bot: string; text: string; kind: HandoffKind },
): Promise<string> {
  const { bots, host } = library;
  const others = [...bots.values()].filter(({ bot }) => bot.id !== run.botId);
  const name = oneLine(wanted);
  const isCalled = (bot: { id: string; name: string }) =>
    bot.id === name || bot.name.toLowerCase() === name.toLowerCase();
  // Searched among all bots, the sender included, so a bot that names itself gets the verdict of
  // checkHandoff and not the answer that there is no such bot.
  const entry = [...bots.values()].find(({ bot }) => isCalled(bot));
  if (!entry) {
    const names = others.map(({ bot }) => `「${bot.name}」`).join('、');
    return mt(
      `没有叫「${name}」的 Bot。有：${names || '没有别的'}`,
      `There is no Bot called "${name}". There is: ${names || 'no other'}`,
    );
  }
  const to = entry.bot.id;
  if (!entry.mine)
    return mt(
      `「${entry.bot.name}」在别的电脑上运行，交不过去`,
      `"${entry.bot.name}" runs on another computer and cannot be reached from here`,
    );
  const sender = { botId: run.botId, chatId: run.chatId, runId: run.id };
  // The id on offer for a new chain is made from the run, so several tasks handed out by one run
  // can be counted under one chain.
  const checked = checkHandoff(run.chain, sender, to, text, kind, () => `hc${run.id}`);
  const refused = (why: string) => mt(`没有交出去：${why}`, `Not handed over: ${why}`);
  if (!checked.ok) return refused(checked.text);
  // Requests, notes and results that wait for this bot count alike. With 20 there, the next is
  // refused.
  if (library.inbox.filter((item) => isHandoff(item) && item.to === to).length >= MOST_WAITING)
    return refused(mt('它那里等着的事太多了', 'too much is waiting for it already'));

  const { id: chainId } = checked.chain;
  // Counted per chain: the 24th task passes and the 25th is refused. Nothing is awaited between
  // reading and setting the count, so two calls at once cannot get the same number.
  const tasks = (library.handed.get(chainId) ?? 0) + 1;
  if (tasks > MOST_TASKS)
    return refused(
      mt(`这件事已经交了 ${MOST_TASKS} 次，到上限了`, `this task has been handed on ${MOST_TASKS} times, the limit`),
    );
  library.handed.set(chainId, tasks);

  const chat = await handoffChat(library, to, { botId: run.botId, chatId: run.chatId });
  const item: HandoffItem = {
    id: `hi${host.ports.newId()}`,
    to,
    chatId: chat.id,
    text,
    from: { ...sender, name: nameOf(library, run.botId) },
    chain: checked.chain,
    kind: checked.kind,
    at: host.ports.clock.now(),
  };
  // Queued before the sender's chat says so, so that the line does not announce something that was
  // never stored.
  await addToInbox(library, [item]);
  const open = { botId: to, chatId: chat.id };
  const isNote = item.kind === 'note';
  const shown = isNote
    ? tx('告诉了「{name}」一声', { name: entry.bot.name })
    : tx('交给了「{name}」', { name: entry.bot.name });
  await emitLine(library, run.botId, run.chatId, { t: 'line', icon: 'handoff', text: shown, open });
  // A note is written into the other bot's chat and wakes nobody; it waits for inboxNotes. A
  // request goes on below and wakes the chat.
  if (isNote) {
    const back = { botId: run.botId, chatId: run.chatId };
    await emitLine(library, to, chat.id, {
      t: 'user',
      text: handoffText(item),
      auto: 'bot',
      from: run.botId,
      open: back,
    });
    return mt(
      `告诉「${entry.bot.name}」了，它下次干活时会看到。`,
      `"${entry.bot.name}" will read it when it works next.`,
    );
  }
  chainChanged(library, item.chain);
  library.wake(chat.id);
  return mt(
    `交给「${entry.bot.name}」了。它做完，结果会自己回到这段对话，你会接着干。别等，也别再交一次：先把这一轮说完。`,
    `Handed to "${entry.bot.name}". Its result will come back to this conversation by itself, and you will go on then. Do not wait for it or hand it over again: finish this turn.`,
  );
}

/** A run that does what another bot has asked for. Nothing of it is the owner's words. */
export const taskRequest = async (item: HandoffItem): Promise<StartOf> => ({
  trigger: 'handoff',
  source: item.from.name,
  text: handoffText(item),
  from: item.from.botId,
  auto: 'bot',
  open: { botId: item.from.botId, chatId: item.from.chatId },
  ownerSaid: [],
  chain: item.chain,
  handoff: 'request',
});

/** What other bots have let this one know, for its next run. */
export async function inboxNotes(
  library: VaultState,
  botId: BotId,
  { chat }: LiveChat,
): Promise<{ texts: string[]; ids: string[] }> {
  const notes = library.inbox.filter(isHandoff).filter(({ kind, to }) => kind === 'note' && to === botId);
  // Runs of a routine get no notes. These stay in the inbox for the bot's next run of another
  // kind.
  if (notes.length === 0 || chat.kind === 'routine-run') return { texts: [], ids: [] };
  const at = library.host.ports.clock.now();
  const ref = cutText([...new Set(notes.map(({ from }) => from.name))].join('、'), TAINT_NAMES);
  // Marks the chat before the texts are handed out, so that what other bots wrote is on record by
  // the time a run reads it.
  await taintChat(library, chat.id, [{ kind: 'bot', ref, at }]);
  // The notes are still in the inbox here; the ids tell the caller which ones it has taken.
  return { texts: notes.map(handoffText), ids: notes.map(({ id }) => id) };
}

/** Tells the owner, where the task began, that it goes no further. */
export async function tellStopped(
  library: VaultState,
  { root }: HandoffChain,
  name: string,
  why: string,
): Promise<void> {
  // The root, and not the bot that asked last: after Ada, Ben and Cleo, a stop at Cleo is told in
  // Ada's chat.
  const { botId, chatId } = root;
  await emitLine(library, botId, chatId, {
    t: 'line',
    icon: 'handoff',
    text: tx('交接停在「{name}」：{why}', { name, why }),
  });
}

interface Answering {
  /** Whom the task came from. */
  asker: { botId: BotId; chatId: string; runId: string };
  chain: HandoffChain;
  /**
   * The bot that answers, with its chat and run. For a request that no run took, giveBack gives
   * the id of the inbox item as runId.
   */
  botId: BotId;
  chatId: string;
  runId: string;
}

async function answer(library: VaultState, from: Answering, text: string, unfinished?: string): Promise<void> {
  const { host, bots, chats } = library;
  const { asker, botId, chatId, runId } = from;
  const name = nameOf(library, botId);
  // The asking bot or its chat may have gone while the work was done. The result stays in the chat
  // of the bot that did it, with a line that it reached nobody.
  if (!bots.get(asker.botId)?.mine || !chats.has(asker.chatId)) {
    const lost = tx('没交到「{name}」那里', { name: nameOf(library, asker.botId) });
    await emitLine(library, botId, chatId, { t: 'line', icon: 'handoff', text: lost });
    return;
  }
  const newId = () => `hc${host.ports.newId()}`;
  // A result passes the same check as a task. If it is refused, the owner is told where the task
  // began, because the asking run will hear nothing.
  const checked = checkHandoff(from.chain, { botId, chatId, runId }, asker.botId, text, 'reply', newId);
  if (!checked.ok) return tellStopped(library, from.chain, name, checked.text);
  // resumeOf names the run that asked. It is also what goesOn looks for when that run has to
  // answer for a task of its own.
  const item: HandoffItem = {
    // After a crash the same answer may be given again.
    id: `hi${runId}`,
    to: asker.botId,
    chatId: asker.chatId,
    text,
    from: { botId, name, chatId, runId },
    chain: checked.chain,
    kind: 'reply',
    resumeOf: asker.runId,
    ...(unfinished && { unfinished }),
    at: host.ports.clock.now(),
  };
  await keepInInbox(library, item);
  library.wake(asker.chatId);
}

/** Answers a request that no run could take. */
export const giveBack = (library: VaultState, { id, to, chatId, from, chain }: HandoffItem, status: string) =>
  answer(
    library,
    { asker: from, chain, botId: to, chatId, runId: id },
    handoffReplyText(status, '', nameOf(library, to)),
    unfinishedText(status),
  );

/** Whether the run goes on with something that has come or is still to come: then its answer is not the last. */
async function goesOn(library: VaultState, botId: BotId, runId: string): Promise<boolean> {
  // Looks for a result on its way to this run, or a task from it that still waits. While Ben's
  // task for Cleo is in the inbox, Ben's run has no last answer yet.
  const waits = () =>
    library.inbox.some(
      (item) =>
        ('resumeOf' in item && item.resumeOf === runId) ||
        (item.kind === 'request' && (item as HandoffItem).from.runId === runId),
    );
  if (waits()) return true;
  // A start may end runs once more that had ended before, and gone on since.
  const files = await (library.isMounted ? library.rt.open() : library.rt.list({ botId }));
  const hasGoneOn = files.some(({ run }) => run.resumeOf === runId);
  // The inbox is looked at again because an item may have come while the files were read. A task
  // from this run that is now in an open run counts as well.
  return hasGoneOn || (await openRequests(library)).some(({ chain }) => chain?.from?.runId === runId) || waits();
}

/** A run has ended for good: whoever handed its task over gets the one answer. */
export async function handoffReply(library: VaultState, end: RunEnd): Promise<void> {
  const run = (await library.rt.get(end.runId))?.run;
  const { chain, handoff, botId, chatId, id: runId } = run ?? {};
  // Goes on just for runs that did another bot's task; others have nobody to answer.
  if (!chain?.from || handoff !== 'request' || !botId || !chatId || !runId) return;
  const bot = library.bots.get(botId)?.bot;
  if (!bot) return;
  // A stopped run sends no result back, which would set the asking bot going again. The owner gets
  // a line at the root.
  if (end.reason === 'cut') await tellStopped(library, chain, bot.name, mt('被停下了', 'was stopped'));
  else if (!(await goesOn(library, botId, runId))) {
    // Lines that cannot be read must not cost the asker its answer; it then goes out without their
    // details.
    const lines = await linesOfRun(library, end).catch(() => []);
    const failure = end.status === 'failed' ? failureIn(lines, end, bot.name) : '';
    const text = handoffReplyText(end.status, end.text ?? '', bot.name, failure);
    // A run can end as done although a step in it waited too long for approval. It then counts as
    // expired for the reason given beside the text, while the text itself is built from the run's
    // own status.
    const status = end.status === 'done' && hasExpired(lines) ? 'expired' : end.status;
    const why = status === 'done' ? undefined : unfinishedText(status, failure);
    await answer(library, { asker: chain.from, chain, botId, chatId, runId }, text, why);
  }
  // Comes after the answer, so that the chats up the chain stop showing this bot once its result
  // is queued.
  chainChanged(library, chain);
}

/** A bot is gone: what waits for it goes back, and it speaks in no group any more. */
export async function forgetBot(library: VaultState, id: BotId): Promise<void> {
  const concerned = library.inbox.filter((item) => botOfItem(item) === id);
  // Given back before the items leave the inbox: if this breaks off, the requests are still there
  // to be answered. Notes, results and group turns are dropped without an answer.
  for (const item of concerned) if (item.kind === 'request') await giveBack(library, item as HandoffItem, 'cancelled');
  await leaveInbox(library, new Set(concerned.map((item) => item.id)));
  for (const live of library.chats.values()) {
    const { botId, members } = live.chat;
    // A chat that belongs to a bot has that bot's id and not GROUP_OWNER, so just groups are
    // changed.
    if (botId !== GROUP_OWNER || !members?.includes(id)) continue;
    live.chat.members = members.filter((member) => member !== id);
    await chatChanged(library, live);
  }
}
