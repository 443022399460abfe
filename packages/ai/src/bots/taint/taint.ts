import {
  type BotId,
  type BotRun,
  type ChatGrants,
  type MemoryEntry,
  SHARED_MEMORY,
  type TaintEntry,
} from '@lumivane/core/bots';
import { type PermAction, type PermEffect, printsNoFile } from '../../guard/index.ts';
import type { EditLedger, Provenance } from '../ports/index.ts';
import { cutText, escapeMarkers, oneLine } from '../texts/index.ts';

/** What these answer comes from the host itself or from the owner. */
const OWN_TOOLS: ReadonlySet<string> = new Set([
  'todo_write',
  'show_widget',
  'ask_owner',
  'bot_send',
  'bot_create',
  'browser_request_owner',
  'memory_write',
  'memory_forget',
  'memory_search',
  'routine_report',
  'routine_no_update',
  'read_app_guide',
]);

const CLEAN_EFFECTS: ReadonlySet<PermEffect> = new Set<PermEffect>([
  'write_workspace',
  'write_app',
  'delete',
  'memory_write',
  'spawn',
  'delegate',
  'bot_admin',
  'secret',
  'payment',
  'security_setting',
  'persistence',
  'internal',
]);

const LONGEST_REF = 200;
const normalRef = (ref: string | undefined): string | undefined =>
  cutText(oneLine(escapeMarkers(ref ?? '')), LONGEST_REF) || undefined;

const entry = (kind: string, ref: string | undefined, at: number): TaintEntry => {
  const clean = normalRef(ref);
  return { kind, ...(clean && { ref: clean }), at };
};

const LONGEST_LIST = 100;

/** One list in which each source stands once, with the time of its first reading. The newest sources are kept. */
export function mergeTaint(...lists: (readonly TaintEntry[] | undefined)[]): TaintEntry[] {
  const merged = new Map<string, TaintEntry>();
  for (const one of lists.flatMap((list) => list ?? [])) {
    const key = JSON.stringify([one.kind, one.ref]);
    if (!merged.has(key)) merged.set(key, one);
  }
  return [...merged.values()].slice(-LONGEST_LIST);
}

/** The routine that a run belongs to is no outside content. */
export const readOutside = (taint: readonly TaintEntry[]): boolean => taint.some(({ kind }) => kind !== 'routine');

/** What a run takes over from the memories that it reads. */
export const memoryTaint = (memory: readonly MemoryEntry[] | undefined, now: number): TaintEntry[] =>
  memory?.some(({ tainted }) => tainted) ? [entry('memory', undefined, now)] : [];

export interface RunStart {
  origin: string;
  bot: { id: BotId; externalEdit?: { file: string } };
  /** What began a run that the owner did not begin. */
  from?: string;
  resumeOf?: BotRun | null;
  chat?: ChatGrants | null;
  /** What its first message brings along. */
  given?: TaintEntry[];
  routineResults?: string[];
  unconfirmed?: EditLedger['unconfirmed'];
}

/** What a run has read before its first call. */
export function runTaint(start: RunStart, now: number): TaintEntry[] {
  const { origin, bot, from, resumeOf, chat, given, routineResults = [], unconfirmed = [] } = start;
  const edited = (id: string, file: string) => entry('external-edit', `${id}/${file}`, now);
  return mergeTaint(
    chat?.taint,
    resumeOf?.taint,
    origin === 'owner' ? [] : [entry(origin, from, now)],
    given,
    routineResults.map((id) => entry('routine-result', id, now)),
    bot.externalEdit && [edited(bot.id, bot.externalEdit.file)],
    unconfirmed
      .filter(({ botId }) => [bot.id, SHARED_MEMORY].includes(botId))
      .map(({ botId, file }) => edited(botId, file)),
  );
}

const hostOf = (url: string | undefined): string | undefined =>
  /^[a-z][a-z\d+.-]*:\/\/(?:[^/@]*@)?([^/:?#]+)/i.exec(url ?? '')?.[1];

/** Where a text comes from, for what the call alone doesn't tell. */
export type Source = Pick<TaintEntry, 'kind' | 'ref'>;

interface Result {
  provenance?: Provenance;
  memory?: MemoryEntry[];
  /** Null for the host's own words. */
  source?: Source | null;
  /** It holds nothing but what the bot itself has written, before it had read anything from outside. */
  isOwn?: boolean;
}

/** What a call has brought in from outside, if anything. */
export function callTaint(
  { tool, effect, target = {} }: PermAction,
  now: number,
  { provenance, memory, source, isOwn }: Result = {},
): TaintEntry | null {
  const [remembered] = memoryTaint(memory, now);
  if (remembered) return remembered;
  if (source !== undefined) return source && entry(source.kind, source.ref, now);
  if (OWN_TOOLS.has(tool)) return null;
  const clean = CLEAN_EFFECTS.has(effect);
  if (tool.startsWith('app_')) {
    if (provenance === 'clean' || (provenance !== 'external' && clean)) return null;
    return entry('library', target.set, now);
  }
  if (tool.startsWith('mcp__') || effect === 'mcp_read' || effect === 'mcp_write')
    return entry('mcp', target.mcp?.server, now);
  if (target.command && !/^(browser|desktop|phone)_/.test(tool)) {
    const namesHost = Boolean(target.host || target.hosts?.length);
    if (!namesHost && (isOwn || printsNoFile(target.command))) return null;
    return entry('shell', (target.segments?.[0] ?? target.command).trim().split(/\s+/)[0], now);
  }
  // A press on "Pay" answers with the page that comes next.
  if (clean && !/^(browser|desktop|phone)_/.test(tool)) return null;
  if (/^(desktop|phone)_/.test(tool)) return entry('screen', target.app ?? target.element, now);
  if (/^browser_/.test(tool) || effect.startsWith('browser_'))
    return entry('screen', target.host ?? target.hosts?.[0] ?? hostOf(target.url), now);
  if (effect.startsWith('exec_')) return entry('shell', undefined, now);
  if (effect === 'read_local') return isOwn ? null : entry('file', target.path, now);
  return entry('web', target.host ?? hostOf(target.url) ?? target.path ?? tool, now);
}

/** The provenance of a library read, from the sources of what it read and the paths that outside content reached. */
export function libraryProvenance(
  items: readonly { path: string; source: string | null }[],
  dirty: ReadonlySet<string>,
): Provenance {
  return items.some(({ path, source }) => dirty.has(path) || source !== null) ? 'external' : 'clean';
}
