import type { PiTarget } from '@lumivane/core/channels';
import { mt } from '@lumivane/core/i18n';
import { blocksOf, isUserTurn, type Message, summarizedTurns, userMessage } from '../messages/index.ts';
import type { ChatMessage, ChatSession } from './types.ts';

// A conversation exists twice: here, and in the memory of its engine, which is our history, Pi's session or a shell's.

/** Tells the messages that began a turn from those that entered a running one. */
export const opensTurn = ({ role, steered }: ChatMessage) => role === 'user' && !steered;

/** Index of the user message that opened the turn in which the message at `index` stands; -1 for none. */
export function turnStart(messages: readonly ChatMessage[], index: number): number {
  let at = index;
  while (at >= 0 && !opensTurn(messages[at]!)) at--;
  return at;
}

/** A shell ends its turn when its plan is approved; the work begins with the next message. */
export function hasApprovedPlan({ messages }: ChatSession): boolean {
  const { plans, error, note } = messages.at(-1) ?? {};
  return plans?.at(-1)?.state === 'approved' && !error && !note;
}

/** A finished plan waits for its answer until the user says something else. */
export function isPlanOpen({ messages }: ChatSession, planId: string): boolean {
  const turn = messages.slice(turnStart(messages, messages.length - 1) + 1);
  return turn.some(({ plans }) => plans?.some(({ id, state }) => id === planId && state === 'ready'));
}

export const withoutHeads = (messages: ChatMessage[]): ChatMessage[] =>
  messages.some(({ kvrHead }) => kvrHead) ? messages.map(({ kvrHead: _, ...message }) => message) : messages;

export interface RewindTarget {
  /** The checkpoint to which the files return. */
  cp?: string;
  /** The shell's positions of the first turn to drop and of the last to keep. Either is enough. */
  drop?: string;
  keep?: string;
  /** The conversation can go back only as far as its last transfer. */
  toTransfer?: true;
}

export const lastTransfer = (messages: readonly ChatMessage[]): number =>
  messages.findLastIndex(({ transfer }) => transfer);

/** What going back to before the message at `index` must do; null where it can't be done. */
export function rewindTarget(messages: readonly ChatMessage[], index: number): RewindTarget | null {
  const isTyped = (message?: ChatMessage) => message?.role === 'user' && !message.auto;
  if (!isTyped(messages[index])) return null;
  const { kvrCp: cp, kvrHead } = messages[index]!;
  const transfer = lastTransfer(messages);
  if (index <= transfer) {
    const drop = messages.slice(transfer + 1).find(isTyped)?.kvrHead;
    return cp ? { cp, toTransfer: true, ...(drop && { drop }) } : null;
  }
  if (!cp && !kvrHead) return null;
  const before = turnStart(messages, index - 1);
  const keep = before > transfer ? messages[before]!.kvrHead : undefined;
  return { ...(cp && { cp }), ...(kvrHead && { drop: kvrHead }), ...(keep && { keep }) };
}

const RECAP_LENGTH = 24_000;

const reachedModel = ({ role, unsent }: ChatMessage) => role === 'user' && !unsent;

/** What was said, for a model that has no history of it. */
export function recapText(kept: readonly ChatMessage[]): { text: string; body: string } {
  const body = kept
    .filter(({ text }) => text.trim())
    .map(({ role, text }) => `[${role === 'user' ? 'User' : 'Assistant'}]: ${text}`)
    .join('\n')
    .slice(-RECAP_LENGTH)
    .toWellFormed();
  const text = `${mt('（此前的对话，不含工具调用：）', '(The conversation so far, without its tool calls:)')}\n${body}`;
  return { text, body };
}

/** Stands in for a summary that already tells of what is being taken back. */
export function recap(kept: readonly ChatMessage[]): Message[] {
  const turns = kept.filter(reachedModel).length;
  if (turns === 0) return [];
  const { text, body } = recapText(kept);
  return [userMessage(text, [], { summary: { text, body, turns, at: Date.now(), read: [], modified: [] } })];
}

/**
 * The model's history as it was before the user message at `index`. Turns are found by their id, and counted only where
 * the history does not name them.
 */
export function cutTranscript(transcript: Message[], messages: readonly ChatMessage[], index: number): Message[] {
  const kept = messages.slice(0, index);
  const keptTurns = kept.filter(reachedModel).length;
  const rewound = new Set(messages.slice(index).map(({ cp }) => cp));
  const first = messages.slice(index).find(reachedModel)?.cp;
  const isPresent = first !== undefined && transcript.some(({ lumivane }) => lumivane?.turn === first);
  let count = summarizedTurns(transcript);
  if (!isPresent && count > keptTurns) return recap(kept);

  for (const [at, entry] of transcript.entries()) {
    if (!isUserTurn(entry)) continue;
    const { turn, summary } = entry.lumivane ?? {};
    if (turn === undefined ? count >= keptTurns : rewound.has(turn)) {
      // A summary rides on the first turn after it, and must outlive that turn.
      const carrier = summary
        ? [{ ...entry, content: blocksOf(entry).slice(0, 1), lumivane: { summary } } as Message]
        : [];
      return [...transcript.slice(0, at), ...carrier];
    }
    count++;
  }
  return transcript;
}

/** Names for Pi the user's message at `index`, and in case it never got that one, those after it. */
export function piTargets(messages: readonly ChatMessage[], index: number): PiTarget[] {
  const texts = messages
    .slice(index)
    .filter(({ role, unsent, text }) => role === 'user' && !unsent && !/^\/compact(?:\s|$)/.test(text))
    .map(({ sent, text }) => sent ?? text);
  return texts.map((text, at) => ({ text, after: texts.slice(at + 1).filter((later) => later.includes(text)).length }));
}
