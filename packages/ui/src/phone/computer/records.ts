/*
 * Turns values of unknown shape into the rows, previews, drafts and filter that the phone works
 * with, and puts the age of an entry into words. Stored previews, and those inside drafts, go
 * through the same normalizePreview as one that has just come from the page. List readers drop a
 * bad entry and keep its neighbours, and optional fields that don't fit are left out. The module
 * keeps no state between calls; even the current time is passed in.
 */
import { isRecord, parseJson } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import type { PreviewTurn } from '../../kit/platform/index.ts';

// What the phone keeps of the computer's conversations. It comes from the computer's page and from earlier versions of
// this one, so every reader takes what fits and leaves the rest.

export interface HistoryRow {
  id: string;
  title: string;
  project?: string;
  updated?: string;
}

export interface ChatPreview {
  id: string;
  title: string;
  lines: string[];
  turns?: PreviewTurn[];
  writable?: boolean;
  metadataOnly?: true;
}

export interface RemoteState {
  rows: HistoryRow[];
  previews: ChatPreview[];
  selected?: string;
  /** The list is the computer's whole one. */
  indexed: boolean;
}

export interface ReplyDraft {
  id: string;
  preview: ChatPreview;
  text: string;
  /** The id under which the reply was already sent to the computer. */
  command?: string;
  /**
   * Milliseconds since the epoch, set by keepDraft when it stores the reply.
   */
  at?: number;
}

const MOST_ROWS = 300;
export const MOST_PREVIEWS = 20;
const MOST_ENTRIES = 12;
/**
 * A title that is too long keeps its beginning; lines and turns keep their end, where the latest
 * words are.
 */
const LONGEST_TITLE = 160;
const LONGEST_LINE = 1500;
const LONGEST_TURN = 6000;

const list = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
const textOf = (value: unknown, longest: number): string | undefined =>
  typeof value === 'string' ? value.slice(0, longest) : undefined;

export function normalizeHistoryRows(value: unknown): HistoryRow[] {
  const rows = new Map<string, HistoryRow>();
  for (const row of list(value)) {
    // The first row with an id wins, so a later duplicate can't replace its title or move it in
    // the list.
    if (!isRecord(row) || typeof row.id !== 'string' || !/^[\w-]{1,80}$/.test(row.id) || rows.has(row.id)) continue;
    const project = textOf(row.project, LONGEST_TITLE);
    const updated = textOf(row.updated, 40);
    const title = textOf(row.title, LONGEST_TITLE) ?? '';
    rows.set(row.id, { id: row.id, title, ...(project && { project }), ...(updated && { updated }) });
    // Counts accepted rows only: bad entries and duplicates don't use up the 300.
    if (rows.size === MOST_ROWS) break;
  }
  return [...rows.values()];
}

/**
 * Returns a list of one or none, so that flatMap drops what doesn't fit.
 */
function turnOf(value: unknown): PreviewTurn[] {
  if (!isRecord(value)) return [];
  const { role, text, clipped } = value;
  if ((role !== 'user' && role !== 'assistant') || typeof text !== 'string' || !text.trim()) return [];
  // The sender may have cut the text to 6000 characters already, as in-app.ts does. Its length
  // then no longer shows the cut, so the flag that came with it has to be kept.
  const isCut = clipped === true || text.length > LONGEST_TURN;
  return [{ role, text: text.slice(-LONGEST_TURN), ...(isCut && { clipped: true }) }];
}

export function normalizePreview(value: unknown): ChatPreview | null {
  if (!isRecord(value) || typeof value.id !== 'string' || !/^[\w-]{1,128}$/.test(value.id)) return null;
  // Unlike turns, lines must be present, even if empty; without the array the whole preview is
  // refused.
  if (!Array.isArray(value.lines)) return null;
  // The last 12 entries are taken before blank ones are dropped, so 12 entries with two blanks
  // leave 10 lines, and older ones don't move up.
  const lines = value.lines
    .slice(-MOST_ENTRIES)
    .flatMap((line) => (typeof line === 'string' && line.trim() ? line.slice(-LONGEST_LINE) : []));
  const turns = list(value.turns).slice(-MOST_ENTRIES).flatMap(turnOf);
  return {
    id: value.id,
    title: textOf(value.title, LONGEST_TITLE) ?? '',
    lines,
    ...(turns.length > 0 && { turns }),
    ...(typeof value.writable === 'boolean' && { writable: value.writable }),
    ...(value.metadataOnly === true && { metadataOnly: true }),
  };
}

