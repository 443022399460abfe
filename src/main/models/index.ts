import type { LocalHost } from '@lumivane/ai/local-host';
import type { ChatModel } from '@lumivane/ai/models';
import type { AgentTier, CompletionRequest, ModelKind, ModelRef, ThinkingLevel } from '@lumivane/core/channels';
import { getFolder, keyStorage } from '@lumivane/runtime';
import { handle } from '../channels/index.ts';
import { onLook } from '../looks/index.ts';
import { modelFiles } from './files.ts';
import type { ModelService } from './service.ts';

export { aiErrorEvent, cleanError, explainError as explainAiError } from '@lumivane/ai/model-errors';
export type { ChatModel } from '@lumivane/ai/models';

/** The conversation is to be drawn first. */
const WARM_UP_MS = 500;

let loading: Promise<ModelService> | undefined;
/** There as soon as anybody holds a model, since models come from nowhere else. */
let loaded: ModelService | undefined;
let loadLocalHost: (() => Promise<LocalHost>) | undefined;

const service = () =>
  (loading ??= import('./service.ts').then(({ createModelService }) => {
    loaded = createModelService(async () => loadLocalHost?.());
    return loaded;
  }));

const settings = () => modelFiles(getFolder('userData')).loadSettings();

/** Call it while registering. `load` is asked when the first model is wanted; its host must know its models by then. */
export function provideLocalHost(load: () => Promise<LocalHost>): void {
  loadLocalHost = load;
}

/** The shared registry, through which every request to a model goes. */
export const aiModels = async () => (await service()).models();
/** Rejects when the keychain refuses, and when the role's local model is gone. */
export const pickModel = async (kind: ModelKind) => (await service()).pick(kind);
/** A conversation's own model, else the role's. Rejects like `pickModel`. */
export const modelFor = async (ref: ModelRef | null | undefined, kind: ModelKind) =>
  (await service()).modelFor(ref, kind);
export const pickTier = async (tier: AgentTier) => (await service()).pickTier(tier);
export const aiComplete = async (request: CompletionRequest, signal?: AbortSignal) =>
  (await service()).complete(request, signal);
export const webSearch = async (query: string, signal?: AbortSignal) => (await service()).webSearch(query, signal);
export const aiStatus = async () => (await service()).status();
export const aiCatalog = async () => (await service()).catalog();

export const effortFor = (kind: ModelKind, model: ChatModel, override?: ThinkingLevel | null): ThinkingLevel =>
  loaded?.effortFor(kind, model, override) ?? 'off';
export const tierEffort = (tier: AgentTier, model: ChatModel) => loaded?.tierEffort(tier, model);
export const isSubscription = (provider: string): boolean => loaded?.isSubscription(provider) ?? false;
/** As it was chosen, whether or not it can be used. */
export const tierRef = (tier: AgentTier): ModelRef | undefined => settings().agentTiers?.[tier]?.model;
export const ultraConcurrency = (): number | undefined => settings().ultraConcurrency;

export function registerAi(): void {
  handle('ai:catalog', aiCatalog);
  let isWarm = false;
  handle('ai:status', async () => {
    const [status, storage] = await Promise.all([aiStatus(), keyStorage()]);
    // A page asks when it shows a conversation, in which the user is about to write.
    if (!isWarm) setTimeout(async () => (await service()).warmUp().catch(() => {}), WARM_UP_MS).unref();
    isWarm = true;
    const { hasLostCredentials } = await service();
    return { ...status, keyStorage: storage, ...(hasLostCredentials() && { credentialsLost: true }) };
  });
  handle('ai:setKey', async (_, provider, key) => (await service()).setKey(provider, key));
  handle('ai:logout', async (_, provider) => (await service()).logout(provider));
  handle('ai:setSettings', async (_, change) => (await service()).setSettings(change));
  handle('ai:login', async ({ window }, provider) => {
    if (window) await (await service()).signIn.start(window, provider);
  });
  handle('ai:login-cancel', async () => (await service()).signIn.cancel());
  handle('ai:prompt-answer', async (_, promptId, answer) => (await service()).signIn.answer(promptId, answer));
  handle('ai:ocr', async (_, image, hint) => (await service()).ocr(image, hint));
  const completions = new Map<string, AbortController>();
  handle('ai:complete', ({ page }, request, job) => {
    if (job === undefined) return aiComplete(request);
    const [key, stop] = [`${page} ${job}`, new AbortController()];
    completions.set(key, stop);
    return aiComplete(request, stop.signal).finally(() => completions.delete(key));
  });
  handle('ai:complete-cancel', ({ page }, job) => completions.get(`${page} ${job}`)?.abort());
  handle('ai:test', async (_, model) => (await service()).test(model));

  const refresh = () =>
    service()
      .then(({ syncModels }) => syncModels())
      .catch(() => {});
  onLook(async () => (await service()).syncModels(true));
  setTimeout(refresh, 5000).unref();
  setInterval(refresh, 3_600_000).unref();
}
