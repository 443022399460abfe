import type { LocalBackend, LocalModel } from './models.ts';
import type { Rights } from './rights.ts';

// All sizes here are in bytes.

export type ModelFormat = LocalModel['format'];
/** How a model suits the memory that the GPU may use. With `no` the engine refuses it. */
export type Fit = 'good' | 'tight' | 'no' | 'unknown';

export interface HubQuery {
  query?: string;
  format?: ModelFormat;
  sort?: 'downloads' | 'likes' | 'lastModified';
  uncensored?: boolean;
}

export interface HubEntry {
  id: string;
  author: string;
  name: string;
  downloads: number;
  likes: number;
  updated?: string;
  params: number | null;
  vision: boolean;
  format: ModelFormat;
  /** Of the recommended variant. */
  size: number | null;
  /** The recommended variant, where there is a choice. */
  variant: string | null;
  variants?: number;
  fit: Fit;
  /** Already in the models folder. */
  local: boolean;
  quant: string | null;
}

export interface HubDetail extends Pick<HubEntry, 'id' | 'format' | 'params' | 'vision' | 'size' | 'fit' | 'local'> {
  license: string | null;
  /** Access must be requested on the hub. */
  gated: boolean;
  variants: { name: string; size: number; fit: Fit }[];
  recommended: string | null;
}

export interface DownloadJob {
  id: number;
  repo: string;
  /** Its folder, relative to the models folder. */
  target: string;
  title: string;
  state: 'queued' | 'running' | 'paused' | 'done' | 'error' | 'cancelled';
  bytes: number;
  totalBytes: number;
  /** Per second. */
  speed: number;
  error?: string;
}

export interface MemInfo {
  total: number;
  used: number;
  available: number;
  swap: number;
  pressure: 'normal' | 'warn' | 'critical';
  gpuLimit: number;
}

export interface LocalLoading {
  key: string;
  name: string;
  /** In milliseconds; no time stamp, because a phone's clock can differ. */
  elapsed: number;
  pct: number | null;
}

export interface InstalledModel extends LocalModel {
  backend: LocalBackend | null;
  /** Why there is no back end. */
  error: string | null;
  fit: Fit;
  toolsOff: boolean;
}

export interface LocalStatus {
  dir: string;
  defaultDir: string;
  ctx: number;
  models: InstalledModel[];
  engine: { key: string; backend: LocalBackend; ctx: number; pid: number | null; mem: number } | null;
  /** What the engine is doing; empty when nothing. */
  busy: string;
  loading: LocalLoading | null;
  /** Minutes without use until the model is unloaded; 0 is never. */
  idle: number;
  memory: MemInfo;
  /** Free on the volume of the models folder. */
  disk: number | null;
  engines: { mlxSupported: boolean; mlx: 'own' | 'shared' | null; llama: boolean; lmstudio: boolean };
  installing: { lines: string[]; error: string | null; running: boolean } | null;
  jobs: DownloadJob[];
}

export interface LocalModelRequests {
  'local:status': () => LocalStatus;
  'local:search': (query: HubQuery) => HubEntry[];
  'local:detail': (repo: string) => HubDetail;
  /** Answers with the job's id. */
  'local:download': (repo: string, variant?: string | null) => number;
  'local:pause': (job: number) => void;
  'local:resume': (job: number) => void;
  'local:cancel': (job: number) => void;
  /** Moves the model with this path to the system's trash. */
  'local:delete': (path: string) => void;
  'local:load': (key: string) => void;
  'local:unload': () => void;
  'local:setCtx': (tokens: number) => void;
  'local:loading': () => LocalLoading | null;
  'local:cancelLoad': () => void;
  'local:setIdle': (minutes: number) => void;
  /** Loads a model that was just picked; null cancels that. */
  'local:warm': (key: string | null) => void;
  /** Says which local model a conversation has selected. */
  'local:use': (owner: string, key: string | null) => void;
  'local:setTools': (key: string, on: boolean) => void;
  'local:chooseDir': () => void;
  'local:resetDir': () => void;
  'local:installEngine': () => void;
  'local:cancelInstall': () => void;
  'local:reveal': (path?: string) => void;
}

export const rights: Rights<LocalModelRequests> = {
  'local:status': 'view',
  'local:search': 'view',
  'local:detail': 'view',
  'local:download': 'operate',
  'local:pause': 'operate',
  'local:resume': 'operate',
  'local:cancel': 'operate',
  'local:delete': 'never',
  'local:load': 'operate',
  'local:unload': 'operate',
  'local:setCtx': 'operate',
  'local:loading': 'view',
  'local:cancelLoad': 'operate',
  'local:setIdle': 'operate',
  'local:warm': 'operate',
  'local:use': 'operate',
  'local:setTools': 'operate',
  'local:chooseDir': 'never',
  'local:resetDir': 'never',
  'local:installEngine': 'never',
  'local:cancelInstall': 'never',
  'local:reveal': 'never',
};

export interface LocalModelEvents {
  'local:changed': [];
  'local:notice': [text: string];
}
