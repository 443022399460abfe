/*
 * Sends conversations through the AI core to a local fake vendor and checks what arrives there.
 * `vendor` starts the fake, builds a core with a key of its own and points a known model at the
 * fake; the tests then compare the recorded requests with the answer or error that comes back. The
 * test of tool names puts its own `fetch` in place of the fake, since it needs only the body.
 */
import {
  type Context,
  fauxAssistantMessage,
  fauxToolCall,
  InMemoryCredentialStore,
  type Tool,
} from '@earendil-works/pi-ai';
import { expect, it, onTestFinished } from 'vitest';
import { type Scripted, startFakeModel } from '../../../../tests/harness/fake-model.ts';
import { createAiCore } from '../models/index.ts';
import { llmMessages } from '../turn/index.ts';

/**
 * `id` picks the first model of the provider that matches, so each pattern must match at least
 * one. The fake is closed when the test ends.
 */
async function vendor(provider: string, id: RegExp, script: Scripted) {
  const fake = await startFakeModel(script);
  onTestFinished(fake.close);
  // Google's key is read from `GEMINI_API_KEY`; the others follow their provider's name, as in
  // `MISTRAL_API_KEY`.
  const variable = provider === 'google' ? 'GEMINI' : provider.toUpperCase();
  // `sendFitting` remembers refused summaries by key for as long as the module lives. A fresh key
  // keeps one test from changing the requests of the next.
  const env = { [`${variable}_API_KEY`]: `made-up-${crypto.randomUUID()}` };
  const core = createAiCore({
    credentials: new InMemoryCredentialStore(),
    loadSettings: () => ({}),
    saveSettings() {},
    deviceId: () => 'device',
    fetch: () => Promise.reject(new Error('offline')),
    env,
  });
  const models = await core.models();
  const known = models.getModels(provider).find((model) => id.test(model.id))!;
  // For Mistral only the origin is passed on, without any path.
  const baseUrl = provider === 'mistral' ? new URL(fake.url).origin : fake.url;
  const model = { ...known, baseUrl };
  async function send(context: Context, reasoning?: 'low') {
    // With no retries by the client, a second request at the fake can come only from the code
    // under test.
    const { content, errorMessage } = await models.completeSimple(model, context, { reasoning, maxRetries: 0 });
    return errorMessage ?? content.map((part) => ('text' in part ? part.text : part.type)).join();
  }
  return { fake, send, models, model };
}

/**
 * `items` is a list of schemas and the `enum` has no type, which the `Tool` type doesn't admit,
 * hence `as never`.
 */
const look: Tool = {
  name: 'look',
  description: '',
  parameters: { type: 'object', properties: { at: { type: 'array', items: [{ enum: [1] }, {}] } } } as never,
};

// The first four rows match `IN_TURNS`, the glm model through its vendor's name alone. DeepSeek
// doesn't match and shows that nothing is lost there either.
it.each([
  ['mistral', /large/],
  ['mistral', /glm/],
  ['hunyuan', /turbos/],
  ['openrouter', /^mistralai\/.*large/],
  ['deepseek', /./],
])('%s takes a conversation in which turns were stopped', async (provider, id) => {
  const { fake, send } = await vendor(provider, id, 'ok');
  const say = (content: string) => ({ role: 'user' as const, content, timestamp: 1 });
  const result = { toolCallId: 'call_1', toolName: 'look', content: [{ type: 'text' as const, text: 'seen' }] };
  // Without the empty aborted answers, `first` and `second` are neighbours and get joined, while
  // `third` comes right after a tool result and needs an assistant message before it.
  const messages = llmMessages([
    say('first'),
    fauxAssistantMessage([], { stopReason: 'aborted' }),
    say('second'),
    fauxAssistantMessage(fauxToolCall('look', {}, { id: 'call_1' }), { stopReason: 'toolUse' }),
    { role: 'toolResult', ...result, isError: false, timestamp: 1 },
    fauxAssistantMessage([], { stopReason: 'aborted' }),
    say('third'),
  ]);
  expect(await send({ systemPrompt: 'Be brief.', messages, tools: [look] })).toBe('ok');
  const sent = JSON.stringify(fake.requests[0]?.body.messages);
  const roles = fake.requests[0]?.body.messages.map(({ role }) => role).join(' ');
  if (provider === 'mistral') expect(roles).not.toContain('tool user');
  // Filtering for the missing words makes a failure name what was lost.
  expect(['first', 'second', 'seen', 'third'].filter((words) => !sent.includes(words))).toEqual([]);
});

