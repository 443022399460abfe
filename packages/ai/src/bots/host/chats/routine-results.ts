import { tx } from '@lumivane/core/i18n';
import { routineResultsBlock } from '../../routines/index.ts';
import type { LiveChat, VaultState } from '../engine.ts';

export interface RoutineResults {
  /** Texts for the bot, ahead of the owner's message. */
  before: string[];
  routineResults: string[];
  /** Up to this line the bot knows of them. */
  seq: number;
}

/** What the bot's routines have brought into a chat since its bot last heard of them. */
export async function routineResultsSince(
  library: VaultState,
  { chat }: LiveChat,
): Promise<RoutineResults | undefined> {
  const { vs } = library;
  const after = chat.routineSeq ?? 0;
  if (chat.lastSeq <= after) return undefined;
  const lines = await vs.chats.events(chat.botId, chat.id, { after }).catch(() => []);
  const seq = lines.at(-1)?.seq ?? after;
  const cards = lines.flatMap((line) =>
    line.t === 'card' && line.card.kind === 'routine' ? { ...line.card, at: line.at } : [],
  );
  const routines = cards.length > 0 ? await vs.routines().catch(() => []) : [];
  const results = cards.map(({ id, routineId, summary, error, status, at }) => {
    const name = routines.find((routine) => routine.id === routineId)?.name ?? tx('例行任务');
    return { id, routineId, summary: [summary, error].filter(Boolean).join('\n\n'), status, name, at };
  });
  const { before, routineResults } = routineResultsBlock(results, []);
  return { before, routineResults, seq };
}
