/*
 * Chooses language models by role, runs requests on them, and manages the credentials and settings
 * behind that choice. It all hangs on one registry, loaded on first demand and shared by later
 * calls. A choice by role starts from `offer()`, a fresh snapshot of stored credentials, settings
 * and offered models; the chosen model then goes with an effort level to `ask`. Changed keys,
 * sign-ins and settings are stored first and then announced through `onModelsChanged`. The
 * synchronous helpers `isSubscription` and `supported` rely on state that earlier asynchronous
 * calls have left behind.
 */
import type { AuthInteraction, CredentialStore, Models, Tool } from '@earendil-works/pi-ai';
import type {
  AgentTier,
  AiSettings,
  AiSettingsChange,
  AiStatus,
  AvailableModel,
  CompletionRequest,
  CredentialInfo,
  ModelKind,
  ModelRef,
  ProviderInfo,
  ThinkingLevel,
} from '@lumivane/core/channels';
import { codedError, noModel, noSeeingModel } from '@lumivane/core/failures';
import { mt, tx } from '@lumivane/core/i18n';
import { hearsAudio } from '../hearing/index.ts';
import { LOCAL_PROVIDER, type LocalHost } from '../local-host/index.ts';
import { explainError } from '../model-errors/index.ts';
import { parameters, text } from '../tool-schema/index.ts';
import { builtInProviders } from './built-in.ts';
import {
  ask,
  cleanRecognition,
  failure,
  LONG_ANSWER,
  PAGE_ANSWER,
  recognitionRequest,
  searchWith,
} from './one-shot.ts';
import { type CacheFile, createRefresh } from './refresh.ts';
import type { Registry } from './registry.ts';
import { automaticChoice, configured, isModel, LocalModelMissing, type Offer, pickFor } from './roles.ts';
import type { ChatModel, Fetch } from './vendors.ts';

export interface AiPorts {
  credentials: CredentialStore;
  loadSettings(): AiSettings;
  saveSettings(settings: AiSettings): void;
  deviceId(): string;
  fetch: Fetch;
  /** The environment variables, in which keys may stand. */
  env: Record<string, string | undefined>;
  /** Without it the lists are never refreshed. */
  modelCache?: CacheFile;
  /** Whether the lists are refreshed without being asked for. */
  looksByItself?(): boolean;
  /** Called when lists, credentials or settings have changed. */
  onModelsChanged?(): void;
  /** Asked once, when the first model is wanted. */
  local?(): Promise<LocalHost | undefined>;
  /**
   * Takes precedence over `KQ_MOCK_AI_URL`; while either is set, the model cache file is left out
   * of use.
   */
  mockUrl?: string;
}

/** Any other model would be sent a placeholder for each picture, and make up what it shows. */
function assertSees(model: ChatModel | undefined): asserts model is ChatModel {
  // A missing model fails here as well, since `undefined` also makes the negated test true.
  if (!model?.input.includes('image')) throw noSeeingModel();
}

const NOTE_TOOL: Tool = {
  name: 'note',
  description: 'Keeps a note. Use it only when asked to.',
  parameters: parameters({ text: text('The note') }),
};

/** What may be stored, whoever sends it. */
const SETTINGS: Record<keyof AiSettings, true> = {
  chat: true,
  ocr: true,
  agent: true,
  translate: true,
  chatEffort: true,
  agentEffort: true,
  agentTiers: true,
  agentEngine: true,
  ultraConcurrency: true,
};

export type AiCore = ReturnType<typeof createAiCore>;

