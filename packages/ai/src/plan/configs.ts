import type { SessionConfig } from '@lumivane/core/channels';
import { ChatMap } from '@lumivane/core/chat-memory';
import { DEFAULT_PERM } from '../guard/index.ts';

/** `vibe` is a Zarize conversation over a project folder, `reading` the assistant beside a collection. */
export type SessionKind = 'vibe' | 'reading';

export const isVibeSid = (sid: string): boolean => sid.startsWith('.vibe::');

/** Whether the conversation runs as Reruvovid. */
export const isBareMode = (config?: Pick<SessionConfig, 'mode'>): boolean =>
  config?.mode === 'bare' || config?.mode === 'piBare';

/** The settings of all conversations. The reading assistant always works in the workspace and never on the hub. */
export function createSessionConfigs({ workspace }: { workspace(): string | null | undefined }) {
  const stored = new ChatMap<SessionConfig>();

  function set(sid: string, config: SessionConfig): void {
    stored.set(sid, isVibeSid(sid) ? config : { ...config, root: '' });
  }

  function get(sid: string): SessionConfig | undefined {
    if (isVibeSid(sid)) return stored.get(sid);
    const { harness: _, engine, ...config } = stored.get(sid) ?? { root: '' };
    return {
      ...config,
      ...(engine && engine !== 'harness' && { engine }),
      root: workspace() ?? '',
      perm: config.perm ?? DEFAULT_PERM,
      mode: config.mode ?? 'full',
    };
  }

  return {
    set,
    get,
    patch: (sid: string, change: Partial<SessionConfig>): void => set(sid, { root: '', ...stored.get(sid), ...change }),
    delete: (sid: string): void => void stored.delete(sid),
  };
}
