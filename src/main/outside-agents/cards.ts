/*
 * Puts questions to the user and settles each exactly once: by an answer, by the time limit or by
 * the caller's signal. All three go through the card's `end`, which closes it everywhere and stops
 * the other two.
 */
import type { Ask } from '@lumivane/core/channels';

/** `abort`: the connection or the call behind the card ended first. */
export type AskOutcome = 'allow' | 'deny' | 'timeout' | 'abort';

export type AskUser = (card: Omit<Ask, 'id'>, signal: AbortSignal) => Promise<AskOutcome>;

const CARD_LIMIT = 3 * 60_000;

/** The questions that stand in every window until the first answer. */
export function createCards(windows: { show(card: Ask): void; remove(id: number): void }) {
  const open = new Map<number, { card: Ask; end(outcome: AskOutcome): void }>();
  let count = 0;

  const ask: AskUser = (question, signal) =>
    new Promise((resolve) => {
      // A signal that has already fired sends no further event, so the card would stay until its
      // time limit.
      if (signal.aborted) return resolve('abort');
      const card = { id: ++count, ...question };
      const abort = () => end('abort');
      const timer = setTimeout(end, CARD_LIMIT, 'timeout');
      function end(outcome: AskOutcome): void {
        open.delete(card.id);
        clearTimeout(timer);
        signal.removeEventListener('abort', abort);
        windows.remove(card.id);
        resolve(outcome);
      }
      signal.addEventListener('abort', abort);
      open.set(card.id, { card, end });
      windows.show(card);
    });

  return {
    ask,
    pending: (): Ask[] => [...open.values()].map(({ card }) => card),
    // Anything but `true` is a refusal, and an answer to a card no longer open does nothing.
    answer: (id: number, allow: unknown): void => open.get(id)?.end(allow === true ? 'allow' : 'deny'),
  };
}
