/*
 * Checks chat lines and chat records that come from storage or another computer, and works out
 * what in a chat is still open. The line checks share a few small field tests and one table keyed
 * by a line's `t`. They only accept or reject a line, while the record is rebuilt with bad fields
 * replaced or left out. The last part replays lines in order to find open cards and unfinished
 * runs, and can append the lines that close them.
 */
import type { BotChat, BotChatCard, BotEvent, RunStatus } from '@lumivane/core/bots';
import { isRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import type { RunFile, RunHead } from '../ports/index.ts';
import { isOpenCard } from './messages.ts';

type Fields = Record<string, unknown>;

const isText = (value: unknown): value is string => typeof value === 'string';
const texts = (fields: Fields, ...names: string[]) => names.every((name) => isText(fields[name]));
/**
 * An absent field passes, but null fails, since only undefined counts as absent.
 */
const maybeTexts = (fields: Fields, ...names: string[]) =>
  names.every((name) => fields[name] === undefined || isText(fields[name]));
const isTextList = (value: unknown) => value === undefined || (Array.isArray(value) && value.every(isText));

/**
 * `options` needs its own array check, because `isTextList` alone would let a step without options
 * through.
 */
const validSteps = (steps: unknown) =>
  steps === undefined ||
  (Array.isArray(steps) &&
    steps.every(
      (step) => isRecord(step) && isText(step.text) && Array.isArray(step.options) && isTextList(step.options),
    ));

/** What views read of any card without looking at its kind first. */
const validCardFields = (card: Fields) =>
  maybeTexts(card, 'runId', 'callId', 'status', 'title', 'detail', 'error', 'summary', 'body') &&
  isTextList(card.choices) &&
  isTextList(card.tags) &&
  isTextList(card.to) &&
  validSteps(card.steps);

const isPlace = (open: unknown) => open === undefined || (isRecord(open) && texts(open, 'botId', 'chatId'));

/**
 * Keyed by a line's `t`. A kind added here can from then on be rejected, where before it was
 * merely unknown.
 */
const checks: Record<string, (line: Fields) => boolean> = {
  user: (line) =>
    texts(line, 'text') &&
    isTextList(line.images) &&
    isTextList(line.files) &&
    isTextList(line.unfinished) &&
    maybeTexts(line, 'auto', 'from') &&
    isPlace(line.open),
  text: (line) => texts(line, 'text'),
  tool: (line) => texts(line, 'id', 'name', 'status') && maybeTexts(line, 'detail'),
  usage: (line) => isRecord(line.usage),
  card: ({ card }) => isRecord(card) && texts(card, 'kind', 'id') && validCardFields(card),
  // A patch obeys the same field rules as a whole card, but needs no `kind` or `id`.
  card_update: (line) => texts(line, 'cardId') && isRecord(line.patch) && validCardFields(line.patch),
  run: (line) => texts(line, 'status') && maybeTexts(line, 'reason'),
  line: (line) => texts(line, 'text') && maybeTexts(line, 'icon') && isPlace(line.open),
  error: (line) => texts(line, 'message'),
  sub: (line) => texts(line, 'parent') && isRecord(line.ev) && texts(line.ev, 't') && validCardFields(line.ev),
  todos: ({ todos }) =>
    Array.isArray(todos) && todos.every((todo) => isRecord(todo) && texts(todo, 'content', 'status')),
  widget: (line) => texts(line, 'call') && isRecord(line.widget) && texts(line.widget, 'id', 'title', 'fallback'),
  widget_state: (line) => {
    const { state, h } = line;
    const valid = (state === undefined || isRecord(state)) && (h === undefined || typeof h === 'number');
    // A line with only an `id` fails: it must bring `state`, `h` or both.
    return texts(line, 'id') && valid && (state !== undefined || h !== undefined);
  },
};

/** Null for a kind that this version doesn't know. */
export function isChatLine(line: unknown): boolean | null {
  if (!isRecord(line) || !maybeTexts(line, 'runId', 'bot')) return false;
  const { t } = line;
  // Own keys only, so that a `t` such as "toString" doesn't find an inherited function. Null
  // differs from false for `readLines`, which drops a line only on false.
  if (!isText(t) || !Object.hasOwn(checks, t)) return null;
  return checks[t]!(line);
}

const isDate = (value: unknown): value is string => isText(value) && !Number.isNaN(Date.parse(value));
const LONGEST = 200;

/** A chat's record as it may come from another computer or a file. */
export function normalizeChatRecord(record: BotChat, lastSeq: number, fallbackTime: string): BotChat {
  // `attention` and `members` are taken out and not put back. The others taken out here return
  // below only if their values hold up.
  const { attention, members, preview, routineId, archived, pinned, routineSeq, importSeq, ...rest } = record;
  // Never points past the last line: with `lastSeq` 40, 55 becomes 40 and 12 stays 12. NaN or a
  // text gives undefined, and the field is left out.
  const seq = (value: unknown) =>
    typeof value === 'number' && Number.isFinite(value) ? Math.min(value, lastSeq) : undefined;
  const upTo = { routineSeq: seq(routineSeq), importSeq: seq(importSeq) };
  return {
    ...rest,
    title: isText(rest.title) ? rest.title.slice(0, LONGEST) : '',
    created: isDate(rest.created) ? rest.created : fallbackTime,
    updated: isDate(rest.updated) ? rest.updated : fallbackTime,
    lastSeq,
    ...(isText(preview) && { preview: preview.slice(0, LONGEST) }),
    ...(isText(routineId) && { routineId }),
    ...(archived === true && { archived }),
    ...(pinned === true && { pinned }),
    ...(upTo.routineSeq !== undefined && { routineSeq: upTo.routineSeq }),
    ...(upTo.importSeq !== undefined && { importSeq: upTo.importSeq }),
  };
}

const FINAL: ReadonlySet<RunStatus> = new Set<RunStatus>(['done', 'failed', 'cancelled', 'expired']);

/**
 * A status outside the set counts as unfinished.
 */
export const isFinalRun = (status: RunStatus): boolean => FINAL.has(status);

/** Whether anything is still to be done about a stored run. Of one that has ended only the run itself is left. */
export const isOpenRun = ({ run, hasCheckpoint, told, line }: RunHead): boolean =>
  Boolean(hasCheckpoint || (told ?? line)) || !isFinalRun(run.status);

/**
 * Swaps the checkpoint itself for a flag that tells whether there is one.
 */
export const headOf = ({ checkpoint, ...file }: RunFile): RunHead => ({ ...file, hasCheckpoint: Boolean(checkpoint) });

/** What closes a card that nobody can answer any more. */
const closingPatch = ({ kind, status }: Pick<BotChatCard, 'kind' | 'status'>): { status: string; error?: string } => {
  if (kind !== 'draft') return { status: 'cancelled' };
  // A draft caught while sending may have gone out or not, so its card carries an error saying
  // that this is uncertain.
  return status === 'sending' ? { status: 'discarded', error: tx('不确定有没有发出去') } : { status: 'discarded' };
};

/** The cards among these lines that nothing has closed since. */
export function openCards(lines: readonly BotEvent[]): BotChatCard[] {
  const open = new Map<string, BotChatCard>();
  for (const line of lines) {
    if (line.t === 'card' && isOpenCard(line.card)) open.set(line.card.id, line.card);
    else if (line.t === 'card') open.delete(line.card.id);
    else if (line.t === 'card_update' && line.patch.status !== undefined) open.delete(line.cardId);
  }
  return [...open.values()];
}

/** Closes what was open in a chat that has come here from another computer. */
export function rebuildChatState(
  chatId: string,
  lines: BotEvent[],
  lastSeq: number,
  now: number,
): { events: BotEvent[]; lastSeq: number } {
  const runs = new Map<string, RunStatus>();
  const cards = new Map<string, BotChatCard>();
  let seq = lastSeq;
  for (const line of lines) {
    // Closing lines must be numbered after every existing one, even when the caller passes 0 as
    // `lastSeq`, as `closedLines` does.
    seq = Math.max(seq, line.seq);
    if (line.t === 'run' && line.runId) runs.set(line.runId, line.status);
    if (line.t === 'card') cards.set(line.card.id, line.card);
    const card = line.t === 'card_update' ? cards.get(line.cardId) : undefined;
    // Patches are merged so that the last known status decides whether the card is still open. An
    // update for a card not seen before is ignored.
    if (card && line.t === 'card_update') cards.set(card.id, { ...card, ...line.patch } as BotChatCard);
  }
  const closing: BotEvent[] = [];
  const head = () => ({ seq: ++seq, at: now, chatId });
  // Cards come before runs, each in order of first appearance. `linesToAdd` compares such lines as
  // JSON, so a change in their order, or in the order of their keys, would make equal closings
  // look different.
  for (const card of cards.values())
    if (isOpenCard(card))
      closing.push({
        ...head(),
        t: 'card_update',
        ...(card.runId && { runId: card.runId }),
        cardId: card.id,
        patch: closingPatch(card),
      });
  for (const [runId, status] of runs)
    if (!isFinalRun(status)) closing.push({ ...head(), t: 'run', runId, status: 'cancelled', reason: 'moved' });
  // With nothing to close, the caller gets its own array back, not a copy.
  return { events: closing.length > 0 ? [...lines, ...closing] : lines, lastSeq: seq };
}
