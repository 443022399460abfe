import { blocksOf, isUserTurn, type Message, summarizedTurns, userMessage } from '@lumivane/ai/messages';
import { mt } from '@lumivane/core/i18n';
import type { ChatMessage } from './types.ts';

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
