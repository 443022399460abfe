import type { Rights } from './rights.ts';

/** Names one model everywhere: in settings, tests and conversations. */
export interface ModelRef {
  provider: string;
  model: string;
}

/** The role that a model is picked for; `ocr` is also the fast model. */
export type ModelKind = 'chat' | 'ocr' | 'agent' | 'translate' | 'review';
export type AgentTier = 'small' | 'large' | 'max';
export type ThinkingLevel = 'off' | 'minimal' | 'low' | 'medium' | 'high' | 'xhigh' | 'max';

/** A role without a model is served automatically. */
export interface AiSettings {
  chat?: ModelRef;
  ocr?: ModelRef;
  agent?: ModelRef;
  translate?: ModelRef;
  chatEffort?: ThinkingLevel;
  agentEffort?: ThinkingLevel;
  agentTiers?: Partial<Record<AgentTier, { model: ModelRef; effort?: ThinkingLevel }>>;
  /** The engine that new agent conversations start with. */
  agentEngine?: string;
  ultraConcurrency?: number;
}

/** Laid over the stored settings; null takes a field away. */
export type AiSettingsChange = { [K in keyof AiSettings]?: AiSettings[K] | null };

export interface AvailableModel {
  provider: string;
  /** The heading under which lists show it. */
  group: string;
  id: string;
  name: string;
  levels: ThinkingLevel[];
  vision: boolean;
  /** It can be sent sound. */
  hears?: boolean;
  contextWindow: number;
  /** Per million tokens. */
  cost: { input: number; output: number };
  /** Reached through a subscription, so that its price does not apply. */
  subscription: boolean;
}

export interface CredentialInfo {
  providerId: string;
  type: 'api_key' | 'oauth';
}

export interface AiStatus {
  credentials: CredentialInfo[];
  available: AvailableModel[];
  settings: AiSettings;
  effective: Record<Exclude<ModelKind, 'review'>, ModelRef | null>;
  /** Where the key to the stored credentials lies: in the system's keychain, or for want of one in a private file. */
  keyStorage?: 'keychain' | 'file';
  /** What was stored can't be read any more, as its file or the key to it is damaged. */
  credentialsLost?: boolean;
}

export interface ProviderInfo {
  id: string;
  name: string;
  takesKey: boolean;
  /** What one signs in with, when the provider has a sign-in. */
  signIn?: string;
}

export interface CompletionRequest {
  prompt: string;
  system?: string;
  /** `data` is base 64. */
  images?: { data: string; mimeType: string }[];
  kind?: ModelKind;
  fast?: boolean;
}

/** A failed model request, as the user is told of it. */
export interface ModelFailure {
  message: string;
  /** The message in Chinese, where this computer speaks another language: see `retold`. */
  source?: string;
  /** `limit` is what the account can't do at all, `quota` what it has used up. */
  kind?:
    | ('version' | 'auth' | 'region' | 'quota' | 'limit' | 'rate' | 'network')
    | ('cut' | 'server' | 'model' | 'overflow' | 'refused');
  /** The settings are where it can be put right. */
  action?: { type: 'settings' };
  /** The provider's own words, without secrets. */
  raw?: string;
  /** The client version that the provider demands. */
  required?: string;
}

export type LoginPrompt =
  | { type: 'text' | 'secret' | 'manual_code'; message: string; placeholder?: string }
  | { type: 'select'; message: string; options: readonly { id: string; label: string; description?: string }[] };

export type LoginEvent =
  | { type: 'info'; message: string; links?: readonly { url: string; label?: string }[] }
  | { type: 'auth_url'; url: string; instructions?: string }
  | { type: 'device_code'; userCode: string; verificationUri: string }
  | { type: 'progress'; message: string }
  | { type: 'done' };

export type LocalBackend = 'mlx' | 'llama' | 'lmstudio';

/** A chat model in the models folder. */
export interface LocalModel {
  key: string;
  name: string;
  /** In bytes. */
  size: number;
  /** Relative to the models folder. */
  path: string;
  publisher: string;
  /** In tokens. */
  maxContext: number;
  tools: boolean;
  vision: boolean;
  /** The parameter count as its name gives it, such as `8B`. */
  params: string | null;
  arch: string | null;
  format: 'mlx' | 'gguf';
  quant: string | null;
  /** Its chat template switches thinking on and off with tags. */
  thinkTags: boolean;
  /** Absent counts as yes. */
  thinks?: boolean;
  sampling?: { temperature?: number; top_p?: number; top_k?: number };
}

export interface ModelRequests {
  'ai:catalog': () => ProviderInfo[];
  'ai:status': () => AiStatus;
  'ai:setKey': (provider: string, key: string) => void;
  'ai:logout': (provider: string) => void;
  'ai:setSettings': (change: AiSettingsChange) => void;
  /** Resolves when the sign-in has ended. */
  'ai:login': (provider: string) => void;
  'ai:login-cancel': () => void;
  /** Null cancels. */
  'ai:prompt-answer': (promptId: number, answer: string | null) => void;
  /** Takes a PNG in base 64 and, as a hint, the text that the document has for the same region. */
  'ai:ocr': (image: string, hint?: string) => string;
  /** `job` is an id of the page's choice, by which it can cancel the request. */
  'ai:complete': (request: CompletionRequest, job?: string) => string;
  'ai:complete-cancel': (job: string) => void;
  'ai:test': (model: ModelRef) => string;
}

export const rights: Rights<ModelRequests> = {
  'ai:catalog': 'view',
  'ai:status': 'view',
  'ai:setKey': 'approve',
  'ai:logout': 'approve',
  'ai:setSettings': 'operate',
  'ai:login': 'approve',
  'ai:login-cancel': 'operate',
  'ai:prompt-answer': 'approve',
  'ai:ocr': 'operate',
  'ai:complete': 'operate',
  'ai:complete-cancel': 'operate',
  'ai:test': 'operate',
};

export interface ModelEvents {
  /** The status is no longer what it was: models, credentials or settings changed. */
  'ai:models-changed': [];
  'ai:prompt': [promptId: number, prompt: LoginPrompt];
  'ai:prompt-cancel': [promptId: number];
  'ai:login-event': [event: LoginEvent];
}
