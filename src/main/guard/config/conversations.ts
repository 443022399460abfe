import { normalizePerm } from '@lumivane/ai/guard';
import { createSessionConfigs, isBareMode } from '@lumivane/ai/plan';
import type { LoopOptions } from '@lumivane/ai/turn';
import type { PermMode } from '@lumivane/core/channels';
import { ChatMap } from '@lumivane/core/chat-memory';
import { type AppWindow, isPackaged } from '@lumivane/runtime';
import { workspaceRoot } from '../../workspace/index.ts';
import { forgetTrust } from '../approvals/index.ts';
import { rememberLevel } from './levels.ts';
import { forgetRestricted, isRestricted } from './restricted.ts';

const stored = createSessionConfigs({ workspace: workspaceRoot });

/** Whoever chooses another level no longer allows everything, as a card's answer did. */
function write(sid: string, save: () => void): void {
  const level = () => normalizePerm(stored.get(sid)?.perm);
  const [before, isFirst] = [level(), !stored.get(sid)?.perm];
  save();
  if (level() !== before) {
    forgetTrust(sid);
    if (!isFirst) forgetRestricted(sid);
  }
  rememberLevel(sid, level());
}

/** What each conversation's window last configured. Read it at every use: it changes during a turn. */
export const configs: typeof stored = {
  ...stored,
  set: (sid, config) => write(sid, () => stored.set(sid, config)),
  patch: (sid, change) => write(sid, () => stored.patch(sid, change)),
};

/** The level by which a conversation's calls are judged at this moment. */
export function levelOf(sid: string): PermMode {
  const level = normalizePerm(configs.get(sid)?.perm);
  return level !== 'plan' && isRestricted(sid) ? 'manual' : level;
}

/** The window in which each conversation's last turn started. It may have closed since. */
export const winOf = new ChatMap<AppWindow>();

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