/** The one way to language models. The library behind it is loaded when the first model is wanted. */
export function createAiCore(ports: AiPorts) {
  const { credentials, env, loadSettings } = ports;
  const mockUrl = ports.mockUrl || env.KQ_MOCK_AI_URL;
  // Holds the promise, not the result, so callers that arrive during loading join it instead of
  // building a second registry.
  let loading: Promise<Registry> | undefined;
  // The same registry for code that cannot wait; undefined until `load()` has finished.
  let loaded: Registry | undefined;
  // Provider ids whose stored sign-in is a subscription, as of the latest `offer()`. The set is
  // replaced, not mutated, so a snapshot handed out earlier keeps its own.
  let subscriptions = new Set<string>();

  const refresh = createRefresh({
    file: mockUrl ? undefined : ports.modelCache,
    fetch: ports.fetch,
    credentials: () => credentials.list(),
    changed: ports.onModelsChanged,
    looksByItself: ports.looksByItself,
    // `models()` waits for `load()`, which waits for `refresh.load()`. So `refresh.load()` must
    // not itself wait for this callback, or neither would finish.
    async access(provider) {
      const all = await models();
      // A base URL that comes with the credential wins; the provider's own is only the default.
      // Without any credential the empty object leaves `apiKey` undefined, and the result is
      // undefined.
      const {
        apiKey,
        headers,
        baseUrl = all.getProvider(provider)?.baseUrl,
      } = (await all.getAuth(provider))?.auth ?? {};
      return apiKey && baseUrl ? { apiKey, baseUrl, headers } : undefined;
    },
  });

  async function load(): Promise<Registry> {
    // Failure to reach the local host is logged and becomes undefined, so the remote providers
    // still load.
    const localHost = ports.local?.().catch((error) => void console.warn('[models] No local models:', error));
    // The third result is dropped on purpose: `refresh.load()` is awaited only so that
    // `refresh.current` can be read below.
    const [builtIn, local] = await Promise.all([builtInProviders(), localHost, refresh.load()]);
    const { createRegistry } = await import('./registry.ts');
    loaded = createRegistry({ builtIn, credentials, env, cache: refresh.current, local, mockUrl });
    return loaded;
  }

  const registry = () => (loading ??= load());
  const models = async (): Promise<Models> => (await registry()).models;

  // Gathers what one decision needs, and as a side effect renews `subscriptions`. Callers that
  // pick several models should reuse one result, as `status()` does, so that their answers agree.
  async function offer(): Promise<Offer & { stored: readonly CredentialInfo[] }> {
    // First and alone, so that a refusing keychain is reported in its own words.
    const [stored, { models, isOffered }] = await Promise.all([credentials.list(), registry()]);
    const usable = await models.getAvailable();
    // A sign-in may also just be a way to a key that is paid by use.
    const subscribed = ({ providerId, type }: CredentialInfo) =>
      type === 'oauth' && models.getProvider(providerId)?.auth.oauth?.isSubscription;
    // Has to precede the `available` filter below, which reads the new set to decide what is
    // offered.
    subscriptions = new Set(stored.filter(subscribed).map(({ providerId }) => providerId));
    return {
      stored,
      subscriptions,
      settings: loadSettings(),
      available: usable.filter((model) => isOffered(model, subscriptions.has(model.provider))),
      // Asks the registry itself, not the filtered `available`, so a reference can resolve to a
      // model that is not on offer.
      lookUp: (ref) => models.getModel(ref.provider, ref.model),
    };
  }

  const pick = async (kind: ModelKind) => pickFor(kind, await offer());
  // Before the registry has loaded, the level passes through unchanged.
  const supported = (model: ChatModel, level: ThinkingLevel) => loaded?.nearestLevel(model, level) ?? level;

  // Settles the level in this order: override, then the user's setting, then a default;
  // `supported` fits the result to the model. A null override counts as none. With no setting, an
  // agent on a remote model asks for 'medium', a chat for 'low', and either on a local model for
  // 'off'. The remaining kinds ask for 'off' whatever the settings say.
  function effortFor(kind: ModelKind, model: ChatModel, override?: ThinkingLevel | null): ThinkingLevel {
    if (override) return supported(model, override);
    if (kind !== 'chat' && kind !== 'agent') return supported(model, 'off');
    const { chatEffort, agentEffort } = loadSettings();
    const usual = model.provider === LOCAL_PROVIDER ? 'off' : kind === 'agent' ? 'medium' : 'low';
    return supported(model, (kind === 'agent' ? agentEffort : chatEffort) ?? usual);
  }

  async function status(): Promise<AiStatus> {
    // Not awaited: the status describes the lists as they stand, and a failed refresh must not
    // fail it.
    refresh.sync().catch(() => {});
    const now = await offer();
    const { models, levelsOf } = await registry();
    const describe = (model: ChatModel): AvailableModel => ({
      provider: model.provider,
      group: models.getProvider(model.provider)?.name ?? model.provider,
      id: model.id,
      name: model.name,
      levels: levelsOf(model),
      vision: model.input.includes('image'),
      ...(hearsAudio(model) && { hears: true }),
      contextWindow: model.contextWindow,
      cost: { input: model.cost.input, output: model.cost.output },
      subscription: now.subscriptions.has(model.provider),
    });
    // A missing local model empties just this role, so the rest of the status can still be shown;
    // other errors go through.
    function effective(kind: ModelKind): ModelRef | null {
      try {
        const model = pickFor(kind, now);
        return model ? { provider: model.provider, model: model.id } : null;
      } catch (error) {
        if (error instanceof LocalModelMissing) return null;
        throw error;
      }
    }
    return {
      credentials: [...now.stored],
      available: now.available.map(describe),
      settings: now.settings,
      effective: {
        chat: effective('chat'),
        ocr: effective('ocr'),
        agent: effective('agent'),
        translate: effective('translate'),
      },
    };
  }

  // Leaves out the local provider, which also makes `setKey` refuse it.
  async function catalog(): Promise<ProviderInfo[]> {
    return (await models())
      .getProviders()
      .filter(({ id }) => id !== LOCAL_PROVIDER)
      .map(({ id, name, auth }) => ({ id, name, takesKey: Boolean(auth.apiKey), signIn: auth.oauth?.name }));
  }

  // Call this only after the store has been written, because listeners may read it at once. The
  // refresh runs on in the background and its failure is dropped, so callers do not wait for the
  // network.
  function credentialsChanged(): void {
    ports.onModelsChanged?.();
    refresh.syncAgain().catch(() => {});
  }

  /** Loads what a request to the agents' model needs, which takes long the first time. */
  async function warmUp(): Promise<void> {
    const model = await pick('agent');
    // The module depends on the model's `api`, known only at run time; the marker silences Vite's
    // warning about an import it cannot analyse.
    if (model) await import(/* @vite-ignore */ `@earendil-works/pi-ai/api/${model.api}`);
  }

  return {
    models,
    warmUp,
    pick,
    effortFor,
    status,
    catalog,
    explainError,
    syncModels: refresh.sync,
    // Answers from the latest `offer()`, so it is false for every provider until one has run.
    isSubscription: (provider: string): boolean => subscriptions.has(provider),

    /** The model that a conversation has chosen or, when the registry does not know that one, the role's. */
    async modelFor(ref: ModelRef | null | undefined, kind: ModelKind): Promise<ChatModel | undefined> {
      const now = await offer();
      const chosen = ref && now.lookUp(ref);
      // A conversation bound to a local model fails here instead of moving silently to another
      // model, possibly a remote one.
      if (!chosen && ref?.provider === LOCAL_PROVIDER) throw new LocalModelMissing(ref.model);
      return chosen ?? pickFor(kind, now);
    },

    async pickTier(tier: AgentTier): Promise<ChatModel | undefined> {
      const now = await offer();
      // May be undefined, with no turn to the agent role's pick, so the caller has to handle that.
      return configured(now.settings.agentTiers?.[tier]?.model, now);
    },

    /** Nothing unless the model is that tier's and a level was chosen for it. */
    tierEffort(tier: AgentTier, model: ChatModel): ThinkingLevel | undefined {
      const chosen = loadSettings().agentTiers?.[tier];
      // The model is compared because the level was chosen for the tier's own model and says
      // nothing about another.
      return chosen?.effort && isModel(chosen.model)(model) ? supported(model, chosen.effort) : undefined;
    },

    /** The key takes the place of the provider's sign-in. */
    async setKey(provider: string, text: string): Promise<void> {
      const key = text.trim();
      if (!(await catalog()).some(({ id, takesKey }) => id === provider && takesKey)) {
        throw new Error(tx('没有这个服务商：{provider}', { provider }));
      }
      // Accepts one or more visible ASCII characters. ` ab1 ` has already been trimmed to `ab1`
      // and passes; `ab 1` fails on its inner space, and an empty key fails too.
      if (!/^[!-~]+$/.test(key)) throw new Error(tx('这不像 API key：里面不该有空格、换行或中文字符'));
      await credentials.modify(provider, async () => ({ type: 'api_key', key }));
      credentialsChanged();
    },

    async logout(provider: string): Promise<void> {
      await credentials.delete(provider);
      credentialsChanged();
    },

    async login(provider: string, interaction: AuthInteraction): Promise<void> {
      // Nobody should sign in only to hear afterwards that the keychain is locked.
      await credentials.list();
      try {
        await (await models()).login(provider, 'oauth', interaction, {
          getDeviceId: ports.deviceId,
          agentName: 'Lumivane',
        });
      } catch (error) {
        // An aborted signal decides, whatever the error says, so that a user's own cancelling is
        // not shown as a failed sign-in.
        throw interaction.signal?.aborted ? codedError('cancelled', tx('已取消')) : failure((error as Error).message);
      }
      credentialsChanged();
    },

    setSettings(change: AiSettingsChange): void {
      // Drops names that are not in `SETTINGS`, so a caller cannot store extra fields.
      const known = Object.entries(change).filter(([name]) => Object.hasOwn(SETTINGS, name));
      const fields = Object.entries({ ...loadSettings(), ...Object.fromEntries(known) });
      // Null or undefined in the change removes a setting: stored `{chat: A, ocr: B}` with `{chat:
      // null}` is saved as `{ocr: B}`. The merge is shallow, so a new `agentTiers` replaces the
      // old one whole.
      ports.saveSettings(Object.fromEntries(fields.filter(([, value]) => value !== null && value !== undefined)));
      ports.onModelsChanged?.();
    },

    async ocr(png: string, hint?: string): Promise<string> {
      const model = await pick('ocr');
      assertSees(model);
      const request = recognitionRequest(png, hint);
      const options = { effort: effortFor('ocr', model), answer: PAGE_ANSWER };
      return cleanRecognition(await ask(await models(), model, request, options));
    },

    async complete(request: CompletionRequest, signal?: AbortSignal): Promise<string> {
      // An explicit kind wins. Otherwise `{fast: true}` or a picture leads to 'ocr', and plain
      // text to 'chat'.
      const kind = request.kind ?? (request.fast || request.images?.length ? 'ocr' : 'chat');
      const textOnly = !request.kind && !request.images?.length;
      // Who only wants a quick answer needs no model that sees.
      const model = (await pick(kind)) ?? (textOnly ? await pick('chat') : undefined);
      // Checked before `assertSees`, which would report a missing model as one that cannot see.
      if (!model) throw noModel();
      // Still needed after the choice by kind, since a request may name 'chat' and carry pictures.
      if (request.images?.length) assertSees(model);
      const usual = kind === 'chat' || kind === 'agent' ? LONG_ANSWER : PAGE_ANSWER;
      const answer = request.fast ? undefined : usual;
      return ask(await models(), model, request, { effort: effortFor(kind, model), signal, answer, continuations: 3 });
    },

    async test(ref: ModelRef): Promise<string> {
      const all = await models();
      const model = all.getModel(ref.provider, ref.model);
      if (!model) throw new Error(tx('模型不存在'));
      const prompt = mt('只回复两个字：好的', 'Reply with just two words: Got it');
      const timeout = model.provider === LOCAL_PROVIDER ? undefined : 60_000;
      // What a chat sends besides its words may be refused where these alone are not.
      const effort = effortFor('chat', model);
      // Without retries the first refusal reaches the user. The tool is sent only to see whether
      // the model accepts one.
      const answer = await ask(all, model, { prompt }, { timeout, maxRetries: 0, effort, tools: [NOTE_TOOL] });
      if (!answer) throw new Error(tx('模型收下了请求，却什么也没有回答。请再试一次，或换一个模型'));
      return answer;
    },

    /** The search that a ChatGPT subscription includes; nothing without one. */
    async webSearch(query: string, signal?: AbortSignal): Promise<string | undefined> {
      // These `subscriptions` belong to this snapshot and hide the shared variable of the same
      // name.
      const { available, subscriptions } = await offer();
      const included = available.filter(({ provider }) => provider === 'openai' && subscriptions.has(provider));
      const model = automaticChoice('ocr', included, new Set());
      return (model && (await searchWith(await models(), model, query, signal))) || undefined;
    },
  };
}
