/*
 * Checks the two sources of model facts and how they are merged. The first block sends
 * fetchModelList through a fake fetch that checks the request and answers with a vendor's body.
 * The second parses one small public catalog, and its entry for one provider then serves both the
 * parsing test and the merging test, so a change to those models touches both.
 */
import { describe, expect, it } from 'vitest';
import { FREE, mergeCatalog, parseCatalog } from './catalog.ts';
import { fetchModelList } from './vendor-list.ts';
import type { ChatModel, Fetch } from './vendors.ts';

// Each case holds something that must be left out of the list: an entry without an id, a model
// that cannot generate content, a hidden one, or ids that are not the vendor's chat models.
describe('a vendor’s list', () => {
  it.each([
    {
      provider: 'anthropic',
      body: { data: [{ id: 'claude-9', display_name: 'Nine' }, {}] },
      request: ['https://api.anthropic.com/v1/models?limit=1000', { 'x-api-key': 'k' }],
      list: [{ id: 'claude-9', name: 'Nine' }],
    },
    {
      provider: 'google',
      body: {
        models: [
          { name: 'models/gemini-9', displayName: 'Nine', supportedGenerationMethods: ['generateContent'] },
          { name: 'models/gemini-8', supportedGenerationMethods: ['countTokens'] },
        ],
      },
      request: ['https://vendor.test/v1/models?pageSize=1000', { 'x-goog-api-key': 'k' }],
      list: [{ id: 'gemini-9', name: 'Nine' }],
    },
    {
      provider: 'openai',
      body: {
        models: [
          { slug: 'gpt-8', visibility: 'list', input_modalities: ['text'], context_window: 9 },
          { slug: 'gpt-7', visibility: 'hide' },
          { slug: 'gpt-9' },
        ],
      },
      request: ['https://vendor.test/v1/models', { Authorization: 'Bearer k', extra: 'yes' }],
      list: [{ id: 'gpt-9' }, { id: 'gpt-8', vision: false, contextWindow: 9 }],
    },
    {
      provider: 'qwen',
      body: { data: [{ id: 'qwen9' }, { id: 'qwen-tts' }, { id: 'other' }] },
      request: ['https://vendor.test/v1/models', { accept: 'application/json' }],
      list: [{ id: 'qwen9' }],
    },
  ])('of $provider', async ({ provider, body, request, list }) => {
    // The expectations run while the request is made, and the headers may hold more than the case
    // names.
    const fetch: Fetch = async (url, { headers }) => {
      expect([url, headers]).toMatchObject(request);
      expect(headers).not.toHaveProperty('removed');
      return Response.json(body);
    };
    // The address ends in two slashes, yet the expected URLs have just one before "models". A
    // header set to null must not be sent at all.
    const access = { baseUrl: 'https://vendor.test/v1//', apiKey: 'k', headers: { extra: 'yes', removed: null } };
    expect(await fetchModelList(fetch, provider, access)).toEqual(list);
  });
});

describe('the public catalog', () => {
  // These cover the gaps in a catalog: a-1 has a price for input only, so its cost counts as
  // unknown, and b-2 has no name, so one is made from its id.
  const models = {
    'a-1': {
      name: 'One (Latest)',
      release_date: '2025-01',
      cost: { input: 1 },
      limit: { context: 128_000, output: 7 },
    },
    'b-2': { release_date: '2026-01', cost: { input: 1, output: 2 }, modalities: { input: ['image'] } },
    'a-0': { status: 'deprecated' },
    'a-mute': { tool_call: false },
  };
  // The same models stand under three vendors because parseCatalog refuses a document with fewer.
  const entry = parseCatalog({ xai: { models }, groq: { models }, zhipuai: { models } }, 5)?.providers.zhipu;

  it('is parsed', () => {
    expect(entry).toMatchObject({
      models: [
        { id: 'b-2', name: 'B 2', vision: true, cost: { input: 1, output: 2, cacheRead: 0, cacheWrite: 0 } },
        { id: 'a-1', name: 'One', cost: undefined },
      ],
      drop: ['a-0', 'a-mute'],
    });
  });

  // The last document names three vendors, but deepseek lists no models, so only two count.
  it.each([null, 'text', { xai: { models }, groq: { models }, deepseek: {} }])('is not %j', (document) => {
    expect(parseCatalog(document, 5)).toBeNull();
  });

  // For b-2 the list's "no vision" beats the catalog's image input. The model b-1, found in
  // neither source, comes back unchanged, and a-0 is not added although the vendor lists it,
  // because the catalog drops it.
  it('yields to the vendor’s list, and gives new models no more than the protocol of their relatives', () => {
    const builtIn = [
      { id: 'a-1', api: 'first', input: ['text'], cost: { ...FREE, input: 9 } },
      {
        id: 'b-1',
        api: 'second',
        input: ['text', 'image'],
        reasoning: true,
        cost: { ...FREE, input: 9 },
        contextWindow: 1e6,
        maxTokens: 3e5,
      },
    ] as ChatModel[];
    const list = [
      { id: 'b-2', vision: false },
      { id: 'a-0' },
      { id: 'a-1', contextWindow: 200_000 },
      { id: 'b-5' },
      { id: 'b-5-8k' },
    ];
    // The limit of 4096 holds for both unknown models: b-5-8k has a window of 8 × 1024 = 8192,
    // half of which is just 4096.
    const unknown = { cost: FREE, input: ['text'], reasoning: false, maxTokens: 4096 };
    expect(mergeCatalog(builtIn, entry, list).models).toMatchObject([
      { id: 'b-2', api: 'second', input: ['text'], cost: { output: 2 } },
      { id: 'a-1', contextWindow: 200_000, maxTokens: 7, cost: { input: 9 } },
      builtIn[1],
      { id: 'b-5', api: 'second', ...unknown, contextWindow: 128_000 },
      { id: 'b-5-8k', api: 'second', ...unknown, contextWindow: 8192 },
    ]);
  });
});