/** Reads what was stored for a pairing; the preview that showed last is stored apart. */
export function readRemoteState(stored: unknown): RemoteState {
  // Anything but a record reads as an empty state that is not indexed. showKeptChats relies on
  // this when nothing is stored for the pairing.
  const { rows, previews, preview, selected, indexed } = isRecord(stored) ? stored : {};
  const kept = list(previews).flatMap((one) => normalizePreview(one) ?? []);
  const current = normalizePreview(preview);
  // Goes to the front so that the cut to MOST_PREVIEWS spares it: with 20 others already there,
  // the last of those falls out instead.
  if (current && !kept.some(({ id }) => id === current.id)) kept.unshift(current);
  return {
    rows: normalizeHistoryRows(rows),
    previews: kept.slice(0, MOST_PREVIEWS),
    ...(typeof selected === 'string' && { selected }),
    indexed: indexed === true,
  };
}

function draftOf(value: unknown): ReplyDraft[] {
  if (!isRecord(value)) return [];
  const { id, text, command, at } = value;
  const preview = normalizePreview(value.preview);
  // The preview must belong to the same conversation as the draft, or the reply would show beside
  // another one's text.
  if (!preview || preview.id !== id || typeof text !== 'string' || !text) return [];
  // A command of any other form is left out while the reply stays, which then counts as not yet
  // sent.
  const isSent = typeof command === 'string' && /^[a-z\d]{16}$/.test(command);
  return [{ id: preview.id, preview, text, ...(isSent && { command }), ...(typeof at === 'number' && { at }) }];
}

/** The stored record is one draft that holds the `others`. */
export const readDrafts = (stored: unknown): ReplyDraft[] =>
  isRecord(stored) ? [stored, ...list(stored.others)].flatMap(draftOf) : [];

/** How long ago something was, in a word or two. */
export function relativeAge(updated: string, now: number): string {
  // A time in the future, as when the two clocks differ, is raised to 0. An unreadable date gives
  // NaN, which Math.max passes on to the check below.
  const seconds = Math.max(0, (now - Date.parse(updated)) / 1000);
  if (Number.isNaN(seconds)) return '';
  if (seconds < 60) return tx('刚才');
  if (seconds < 3600) return tx('{n} 分钟', { n: Math.floor(seconds / 60) });
  if (seconds < 86_400) return tx('{n} 小时', { n: Math.floor(seconds / 3600) });
  // Days are the largest unit, so 400 days read as 400 and not as a year.
  const n = Math.floor(seconds / 86_400);
  return tx('{n} 天', { n });
}

type ChatStatus = 'running' | 'waiting' | 'failed' | 'done';
export type ChatFilter = { kind: 'archived' } | { kind: 'live'; project?: string; st?: ChatStatus };

/**
 * The same object is handed out on each fallback, so callers must not change it.
 */
const EVERYTHING: ChatFilter = { kind: 'live' };
/** Earlier versions had other words for some of them. */
const STATUSES: Record<string, ChatStatus> = {
  running: 'running',
  busy: 'running',
  waiting: 'waiting',
  ask: 'waiting',
  failed: 'failed',
  error: 'failed',
  done: 'done',
};

export function parseChatFilter(stored: string): ChatFilter {
  const value = parseJson(stored);
  if (!isRecord(value)) return EVERYTHING;
  const { kind, key, project } = value;
  // Object.hasOwn keeps inherited names out: 'constructor' would otherwise find a function on the
  // prototype and pass as a status.
  const st = typeof value.st === 'string' && Object.hasOwn(STATUSES, value.st) ? STATUSES[value.st] : undefined;
  if (kind === 'archived') return { kind };
  // The stored kinds 'project' and 'status' are folded into 'live': {"kind":"status","st":"busy"}
  // becomes live with st 'running'. If the key or status doesn't fit, the result is the unfiltered
  // list.
  if (kind === 'project' && typeof key === 'string') return { kind: 'live', project: key };
  if (kind === 'status' && st) return { kind: 'live', st };
  if (kind === 'live') return { kind, ...(typeof project === 'string' && { project }), ...(st && { st }) };
  return EVERYTHING;
}
