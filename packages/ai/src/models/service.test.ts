/*
 * Drives createAiCore from outside: how a role gets its model, what a request carries and how its
 * failures read, what a local model is sent, and when lists and catalog are fetched. Requests to
 * the mock and the local model go to a fake server that answers from a queue and notes what it was
 * sent, so a test queues its replies first and reads fake.requests afterwards. service builds a
 * core from defaults that a test can override, and localHost a host whose one model is answered by
 * the same server. The last test brings its own fetch and clock.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { type Context, InMemoryCredentialStore } from '@earendil-works/pi-ai';
import type { AiSettings, LocalBackend, LocalModel, ModelKind } from '@lumivane/core/channels';
import { setLang } from '@lumivane/core/i18n';
import { Agent, getGlobalDispatcher, setGlobalDispatcher } from 'undici';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { type FakeModel, type Reply, startFakeModel } from '../../../../tests/harness/fake-model.ts';
import type { LocalHost } from '../local-host/index.ts';
import { type AiPorts, createAiCore, type ModelCache } from './index.ts';

/**
 * Started anew for each test, so queued replies and noted requests do not pass from one to the
 * next.
 */
let fake: FakeModel;
beforeEach(async () => {
  fake = await startFakeModel();
});
afterEach(async () => {
  // Undoes a faked Date and a spied console, also after a test that failed.
  vi.useRealTimers();
  vi.restoreAllMocks();
  await fake.close();
});

/**
 * Settings live in this closure: what is saved is what the next load gives. The ports are spread
 * last, so whatever they name replaces the default.
 */
function service(ports: Partial<AiPorts> = {}, settings: AiSettings = {}) {
  return createAiCore({
    credentials: new InMemoryCredentialStore(),
    loadSettings: () => settings,
    saveSettings(saved) {
      settings = saved;
    },
    deviceId: () => 'device',
    // Fails the lists and the catalog as if there were no network, while requests to the fake
    // server still get through.
    fetch: () => Promise.reject(new Error('offline')),
    env: {},
    ...ports,
  });
}

/**
 * held counts the holds not yet released, so a test can see that the model is let go. By default
 * the model has no vision, takes tools and gets 65,536 tokens of context from the host.
 */
function localHost(model: Partial<LocalModel> = {}, backend: LocalBackend = 'llama') {
  const host = {
    held: 0,
    list: () => [{ key: 'tiny', name: 'Tiny', format: 'gguf', maxContext: 0, ...model } as LocalModel],
    contextLength: () => 65_536,
    canRun: () => true,
    visionBackend: () => false,
    // Reads fake.url when called, since the server is another one in each test.
    ensure: async () => ({ baseUrl: fake.url, backend }),
    baseUrl: () => undefined,
    toolsOff: (): boolean => false,
    hold() {
      host.held += 1;
      return () => void host.held--;
    },
  } satisfies LocalHost & { held: number };
  return host;
}

/**
 * Splits at the slash: `local/tiny` gives provider `local` and model `tiny`. An id with a slash of
 * its own would lose its end.
 */
const ref = (name: string) => ({ provider: name.split('/')[0] as string, model: name.split('/')[1] as string });
const tiny = ref('local/tiny');

