/*
 * Offers the models of the local host as a provider of the library, reached through the OpenAI
 * completions protocol. For each reply it holds the model, has the host make it ready, fits the
 * context and the request body to it, and passes the stream on through sendFitting and readReply.
 * The list of models is not stored but asked of the host each time, so it follows what the host
 * can run at that moment.
 */
import {
  createProvider,
  lazyStream,
  type Message,
  type Model,
  type MutableModels,
  type StreamOptions,
  type TranscriptContext,
} from '@earendil-works/pi-ai';
import { openAICompletionsApi } from '@earendil-works/pi-ai/api/openai-completions.lazy';
import type { LocalBackend, LocalModel } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { LOCAL_PROVIDER, type LocalHost } from '../local-host/index.ts';
import { sendFitting } from '../requests/index.ts';
import { withAnswerRoom, withoutWindow } from './answer-room.ts';
import { FREE } from './catalog.ts';
import { PLAIN_COMPAT } from './own-providers.ts';
import { readReply } from './replies.ts';
import type { ChatModel } from './vendors.ts';

/**
 * Stands in wherever the host has no address yet. A reply does not depend on it, as it takes the
 * address that `ensure` gives.
 */
const DEFAULT_URL = 'http://127.0.0.1:18236/v1';
/** Whoever asks has limits of their own; the library's would come before them. */
const MOST_PATIENCE = 3_600_000;

interface RequestBody {
  messages: { role: string; content?: unknown }[];
  chat_template_kwargs?: { enable_thinking?: boolean };
  [field: string]: unknown;
}

/** Fits a request's body to the model and the back end, in place. */
export function localRequestTweaks(
  body: RequestBody,
  model: LocalModel | undefined,
  backend: LocalBackend,
): RequestBody {
  const thinking = Boolean(body.chat_template_kwargs?.enable_thinking);
  // Values that the request already sets win over the model's own sampling. The penalty for mlx
  // comes after both and so fills only what they left open.
  for (const [name, value] of Object.entries(model?.sampling ?? {})) body[name] ??= value;
  if (backend === 'mlx') body.repetition_penalty ??= 1.05;
  // From here on only the switch for thinking is left, which a model that is unknown or does not
  // think must not get.
  if (!model || model.thinks === false) return body;
  if (model.thinkTags) {
    // The tag is added to the first system or developer message, if its content is a plain string.
    // Without such a message nothing is switched.
    const system = body.messages.find(({ role }) => role === 'system' || role === 'developer');
    if (typeof system?.content === 'string') system.content += thinking ? ' <|think_on|>' : ' <|think_off|>';
  } else if (backend === 'lmstudio' && !thinking) {
    // It ignores the template's switch, but continues after a thought that is already closed.
    body.messages.push({ role: 'assistant', content: '<think>\n\n</think>\n\n' });
  }
  return body;
}

/**
 * Calls and results have to be changed together, since a result without its call would refer to
 * nothing. The messages are copied, so the conversation itself keeps its calls.
 */
function flatten(message: Message): Message {
  switch (message.role) {
    case 'system': {
      const { toolsAdded: _added, toolsRemoved: _removed, ...rest } = message;
      return rest;
    }
    case 'assistant':
      // A call becomes text such as [search({"q":"x"})], in its old place among the other parts.
      return {
        ...message,
        content: message.content.map((part) =>
          part.type === 'toolCall'
            ? { type: 'text', text: `[${part.name}(${JSON.stringify(part.arguments ?? {})})]` }
            : part,
        ),
      };
    case 'toolResult': {
      // Pictures in a result are reduced to the word "[image]", as the new content is a single
      // string.
      const parts = message.content.map((part) => (part.type === 'text' ? part.text : '[image]'));
      return { role: 'user', content: `[${message.toolName} →]\n${parts.join('\n')}`, timestamp: message.timestamp };
    }
    default:
      return message;
  }
}

/** The conversation for a model without tools: none is declared, and past calls and results are plain text. */
export const flattenToolCalls = <C extends { messages: Message[] }>(context: C): C => ({
  ...context,
  messages: context.messages.map(flatten),
});

