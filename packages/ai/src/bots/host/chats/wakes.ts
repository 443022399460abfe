import {
  type BotWake,
  type GroupTurn,
  type HandoffItem,
  type InboxItem,
  isBotId,
  jobKeyOf,
  LOCAL_DEVICE,
  type TaintEntry,
} from '@lumivane/core/bots';
import { chainAfterReplies, handoffText } from '../../handoffs/index.ts';
import type { RunRequest } from '../../runs/index.ts';
import { outsideContent } from '../../texts/index.ts';
import { type BotEntry, type Engine, isWorking, type LiveChat, taintChat, type VaultState } from '../engine.ts';
import { followRun } from '../followed-runs.ts';
import { summaryChanged } from '../status.ts';
import { noteChat } from './chat-log.ts';
import { turnRequest } from './groups.ts';
import { giveBack, inboxNotes, taskRequest } from './handoffs.ts';
import { heldWakes, takeHeld } from './held-wakes.ts';
import { addToInbox, botOfItem, leaveInbox, queuedIn } from './inbox.ts';
import { startOwnerRun } from './owner-runs.ts';
import { isSaid, ownerWords, routineWords } from './owner-words.ts';
import { setStopped } from './stop-chat.ts';

/** After something that may pass, such as a full disk. */
const RETRY = 30_000;

/** What nobody can take any more. */
class Lost extends Error {}

/** What a run is started with for one kind of item, without what all have in common. */
export type StartOf = Omit<RunRequest, 'bot' | 'config' | 'chatId' | 'inbox'>;

type Continuing = BotWake | HandoffItem;
const isTurn = (item: InboxItem): item is GroupTurn => item.kind === 'turn';

/** Resolves once the wake can't be lost any more. */
export async function queueWake(
  library: VaultState,
  chatId: string,
  wake: Omit<BotWake, 'id' | 'kind' | 'chatId' | 'at'> & { id?: string },
): Promise<void> {
  const { ports } = library.host;
  const item: BotWake = { id: `w${ports.newId()}`, ...wake, kind: 'wake', chatId, at: ports.clock.now() };
  await addToInbox(library, [item]);
  wakeChat(library, chatId);
}

/** What the chat's next run takes: all that continues one run, or all that the owner has said to one member. */
function nextItems(library: VaultState, chatId: string): InboxItem[] {
  const { inbox, runs, chats } = library;
  const live = chats.get(chatId);
  const held: InboxItem[] = live
    ? [...heldWakes(library, live), ...(live.chat.stopped ? queuedIn(library, chatId) : [])]
    : [];
  // A run that waits for its owner goes on itself, and only then with another bot's answer.
  const isEarly = (item: InboxItem) => item.kind === 'reply' && runs.has((item as HandoffItem).resumeOf ?? '');
  const waiting = inbox.filter(
    (item) =>
      item.chatId === chatId &&
      item.kind !== 'note' &&
      !isEarly(item) &&
      !held.includes(item) &&
      !library.steering.has(item.id),
  );
  const first = waiting.find(({ kind }) => kind === 'wake') ?? waiting[0];
  if (!first) return [];
  if (isTurn(first))
    return waiting.filter((item) => item === first || (isTurn(item) && item.botId === first.botId && !item.by));
  if (first.kind === 'message') return [first];
  const { kind, resumeOf } = first;
  return waiting.filter(
    (item) => item === first || (resumeOf && item.kind === kind && (item as Continuing).resumeOf === resumeOf),
  );
}

/** Goes on in a chat with what has come for it, once the chat is free. */
export function wakeChat(library: VaultState, chatId: string): void {
  const { host, chats, liveRun, isMounted } = library;
  const together = nextItems(library, chatId);
  if (together.length === 0 || !chats.has(chatId) || !isMounted || !isWorking(library) || liveRun.has(chatId)) return;
  const next = botOfItem(together[0]!);
  // It may come back.
  if (library.leaving.has(next) || library.bots.get(next)?.handover === 'given') return;
  liveRun.set(chatId, '');
  let isLater = false;
  void startNext(library, chatId, together)
    .catch(async (error) => {
      host.ports.log('bot-wake', chatId, String(error).slice(0, 300));
      isLater = !(error instanceof Lost);
      if (isLater) return;
      for (const item of together) if (item.kind === 'request') await giveBack(library, item, 'failed');
      await leaveInbox(library, new Set(together.map(({ id }) => id)));
    })
    .catch(() => {
      isLater = true;
    })
    .finally(() => {
      if (liveRun.get(chatId) !== '') return;
      liveRun.delete(chatId);
      summaryChanged(host);
      if (isLater) host.ports.clock.after(RETRY, () => wakeChat(library, chatId));
      else wakeChat(library, chatId);
    });
}

