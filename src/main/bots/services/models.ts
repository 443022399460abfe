import type { Completion, ModelPort } from '@lumivane/ai/bots/ports';
import { textOf, userMessage } from '@lumivane/ai/messages';
import type { ModelRef } from '@lumivane/core/channels';
import {
  aiModels,
  type ChatModel,
  effortFor,
  isSubscription,
  pickModel,
  pickTier,
  tierEffort,
  tierRef,
} from '../../models/index.ts';

const refOf = (model: ChatModel | null | undefined): ModelRef | null =>
  model ? { provider: model.provider, model: model.id } : null;

/** What Zarize works with, unless a bot has a model of its own. */
const followed = async () =>
  (await pickTier('large').catch(() => null)) ?? (await pickModel('agent').catch(() => null));

function effort(model: ChatModel, wished?: string) {
  if (wished) return effortFor('agent', model, wished as Parameters<typeof effortFor>[2]);
  const tier = tierRef('large');
  const isTiers = tier?.provider === model.provider && tier.model === model.id;
  return (isTiers && tierEffort('large', model)) || effortFor('agent', model);
}

const STOPS: Record<string, Completion['stopReason']> = { error: 'error', aborted: 'aborted', length: 'length' };

/** The models that the user has set up. */
export async function createModelPort(): Promise<ModelPort> {
  const models = await aiModels();
  return {
    pick: async (kind) => refOf(kind === 'fast' ? await pickModel('ocr').catch(() => null) : await followed()),
    resolve: async ({ provider, model }) => models.getModel(provider, model) ?? null,
    effort,
    streamFn: (...request) => models.streamSimple(...request),
    complete: (model) => async (system, prompt, maxTokens, signal) => {
      const reply = await models.completeSimple(
        model,
        { systemPrompt: system, messages: [userMessage(prompt)] },
        { maxTokens, ...(signal && { signal }) },
      );
      const { stopReason, errorMessage } = reply;
      return {
        text: textOf(reply),
        stopReason: STOPS[stopReason] ?? 'stop',
        ...(errorMessage && { error: errorMessage }),
      };
    },
    isSubscription,
  };
}
