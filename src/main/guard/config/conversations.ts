import { createSessionConfigs, isBareMode } from '@lumivane/ai/plan';
import type { LoopOptions } from '@lumivane/ai/turn';
import { type AppWindow, isPackaged } from '@lumivane/runtime';
import { workspaceRoot } from '../../workspace/index.ts';

/** What each conversation's window last configured. Read it at every use: it changes during a turn. */
export const configs = createSessionConfigs({ workspace: workspaceRoot });

/** The window in which each conversation's last turn started. It may have closed since. */
export const winOf = new Map<string, AppWindow>();

/** The role whose model a conversation takes when it names none. */
export const modelKind = () => 'agent' as const;

/** The engine's name, for error texts. */
export function kernelName(sid: string): string {
  const config = configs.get(sid);
  if (isBareMode(config)) return 'Reruvovid';
  return config?.engine === 'pro' ? 'Dudor' : 'Revazez';
}

/** The stream guard's limits, for conversations and their subagents alike. */
export function guardSetting(): LoopOptions['guard'] {
  if (process.env.KQ_STREAM_GUARD === 'off') return 'off';
  const ms = Number(process.env.KQ_STREAM_IDLE_MS);
  return ms > 0 && !isPackaged() ? { firstMs: ms, quietMs: ms, deepMs: ms, backoffMs: ms / 100 } : undefined;
}
