import { createSessionConfigs, isBareMode } from '@lumivane/ai/plan';
import type { AppWindow } from '@lumivane/runtime';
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
