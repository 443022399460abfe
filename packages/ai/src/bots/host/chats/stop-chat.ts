/*
 * Stops the work in one chat and the tasks that spread from it to other chats. `stopChat` follows
 * hand-off chains through the unfinished runs until no further run turns up, and the chats and
 * chains met on the way then decide which queued items go as well. Items leave the inbox first,
 * askers outside the stopped chats are told, and only then are the runs cancelled and their chains
 * reported as changed. `setStopped` is separate: it keeps the flag on the chat, which `stopChat`
 * itself doesn't set.
 */
import type { BotRun, HandoffItem, InboxItem, RunId } from '@lumivane/core/bots';
import { mt } from '@lumivane/core/i18n';
import { isFinalRun } from '../../lines/index.ts';
import { type LiveChat, saveChat, type VaultState } from '../engine.ts';
import { chainChanged, tellStopped } from './handoffs.ts';
import { leaveInbox } from './inbox.ts';

const askerOf = ({ handoff, chain }: BotRun) => (handoff === 'request' ? chain?.from?.chatId : undefined);

/** The runs of a chat, and of other bots whatever has come out of it. */
function stoppedRuns(open: readonly BotRun[], chatId: string, runId: RunId | undefined) {
  // With a `runId` only that run is the start, though `belongs` may still bring in others whose
  // chain is rooted in this chat.
  const found = new Set(open.filter((run) => run.chatId === chatId && (!runId || run.id === runId)));
  const chats = new Set([chatId]);
  const chains = new Set([...found].flatMap(({ chain }) => chain?.id ?? []));
  const belongs = (run: BotRun) => {
    if (!run.chain) return false;
    const asker = askerOf(run);
    return (
      run.chain.root.chatId === chatId ||
      asker === chatId ||
      (asker !== undefined && chats.has(asker) && chains.has(run.chain.id))
    );
  };
  // A run may stand in the list before the one that asked for it, so passes repeat until one adds
  // nothing. Say B was asked by this chat, C by B in the same chain, and the list is C, B: the
  // first pass adds B, the second C, the third ends it.
  for (let before = -1; found.size > before; ) {
    before = found.size;
    for (const run of open)
      if (!found.has(run) && belongs(run)) {
        found.add(run);
        chats.add(run.chatId);
        chains.add(run.chain!.id);
      }
  }
  return { runs: [...found], chats, chains };
}

/** From the stop to the owner's next message nothing begins in the chat by itself. */
export async function setStopped(library: VaultState, live: LiveChat, stopped: true | undefined): Promise<void> {
  if (live.chat.stopped === stopped) return;
  live.chat.stopped = stopped;
  // A failed save is only logged, so the flag still holds in memory and the caller goes on.
  await saveChat(library, live).catch((error) =>
    library.host.ports.log('bot-chat-save', live.chat.id, String(error).slice(0, 300)),
  );
}

/** Stops what works in a chat, with every task that came out of it. */
export async function stopChat(library: VaultState, chatId: string, runId?: RunId): Promise<void> {
  const open = (await library.rt.open()).flatMap(({ run }) => (isFinalRun(run.status) ? [] : run));
  const { runs, chats, chains } = stoppedRuns(open, chatId, runId);

  function isStopped(item: InboxItem): boolean {
    // What the owner wrote, and wakes, stay queued.
    if (item.kind === 'wake' || item.kind === 'message') return false;
    if (item.chatId === chatId) return true;
    if (!('to' in item)) return false;
    if (item.kind !== 'reply' && item.from.chatId === chatId) return true;
    // A reply counts by the chat that it goes to, any other item by the chat that it came from.
    const place = item.kind === 'reply' ? item.chatId : item.from.chatId;
    return item.chain.root.chatId === chatId || (chains.has(item.chain.id) && chats.has(place));
  }
  const items = library.inbox.filter(isStopped);
  // Before the runs are cancelled, so that a chat that becomes free doesn't pick up one of these
  // items next.
  await leaveInbox(library, new Set(items.map(({ id }) => id)));
  // Where the owner stops a bot that others wait for, they are told.
  for (const item of items as HandoffItem[])
    if (item.kind === 'request' && item.from.chatId !== chatId && !chats.has(item.from.chatId))
      await tellStopped(library, item.chain, library.bots.get(item.to)?.bot.name ?? '', mt('被停下了', 'was stopped'));
  // `resumeRequest` refuses to go on with a run whose reason is `cut`.
  await Promise.all(runs.map(({ id, handoff }) => library.rt.cancel(id, handoff && 'cut')));
  for (const chain of [
    ...items.flatMap((item) => ('chain' in item ? item.chain : [])),
    ...runs.flatMap((run) => run.chain ?? []),
  ])
    chainChanged(library, chain);
}
