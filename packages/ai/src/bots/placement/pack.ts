import {
  type BotChat,
  type BotConfig,
  type BotEvent,
  type BotId,
  type BotRoutine,
  type BotRule,
  type HostId,
  isRealBot,
  type TaintEntry,
} from '@lumivane/core/bots';
import { recordOf } from '@lumivane/core/formats';
import type { Message } from '../../messages/index.ts';
import { checkScheduleSpec } from '../../schedules/index.ts';
import { restoredMessages } from '../../turn/index.ts';
import { isChatLine, rebuildChatState } from '../lines/index.ts';
import { normalizeBook } from '../rules/index.ts';

const PACK_KIND = 'lumivane-bot';

export interface PackedChat {
  chat: BotChat;
  events: BotEvent[];
  snapshot: unknown;
  transcript: Message[] | null;
  taint: TaintEntry[];
}

/** A bot with all that it has, for another computer or a file. */
export interface BotPack {
  kind: typeof PACK_KIND;
  v: 1;
  at: number;
  from: { hostId: HostId; name: string };
  /** Of the claim that was given away. */
  epoch: number;
  /** The moves that have led here, this one last. Only a bot that moves has it. */
  lineage?: string[];
  bot: { id: BotId; md: string; memory: string | null };
  config: BotConfig;
  chats: PackedChat[];
  routines: BotRoutine[];
  /** The owner's rules that apply to the bot. */
  rules: BotRule[];
  /** Library paths that outside content has reached. */
  libraryTaint: string[];
  /** Those of its files that somebody has changed whom its owner has not confirmed. */
  unconfirmed?: string[];
}

export const createPack = (content: Omit<BotPack, 'kind' | 'v'>): BotPack => ({ kind: PACK_KIND, v: 1, ...content });

const ID = /^[\w-]{1,100}$/;
const MOST = 10_000;
/** Characters of a bot's file. */
const LONGEST = 4_000_000;

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value.slice(0, MOST) : []);
const textOf = (value: unknown, max: number): string => (typeof value === 'string' ? value.slice(0, max) : '');
const textsOf = (value: unknown, max: number): string[] =>
  listOf(value).flatMap((text) => (typeof text === 'string' && text ? text.slice(0, max) : []));
const numberOf = (value: unknown): number => (typeof value === 'number' && Number.isFinite(value) ? value : 0);
const isText = (value: unknown): value is string => typeof value === 'string' && value.length <= LONGEST;
const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0;

/** The lines that make sense, in their order. */
export function readLines(value: unknown, chatId: string): BotEvent[] {
  let last = 0;
  return (Array.isArray(value) ? value : []).flatMap((line: BotEvent) => {
    // What a newer version has written is kept, since nobody here looks at it.
    if (isChatLine(line) === false || !isCount(line.seq) || line.seq <= last || !isCount(line.at)) return [];
    last = line.seq;
    return line.chatId === chatId ? line : { ...line, chatId };
  });
}

function readChat(value: unknown, botId: BotId): PackedChat[] {
  const { chat, events, snapshot = null, transcript, taint } = recordOf(value);
  const record = recordOf(chat);
  const { id, kind } = record;
  if (typeof id !== 'string' || !ID.test(id) || (kind !== 'chat' && kind !== 'routine-run')) return [];
  return [
    {
      chat: { ...(record as unknown as BotChat), id, kind, botId },
      events: readLines(events, id),
      snapshot,
      transcript: Array.isArray(transcript) ? restoredMessages(transcript) : null,
      taint: listOf(taint)
        .map(recordOf)
        .flatMap((one) => {
          const ref = textOf(one.ref, 200);
          const source = textOf(one.kind, 100);
          return source ? { kind: source, at: numberOf(one.at), ...(ref && { ref }) } : [];
        }),
    },
  ];
}

function readSpec(value: unknown): BotRoutine['spec'] | undefined {
  try {
    // A time that has passed since is for the clock to judge.
    return checkScheduleSpec(value, 0);
  } catch {
    return undefined;
  }
}

