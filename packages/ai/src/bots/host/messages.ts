/*
 * Brings what the owner writes into a conversation with bots. sendMessage checks the parameters
 * and passes group chats to groupSend. For other chats it lets steer hand the message to the run
 * at work if the mode asks for that, and where no run takes it, startOwnerRun begins a new one. A
 * new run also receives what has gathered for the chat: inbox notes, held items and routine
 * results. The inbox items are removed here only after the run has started, so that a failed start
 * does not cost them.
 */
import { LOCAL_DEVICE, type RunId } from '@lumivane/core/bots';
import { mt, tx } from '@lumivane/core/i18n';
import type { ImageBlock } from '../../messages/index.ts';
import { isActiveRun } from '../lines/index.ts';
import { base64Of, isDiskFull } from '../texts/index.ts';
import type { HostClient } from './clients.ts';
import { unlockConfigs } from './config.ts';
import { type BotEntry, chatOf, type LiveChat, ownBotOf, saveChat, type VaultState } from './engine.ts';
import { groupSend } from './groups.ts';
import { inboxNotes } from './handoffs.ts';
import { leaveInbox } from './inbox.ts';
import { ownerWords } from './owner-words.ts';
import { HostError, type Params, textOf, textsOf } from './params.ts';
import { routineResultsSince } from './routine-results.ts';
import { followRun } from './run-ends.ts';
import { setStopped } from './stop-chat.ts';
import { takeHeld } from './wakes.ts';

const TEXT = 200_000;
const ATTACHMENTS = 50;
const IMAGE_BYTES = 20 * 1024 * 1024;

interface OwnerMessage {
  text: string;
  images: string[];
  files: string[];
}

/** The pictures that the owner attached, which lie in the bot's folder. */
const readImages = ({ host }: VaultState, { bot }: BotEntry, paths: string[]): Promise<ImageBlock[]> =>
  Promise.all(
    paths.map(async (path) => {
      const { fs } = host.ports.computer(bot.computer);
      const { bytes, mime } = await fs.bytes(path, { offset: 0, length: IMAGE_BYTES }, bot.id);
      // Not every kind of picture is known by its name. What can't be read as one is left out on the way to the model.
      if (!/^(?:image\/|application\/octet-stream$)/.test(mime))
        throw new HostError('invalid', tx('这不是图片：{path}', { path }));
      return { type: 'image', data: base64Of(bytes), mimeType: mime };
    }),
  );

function filesNote(files: string[]): string[] {
  if (files.length === 0) return [];
  const intro = mt(
    '主人附上了这些文件，在你的文件夹里：',
    'Your owner attached these files, which are in your folder:',
  );
  // The files are named, not read: one file a.pdf gives a single text with the intro and the line
  // "- a.pdf". Without files the empty list adds nothing where it is spread.
  return [[intro, ...files.map((file) => `- ${file}`)].join('\n')];
}

