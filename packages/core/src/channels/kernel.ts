import type { Rights } from './rights.ts';

export interface KernelInfo {
  /** Python's, such as 3.12.4. */
  version: string;
  executable: string;
}

/** One value in several forms, by media type. Pictures are in Base64. */
export type MediaBundle = Record<string, string>;

export type KernelOutput =
  | { type: 'stream'; name: 'stdout' | 'stderr'; text: string }
  | { type: 'display_data' | 'execute_result'; data: MediaBundle }
  | { type: 'error'; ename: string; evalue: string; traceback: string[] };

/** `id` is that of the run under way, or of the last one; null before the first. */
export type KernelMessage =
  | ((KernelOutput | { type: 'done'; count: number; ok: boolean }) & { id: unknown })
  | { type: 'dead'; code: number | null };

/** A kernel is named by its notebook's library path. */
export interface KernelRequests {
  'kernel:start': (key: string) => KernelInfo;
  /** Resolves once the code is handed over; what comes of it arrives as messages with this id. */
  'kernel:execute': (key: string, id: unknown, code: string) => void;
  'kernel:interrupt': (key: string) => void;
  'kernel:restart': (key: string) => KernelInfo;
  'kernel:shutdown': (key: string) => void;
  /** Lets the kernel follow its notebook to another path. */
  'kernel:move': (from: string, to: string) => void;
}

export const rights: Rights<KernelRequests> = {
  'kernel:start': 'never',
  'kernel:execute': 'never',
  'kernel:interrupt': 'never',
  'kernel:restart': 'never',
  'kernel:shutdown': 'never',
  'kernel:move': 'never',
};

export interface KernelEvents {
  'kernel:msg': [key: string, message: KernelMessage];
}
