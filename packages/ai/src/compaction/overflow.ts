import { isContextOverflow } from '@earendil-works/pi-ai/utils/overflow';
import type { AssistantMessage } from '../messages/index.ts';
import { explainError } from '../model-errors/index.ts';

/** Whether a request was refused for what the conversation holds, so that a shorter one would pass. */
export const isOverflow = (reply: AssistantMessage): boolean =>
  reply.stopReason === 'error' &&
  (isContextOverflow(reply) || explainError(reply.errorMessage, '')?.kind === 'overflow');