function registryModel(host: LocalHost, model: LocalModel): Model<'openai-completions'> {
  const loadedWith = host.contextLength();
  // The smaller of the model's own limit and the loaded length counts, but never less than 2048; a
  // limit of 0 counts as unknown. With 8192 and 32,768 the window is 8192, and a reply may take
  // half of it, 4096.
  const contextWindow = Math.max(2048, Math.min(model.maxContext || loadedWith, loadedWith));
  // Models in the gguf format need no more than their own vision flag, while for others the host
  // must also have a back end that can see.
  const sees = model.vision && (model.format === 'gguf' || host.visionBackend(model));
  return {
    id: model.key,
    name: model.name,
    api: 'openai-completions',
    provider: LOCAL_PROVIDER,
    baseUrl: host.baseUrl() ?? DEFAULT_URL,
    reasoning: model.thinks !== false,
    input: sees ? ['text', 'image'] : ['text'],
    cost: FREE,
    contextWindow,
    maxTokens: Math.min(16_384, Math.floor(contextWindow / 2)),
    compat: { ...PLAIN_COMPAT, supportsReasoningEffort: false, thinkingFormat: 'qwen-chat-template' },
  };
}

/**
 * Content may also be a plain string, which holds no pictures.
 */
const hasPictures = ({ messages }: TranscriptContext) =>
  messages.some(({ content }) => Array.isArray(content) && content.some((part) => part.type === 'image'));

export function localProvider(registry: MutableModels, host: LocalHost): void {
  const api = openAICompletionsApi();

  // As a generator, it does nothing until somebody reads from it, so the model is neither held nor
  // loaded before then.
  async function* reply(
    how: 'stream' | 'streamSimple',
    model: ChatModel,
    context: TranscriptContext,
    options?: StreamOptions,
  ) {
    // Taken before `ensure`, so that the hold already covers the loading. The `finally` gives it
    // back after a failure too, and when the reader stops early.
    const release = host.hold(model.id);
    try {
      // Vision is asked for only if this conversation really has pictures and the model takes
      // them.
      const vision = model.input.includes('image') && hasPictures(context);
      const { baseUrl, backend, apiKey } = await host.ensure(model.id, { vision, signal: options?.signal });
      const record = host.list().find(({ key }) => key === model.id);
      const asked: StreamOptions = {
        ...options,
        apiKey: apiKey ?? options?.apiKey,
        timeoutMs: options?.timeoutMs ?? MOST_PATIENCE,
        // The host's patience is asked anew for each request and spread last, so its fields
        // replace those of the library.
        fetch: async (input, init) => (options?.fetch ?? fetch)(input, { ...init, ...(await host.patience?.()) }),
        async onPayload(payload, target) {
          // The body is fitted first, so the caller's hook sees what would be sent and has the
          // last word. If it returns nothing, the fitted body goes out.
          const body = localRequestTweaks(payload as RequestBody, record, backend);
          return (await options?.onPayload?.(body, target)) ?? body;
        },
      };
      const running = withoutWindow({ ...model, baseUrl });
      // Flattening comes before sendFitting, so that what is fitted is the text that is really
      // sent.
      const known = host.toolsOff(model.id) ? flattenToolCalls(context) : context;
      yield* sendFitting(known, asked, (sent, fitted) =>
        readReply(running, fitted, (options) => api[how](running, sent, options)),
      );
    } finally {
      release();
    }
  }

  // A failure while loading ends the stream with a failed reply instead of being thrown.
  const streaming =
    (how: 'stream' | 'streamSimple') => (model: ChatModel, context: TranscriptContext, options?: StreamOptions) =>
      lazyStream(
        model,
        async () => reply(how, model, context, how === 'stream' ? options : withAnswerRoom(model, context, options)),
        undefined,
        options?.signal,
      );

  // A function rather than a list, so models that were added or removed show up without
  // registering again.
  const getModels = () =>
    host
      .list()
      .filter((model) => host.canRun(model))
      .map((model) => registryModel(host, model));

  const provider = createProvider({
    id: LOCAL_PROVIDER,
    name: tx('本地'),
    baseUrl: DEFAULT_URL,
    auth: {
      apiKey: {
        name: 'Local',
        // No key has to be set up: the provider always counts as configured, and the fixed key
        // gives way to the one from `ensure` if there is one.
        check: async () => ({ source: 'local', type: 'api_key' }),
        resolve: async () => ({ auth: { apiKey: 'local', baseUrl: host.baseUrl() }, source: 'local' }),
      },
    },
    models: [],
    api: { stream: streaming('stream'), streamSimple: streaming('streamSimple') },
  });
  // Replaces the getters of the created provider, which would know only the empty list given
  // above.
  registry.setProvider({ ...provider, getModels, getAllModels: getModels });
}