it.each([
  [
    402,
    'This request requires more credits, or fewer max_tokens. You requested up to 28000 tokens, but can only afford 5000.',
  ],
  [413, 'Request too large for model `a` on tokens per minute (TPM): Limit 8000, Requested 27000, please reduce it'],
])('asks for a shorter answer where the account has room for no longer one (%i)', async (status, message) => {
  // The fake refuses above 6000, so `ok` proves that the second request asked for less.
  const { fake, send } = await vendor('openrouter', /^openai\/gpt-6-luna$/, ({ body }) =>
    Number(body.max_completion_tokens) > 6000 ? { error: { status, message } } : 'ok',
  );
  expect(await send({ messages: [{ role: 'user', content: 'hi', timestamp: 1 }] })).toBe('ok');
  expect(fake.requests).toHaveLength(2);
  // With room for only 300, no shorter answer is tried: the error is passed on after a single
  // request, which makes three in all.
  fake.always({ error: { status, message: message.replace(/(afford|Limit) \d+/, '$1 300') } });
  expect(await send({ messages: [{ role: 'user', content: 'hi', timestamp: 1 }] })).toContain('300');
  expect(fake.requests).toHaveLength(3);
});

it.each(['openai', 'anthropic', 'google', 'deepseek', 'mistral'])(
  '%s gets no name of a tool that it would refuse, though a model once made one up',
  async (provider) => {
    const { models, model } = await vendor(provider, /./, '');
    const call = fauxAssistantMessage(fauxToolCall('multi_tool_use.parallel', {}, { id: 'call_1' }));
    const result = { role: 'toolResult' as const, toolCallId: 'call_1', toolName: 'multi_tool_use.parallel' };
    const content = [{ type: 'text' as const, text: 'No such tool' }];
    let sent = '';
    await models.completeSimple(
      model,
      { messages: [call, { ...result, content, isError: true, timestamp: 1 }] },
      {
        maxRetries: 0,
        async fetch(_url, init) {
          sent = String(init?.body);
          return new Response('', { status: 400 });
        },
      },
    );
    // The dot makes the name unacceptable, so it gets an underscore in front and the dot becomes
    // another.
    expect(sent).toContain('"_multi_tool_use_parallel"');
    // Covers the call and its result alike, as both carry the name.
    expect(sent).not.toContain('use.parallel');
  },
);

it('tells a model whose turns must alternate that a picture follows, not that it was interrupted', async () => {
  const { fake, send } = await vendor('openrouter', /^mistralai\/.*large/, 'ok');
  const content = [{ type: 'image' as const, data: 'AAAA', mimeType: 'image/png' }];
  const call = fauxAssistantMessage(fauxToolCall('look', {}, { id: 'call_1' }), { stopReason: 'toolUse' });
  const result = { role: 'toolResult' as const, toolCallId: 'call_1', toolName: 'look', content, isError: false };
  await send({ messages: [{ role: 'user', content: 'Look', timestamp: 1 }, call, { ...result, timestamp: 1 }] });
  // The last message holds the picture, so the one before it is the inserted assistant turn; `图片`
  // occurs only in its wording for pictures.
  expect(fake.requests[0]?.body.messages.at(-2)?.content).toContain('图片');
});

it('goes without summaries of the thoughts where OpenAI refuses them', async () => {
  const { fake, send } = await vendor('openai', /^gpt-5/, ({ body }) =>
    (body.reasoning as { summary?: string } | undefined)?.summary
      ? {
          error: {
            status: 400,
            code: 'unsupported_value',
            message: 'Your organization must be verified to generate reasoning summaries. Please go to the settings.',
          },
        }
      : 'ok',
  );
  const hello: Context = { messages: [{ role: 'user', content: 'hi', timestamp: 1 }] };
  expect([await send(hello, 'low'), await send(hello, 'low')]).toEqual(['ok', 'ok']);
  // The first `send` takes two requests, one refused and one without `summary`. The second takes
  // one, because the key is remembered by then.
  expect(fake.requests.map(({ body }) => body.reasoning)).toEqual([
    { effort: 'low', summary: 'auto' },
    { effort: 'low' },
    { effort: 'low' },
  ]);
});
