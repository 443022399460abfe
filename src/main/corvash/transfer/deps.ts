import { errorText } from '@lumivane/ai/subagents';
import type { KvEvent, ShellId, ShellInfo } from '@lumivane/core/channels';
import type { AdapterRegistry, KvDeps } from '../adapter/index.ts';
import type { LineageStore, TransferStore } from './stores.ts';

export interface TransferDeps {
  registry: AdapterRegistry;
  /** The cached detection, unless `refresh` is set. */
  shell(id: ShellId, refresh?: boolean): Promise<ShellInfo>;
  /** What the shell's children get. It tells the adapter where the sessions are. */
  envFor(id: ShellId): NodeJS.ProcessEnv;
  base: KvDeps;
  store: TransferStore;
  lineage: LineageStore;
  /** Fails while the chat is busy, and keeps it busy until the operation has ended. */
  exclusive<T>(sid: string, operation: () => Promise<T>): Promise<T>;
  /** Hears that a chat has changed its shell in place. */
  leftShell?(sid: string): void;
  privacy?(sid: string, event: KvEvent): void;
  privacyBlock?(): boolean;
  /** In estimated tokens. */
  handoffCap?: number;
  defaultModel?(id: ShellId): Promise<string | undefined>;
}

export const depsFor = ({ base, envFor }: TransferDeps, id: ShellId): KvDeps => ({ ...base, env: envFor(id) });

export const infoOf = ({ shell }: TransferDeps, id: ShellId): Promise<ShellInfo> =>
  shell(id).catch(() => ({ id, name: id, state: 'missing' }));

export const nameOf = ({ registry }: TransferDeps, id: ShellId): string => registry.get(id)?.meta.name ?? id;

export const fail = <Code extends string = never>(error: unknown, code?: Code) => ({
  ok: false as const,
  error: errorText(error).slice(0, 500),
  ...(code && { code }),
});