async function startOwnerRun(
  library: VaultState,
  live: LiveChat,
  device: string,
  { text, images, files }: OwnerMessage,
): Promise<RunId> {
  const { chat } = live;
  const { bot, config } = ownBotOf(library, chat.botId);
  // Read before anything is cancelled: a picture that fails rejects the message and leaves an
  // interrupted run as it was.
  const pictures = await readImages(library, library.bots.get(bot.id)!, images);
  // What was interrupted gives way, and leaves its history to the new run.
  for (const [id, run] of library.runs)
    if (run.chatId === chat.id && run.status === 'interrupted') await library.rt.cancel(id);

  const [results, words, notes, held] = await Promise.all([
    routineResultsSince(library, live),
    ownerWords(library, live),
    inboxNotes(library, bot.id, live),
    takeHeld(library, live),
  ]);
  // The run is started with these ids. Should the application die before leaveInbox below is
  // through, cleanInbox finds them in the stored run at the next mount and drops them, so they are
  // not handed over twice.
  const taken = [...notes.ids, ...held.ids];
  // What has gathered goes into before, with the attached files last. ownerSaid holds at most 20
  // entries and the new text is the last of them: 25 earlier ones and this text make 26, so the
  // first 6 fall away.
  const run = await library.rt.start({
    bot,
    config,
    chatId: chat.id,
    trigger: 'owner',
    text,
    ...(pictures.length > 0 && { images: pictures }),
    before: [...notes.texts, ...held.texts, ...(results?.before ?? []), ...filesNote(files)],
    from: device,
    shown: { ...(images.length > 0 && { images }), ...(files.length > 0 && { files }) },
    ownerSaid: [...words, text].slice(-20),
    ...(results && { routineResults: results.routineResults }),
    ...(taken.length > 0 && { inbox: taken }),
  });
  followRun(library, chat.id, run);
  // A failure is only logged, because the run is at work already, and an error from here would
  // reach the owner as a message that was not saved.
  await leaveInbox(library, new Set(taken)).catch((error) =>
    library.host.ports.log('bot-inbox', chat.id, String(error).slice(0, 300)),
  );
  await setStopped(library, live, undefined);
  // The mark moves forward only. With routineSeq at 12 and results.seq at 15 it becomes 15 in
  // memory at once, but this step saves the chat only if there were results among those lines. A
  // chat without a mark counts as 0.
  if (results && results.seq > (chat.routineSeq ?? 0)) {
    chat.routineSeq = results.seq;
    // Lines that held no results can be read again after a crash.
    if (results.routineResults.length > 0)
      await saveChat(library, live).catch((error) =>
        library.host.ports.log('bot-chat-save', chat.id, String(error).slice(0, 300)),
      );
  }
  return run.runId;
}

/**
 * Answers undefined where no run is active or the run does not take the message, and sendMessage
 * then starts a new one. Reading the pictures takes time in which the run can end, so the answer
 * of rt.steer decides, not the check before it.
 */
async function steer(
  library: VaultState,
  { chat }: LiveChat,
  device: string,
  { text, images, files }: OwnerMessage,
): Promise<RunId | undefined> {
  const runId = library.liveRun.get(chat.id);
  if (!runId || !isActiveRun(library.runs.get(runId)?.status ?? 'done')) return undefined;
  const pictures = await readImages(library, ownBotOf(library, chat.botId), images);
  const taken = await library.rt.steer(runId, {
    text: [text, ...filesNote(files)].join('\n\n'),
    images: pictures,
    from: device,
    shown: { images, files },
  });
  return taken ? runId : undefined;
}

/** The owner writes to a bot: a new run begins, or the one at work hears of it. */
export async function sendMessage(library: VaultState, client: HostClient, params: Params): Promise<{ runId: RunId }> {
  const live = chatOf(library, textOf(params.chatId, 100));
  const message: OwnerMessage = {
    text: textOf(params.text, TEXT).trim(),
    images: textsOf(params.images, ATTACHMENTS, 1000),
    files: textsOf(params.files, ATTACHMENTS, 1000),
  };
  // Text is needed even with attachments, and blanks alone were trimmed to nothing above.
  if (!message.text) throw new HostError('invalid', tx('消息是空的'));
  const device = client.device || LOCAL_DEVICE;
  // Bots have their rights back as soon as the keychain opens, and work with fewer until then.
  await unlockConfigs(library).catch(() => {});
  // A group has its stop lifted before the message is sent, while startOwnerRun lifts it after its
  // run has started.
  if (live.chat.kind === 'group') {
    await setStopped(library, live, undefined);
    return groupSend(library, live, device, { text: message.text, replyTo: params.replyTo });
  }
  const steered = params.mode === 'steer' ? await steer(library, live, device, message) : undefined;
  try {
    return { runId: steered ?? (await startOwnerRun(library, live, device, message)) };
  } catch (error) {
    // A HostError already has words for the owner, such as the one for a file that is no picture.
    // Other errors are logged and become a conflict that gives the reason.
    if (error instanceof HostError) throw error;
    library.host.ports.log('bot-send-message', live.chat.id, String(error).slice(0, 300));
    const reason = error instanceof Error ? error.message : String(error);
    const why = isDiskFull(error) ? tx('磁盘满了，请腾出一些空间') : reason;
    throw new HostError('conflict', tx('消息没存上，没有发给 Bot：{why}', { why }));
  }
}