/** Goes on with a run that has ended: a command has finished, or another bot has answered. */
async function resumeRequest(
  library: VaultState,
  live: LiveChat,
  botId: string,
  items: Continuing[],
): Promise<StartOf> {
  const { vs, rt, host } = library;
  const { id: chatId, routineId, kind } = live.chat;
  const { resumeOf = '' } = items[0]!;
  const file = await rt.get(resumeOf);
  const last = file?.run;
  if (last?.botId !== botId || last.chatId !== chatId || last.quarantined || file?.reason === 'cut')
    throw new Lost(`skip ${resumeOf}`);

  const at = host.ports.clock.now();
  const replies = items.filter((item) => item.kind !== 'wake');
  const wakes = items.filter((item) => item.kind === 'wake');
  const taint: TaintEntry[] = [
    ...wakes.flatMap((wake) => wake.taint ?? []),
    ...replies.map(({ from }) => ({ kind: 'bot', ref: from.name, at })),
  ];
  await taintChat(library, chatId, taint);
  const routine = routineId ? (await vs.routines()).find(({ id }) => id === routineId) : undefined;
  const isOwners = last.origin === 'owner' && kind !== 'group';
  const [reply, ...more] = replies;
  return {
    trigger: 'resume',
    resumeOf,
    text: items.map((item) => (item.kind === 'wake' ? item.text : handoffText(item))).join('\n\n'),
    from: reply ? reply.from.botId : LOCAL_DEVICE,
    auto: reply ? 'bot' : 'resume',
    ...(reply && {
      open: { botId: reply.from.botId, chatId: reply.from.chatId },
      chain: chainAfterReplies([reply.chain, ...more.map(({ chain }) => chain)], last.chain),
      ...(replies.some(({ unfinished }) => unfinished) && {
        unfinished: replies.map(({ unfinished = '' }) => unfinished),
      }),
    }),
    quiet: wakes.length > 0 && wakes.every(({ zarizeReport }) => zarizeReport),
    ownerSaid: routine ? routineWords(routine) : isOwners ? await ownerWords(library, live) : last.ownerSaid,
    ...(routine && {
      source: routine.id,
      routine: { allow: routine.allow, ...(routine.model && { model: routine.model }) },
    }),
  };
}

function startOf(library: VaultState, live: LiveChat, { bot }: BotEntry, items: InboxItem[]): Promise<StartOf> {
  const [first] = items;
  if (isTurn(first!)) return turnRequest(library, live, bot.id, items.filter(isTurn));
  if (first!.kind === 'request') return taskRequest(first as HandoffItem);
  return resumeRequest(library, live, bot.id, items as Continuing[]);
}

async function startNext(library: VaultState, chatId: string, together: InboxItem[]): Promise<void> {
  const live = library.chats.get(chatId);
  // Whoever queued something from within the chat's queue may have taken it back there.
  await live?.q(() => {});
  const items = together.filter((item) => library.inbox.includes(item));
  const [first] = items;
  if (!first) return;
  const botId = botOfItem(first);
  const entry = library.bots.get(botId);
  const isMember = live?.chat.botId === botId || live?.chat.members?.includes(botId);
  if (!live || !entry?.mine || !entry.config || !isMember) {
    // The owner's words stay until they are taken back.
    if (live && first.kind === 'message') throw new Error(`${botId} is away`);
    throw new Lost(`lost ${first.id}`);
  }

  if (first.kind === 'message') {
    // From here on nobody can take it back.
    library.steering.add(first.id);
    try {
      // A crash may have kept it here after the bot had heard it.
      if (await isSaid(library, live, first.id)) {
        await leaveInbox(library, new Set([first.id]));
        return noteChat(library, live);
      }
      await startOwnerRun(library, live, first.from, first, first.id);
    } finally {
      library.steering.delete(first.id);
    }
    return;
  }
  const start = await startOf(library, live, entry, items);
  const notes = await inboxNotes(library, botId, live);
  // Nobody but other bots may ever write here.
  const isNewTask = first.kind === 'request';
  const held = isNewTask ? await takeHeld(library, live) : { texts: [], ids: [] };
  const taken = [...items.map(({ id }) => id), ...notes.ids, ...held.ids];
  const run = await library.rt.start({
    ...start,
    bot: entry.bot,
    config: entry.config,
    chatId,
    before: [...notes.texts, ...held.texts, ...(start.before ?? [])],
    inbox: taken,
  });
  followRun(library, chatId, run);
  await leaveInbox(library, new Set(taken)).catch((error) =>
    library.host.ports.log('bot-inbox', chatId, String(error).slice(0, 300)),
  );
  if (isNewTask) await setStopped(library, live, undefined);
}

const SESSION = /^bot:([^:]+):([^:]+)$/;

/** A background command has ended: its run hears of it. False when nobody in this library has begun it. */
export function jobDone(host: Engine, key: string, title: string, output: string, net = true): boolean {
  const { sid, runId } = jobKeyOf(key);
  const [, botId = '', chatId = ''] = SESSION.exec(sid) ?? [];
  const library = host.current;
  const live = library?.chats.get(chatId);
  const resumeOf = runId ?? library?.lastRun.get(chatId);
  const isMember = live && (live.chat.botId === botId || live.chat.members?.includes(botId));
  if (!library || !isBotId(botId) || !isMember || !resumeOf) {
    host.ports.log('bot-job-lost', key, title);
    return false;
  }
  const ref = title.slice(0, 80);
  const taint: TaintEntry = { kind: 'shell', ref, at: host.ports.clock.now() };
  const wake = net ? { text: outsideContent(ref, output), taint } : { text: output };
  queueWake(library, chatId, { resumeOf, botId, ...wake }).catch((error) =>
    host.ports.log('bot-job-lost', key, title, String(error).slice(0, 300)),
  );
  return true;
}
