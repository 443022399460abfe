/*
 * Registers further vendors that speak the OpenAI completions protocol, and a mock one at a given
 * address. Each goes through `compatible`, which turns rows of model facts into a provider with
 * its own address and key variable. Some rows come from the library's tables for other providers,
 * and the rest are written out here.
 */
import { createProvider, envApiKeyAuth, type Model, type MutableModels } from '@earendil-works/pi-ai';
import { openAICompletionsApi } from '@earendil-works/pi-ai/api/openai-completions.lazy';
import { QWEN_TOKEN_PLAN_CN_MODELS } from '@earendil-works/pi-ai/providers/qwen-token-plan-cn.models';
import { XIAOMI_MODELS } from '@earendil-works/pi-ai/providers/xiaomi.models';
import { ZAI_MODELS } from '@earendil-works/pi-ai/providers/zai.models';
import { FREE } from './catalog.ts';
import { MOCK_PROVIDER } from './vendors.ts';

/**
 * Leaves out the three fields that `compatible` fills in itself.
 */
type Row = Omit<Model<'openai-completions'>, 'api' | 'provider' | 'baseUrl'>;

export const PLAIN_COMPAT = {
  supportsStore: false,
  supportsDeveloperRole: false,
  maxTokensField: 'max_tokens',
} as const;

/**
 * The three fields come after the spread because rows from the library's tables bring their own.
 * In the other order, a model of "zhipu" would keep the provider and address of the table it came
 * from.
 */
function compatible(id: string, name: string, baseUrl: string, keyVariable: string, rows: Row[]) {
  return createProvider({
    id,
    name,
    baseUrl,
    auth: { apiKey: envApiKeyAuth(`${name} API key`, [keyVariable]) },
    models: rows.map((row) => ({ ...row, api: 'openai-completions' as const, provider: id, baseUrl })),
    api: openAICompletionsApi(),
  });
}

/** Registers the vendors that the library lacks, or knows only by their subscription plans. */
export function extraProviders(registry: MutableModels): void {
  // With FREE as the cost, use of these models is counted as 0, whatever the vendor charges, until
  // the catalog supplies prices.
  const hunyuan = { cost: FREE, compat: PLAIN_COMPAT };
  // The plan's table may hold models of other makers too; only ids that begin with "qwen" are
  // taken over.
  const qwen = Object.values(QWEN_TOKEN_PLAN_CN_MODELS).filter(({ id }) => id.startsWith('qwen'));
  const providers = [
    compatible(
      'zhipu',
      'Zhipu AI',
      'https://open.bigmodel.cn/api/paas/v4',
      'ZHIPUAI_API_KEY',
      Object.values(ZAI_MODELS),
    ),
    compatible('xiaomi', 'Xiaomi MiMo', 'https://api.xiaomimimo.com/v1', 'MIMO_API_KEY', Object.values(XIAOMI_MODELS)),
    compatible('qwen', 'Qwen', 'https://dashscope.aliyuncs.com/compatible-mode/v1', 'DASHSCOPE_API_KEY', qwen),
    compatible('hunyuan', 'Tencent Hunyuan', 'https://api.hunyuan.cloud.tencent.com/v1', 'HUNYUAN_API_KEY', [
      {
        ...hunyuan,
        id: 'hunyuan-turbos-latest',
        name: 'Hunyuan TurboS',
        reasoning: false,
        input: ['text'],
        contextWindow: 44_000,
        maxTokens: 16_000,
      },
      {
        ...hunyuan,
        id: 'hunyuan-t1-latest',
        name: 'Hunyuan T1',
        reasoning: true,
        input: ['text'],
        contextWindow: 96_000,
        maxTokens: 64_000,
      },
      {
        ...hunyuan,
        id: 'hunyuan-vision',
        name: 'Hunyuan Vision',
        reasoning: false,
        input: ['text', 'image'],
        contextWindow: 32_000,
        maxTokens: 8000,
      },
    ]),
  ];
  // Each provider is registered under its id, which every one of its models also carries in
  // `provider`; the two must agree for a model to find its provider.
  for (const provider of providers) registry.setProvider(provider);
}

/**
 * Only the first model follows `reasoning`; the audio model never reasons. Pictures go to the
 * first and sound to the second, so neither takes both.
 */
export function mockProvider(registry: MutableModels, url: string, reasoning: boolean): void {
  const cost = { input: 3, output: 15, cacheRead: 0.3, cacheWrite: 3.75 };
  const mock = { contextWindow: 128_000, maxTokens: 8000, cost, compat: PLAIN_COMPAT };
  // The library's types know no audio.
  const hearing = ['text', 'audio'] as Row['input'];
  registry.setProvider(
    compatible(MOCK_PROVIDER, 'Mock', url, 'KQ_MOCK_AI_KEY', [
      { ...mock, id: 'mock-coder', name: 'Mock Coder', reasoning, input: ['text', 'image'] },
      { ...mock, id: 'mock-audio', name: 'Mock Audio', reasoning: false, input: hearing },
    ]),
  );
}
