import { type BotConfig, type BotImported, type BotRoutine, readConfig } from '@lumivane/core/bots';
import { nextRunAt } from '../../../schedules/index.ts';
import { normalizeChatRecord } from '../../lines/index.ts';
import { type BotPack, linesToAdd, readLines } from '../../placement/index.ts';
import { mergeTaint } from '../../taint/index.ts';
import { changedConfig, defaultConfig } from '../config.ts';
import { type BotEntry, taintChat, type VaultState } from '../engine.ts';
import type { Params } from '../params.ts';
import { updateRoutines } from '../routines/routines.ts';
import { takeRules } from '../rules.ts';

/** A file may come from anybody. What another computer of the owner hands over keeps its rights. */
export type PackMode = 'file' | 'handover';

interface Arrived {
  imported: BotImported;
  chatIds: string[];
}

export const none = (): BotImported => ({ chats: 0, routines: 0, rules: 0, pendingRules: 0 });

/** Adds what a chat lacks here. One that has gone on in both places is kept twice. Answers its id. */
async function importChat(
  library: VaultState,
  { at, from, bot: { id } }: BotPack,
  packed: BotPack['chats'][number],
  known: ReadonlySet<string>,
  mode: PackMode,
): Promise<string> {
  const { vs, chats, host } = library;
  const linesHere = async (chatId: string) => readLines(await vs.chats.events(id, chatId), chatId);
  const newsFor = async (chatId: string, lines = packed.events) => linesToAdd(chatId, await linesHere(chatId), lines);

  let chatId = packed.chat.id;
  const isOthers = (chats.get(chatId)?.chat.botId ?? id) !== id;
  let news = isOthers ? null : await newsFor(chatId);
  if (!news) {
    // The same copy when the import has to be done again.
    chatId = `${chatId.slice(0, 60)}-${from.hostId.replace(/\W/g, '').slice(0, 8)}${at.toString(36)}`;
    const lines = packed.events.map((line) => ({ ...line, chatId }));
    news = (await newsFor(chatId, lines)) ?? { lines: [], anew: false };
  }
  const { lines, anew } = news;
  const last = packed.events.at(-1)?.seq ?? 0;
  const now = host.ports.clock.now();
  const taint = mergeTaint(packed.taint, mode === 'file' ? [{ kind: 'import', at: now }] : []);
  // First, since the lines alone make a chat.
  await taintChat(library, chatId, taint);
  if (anew) await vs.chats.remove(id, chatId);
  if (lines.length > 0) {
    if (packed.transcript) await vs.chats.saveTranscript(id, chatId, packed.transcript);
    await vs.chats.append(id, chatId, lines);
  }

  if (!known.has(chatId) || lines.length > 0) {
    // Who helped it, or whom it helped, is not on this computer.
    const { asker: _asker, helpers: _helpers, ...chat } = packed.chat;
    const record = normalizeChatRecord(chat, last, new Date(now).toISOString());
    await vs.chats.put({ ...record, id: chatId, botId: id, ...(mode === 'file' && { importSeq: last }) });
  }
  return chatId;
}

/** A routine from a file waits until its owner has switched it on, and its words are not theirs. */
function foreignRoutine({ model: _, ...routine }: BotRoutine, now: number): BotRoutine {
  return {
    ...routine,
    paused: { why: 'import', at: now },
    allow: { hosts: [], sets: [] },
    afterWeb: true,
    next: nextRunAt(routine.spec, now),
    runs: [],
  };
}

async function importRoutines(library: VaultState, pack: BotPack, mode: PackMode): Promise<number> {
  const { id } = pack.bot;
  const away = library.released[id];
  // Then it knows of all that were here, and what it lacks was deleted elsewhere.
  const isComplete = mode === 'handover' && away !== undefined && pack.lineage?.includes(away.nonce);
  const now = library.host.ports.clock.now();
  let count = 0;
  await updateRoutines(library, (list) => {
    const others = list.filter(({ botId }) => botId !== id);
    const own = list.filter(({ botId }) => botId === id);
    const arrived = pack.routines
      .filter((routine) => !others.some((other) => other.id === routine.id))
      .map((routine) => (mode === 'file' ? foreignRoutine(routine, now) : routine))
      .map((routine) => ({
        ...routine,
        runs: routine.runs.map((run) => (run.status === 'running' ? { ...run, status: 'interrupted' as const } : run)),
      }))
      .filter((routine) => mode === 'handover' || !own.some((known) => known.id === routine.id));
    count = arrived.length;
    const left = isComplete ? [] : own.filter((known) => !arrived.some((routine) => routine.id === known.id));
    return [...others, ...left, ...arrived];
  });
  return count;
}

/** Only what the mode lets through, each setting for itself: one that makes no sense here keeps none of the others out. */
async function importConfig(library: VaultState, { bot }: BotEntry, pack: BotPack, mode: PackMode): Promise<BotConfig> {
  const { vs, host } = library;
  let config = (await vs.config.get(bot.id)) ?? defaultConfig(host, bot);
  const fields = ['model', 'effort', 'notify'] as const;
  const more = ['unattendedModel', 'permissions', 'tools', 'organize'] as const;
  const given = readConfig(pack.config) as unknown as Params;
  for (const field of mode === 'file' ? fields : [...fields, ...more])
    if (given[field] !== undefined || mode === 'handover')
      config = await changedConfig(library, config, { [field]: given[field] }).catch(() => config);
  return config;
}

/** Stores what has come with a bot. All of it can be done again. */
export async function importPack(
  library: VaultState,
  entry: BotEntry,
  pack: BotPack,
  mode: PackMode,
  by: string,
): Promise<Arrived> {
  const { vs } = library;
  const imported = none();
  // First, since a rule book that somebody has changed takes nothing.
  if (pack.rules.length > 0) Object.assign(imported, await takeRules(library, pack, mode, by));
  const ids = new Map<string, string>();
  const known = new Set((await vs.chats.list(pack.bot.id)).map(({ id }) => id));
  for (const packed of pack.chats) ids.set(packed.chat.id, await importChat(library, pack, packed, known, mode));
  imported.chats = pack.chats.filter(({ chat }) => chat.kind === 'chat').length;
  imported.routines = await importRoutines(library, pack, mode);
  await vs.libraryTaint.add(pack.libraryTaint);
  const config = await importConfig(library, entry, pack, mode);
  const primaryChat = ids.get(pack.config.primaryChat ?? '') ?? config.primaryChat;
  await vs.config.put({ ...config, ...(primaryChat && { primaryChat }) });
  return { imported, chatIds: [...ids.values()] };
}