describe('the model of a role', () => {
  const env = { HUNYUAN_API_KEY: 'k' };
  const t1 = ref('hunyuan/hunyuan-t1-latest');

  // The columns are name, role, settings, keys in the environment and the id expected. Each row
  // also has a local model on offer, which is why the first one shows that it is not taken
  // unasked.
  it.each<[string, ModelKind, AiSettings, AiPorts['env'], RegExp | undefined]>([
    ['none without a key, a local one not unasked', 'chat', {}, {}, undefined],
    ['a local one when chosen', 'chat', { chat: tiny }, {}, /tiny/],
    ['one that calls tools', 'chat', {}, env, /turbos/],
    ['a strong one of the newest generation', 'chat', {}, { ANTHROPIC_API_KEY: 'k' }, /opus-5-5/],
    ['a fast one for pictures', 'ocr', {}, { ANTHROPIC_API_KEY: 'k' }, /haiku-5/],
    ['a small one, not each Gemini', 'ocr', {}, { GEMINI_API_KEY: 'k' }, /flash-lite/],
    ['a small one, not each MiniMax', 'ocr', {}, { MINIMAX_API_KEY: 'k' }, /Flash/],
    ['the cheapest where none is called small', 'ocr', {}, { XAI_API_KEY: 'k' }, /grok-4\.3/],
    ['a small one for review', 'review', {}, { ANTHROPIC_API_KEY: 'k' }, /haiku-5/],
    ['a small one for review, too, where no price is known', 'review', {}, { DASHSCOPE_API_KEY: 'k' }, /flash/],
    ['the chosen one', 'chat', { chat: t1 }, env, /t1/],
    ['another when the chosen one has no key', 'chat', { chat: ref('openai/gpt-5') }, env, /turbos/],
    ['the chosen one when nothing else is there', 'ocr', { ocr: ref('openai/gpt-5') }, {}, /gpt-5/],
    ['no blind one for pictures', 'ocr', { ocr: t1 }, env, /vision/],
    ['no remote one for a blind local one', 'ocr', { ocr: tiny }, env, /tiny/],
    ['the chat’s for review and agent', 'review', { chat: t1 }, env, /t1/],
    ['the small tier’s for review', 'review', { agentTiers: { small: { model: t1 } } }, env, /t1/],
    ['the pictures’ for translation', 'translate', { chat: t1 }, env, /vision/],
    ['the chat’s for translation when none sees', 'translate', { chat: tiny }, {}, /tiny/],
  ])('%s', async (_, kind, settings, env, id) => {
    const picked = await service({ env, local: async () => localHost() }, settings).pick(kind);
    // A row without a pattern expects undefined: no model at all may be picked.
    expect(picked?.id).toEqual(id && expect.stringMatching(id));
  });

  it('is never a remote one in place of a missing local one', async () => {
    // No local host is given, so the chosen model can't be found, though a remote one has its key
    // and could answer.
    const core = service({ env }, { chat: tiny });
    await expect(core.complete({ prompt: 'private' })).rejects.toThrow('本地模型不见了：tiny');
    await expect(core.modelFor(tiny, 'ocr')).rejects.toThrow('本地模型不见了：tiny');
    const tiers = service({ env }, { agentTiers: { large: { model: tiny } } });
    await expect(tiers.pickTier('large')).rejects.toThrow('本地模型不见了：tiny');
    // The status reports null for roles that would throw, and agent follows chat. The picture role
    // has no setting, so it still finds a remote model.
    expect((await core.status()).effective).toMatchObject({ chat: null, agent: null, ocr: { provider: 'hunyuan' } });
    // Null takes a setting away: chat is gone from what is read back.
    core.setSettings({ chat: null, agentEngine: 'pro' });
    expect((await core.status()).settings).toEqual({ agentEngine: 'pro' });
  });

  it('is the newest that a subscription includes', async () => {
    const credentials = new InMemoryCredentialStore();
    // A login without an end, so it does not count as expired.
    await credentials.modify('openai', async () => ({ type: 'oauth', access: 'a', refresh: 'r', expires: Infinity }));
    const core = service({ credentials });
    const { available, effective } = await core.status();
    // The versions in the `sol` ids are compared as numbers, not letter by letter. For pictures,
    // `luna` counts as a small name.
    expect([effective.chat?.model, effective.ocr?.model]).toEqual(['gpt-6.2-sol', 'gpt-6-luna']);
    expect(available.map(({ id }) => id)).not.toContain('gpt-4o');
    expect(core.isSubscription('openai')).toBe(true);
  });
});

