/*
 * Connects bots to the models set up in the application, and describes what a device may choose
 * from. The port picks references, resolves them to models and runs streamed or single requests;
 * the catalogue gathers models, accounts, connectors and skills in one object. Both take their
 * default model and effort from the same two functions, so the default that a device is shown
 * agrees with what the port picks.
 */
import type { Completion, ModelPort } from '@lumivane/ai/bots/ports';
import { textOf, userMessage } from '@lumivane/ai/messages';
import { usageOf } from '@lumivane/ai/metrics';
import type { ModelRef } from '@lumivane/core/channels';
import { loadSkills } from '../../agent/index.ts';
import { enabledMcpNames } from '../../connectors/index.ts';
import { fitTogether, repairHistory } from '../../images/index.ts';
import {
  aiCatalog,
  aiModels,
  aiStatus,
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

/** What Zarize works with, unless a bot has a model of its own. None in the place of one of this computer that is gone. */
const followed = () =>
  pickTier('large')
    .then((model) => model ?? pickModel('agent'))
    .catch(() => null);

/**
 * A wished effort goes first. Otherwise the large tier's effort applies only if this very model,
 * by provider and id, is the tier's; when that gives nothing, the agent's effort for the model is
 * used.
 */
function effort(model: ChatModel, wished?: string) {
  if (wished) return effortFor('agent', model, wished as Parameters<typeof effortFor>[2]);
  const tier = tierRef('large');
  const isTiers = tier?.provider === model.provider && tier.model === model.id;
  return (isTiers && tierEffort('large', model)) || effortFor('agent', model);
}

/**
 * A reason that isn't listed here comes out as 'stop'.
 */
const STOPS: Record<string, Completion['stopReason']> = { error: 'error', aborted: 'aborted', length: 'length' };

/** The models that the user has set up. */
export async function createModelPort(): Promise<ModelPort> {
  const models = await aiModels();
  return {
    pick: async (kind) => refOf(kind === 'fast' ? await pickModel('ocr').catch(() => null) : await followed()),
    resolve: async ({ provider, model }) => models.getModel(provider, model) ?? null,
    effort,
    async streamFn(model, context, options) {
      // A picture that no model takes would fail this request, and all later ones of its chat.
      await repairHistory(context.messages);
      // Comes after the repair, since it works on the same messages.
      return models.streamSimple(model, await fitTogether(context), options);
    },
    complete: (model) => async (system, prompt, maxTokens, signal) => {
      const reply = await models.completeSimple(
        model,
        { systemPrompt: system, messages: [userMessage(prompt)] },
        { maxTokens, maxRetries: 2, maxRetryDelayMs: 5000, ...(signal && { signal }) },
      );
      const { stopReason, errorMessage } = reply;
      // Usage and error are left out of the result when there are none, rather than set to
      // undefined.
      const usage = usageOf(reply, isSubscription(model.provider));
      return {
        text: textOf(reply),
        stopReason: STOPS[stopReason] ?? 'stop',
        ...(errorMessage && { error: errorMessage }),
        ...(usage && { usage }),
      };
    },
    isSubscription,
  };
}

const SYSTEMS: Partial<Record<NodeJS.Platform, string>> = { darwin: 'mac', win32: 'windows' };

/** What a device that sets up one of this computer's bots may choose from. */
export async function botCatalog(): Promise<Record<string, unknown>> {
  // Skills that fail to load leave an empty list, and a failed pick leaves out the defaults. A
  // failure of the status or the catalogue rejects the whole.
  const [status, providers, model, skills] = await Promise.all([
    aiStatus(),
    aiCatalog(),
    followed(),
    loadSkills().then(
      ({ listSkills }) => listSkills(),
      () => [],
    ),
  ]);
  // Copies just these five fields, so whatever else a status entry holds stays out of the result.
  const models = status.available.map(({ provider, group, id, name, levels }) => ({
    ...{ provider, group, id, name, levels },
  }));
  // A provider missing from the catalogue goes by its id. Two credentials of one provider give one
  // account, since the names pass through a Set.
  const nameOf = (id: string) => providers.find((provider) => provider.id === id)?.name ?? id;
  return {
    models,
    ...(model && {
      defaultModel: models.find(({ provider, id }) => provider === model.provider && id === model.id) ?? {
        ...{ provider: model.provider, id: model.id, name: model.name },
      },
      defaultEffort: effort(model),
    }),
    accounts: [...new Set(status.credentials.map(({ providerId }) => nameOf(providerId)))],
    mcp: enabledMcpNames(),
    skills: skills.map(({ name, description }) => ({ name, description })),
    os: SYSTEMS[process.platform] ?? 'linux',
  };
}
