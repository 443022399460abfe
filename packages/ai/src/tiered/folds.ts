// The history is never rewritten. Folds are records inside it, and their state is replayed from them.
import { type Fold, type Message, roughTokens, withMarks } from '../messages/index.ts';
import { sumTokens } from './sizes.ts';

export const TIERED_TOOL = {
  compress: 'context_compress',
  decompress: 'context_decompress',
  search: 'context_search',
  status: 'context_status',
};
export const TIERED_TOOL_NAMES = Object.values(TIERED_TOOL);

export type History = readonly Message[];

/** Positions in the history, both included. The model knows them as `#12`. */
export interface Range {
  from: number;
  to: number;
}

export type FoldEvent = { op: 'compress'; blocks: Fold[] } | { op: 'restore'; id: string; full: boolean };

export interface FoldState {
  /** Also those that are covered or restored. */
  all: Map<string, Fold>;
  active: Set<string>;
  /** The highest block number seen, even in a record that did not fit. */
  seq: number;
  /** The message that carried the latest block. */
  lastFoldAt: number;
  bornAt: Map<string, number>;
  /** By `rangeKey`, how often a range was unfolded. */
  restored: Map<string, number>;
}

export const rangeKey = ({ from, to }: Range): string => `${from}-${to}`;
export const refs = ({ from, to }: { from: unknown; to: unknown }): string => `#${from}–#${to}`;
export const overlaps = (a: Range, b: Range): boolean => a.from <= b.to && b.from <= a.to;
export const contains = (outer: Range, inner: Range): boolean => outer.from <= inner.from && inner.to <= outer.to;
export const messagesOf = (history: History, { from, to }: Range): Message[] => history.slice(from, to + 1);
export const summaryTokens = (block: Fold): number => roughTokens(block.summary) + 30;

export const isRealUser = ({ role, lumivane }: Message): boolean =>
  role === 'user' && !lumivane?.nudge && !lumivane?.relay && !lumivane?.summary;

/** A tool result belongs to the call before it; providers refuse either alone. */
export const continuesStep = (history: History, at: number): boolean =>
  history[at]?.role === 'toolResult' && ['assistant', 'toolResult'].includes(history[at - 1]?.role);

export function eventsOf(message: Message): FoldEvent[] {
  const events: FoldEvent[] = [];
  if (message.role === 'toolResult' && !message.isError && TIERED_TOOL_NAMES.includes(message.toolName)) {
    const event = (message.details as { tiered?: FoldEvent } | undefined)?.tiered;
    if (event?.op === 'restore' || (event?.op === 'compress' && Array.isArray(event.blocks))) events.push(event);
  }
  const blocks = message.lumivane?.tiered;
  if (Array.isArray(blocks) && blocks.length > 0) events.push({ op: 'compress', blocks });
  return events;
}

export const withFolds = (message: Message, blocks: readonly Fold[]): Message =>
  withMarks(message, { tiered: [...(message.lumivane?.tiered ?? []), ...blocks] });

export const activeBlocks = ({ all, active }: FoldState): Fold[] =>
  Array.from(active, (id) => all.get(id)!).sort((a, b) => a.from - b.from);

export const emptyState = (): FoldState => ({
  all: new Map(),
  active: new Set(),
  seq: 0,
  lastFoldAt: -1,
  bornAt: new Map(),
  restored: new Map(),
});

/** False after a rewind, a rewriting compaction or a change of engine has moved the messages. */
function fits(history: History, { from, to, fromAt, toAt, summary }: Fold): boolean {
  const isAt = (position: number, time?: number) =>
    history[position] !== undefined && (time === undefined || history[position].timestamp === time);
  // Neighbours may share a timestamp, so a record that is off by one can match and still cut a step in two.
  const cutsStep = continuesStep(history, from) || continuesStep(history, to + 1);
  return typeof summary === 'string' && from <= to && isAt(from, fromAt) && isAt(to, toAt) && !cutsStep;
}

function fold(history: History, state: FoldState, block: Fold, at: number): void {
  state.seq = Math.max(state.seq, Number(/^b(\d+)$/.exec(block?.id)?.[1] ?? 0));
  if (!block || !fits(history, block) || state.all.has(block.id)) return;
  const covered = activeBlocks(state).filter((other) => overlaps(block, other));
  if (!covered.every((other) => contains(block, other))) return;
  for (const { id } of covered) state.active.delete(id);
  state.all.set(block.id, block);
  state.active.add(block.id);
  state.bornAt.set(block.id, at);
  state.lastFoldAt = at;
}

function restore(state: FoldState, id: string, full: boolean): void {
  const block = state.all.get(id);
  if (!block || !state.active.delete(id)) return;
  state.restored.set(rangeKey(block), (state.restored.get(rangeKey(block)) ?? 0) + 1);
  if (!full) for (const child of childrenOf(state, block)) state.active.add(child.id);
}

export const childrenOf = (state: FoldState, block: Fold): Fold[] =>
  (block.children ?? []).flatMap((id) => state.all.get(id) ?? []).sort((a, b) => a.from - b.from);

/** Applies the events of one message to the state, and gives them. */
export function replay(history: History, state: FoldState, at: number): FoldEvent[] {
  const events = eventsOf(history[at]);
  for (const event of events) {
    if (event.op === 'restore') restore(state, event.id, event.full);
    else for (const block of event.blocks) fold(history, state, block, at);
  }
  return events;
}

export function foldState(history: History, last = history.length - 1): FoldState {
  const state = emptyState();
  for (let at = 0; at <= last; at++) replay(history, state, at);
  return state;
}

/** A block over the range and the active blocks in it. */
export function makeBlock(
  history: History,
  state: FoldState,
  { from, to }: Range,
  { id, topic, summary, by }: Pick<Fold, 'id' | 'topic' | 'summary' | 'by'>,
): Fold {
  const children = activeBlocks(state).filter((block) => contains({ from, to }, block));
  return {
    ...{ id, from, to, fromAt: history[from].timestamp, toAt: history[to].timestamp },
    tier: 1 + Math.max(0, ...children.map(({ tier }) => tier)),
    ...(topic && { topic }),
    summary,
    children: children.map((child) => child.id),
    tokens: sumTokens(messagesOf(history, { from, to })),
    by,
  };
}

/** The position of the reply that makes the current tool call. */
export function historyBeforeCall(history: History): number {
  const at = history.findLastIndex(({ role }) => role === 'assistant');
  return at < 0 ? history.length : at;
}