describe('a request', () => {
  it('carries pictures, hint and effort, and its reply is tidied', async () => {
    const core = service({ env: { ...fake.env, KQ_MOCK_REASONING: '1' } }, { chatEffort: 'high' });
    // Two replies are queued: the first answers ocr, the second complete, whose text arrives in
    // two pieces with blanks at both ends.
    fake.reply('```markdown\nSo \\( x \\) and `\\(y\\)`\n```', { thinking: 'hm', text: [' a', 'b '] });
    // The fence goes and the formula gets dollar signs, but what stands in backticks is left as
    // written.
    expect(await core.ocr('AAAA', 'so x')).toBe('So $x$ and `\\(y\\)`');
    expect(await core.complete({ prompt: 'p', system: 's' })).toBe('ab');
    const [recognition, completion] = fake.requests;
    expect(recognition?.last).toMatch(/^Convert this image\. For reference.*\n\nso x$/);
    expect(JSON.stringify(recognition?.body)).toContain('data:image/png;base64,AAAA');
    expect(completion).toMatchObject({ system: 's', last: 'p', body: { reasoning_effort: 'high' } });
  });

  // Status 429 means either waiting or a used-up quota, told apart by code or words; a wait named
  // in the words, 9 seconds here, outweighs the mention of the quota. The last row quotes the key,
  // which must come back as stars, with the line break turned into a blank.
  it.each<[Reply | 'offline', string]>([
    [{ error: { status: 401 } }, '重新填写或登录'],
    [{ error: { status: 429 } }, '等一会儿再试'],
    [{ error: { status: 429, code: 'insufficient_quota' } }, '额度用完了'],
    [{ error: { status: 429, message: 'You exceeded your current quota, please check your plan' } }, '额度用完了'],
    [{ error: { status: 429, message: 'You exceeded your current quota. Please retry in 9s.' } }, '等一会儿再试'],
    [{ error: { status: 503 } }, '稍后重试'],
    [
      { error: { status: 400, message: 'Claude Code 2.1.1 is refused; version 2.2.0 or newer is required' } },
      '版本太旧',
    ],
    [{ overflow: true }, '上下文长度'],
    [{ text: ' ' }, '什么也没有回答'],
    [{ text: 'half', end: 'drop' }, '连接断了'],
    [{ text: 'half', end: 'cut' }, '连接断了'],
    ['offline', '检查网络'],
    [{ error: { status: 400, message: 'Odd: made-up-key\nis odd' } }, 'Odd: *** is odd'],
  ])('that meets %j says %s', async (reply, words) => {
    // afterEach closes the server as well, so close has to bear a second call.
    if (reply === 'offline') await fake.close();
    else fake.reply(reply);
    await expect(service({ env: fake.env }).test(ref('mock/mock-coder'))).rejects.toThrow(words);
  });

  it('tests a model with what a chat sends', async () => {
    const core = service({ env: { ...fake.env, KQ_MOCK_REASONING: '1' } }, { chatEffort: 'high' });
    // The fake refuses only a request with both tools and high effort. A barer one would get `Got
    // it` and succeed, so the rejection proves what was sent.
    fake.always(({ tools, body }) =>
      tools.length > 0 && body.reasoning_effort === 'high'
        ? { error: { status: 404, message: 'No endpoints found that support tool use' } }
        : 'Got it',
    );
    await expect(core.test(ref('mock/mock-coder'))).rejects.toThrow('support tool use');
  });

  // The order of the sendings counts, for readReply remembers by server and model whether ends are
  // explained. The cut `whole` passes only because earlier replies ended without a reason. The
  // plain `whole` after it shows that the server can give one, and from then on both kinds of end
  // are failures.
  it('takes a reply for whole that ends without a reason, where the server never gives one', async () => {
    const models = await service({ env: fake.env }).models();
    const model = models.getModel('mock', 'mock-coder')!;
    async function send(reply: Reply) {
      fake.reply(reply);
      const { stopReason, content } = await models.completeSimple(model, { messages: [] });
      return [stopReason, content.length];
    }
    const call = { tools: [{ name: 'look', args: { at: 1 } }] };
    expect(await send({ text: 'whole', end: 'unexplained' })).toEqual(['stop', 1]);
    expect(await send({ ...call, end: 'unexplained' })).toEqual(['toolUse', 1]);
    // The arguments break off within the JSON, so the call is not whole, whatever the stream says
    // of its end.
    expect(await send({ tools: [{ name: 'look', args: '{"at' }], end: 'unexplained' })).toEqual(['error', 1]);
    expect(await send({ end: 'unexplained' })).toEqual(['error', 0]);
    expect(await send({ text: 'whole', end: 'cut' })).toEqual(['stop', 1]);
    expect(await send({ text: 'whole' })).toEqual(['stop', 1]);
    expect(await send({ text: 'half', end: 'unexplained' })).toEqual(['error', 1]);
    expect(await send({ text: 'half', end: 'cut' })).toEqual(['error', 1]);
  });

  // Both must come out as empty arguments without an argumentsError; the comparison of the full
  // block would show one that stayed.
  it.each(['', 'null'])('takes a call whose arguments are %j for one without any', async (args) => {
    const models = await service({ env: fake.env }).models();
    fake.reply({ tools: [{ name: 'look', args }] });
    const { content } = await models.completeSimple(models.getModel('mock', 'mock-coder')!, { messages: [] });
    expect(content).toEqual([{ type: 'toolCall', id: expect.any(String), name: 'look', arguments: {} }]);
  });

  it('goes on where the length limit has cut its reply, unless that leads nowhere', async () => {
    const core = service({ env: fake.env });
    // The parts are joined with nothing between them, so `tw` and `o` become one word again.
    fake.reply({ text: 'One, tw', finish: 'length' }, { text: 'o, three', finish: 'length' }, ' and four.');
    expect(await core.complete({ prompt: 'count' })).toBe('One, two, three and four.');
    // Each continuation adds the part received and a new user turn: one message, then three, then
    // five.
    expect(fake.requests[2]?.body.messages.map(({ role }) => role).join(' ')).toBe(
      'user assistant user assistant user',
    );
    // An empty part and one that repeats itself lead nowhere. That no continuation was asked for
    // shows in the last request, which is still `count`.
    for (const text of ['', 'and so on '.repeat(100)]) {
      fake.reply({ text, finish: 'length' }, 'never asked for');
      await expect(core.complete({ prompt: 'count' })).rejects.toThrow('长度上限');
      expect(fake.requests.at(-1)?.last).toBe('count');
      // Uses up the reply that was queued in vain, so that the next round starts with an empty
      // queue.
      await core.complete({ prompt: 'the next' });
    }
    // ocr does not continue a page that was cut; it fails instead of returning half.
    fake.reply({ text: 'Half a page', finish: 'length' });
    await expect(core.ocr('AAAA')).rejects.toThrow('长度上限');
  });

  // The columns are name, model, options, stop reasons of earlier replies and the expected part of
  // the body. The small question asks for 64 tokens and reserves 4,064, so 4,000 more. After a cut
  // reply one model gets 132,000, while the one with the lower limit stays at 30,000.
  it.each<[string, string, object, string[], object]>([
    ['a chat’s', 'moonshotai/kimi-k3.1-pro', {}, ['stop'], { max_tokens: 28_000, reasoning_effort: 'low' }],
    ['a deep chat’s', 'xai/grok-4.7', { reasoning: 'high' }, ['stop'], { max_output_tokens: 40_000 }],
    ['a small question’s', 'moonshotai/kimi-k3.1-pro', { maxTokens: 64 }, [], { max_tokens: 4064 }],
    ['the one after a cut reply’s', 'xai/grok-4.7', {}, ['stop', 'length'], { max_output_tokens: 132_000 }],
    ['a model’s with a lower limit', 'xai/grok-4.3', { reasoning: 'high' }, ['length'], { max_output_tokens: 30_000 }],
  ])('reserves %s answer (%s, %j)', async (_, name, options, earlier, expected) => {
    const models = await service({ env: { MOONSHOT_API_KEY: 'k', XAI_API_KEY: 'k' } }).models();
    const { provider, model: id } = ref(name);
    const model = models.getModel(provider, id)!;
    // The earlier replies differ only in their stop reason, the one thing about them that the rows
    // vary.
    const before = earlier.map((stopReason) => ({
      ...{ role: 'assistant', content: [{ type: 'text', text: 'a' }], stopReason, timestamp: 1 },
      ...{ api: model.api, provider, model: id, usage: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 } },
    }));
    const messages = [...before, { role: 'user', content: 'b', timestamp: 2 }] as Context['messages'];
    const bodies: object[] = [];
    await models.completeSimple(
      model,
      { messages },
      {
        ...{ ...options, maxRetries: 0 },
        // Notes the body and refuses with 400. With maxRetries at 0 the library does not repeat
        // the request.
        async fetch(_url, init) {
          bodies.push(JSON.parse(String(init?.body)));
          return new Response('', { status: 400 });
        },
      },
    );
    // The arrays must agree in length too, so this also proves that a single request was sent.
    expect(bodies).toMatchObject([expected]);
  });

  it('is asked anew with more room when the model has only thought', async () => {
    const core = service({ env: { ...fake.env, KQ_MOCK_REASONING: '1' } });
    // The first reply is thought alone, cut by the limit. The second request then reserves 8,000
    // tokens in place of 3,000.
    fake.reply({ thinking: 'hm', finish: 'length' }, 'Title');
    expect(await core.complete({ prompt: 'p', fast: true })).toBe('Title');
    expect(fake.requests.map(({ body }) => body.max_tokens)).toEqual([3000, 8000]);
  });

  it('is sent again when it is refused for the moment', async () => {
    fake.reply({ error: { status: 503 } }, 'ok');
    const { complete } = service({ env: fake.env });
    expect(await complete({ prompt: 'p' })).toBe('ok');
    // A wait of 50 seconds is not sat out but reported to the caller.
    fake.reply({ error: { status: 429, message: 'No', headers: { 'retry-after': '50' } } });
    await expect(complete({ prompt: 'p' })).rejects.toThrow('等一会儿再试');
    fake.reply({ error: { status: 429, message: 'Rate limit exceeded: free-models-per-day' } }, 'asked in vain');
    await expect(complete({ prompt: 'p' })).rejects.toThrow('明天');
    // Two requests for the first question and one for each of the others: 2 + 1 + 1. The refusal
    // for the whole day is not followed by another attempt.
    expect(fake.requests).toHaveLength(4);
  });

  it('that is only to be fast takes a model that cannot see, one with pictures does not', async () => {
    // The only model here has no vision: enough for a quick text, not for a picture.
    const core = service({ local: async () => localHost() }, { chat: tiny });
    fake.reply('quick');
    expect(await core.complete({ prompt: 'p', fast: true })).toBe('quick');
    const images = [{ data: 'AAAA', mimeType: 'image/png' }];
    await expect(core.complete({ prompt: 'p', kind: 'chat', images })).rejects.toThrow('识图模型');
  });

  it('says what is missing', async () => {
    await expect(service().complete({ prompt: 'p' })).rejects.toThrow('还没有可用的模型');
    await expect(service().ocr('AAAA')).rejects.toThrow('还没有可用的识图模型');
    await expect(service().test(tiny)).rejects.toThrow('模型不存在');
    await expect(service().setKey('openai', 'two\nlines')).rejects.toThrow('不像 API key');
  });
});

