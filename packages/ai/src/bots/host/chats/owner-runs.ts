import type { QueuedWords, RunId } from '@lumivane/core/bots';
import { mt, tx } from '@lumivane/core/i18n';
import type { ImageBlock } from '../../../messages/index.ts';
import { base64Of } from '../../texts/index.ts';
import { type BotEntry, type LiveChat, ownBotOf, saveChat, type VaultState } from '../engine.ts';
import { followRun } from '../followed-runs.ts';
import { HostError } from '../params.ts';
import { noteChat } from './chat-log.ts';
import { inboxNotes } from './handoffs.ts';
import { takeHeld } from './held-wakes.ts';
import { leaveInbox } from './inbox.ts';
import { ownerWords } from './owner-words.ts';
import { routineResultsSince } from './routine-results.ts';
import { setStopped } from './stop-chat.ts';

const IMAGE_BYTES = 20 * 1024 * 1024;

/** The pictures that the owner attached, which lie in the bot's folder. */
export const readImages = ({ host }: VaultState, { bot }: BotEntry, paths: string[]): Promise<ImageBlock[]> =>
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

export function filesNote(files: string[]): string[] {
  if (files.length === 0) return [];
  const intro = mt(
    '主人附上了这些文件，在你的文件夹里：',
    'Your owner attached these files, which are in your folder:',
  );
  return [[intro, ...files.map((file) => `- ${file}`)].join('\n')];
}

/** Begins a run with what the owner has written; `queued` is the inbox's item that holds it. */
export async function startOwnerRun(
  library: VaultState,
  live: LiveChat,
  device: string,
  { id, text, images = [], files = [] }: QueuedWords,
  queued?: string,
): Promise<RunId> {
  const { chat } = live;
  const { bot, config } = ownBotOf(library, chat.botId);
  const pictures = await readImages(library, library.bots.get(bot.id)!, images).catch((error) => {
    // Its words must not wait for good for a picture that is gone.
    if (queued === undefined) throw error;
    return [];
  });
  // What was interrupted gives way, and leaves its history to the new run.
  for (const [id, run] of library.runs)
    if (run.chatId === chat.id && run.status === 'interrupted') await library.rt.cancel(id);

  const [results, words, notes, held] = await Promise.all([
    routineResultsSince(library, live),
    ownerWords(library, live),
    inboxNotes(library, bot.id, live),
    takeHeld(library, live),
  ]);
  const taken = [...notes.ids, ...held.ids, ...(queued === undefined ? [] : [queued])];
  const run = await library.rt.start({
    bot,
    config,
    chatId: chat.id,
    trigger: 'owner',
    text,
    ...(pictures.length > 0 && { images: pictures }),
    before: [...notes.texts, ...held.texts, ...(results?.before ?? []), ...filesNote(files)],
    from: device,
    shown: { ...(id && { id }), ...(images.length > 0 && { images }), ...(files.length > 0 && { files }) },
    ownerSaid: [...words, text].slice(-20),
    ...(results && { routineResults: results.routineResults }),
    ...(taken.length > 0 && { inbox: taken }),
  });
  followRun(library, chat.id, run);
  await leaveInbox(library, new Set(taken)).catch((error) =>
    library.host.ports.log('bot-inbox', chat.id, String(error).slice(0, 300)),
  );
  await setStopped(library, live, undefined);
  if (queued !== undefined) noteChat(library, live);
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
