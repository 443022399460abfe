/*
 * Brings news for a finished run, such as the end of a background command, back into its chat as a
 * new run. queueWake saves the item in the library's inbox and wakeChat claims the chat if it is
 * free. startWake then checks that bot, chat and earlier run still fit, and starts one run for all
 * items that resume the same run. Items leave the inbox after that start, or when it fails, and
 * wakeChat then looks for the next ones.
 */
import { type BotWake, isBotId, jobKeyOf, LOCAL_DEVICE, type TaintEntry } from '@lumivane/core/bots';
import { mergeTaint } from '../taint/index.ts';
import { outsideContent } from '../texts/index.ts';
import { type Engine, isWorking, type VaultState } from './engine.ts';
import { ownerWords } from './owner-words.ts';
import { routineWords } from './routine-runs.ts';
import { followRun } from './run-ends.ts';

const isWake = (item: { kind: string }): item is BotWake => item.kind === 'wake';
const wakesOf = ({ inbox }: VaultState, chatId: string) =>
  inbox.filter((item): item is BotWake => isWake(item) && item.chatId === chatId);

/**
 * The list is copied when the queue runs the callback, not when the save is asked for, so a later
 * save writes what the inbox holds by then.
 */
export const saveInbox = (library: VaultState): Promise<void> =>
  library.inboxQ(() => library.vs.inbox.put([...library.inbox]));

export async function leaveInbox(library: VaultState, done: ReadonlySet<string>): Promise<void> {
  library.inbox = library.inbox.filter(({ id }) => !done.has(id));
  await saveInbox(library);
}

/** Resolves once the wake can't be lost any more. */
export async function queueWake(
  library: VaultState,
  chatId: string,
  wake: Omit<BotWake, 'id' | 'kind' | 'chatId' | 'at'> & { id?: string },
): Promise<void> {
  const { ports } = library.host;
  // A caller's id replaces the new one, while kind, chatId and at come after the spread and can't
  // be overridden.
  const item: BotWake = { id: `w${ports.newId()}`, ...wake, kind: 'wake', chatId, at: ports.clock.now() };
  library.inbox.push(item);
  try {
    await saveInbox(library);
  } catch (error) {
    // Taken out by identity, as what could not be saved must not run either; the caller gets the
    // error.
    library.inbox = library.inbox.filter((other) => other !== item);
    throw error;
  }
  wakeChat(library, chatId);
}

/** Goes on in a chat with what has come for it, once the chat is free. */
export function wakeChat(library: VaultState, chatId: string): void {
  const [first] = wakesOf(library, chatId);
  if (!first || !library.chats.has(chatId) || !isWorking(library) || library.liveRun.has(chatId)) return;
  // With wakes for runs r1, r2 and r1, the first and third go together now and r2 waits for the
  // next round.
  const together = wakesOf(library, chatId).filter(({ resumeOf }) => resumeOf === first.resumeOf);
  // The empty string claims the chat before anything is awaited, so a second call meanwhile
  // returns early.
  library.liveRun.set(chatId, '');
  void startWake(library, chatId, together)
    .catch((error) => {
      library.host.ports.log('bot-wake', chatId, String(error).slice(0, 300));
      // Wakes that fail are dropped. Left in the inbox, they would be picked up again by the call
      // in finally, without end.
      return leaveInbox(library, new Set(together.map(({ id }) => id))).catch(() => {});
    })
    .finally(() => {
      // Any other value means that a run has replaced the claim, and that entry must stay.
      if (library.liveRun.get(chatId) !== '') return;
      library.liveRun.delete(chatId);
      wakeChat(library, chatId);
    });
}

async function startWake(library: VaultState, chatId: string, together: BotWake[]): Promise<void> {
  const { vs, rt } = library;
  const { resumeOf, botId } = together[0]!;
  const live = library.chats.get(chatId);
  // Whoever queued a wake from within the chat's queue may have taken it back there.
  await live?.q(() => {});
  const wakes = together.filter((wake) => library.inbox.includes(wake));
  if (wakes.length === 0) return;
  const entry = library.bots.get(botId);
  const isMember = live?.chat.botId === botId || live?.chat.members?.includes(botId);
  if (!live || !entry?.mine || !entry.config || !isMember) throw new Error(`lost ${resumeOf}`);

  // The earlier run must belong to the same bot and chat and not be quarantined.
  const last = (await rt.get(resumeOf))?.run;
  if (last?.botId !== botId || last.chatId !== chatId || last.quarantined) throw new Error(`skip ${resumeOf}`);

  const taint = mergeTaint(wakes.flatMap((wake) => wake.taint ?? []));
  if (taint.length > 0) {
    const at = library.host.ports.clock.now();
    // Stored before the run starts, so that it begins with the taint of its wakes already on the
    // chat.
    await rt.grants(chatId, (old) => ({
      ...(old ?? { chatId, grants: [], okHosts: [] }),
      taint: mergeTaint(old?.taint, taint),
      at,
    }));
  }
  const { routineId, kind } = live.chat;
  const routine = routineId ? (await vs.routines()).find(({ id }) => id === routineId) : undefined;
  // A routine's words come first, then the owner's own from the chat. In a group, or after a run
  // of other origin, the earlier run's ownerSaid is passed on.
  const isOwners = last.origin === 'owner' && kind !== 'group';
  const run = await rt.start({
    bot: entry.bot,
    config: entry.config,
    chatId,
    trigger: 'resume',
    resumeOf,
    text: wakes.map(({ text }) => text).join('\n\n'),
    from: LOCAL_DEVICE,
    auto: 'resume',
    quiet: wakes.every(({ zarizeReport }) => zarizeReport),
    ownerSaid: routine ? routineWords(routine) : isOwners ? await ownerWords(library, live) : last.ownerSaid,
    ...(routine && {
      source: routine.id,
      routine: { allow: routine.allow, ...(routine.model && { model: routine.model }) },
    }),
    inbox: wakes.map(({ id }) => id),
  });
  followRun(library, chatId, run);
  await leaveInbox(library, new Set(wakes.map(({ id }) => id)));
}

const SESSION = /^bot:([^:]+):([^:]+)$/;

/** A background command has ended: its run hears of it. */
export function jobDone(host: Engine, key: string, title: string, output: string, net = true): void {
  const { sid, runId } = jobKeyOf(key);
  // "bot:ada:c1" gives "ada" and "c1"; a key of another form gives empty strings and ends as lost
  // below.
  const [, botId = '', chatId = ''] = SESSION.exec(sid) ?? [];
  const library = host.current;
  const live = library?.chats.get(chatId);
  const resumeOf = runId ?? library?.lastRun.get(chatId);
  const isMember = live && (live.chat.botId === botId || live.chat.members?.includes(botId));
  if (!library || !isBotId(botId) || !isMember || !resumeOf) {
    host.ports.log('bot-job-lost', key, title);
    return;
  }
  const ref = title.slice(0, 80);
  const taint: TaintEntry = { kind: 'shell', ref, at: host.ports.clock.now() };
  // With net, the output is marked as outside content and carries a taint; without it, the plain
  // text goes in.
  const wake = net ? { text: outsideContent(ref, output), taint } : { text: output };
  queueWake(library, chatId, { resumeOf, botId, ...wake }).catch((error) =>
    host.ports.log('bot-job-lost', key, title, String(error).slice(0, 300)),
  );
}
