/*
 * Puts cards to the user and adds the time spent waiting to `timing.user`. A permission card ends
 * in `decisionOf`, while a choice comes back as the picked option or null.
 */
import type { PhoneCall } from '../call.ts';
import { decisionOf } from '../errors.ts';
import type { PhoneCard, PhoneChoice } from '../types.ts';

const PATIENCE_MS = 15 * 60_000;

/** Counts the time as the user's. */
async function waitingForUser<Answer>({ timing }: PhoneCall, answer: Promise<Answer>): Promise<Answer> {
  const since = Date.now();
  try {
    return await answer;
  } finally {
    timing.user = (timing.user ?? 0) + Date.now() - since;
  }
}

export async function askUser(call: PhoneCall, card: PhoneCard): Promise<void> {
  const answer = await waitingForUser(call, call.options.ask(card, call.signal));
  // An abort during the wait outranks whatever answer came with it.
  call.signal?.throwIfAborted();
  decisionOf(answer);
}

export const letChoose = (call: PhoneCall, card: PhoneChoice, signal = call.signal) =>
  waitingForUser(call, call.options.choose(card, signal));

/** A card that nobody has answered for long is shown anew, where the user may see it. */
export async function chooseWithRetry(call: PhoneCall, card: PhoneChoice): Promise<string | null> {
  const { signal } = call;
  if (signal?.aborted) return null;
  const patience = AbortSignal.timeout(PATIENCE_MS);
  const answer = await letChoose(call, card, signal ? AbortSignal.any([signal, patience]) : patience);
  // Only a card that ran out of patience is shown again, not one that the user dismissed or the
  // call aborted. The second has no time limit here.
  return answer === null && patience.aborted && !signal?.aborted ? letChoose(call, card) : answer;
}