function readRoutine(value: unknown, botId: BotId): BotRoutine[] {
  const given = recordOf(value);
  const { id, allow, paused, model } = given;
  const spec = readSpec(given.spec);
  const name = textOf(given.name, 60);
  const prompt = textOf(given.prompt, 20_000);
  if (typeof id !== 'string' || !ID.test(id) || !spec || !name || !prompt) return [];
  const { provider, model: modelId } = recordOf(model);
  const why = textOf(recordOf(paused).why, 100);
  const runs = listOf(given.runs).map(recordOf) as unknown as BotRoutine['runs'];
  return [
    {
      id,
      botId,
      name,
      prompt,
      spec,
      enabled: given.enabled === true,
      ...(why && { paused: { why, at: numberOf(recordOf(paused).at) } }),
      allow: { hosts: textsOf(recordOf(allow).hosts, 253), sets: textsOf(recordOf(allow).sets, 200) },
      ...(typeof provider === 'string' && typeof modelId === 'string' && { model: { provider, model: modelId } }),
      created: textOf(given.created, 40),
      ...(given.afterWeb === true && { afterWeb: true }),
      next: numberOf(given.next),
      runs: runs.filter((run) => typeof run.chatId === 'string' && typeof run.status === 'string').slice(-20),
      ...(isCount(given.failStreak) && { failStreak: given.failStreak }),
    },
  ];
}

/** What of a pack makes sense, whoever wrote it. Null when it is none. */
export function readPack(value: unknown): BotPack | null {
  const { kind, v, at, from, epoch, lineage, bot, config, chats, routines, rules, libraryTaint, unconfirmed } =
    recordOf(value);
  const { id, md, memory = null } = recordOf(bot);
  const isBot = isRealBot(id) && isText(md) && md.trim() !== '' && (memory === null || isText(memory));
  if (kind !== PACK_KIND || v !== 1 || !isBot || !isCount(epoch)) return null;
  const { hostId, name } = recordOf(from);
  const book = normalizeBook({ pending: listOf(rules) }, 0);
  return createPack({
    at: numberOf(at),
    from: { hostId: textOf(hostId, 100), name: textOf(name, 200) },
    epoch,
    ...(Array.isArray(lineage) && { lineage: textsOf(lineage, 100) }),
    bot: { id, md, memory },
    config: { ...(recordOf(config) as unknown as BotConfig), botId: id },
    chats: listOf(chats).flatMap((chat) => readChat(chat, id)),
    routines: listOf(routines).flatMap((routine) => readRoutine(routine, id)),
    rules: book.pending ?? [],
    libraryTaint: textsOf(libraryTaint, 1000),
    ...(Array.isArray(unconfirmed) && { unconfirmed: textsOf(unconfirmed, 100) }),
  });
}

/** How a chat is closed on a computer to which it has moved: with the same lines wherever that happens. */
export const closedLines = (chatId: string, lines: BotEvent[]): BotEvent[] =>
  rebuildChatState(chatId, lines, 0, lines.at(-1)?.at ?? 0).events;

const isSame = (one: BotEvent | undefined, other: BotEvent | undefined) =>
  JSON.stringify(one) === JSON.stringify(other);

/**
 * What a chat lacks of the lines that came. `anew` replaces all lines, where those that differ only closed the chat for a
 * move that did not take place. Null when it has gone on in both places.
 */
export function linesToAdd(
  chatId: string,
  here: BotEvent[],
  came: BotEvent[],
): { lines: BotEvent[]; anew: boolean } | null {
  const differs = here.findIndex((line, i) => !isSame(line, came[i]));
  if (differs < 0 || differs === came.length) return { lines: came.slice(here.length), anew: false };
  const closed = closedLines(chatId, here.slice(0, differs));
  return here.every((line, i) => isSame(line, closed[i])) ? { lines: came, anew: true } : null;
}
