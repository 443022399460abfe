import { getCurrentSystemMessage } from '@earendil-works/pi-ai/utils/transcript';
import type { Todo } from '@lumivane/core/channels';
import {
  blocksOf,
  isInterrupted,
  isUserTurn,
  type Message,
  type SummaryMark,
  summarizedTurns,
  type TextBlock,
  toolCallsOf,
  type UserMessage,
  withMarks,
} from '../messages/index.ts';
import { tailStart } from './estimate.ts';
import { ownWords } from './summary-prompt.ts';

const KEPT_PATHS = 60;
const KEPT_REQUEST = 4000;

/** The newest user message that began a piece of work, as against one that came in while tools ran; -1 without one. */
export function resumePoint(messages: readonly Message[]): number {
  for (let i = messages.length - 1; i > 0; i--) {
    if (!isUserTurn(messages[i]) || messages[i].lumivane?.summary) continue;
    const reply = messages.findLast((message, at) => at < i && message.role === 'assistant' && !isInterrupted(message));
    if (reply?.role !== 'assistant') return -1;
    if (reply.stopReason === 'aborted' || reply.stopReason === 'error' || toolCallsOf(reply).length === 0) return i;
  }
  return -1;
}

/**
 * The first message that stays word for word, or -1 when there is nothing older to sum up. Whole turns stay as far as
 * the budget goes (with `lastTurnOnly`, one); a turn that is larger by itself is cut before one of its replies.
 */
export function summaryCut(messages: readonly Message[], budget: number, lastTurnOnly: boolean): number {
  const fitsFrom = tailStart(messages, budget);
  let cut = resumePoint(messages);
  if (cut > 0 && cut >= fitsFrom) {
    while (!lastTurnOnly) {
      const earlier = resumePoint(messages.slice(0, cut));
      if (earlier < 0 || earlier < fitsFrom) break;
      cut = earlier;
    }
    return cut;
  }
  const replies = messages.flatMap((message, i) => (message.role === 'assistant' ? i : []));
  // Before the first reply stands only the question, which no summary makes shorter.
  const candidates = replies.slice(1).filter((i) => i > cut);
  return candidates.find((i) => i >= fitsFrom) ?? candidates.at(-1) ?? cut;
}

export function touchedFiles(
  messages: readonly Message[],
  previous?: Pick<SummaryMark, 'read' | 'modified'>,
): Pick<SummaryMark, 'read' | 'modified'> {
  const read = new Set(previous?.read);
  const modified = new Set(previous?.modified);
  for (const { name, arguments: args } of messages.flatMap(toolCallsOf)) {
    if (typeof args?.path !== 'string' || !args.path.trim()) continue;
    if (name === 'read_file') read.add(args.path);
    if (name === 'write_file' || name === 'edit_file') modified.add(args.path);
  }
  return { read: [...read.difference(modified)].slice(-KEPT_PATHS), modified: [...modified].slice(-KEPT_PATHS) };
}

export const summaryIn = (messages: readonly Message[]): SummaryMark | undefined =>
  messages.findLast((message) => message.lumivane?.summary)?.lumivane?.summary;

const section = (tag: string, lines: string[]) =>
  lines.length > 0 ? [`<${tag}>\n${lines.join('\n')}\n</${tag}>`] : [];

/** The history with `older` replaced by the summary `body`. */
export function withSummary(older: Message[], kept: Message[], body: string, todos: Todo[], now: number): Message[] {
  const recent = kept.filter((message) => message.role !== 'system');
  const next = recent[0]?.role === 'user' ? recent[0] : undefined;
  const files = touchedFiles(older, summaryIn(older));
  // Cut in the middle of a turn, the model would otherwise know its task only from hearsay.
  const request = next ? undefined : older.findLast(isUserTurn);
  const text = [
    'The earlier part of this conversation was compacted into this summary. Continue from it.',
    ...section('summary', [body]),
    ...section('read-files', files.read),
    ...section('modified-files', files.modified),
    ...section(
      'todo-list',
      todos.map((todo) => `[${todo.status}] ${todo.content}`),
    ),
    ...section('latest-user-message', request ? [ownWords(request).slice(0, KEPT_REQUEST)] : []),
  ].join('\n\n');

  const summary = { text, body, turns: summarizedTurns(older) + older.filter(isUserTurn).length, at: now, ...files };
  const opening: TextBlock = { type: 'text', text };
  const carrier = { role: 'user', timestamp: now, ...next, content: [opening, ...blocksOf(next ?? {})] } as UserMessage;
  // Tools that came later are declared in later system messages.
  const system = getCurrentSystemMessage([...older, ...kept]);
  return [...(system ? [system] : []), withMarks(carrier, { summary }), ...recent.slice(next ? 1 : 0)];
}
