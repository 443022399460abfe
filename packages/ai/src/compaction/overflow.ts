import { isContextOverflow } from '@earendil-works/pi-ai/utils/overflow';
import type { AssistantMessage } from '../messages/index.ts';
import { explainError } from '../model-errors/index.ts';

/** Refusals that name a limit or a size, though no shorter conversation would be let through for it. */
const OTHERS: unknown[] = ['limit', 'quota', 'rate', 'refused', 'region'];

/** Whether a request was refused for what the conversation holds, so that a shorter one would pass. */
export function isOverflow(reply: AssistantMessage): boolean {
  if (reply.stopReason !== 'error') return false;
  const kind = explainError(reply.errorMessage, '')?.kind;
  return kind === 'overflow' || (isContextOverflow(reply) && !OTHERS.includes(kind));
}
