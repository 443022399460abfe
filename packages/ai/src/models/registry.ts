/*
 * Builds the registry through which models are listed and asked. It works with two: known carries
 * the providers with the library's own model tables, and models, which is returned, carries
 * wrapped ones whose lists come from merged and whose requests pass through the fitting, reading
 * and key-hiding steps. Lists are worked out when asked for, from the present cache, so a refresh
 * shows without registering anything anew. isOffered then narrows them for one way of signing in.
 */
import {
  type AssistantMessageEvent,
  type CredentialStore,
  clampThinkingLevel,
  createModels,
  getSupportedThinkingLevels,
  lazyStream,
  type Provider,
  type StreamOptions,
  type TranscriptContext,
} from '@earendil-works/pi-ai';
import { OPENAI_CODEX_MODELS } from '@earendil-works/pi-ai/providers/openai-codex.models';
import { LOCAL_PROVIDER, type LocalHost } from '../local-host/index.ts';
import { sendFitting } from '../requests/index.ts';
import { withAnswerRoom, withoutWindow } from './answer-room.ts';
import { mergeCatalog } from './catalog.ts';
import { flattenToolCalls, localProvider } from './local-provider.ts';
import { extraProviders, mockProvider } from './own-providers.ts';
import type { ModelCache } from './refresh.ts';
import { readReply } from './replies.ts';
import { type ChatModel, callsTools, isChatId, MOCK_PROVIDER, VENDORS } from './vendors.ts';

/** What a subscription reaches, as long as its vendor has not said so itself. */
const SUBSCRIPTION_MODELS: Record<string, string[]> = { openai: Object.keys(OPENAI_CODEX_MODELS) };

interface RegistryPorts {
  builtIn: readonly Provider[];
  credentials: CredentialStore;
  env: Record<string, string | undefined>;
  cache(): ModelCache;
  local?: LocalHost;
  mockUrl?: string;
}

/** The generation that an id names, such as 4.5 in `claude-opus-4-5`; sizes and dates are none. */
function generationOf({ id }: ChatModel): number {
  // The minor number counts in hundredths, so 4.10 (4.1) comes after 4.5 (4.05). The last
  // lookahead passes over a date: `claude-sonnet-4-20250514` gives 4. A size such as `8b` is no
  // match, and an id without any match gives 0 and sorts last.
  const [, major = 0, minor = 0] = /(?<![\d.])([1-9])(?:[.-](\d\d?))?(?![\dbk])/i.exec(id) ?? [];
  return Number(major) + Number(minor) / 100;
}

/** Some providers quote the key that they refuse, and failed replies are shown, logged and kept with the conversation. */
function withoutKey(model: ChatModel, events: AsyncIterable<AssistantMessageEvent>, options?: StreamOptions) {
  const key = options?.apiKey ?? '';
  async function* cleaned() {
    for await (const event of events) {
      // A shorter key is left alone, since one such as `k` would blot out that letter throughout
      // the message.
      if (event.type === 'error' && key.length >= 8) {
        const { errorMessage, diagnostics } = event.error;
        const written = JSON.stringify({ errorMessage, diagnostics });
        // The key is written as JSON would escape it, so it is found even with a quote or a
        // backslash in it, and the diagnostics are covered however deeply they nest.
        Object.assign(event.error, JSON.parse(written.replaceAll(JSON.stringify(key).slice(1, -1), '***')));
      }
      yield event;
    }
  }
  return lazyStream(model, async () => cleaned(), undefined, options?.signal);
}

/** The library's registry with our providers, whose models follow the vendors' lists and the public catalog. */
export function createRegistry({ builtIn, credentials, env, cache, local, mockUrl }: RegistryPorts) {
  const known = createModels();
  for (const provider of builtIn) known.setProvider(provider);
  extraProviders(known);
  if (mockUrl) mockProvider(known, mockUrl, Boolean(env.KQ_MOCK_REASONING));

  // One merge for each provider, good as long as cache() returns the same object; a refresh puts
  // another in its place.
  const merges = new Map<string, { of: ModelCache } & ReturnType<typeof mergeCatalog>>();

  function merged(provider: string) {
    const of = cache();
    let merge = merges.get(provider);
    if (merge?.of !== of) {
      // The library's tables are alphabetical, and the automatic choice takes the first model that fits.
      const builtIn = known.getModels(provider).toSorted((a, b) => generationOf(b) - generationOf(a));
      merge = { of, ...mergeCatalog(builtIn, of.catalog?.providers[provider], of.lists[provider]) };
      merges.set(provider, merge);
    }
    return merge;
  }

  const declared = <C extends TranscriptContext>(model: ChatModel, context: C): C =>
    callsTools(model) ? context : flattenToolCalls(context);

  // From the outside in: withoutKey cleans failures, sendFitting settles what is sent, readReply
  // reads the answer and the provider sends. readReply stands inside the callback, so each sending
  // has a stream state of its own.
  const wrap = (provider: Provider): Provider => ({
    ...provider,
    getModels: () => merged(provider.id).models,
    getAllModels: () => merged(provider.id).models,
    stream: (model, context, asked) =>
      withoutKey(
        model,
        sendFitting(declared(model, context), asked, (sent, fitted) =>
          readReply(model, fitted, (options) => provider.stream(model, sent, options)),
        ),
        asked,
      ),
    // withoutWindow is for the provider alone; withAnswerRoom and readReply still see the model as
    // it is.
    streamSimple: (model, context, asked) =>
      withoutKey(
        model,
        sendFitting(declared(model, context), withAnswerRoom(model, context, asked), (sent, fitted) =>
          readReply(model, fitted, (options) => provider.streamSimple(withoutWindow(model), sent, options)),
        ),
        asked,
      ),
  });

  const models = createModels({
    credentials,
    authContext: { env: async (name) => env[name]?.trim() || undefined, fileExists: async () => false },
    identity: { userAgent: { custom: 'Lumivane' } },
  });
  // An id that known lacks, such as the mock's when no mockUrl is given, is passed over. A
  // built-in provider that VENDORS does not name stays in known and is not offered.
  for (const id of [MOCK_PROVIDER, ...Object.keys(VENDORS)]) {
    const provider = known.getProvider(id);
    if (provider) models.setProvider(wrap(provider));
  }
  if (local) localProvider(models, local);

  return {
    models,
    levelsOf: getSupportedThinkingLevels,
    nearestLevel: clampThinkingLevel,
    isOffered({ provider, id }: ChatModel, bySubscription: boolean): boolean {
      if (provider === LOCAL_PROVIDER || provider === MOCK_PROVIDER) return true;
      if (!isChatId(id) || merged(provider).hidden.has(id)) return false;
      if (!bySubscription) return true;
      // The vendor's own list for subscriptions comes first, then the fixed table. A provider with
      // neither has no such limit, so its model is offered.
      const ownList = VENDORS[provider]?.lists?.includes('oauth') ? cache().lists[provider] : undefined;
      return (ownList?.map((entry) => entry.id) ?? SUBSCRIPTION_MODELS[provider])?.includes(id) ?? true;
    },
  };
}

export type Registry = ReturnType<typeof createRegistry>;
