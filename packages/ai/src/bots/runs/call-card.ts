import type { BotChatCard, PauseKind, RunPause } from '@lumivane/core/bots';
import type { PermAction } from '../../guard/index.ts';
import type { RunContext } from './context.ts';

export interface CardServices {
  now(): number;
  /** Until when an unattended run waits. */
  expiresAt(): number | undefined;
}

const pauseKind = ({ kind }: BotChatCard): PauseKind => {
  if (kind === 'computer') return 'takeover';
  return kind === 'question' || kind === 'secret' || kind === 'approval' ? kind : 'proposal';
};

/** Cards wait for hours, and an answer is about all that was shown on them. */
export const askedKey = (action?: PermAction): string | undefined =>
  action?.around ? `${action.key} ${action.around}` : action?.key;

/** Has the run wait for its owner's answer to a card. */
export function pauseFor(context: RunContext, services: CardServices, callId: string, card: BotChatCard): void {
  const expiresAt = services.expiresAt();
  const waiting: BotChatCard = {
    ...card,
    runId: context.run.id,
    callId,
    status: 'pending',
    ...(expiresAt !== undefined && { expiresAt }),
  };
  const pause: RunPause = {
    kind: pauseKind(card),
    cardId: card.id,
    callId,
    since: services.now(),
    ...(expiresAt !== undefined && { expiresAt }),
    card: waiting,
  };
  context.pause = pause;
  context.pendingKey = askedKey(context.facts.get(callId));
}
