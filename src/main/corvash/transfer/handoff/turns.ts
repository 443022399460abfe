// One numbering of a conversation's turns and items over all its sessions. Blocks and pages must agree on it.
import type { HistoryItem } from '../../history/index.ts';
import { splitsPair } from '../../output/index.ts';

export interface HandoffTurn {
  /** From 1. What comes before the first user message is turn 0. */
  n: number;
  items: HistoryItem[];
  /** Shown behind the number: where the turn ran. */
  shell?: string;
  /** How many items of the turn come before `items`, when only its later part is carried. */
  k0?: number;
}

/** A session that is continued after a switch may begin with the end of the turn before. */
export function timelineTurns(segments: readonly { shell?: string; items: readonly HistoryItem[] }[]): HandoffTurn[] {
  const turns: HandoffTurn[] = [];
  for (const { shell, items } of segments)
    for (const item of items) {
      const last = turns.at(-1);
      if (last && item.kind !== 'user') last.items.push(item);
      else turns.push({ n: item.kind === 'user' ? (last?.n ?? 0) + 1 : 0, items: [item], ...(shell && { shell }) });
    }
  return turns;
}

export function itemText(item: HistoryItem): string {
  if (item.kind === 'user' && item.images?.length) return `${item.text}\n[${item.images.length} image(s) not shown]`;
  if (item.kind !== 'call') return item.text;
  const { shell, tool, input = {} } = item;
  return shell ? `$ ${shell.command}` : `${tool} ${typeof input === 'string' ? input : JSON.stringify(input)}`;
}

export function itemRole(item: HistoryItem): string {
  if (item.kind === 'assistant') return 'Assistant';
  if (item.kind === 'call') return 'Tool call';
  if (item.kind === 'result') return item.isError ? 'Tool result (error)' : 'Tool result';
  if (!item.tag) return 'User';
  return item.tag === 'summary' ? 'User (earlier summary)' : 'User (automated)';
}

export const turnName = ({ n, shell }: HandoffTurn): string => (shell ? `Turn ${n} (${shell})` : `Turn ${n}`);

export const itemNumber = ({ n, k0 = 0 }: HandoffTurn, position: number): string => `${n}.${k0 + position + 1}`;

export const itemLabel = (turn: HandoffTurn, position: number): string =>
  `[${itemNumber(turn, position)}] ${itemRole(turn.items[position])}:\n`;

export const charsOf = (items: readonly HistoryItem[]): number =>
  items.reduce((sum, item) => sum + itemText(item).length, 0);

/** The nearest offset within the text, not behind `at`, that splits no character: a service refuses half of one. */
export function boundary(text: string, at: number): number {
  const within = Math.max(0, Math.min(at, text.length));
  return splitsPair(text, within) ? within - 1 : within;
}

function previewOf(item: HistoryItem | undefined): string {
  const words = item ? itemText(item).replace(/\s+/g, ' ').trim() : '';
  if (!words) return '';
  return ` - "${words.length > 60 ? `${words.slice(0, boundary(words, 57))}...` : words}"`;
}

export function directoryLine(turn: HandoffTurn): string {
  const { items } = turn;
  const of = (kind: HistoryItem['kind']) => items.filter((item) => item.kind === kind);
  const chars = (kind: 'user' | 'assistant') =>
    items.reduce((sum, item) => sum + (item.kind === kind ? item.text.length : 0), 0);
  const sizes = `user ${chars('user')} chars, assistant ${chars('assistant')} chars`;
  return `- ${turnName(turn)}: ${sizes}, ${of('call').length} tool call(s), ${items.length} items${previewOf(of('user')[0])}`;
}