describe('a local model', () => {
  async function send(host: LocalHost, context: Context, options = {}) {
    const models = await service({ local: async () => host }).models();
    // Goes to the end of the queue, so a test that has queued a reply of its own gets that one
    // first.
    fake.reply('ok');
    return models.completeSimple(models.getModel('local', 'tiny') as never, context, options);
  }
  const hello: Context = { systemPrompt: 'Be brief.', messages: [{ role: 'user', content: 'hi', timestamp: 1 }] };

  // A window of 1,024 is raised to 2,048, and half of it is for the answer. A model that names no
  // maximum gets the host's 65,536 and a quarter of that, 16,384, for the answer. In the last row
  // the record has vision, but for mlx the host's visionBackend says no, so only text is taken.
  it.each<[Partial<LocalModel>, object]>([
    [{ maxContext: 1024 }, { contextWindow: 2048, maxTokens: 1024, reasoning: true }],
    [{ vision: true }, { contextWindow: 65_536, maxTokens: 16_384, input: ['text', 'image'] }],
    [
      { vision: true, format: 'mlx', thinks: false },
      { input: ['text'], reasoning: false },
    ],
  ])('%j is offered as %j', async (record, model) => {
    expect(await service({ local: async () => localHost(record) }).modelFor(tiny, 'chat')).toMatchObject(model);
  });

  // The caller's temperature of 0 wins over the record's 0.6, while top_k stays. With thinkTags, a
  // tag in the system prompt turns thinking on or off. Without them, on lmstudio, an empty thought
  // that is already closed is sent last, unless reasoning was asked for.
  it.each<[Partial<LocalModel>, LocalBackend, object, object]>([
    [
      { sampling: { temperature: 0.6, top_k: 20 }, thinks: false, thinkTags: true },
      'mlx',
      { temperature: 0 },
      { system: 'Be brief.', body: { temperature: 0, top_k: 20, repetition_penalty: 1.05 } },
    ],
    [{ thinkTags: true }, 'lmstudio', {}, { system: 'Be brief. <|think_off|>', last: 'hi' }],
    [{ thinkTags: true }, 'llama', { reasoning: 'low' }, { system: 'Be brief. <|think_on|>' }],
    [{}, 'lmstudio', {}, { last: '<think>\n\n</think>\n\n' }],
    [{}, 'lmstudio', { reasoning: 'low' }, { last: 'hi' }],
  ])('%j on %s with %j', async (record, backend, options, request) => {
    const host = localHost(record, backend);
    await send(host, hello, options);
    expect(fake.requests).toMatchObject([request]);
    // The release may come a little after the reply is complete, so the count is polled.
    await expect.poll(() => host.held).toBe(0);
  });

  it('with a small window has room for more than a word', async () => {
    const earlier = await send(localHost({ maxContext: 4096 }), hello);
    // These 2,800 words fill most of the 4,096 tokens, so the room for the answer falls to 512.
    const long = 'word '.repeat(2800);
    await send(localHost({ maxContext: 4096 }), { messages: [{ role: 'user', content: long, timestamp: 1 }] });
    // What the provider counted before a compaction says nothing of the history after it.
    const summary = { role: 'user' as const, content: 'So far', timestamp: 1, lumivane: { summary: { at: 3 } } };
    // 3,500 counted tokens would leave 596 of 4,096, too few for the check against 1,000. The
    // count dates from time 2 and the summary from 3, so it has to be left out.
    const counted = { ...earlier, timestamp: 2, usage: { ...earlier.usage, input: 3500 } };
    await send(localHost({ maxContext: 4096 }), { messages: [summary, counted, ...hello.messages] });
    expect(fake.requests.map(({ body }) => Number(body.max_tokens) > 1000)).toEqual([true, false, true]);
    expect(fake.requests[1]?.body.max_tokens).toBe(512);
  });

  it('without tools reads past calls as text', async () => {
    const earlier = await send(localHost(), hello);
    const content = [
      { type: 'text' as const, text: 'seen' },
      { type: 'image' as const, data: '', mimeType: '' },
    ];
    // A tool is declared here, yet toolsOff makes the request go without it, and the past call and
    // its result become plain turns of text.
    await send(
      { ...localHost(), toolsOff: () => true },
      {
        tools: [{ name: 'look', description: '', parameters: { type: 'object' } as never }],
        messages: [
          { ...earlier, content: [{ type: 'toolCall', id: '1', name: 'look', arguments: { at: 1 } }] },
          { role: 'toolResult', toolCallId: '1', toolName: 'look', content, isError: false, timestamp: 2 },
        ],
      },
    );
    expect(fake.requests[1]?.tools).toEqual([]);
    expect(fake.requests[1]?.body.messages).toEqual([
      { role: 'assistant', content: '[look({"at":1})]' },
      { role: 'user', content: '[look →]\nseen\n[image]' },
    ]);
  });

  it('may be silent for longer than a provider', async () => {
    const usual = getGlobalDispatcher();
    onTestFinished(() => setGlobalDispatcher(usual));
    setGlobalDispatcher(new Agent({ headersTimeout: 1 }));
    // The global dispatcher gives up on headers after 1 ms. The host's own has a limit of 0, which
    // undici takes for none, so it outlasts the 2.5 seconds.
    const host = { ...localHost(), patience: async () => ({ dispatcher: new Agent({ headersTimeout: 0 }) }) };
    fake.reply({ after: sleep(2500), text: 'At last' });
    expect(await send(host, hello)).toMatchObject({ content: [{ text: 'At last' }] });
  });

  it('that does not load gives a failed reply and is let go', async () => {
    const host = localHost();
    host.ensure = () => Promise.reject(new Error('no memory'));
    // The failure arrives as a reply with stopReason `error`, not as a rejection, so callers need
    // not catch it; no hold may be left over.
    expect(await send(host, hello)).toMatchObject({ stopReason: 'error', errorMessage: 'no memory' });
    expect(host.held).toBe(0);
  });
});

