import type { Api, Model } from '@earendil-works/pi-ai';
import type { CredentialInfo } from '@lumivane/core/channels';

export type ChatModel = Model<Api>;

export type Fetch = (
  url: string,
  options: { headers: Record<string, string>; signal: AbortSignal },
) => Promise<{ status: number; headers: { get(name: string): string | null }; json(): Promise<unknown> }>;

export const MOCK_PROVIDER = 'mock';

interface Vendor {
  /** Its key in the public catalog. */
  catalog?: string;
  /** The kinds of credential with which its own list of models can be fetched. */
  lists?: CredentialInfo['type'][];
  /** Its ids that are offered, where not all are. */
  ids?: RegExp;
  /** Its models that refuse requests with tools. */
  withoutTools?: RegExp;
}

const KEY: Vendor['lists'] = ['api_key'];

/** The supported providers, in the order in which they are shown and tried. */
export const VENDORS: Record<string, Vendor> = {
  openai: { catalog: 'openai', lists: ['api_key', 'oauth'], ids: /^(?:gpt-(?!3|4(?:-|$))|o\d|chat-)/ },
  anthropic: { catalog: 'anthropic', lists: KEY },
  google: { catalog: 'google', lists: KEY, ids: /^gem(?:ini|ma)-/ },
  'github-copilot': {},
  xai: { catalog: 'xai', lists: KEY },
  deepseek: { catalog: 'deepseek', lists: KEY },
  'moonshotai-cn': { catalog: 'moonshotai-cn', lists: KEY },
  moonshotai: { catalog: 'moonshotai', lists: KEY },
  'kimi-coding': {},
  zhipu: { catalog: 'zhipuai', lists: KEY },
  zai: { catalog: 'zai-coding-plan' },
  qwen: { catalog: 'alibaba-cn', lists: KEY, ids: /^qwen/ },
  xiaomi: { catalog: 'xiaomi', lists: KEY },
  hunyuan: { withoutTools: /t1|vision/ },
  'minimax-cn': { catalog: 'minimax-cn' },
  minimax: { catalog: 'minimax' },
  mistral: { catalog: 'mistral' },
  groq: { catalog: 'groq', lists: KEY },
  openrouter: { catalog: 'openrouter' },
};

const NOT_FOR_CHAT =
  /embed|rerank|moderation|whisper|transcribe|realtime|robotics|computer-use|deep-research|\b(?:tts|asr|audio|live|image|imagine|video|search|guard)\b/i;

/** Vendors list their models for speech, pictures and embeddings among those that one can talk to. */
export const isChatId = (id: string): boolean => !NOT_FOR_CHAT.test(id);

export const isVendorId = (provider: string, id: string): boolean => VENDORS[provider]?.ids?.test(id) ?? true;

export const callsTools = ({ provider, id }: ChatModel): boolean => !VENDORS[provider]?.withoutTools?.test(id);

type Json = Record<string, unknown>;

export const asObject = (value: unknown): Json => (typeof value === 'object' && value !== null ? (value as Json) : {});
export const asList = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
export const asText = (value: unknown): string | undefined => (typeof value === 'string' && value ? value : undefined);
export const asAmount = (value: unknown): number | undefined =>
  typeof value === 'number' && Number.isFinite(value) && value >= 0 ? value : undefined;
