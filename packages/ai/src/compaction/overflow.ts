import { isContextOverflow } from '@earendil-works/pi-ai/utils/overflow';
import type { AssistantMessage } from '../messages/index.ts';
import { explainError, withoutEchoes } from '../model-errors/index.ts';

/** Refusals that name a limit or a size, though no shorter conversation would be let through for it. */
const OTHERS: unknown[] = ['limit', 'quota', 'rate', 'refused', 'region'];

/** Whether a request was refused for what the conversation holds, so that a shorter one would pass. */
export function isOverflow(reply: AssistantMessage): boolean {
  if (reply.stopReason !== 'error') return false;
  const errorMessage = withoutEchoes(reply.errorMessage);
  const kind = explainError(errorMessage, '')?.kind;
  return kind === 'overflow' || (isContextOverflow({ ...reply, errorMessage }) && !OTHERS.includes(kind));
}