it('notes in the user’s language that the catalog can’t be fetched', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  onTestFinished(() => setLang('zh'));
  setLang('en');
  // syncModels does nothing without a cache file, hence this empty one. Without credentials no
  // list is asked for, so only the catalog warns, and an unforced refresh does not reject.
  await service({ modelCache: { load: () => null, save() {} } }).syncModels();
  expect(warn).toHaveBeenCalledWith('[models] The public catalogue could not be fetched:', 'offline');
});

it('keeps lists and catalog fresh through failures and restarts', async () => {
  // Only Date is faked. Timers stay real, so waits in the code still come to an end while the
  // hours are skipped.
  vi.useFakeTimers({ toFake: ['Date'] });
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const later = (hours: number) => vi.setSystemTime(Date.now() + hours * 3_600_000);
  const retired = { models: { 'deepseek-flash': { status: 'deprecated' } } };
  const asked: string[] = [];
  let online = true;
  let stored: ModelCache | null = null;
  const ports = {
    credentials: new InMemoryCredentialStore(),
    onModelsChanged: vi.fn(),
    modelCache: {
      load: () => stored,
      save(cache) {
        // Stored by way of JSON, so a later core gets a copy as from a file, not the object that
        // an earlier one holds.
        stored = JSON.parse(JSON.stringify(cache));
      },
    },
    async fetch(url, { headers }) {
      // Noted before the failure below, so attempts made offline are counted too.
      asked.push(url.endsWith('/models') ? 'list' : 'catalog');
      if (!online) return new Response(null, { status: 500 });
      if (url.endsWith('/models')) return Response.json({ data: [{ id: 'deepseek-v9' }] });
      // Answers that nothing has changed since that etag; freshCatalog then keeps the catalog and
      // renews its time.
      if (headers['if-none-match'] === 'one') return new Response(null, { status: 304 });
      return Response.json({ deepseek: retired, xai: retired, groq: retired }, { headers: { etag: 'one' } });
    },
  } satisfies Partial<AiPorts>;
  await ports.credentials.modify('deepseek', async () => ({ type: 'api_key', key: 'k' }));
  let core = service(ports);
  const offered = async () => (await core.status()).available.map(({ id }) => id);
  async function sync() {
    // Two calls at once share one flight, so each kind is noted once at most. splice empties the
    // notes for the next round.
    const [changed] = await Promise.all([core.syncModels(), core.syncModels()]);
    return [changed, ...asked.splice(0).sort()];
  }

  expect(await sync()).toEqual([true, 'catalog', 'list']);
  expect(await offered()).toEqual(['deepseek-v4-pro', 'deepseek-v9']);
  // No time has passed since the first refresh, so neither is due and nothing is asked for.
  expect(await sync()).toEqual([false]);

  // 25 hours exceed both intervals, 6 and 24. The new core has only the stored times to go by, and
  // since the content comes back the same, it reports no change.
  later(25);
  core = service(ports);
  expect(await sync()).toEqual([false, 'catalog', 'list']);
  later(25);
  online = false;
  expect(await sync()).toEqual([false, 'catalog', 'list']);
  // Both fetches have failed, and the old list and catalog still stand.
  expect(await offered()).toEqual(['deepseek-v4-pro', 'deepseek-v9']);
  expect(ports.onModelsChanged).toHaveBeenCalledOnce();

  // A failed catalog waits 6 hours, so 7 are enough. No list is asked for, as the credential is
  // gone, and the list that drops out with it is the change.
  later(7);
  await ports.credentials.delete('deepseek');
  expect(await sync()).toEqual([true, 'catalog']);
  expect(stored).toHaveProperty('lists', {});
  // The catalog was last confirmed at hour 25 and it is now hour 57, so it is due, and the server
  // still fails: a forced refresh would throw. The false shows that none is begun with the mock's
  // environment.
  expect(await service({ ...ports, env: fake.env }).syncModels(true)).toBe(false);
});
