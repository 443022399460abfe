/*
 * Takes in what the owner writes to a bot and changes what still waits for one. A message whose id
 * is already in the inbox or the chat's log is dropped; any other goes to the group, into the
 * inbox, to the run at work or into a new run. Calls that bring the same id at the same time share
 * one delivery through `receiving`. A waiting message is marked in `steering` while it is handed
 * over, so nobody can take it back meanwhile.
 */
import { LOCAL_DEVICE, type OwnerMessage, type QueuedWords, type RunId } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { isActiveRun } from '../../lines/index.ts';
import { isDiskFull } from '../../texts/index.ts';
import type { HostClient } from '../clients.ts';
import { unlockConfigs } from '../config.ts';
import { chatOf, type LiveChat, ownBotOf, type VaultState } from '../engine.ts';
import { HostError, idOf, type Params, wordListOf, wordsOf } from '../params.ts';
import { noteChat } from './chat-log.ts';
import { groupSend } from './groups.ts';
import { addToInbox, leaveInbox, queuedIn } from './inbox.ts';
import { filesNote, readImages, startOwnerRun } from './owner-runs.ts';
import { isSaid } from './owner-words.ts';
import { setStopped } from './stop-chat.ts';

const TEXT = 200_000;
const ATTACHMENTS = 50;

/**
 * Gives undefined when no run is active or the run doesn't take the words, and both callers then
 * begin a new run with them. A run id that `runs` doesn't know counts as done.
 */
async function steer(
  library: VaultState,
  { chat }: LiveChat,
  device: string,
  { id, text, images = [], files = [] }: QueuedWords,
): Promise<RunId | undefined> {
  const runId = library.liveRun.get(chat.id);
  if (!runId || !isActiveRun(library.runs.get(runId)?.status ?? 'done')) return undefined;
  const pictures = await readImages(library, ownBotOf(library, chat.botId), images);
  const taken = await library.rt.steer(runId, {
    text: [text, ...filesNote(files)].join('\n\n'),
    said: text,
    images: pictures,
    from: device,
    shown: { id, images, files },
  });
  return taken ? runId : undefined;
}

async function deliver(library: VaultState, live: LiveChat, client: HostClient, params: Params) {
  const message: QueuedWords = {
    // Empty where the sender gave none.
    id: idOf(params.id),
    text: wordsOf(params.text, TEXT).trim(),
    images: wordListOf(params.images, ATTACHMENTS, 1000),
    files: wordListOf(params.files, ATTACHMENTS, 1000),
  };
  // Checked after trimming, so blanks alone are refused, also when pictures or files come with
  // them.
  if (!message.text) throw new HostError('invalid', tx('消息是空的'));
  // It comes again when its answer was lost on the way back.
  const isQueued = queuedIn(library, live.chat.id).some(({ id }) => id === message.id);
  // Without an id a repeat can't be recognised, so such a message goes through each time.
  if (message.id && (isQueued || (await isSaid(library, live, message.id)))) return {};
  const device = client.device || LOCAL_DEVICE;
  // Bots have their rights back as soon as the keychain opens, and work with fewer until then.
  await unlockConfigs(library).catch(() => {});
  const { chat } = live;
  if (chat.kind === 'group') {
    await setStopped(library, live, undefined);
    return groupSend(library, live, device, { id: message.id, text: message.text, replyTo: params.replyTo });
  }
  try {
    // What waits in a stopped chat doesn't make it busy: with no live run, a new message begins a
    // run at once. In a chat that goes on, it lines up behind the others.
    const isBusy = library.liveRun.has(chat.id) || (!chat.stopped && queuedIn(library, chat.id).length > 0);
    if (params.mode === 'free' && isBusy) {
      const { botId, id: chatId } = chat;
      ownBotOf(library, botId);
      const { clock, newId } = library.host.ports;
      const item = { ...message, id: message.id || newId(), kind: 'message', botId, chatId, from: device } as const;
      // Stored before the bot is woken. If the disk refuses it, `addToInbox` takes it out again
      // and throws, so the owner hears of it.
      await addToInbox(library, [{ ...item, at: clock.now() }]);
      noteChat(library, live);
      library.wake(chatId);
      return {};
    }
    const steered = params.mode === 'steer' ? await steer(library, live, device, message) : undefined;
    return { runId: steered ?? (await startOwnerRun(library, live, device, message)) };
  } catch (error) {
    if (error instanceof HostError) throw error;
    library.host.ports.log('bot-send-message', live.chat.id, String(error).slice(0, 300));
    const reason = error instanceof Error ? error.message : String(error);
    const why = isDiskFull(error) ? tx('磁盘满了，请腾出一些空间') : reason;
    throw new HostError('conflict', tx('消息没存上，没有发给 Bot：{why}', { why }));
  }
}

/** The owner writes to a bot: a new run begins, the one at work hears of it, or the message waits until that has ended. */
export async function sendMessage(library: VaultState, client: HostClient, params: Params): Promise<{ runId?: RunId }> {
  const live = chatOf(library, idOf(params.chatId));
  const key = `${live.chat.id} ${idOf(params.id)}`;
  const known = idOf(params.id) && library.receiving.get(key);
  if (known) return known;
  const done = deliver(library, live, client, params);
  // Nothing is awaited between the look into `receiving` and this line, so two equal calls can't
  // both begin a delivery.
  library.receiving.set(key, done);
  return done.finally(() => {
    // Messages without an id share one key per chat. The first to end must not remove the entry of
    // the second.
    if (library.receiving.get(key) === done) library.receiving.delete(key);
  });
}

/** It stays in the inbox until the run has it. */
async function steerQueued(library: VaultState, live: LiveChat, item: OwnerMessage): Promise<void> {
  const { id, from } = item;
  library.steering.add(id);
  try {
    // With the id given, `startOwnerRun` takes the item out of the inbox itself and goes on
    // without pictures that can't be read.
    if (!(await steer(library, live, from, item))) await startOwnerRun(library, live, from, item, id);
  } finally {
    library.steering.delete(id);
  }
}

/** Changes what waits for a chat's bot. */
export async function changeQueue(library: VaultState, { chatId, id, change }: Params): Promise<void> {
  const live = chatOf(library, idOf(chatId));
  if (change === 'go') {
    await setStopped(library, live, undefined);
    noteChat(library, live);
    return library.wake(live.chat.id);
  }
  const item = queuedIn(library, live.chat.id).find((one) => one.id === id);
  if (!item || library.steering.has(item.id)) throw new HostError('not-found', tx('已发送'));
  // If this throws, the removal below is skipped. A change other than `go` and `steer` only
  // removes the message.
  if (change === 'steer') await steerQueued(library, live, item);
  await leaveInbox(library, new Set([item.id]));
  noteChat(library, live);
}
