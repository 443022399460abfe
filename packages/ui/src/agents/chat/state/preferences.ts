import type { PermMode } from '@lumivane/core/channels';
import { useLibraryFolder } from '../../../frame/app/index.ts';
import { preference } from '../../../kit/preferences/index.ts';

const LEVELS: readonly PermMode[] = ['auto', 'manual', 'edits', 'plan', 'bypass'];

/** The permission level of new conversations. */
export const defaultPerm = preference<PermMode>('vibe-perm', 'manual', (stored) =>
  LEVELS.find((level) => level === stored),
);

/** The reading assistant's card changes are applied at the end of its turn, without review. */
export const autoApply = preference('ai-auto-apply', false);

/** The mode last chosen in a Zarize conversation. */
export const defaultVibeMode = preference<'full' | 'bare'>('vibe-mode', 'full', (stored) =>
  stored === 'bare' ? stored : undefined,
);

/** The engine last chosen for an empty Zarize conversation. */
export const defaultEngine = preference<'flash' | 'pro'>('vibe-engine', 'flash', (stored) =>
  stored === 'pro' ? stored : undefined,
);

export interface ShownChat {
  chatId?: string;
  project?: string;
  /** False before the first message. */
  hasFile?: boolean;
  /** The folder of its library. */
  library?: string;
}

function toShownChat(stored: unknown): ShownChat {
  const { chatId, project, hasFile, library } = (stored ?? {}) as Record<string, unknown>;
  return {
    chatId: typeof chatId === 'string' ? chatId : undefined,
    project: typeof project === 'string' ? project : undefined,
    hasFile: typeof hasFile === 'boolean' ? hasFile : undefined,
    library: typeof library === 'string' ? library : undefined,
  };
}

/** The Zarize conversation last shown. The phone app reads it too. */
export const lastVibeChat = preference<ShownChat>('vibe-last', {}, toShownChat);

const OWN = 'kq:vibe-shown';

/** The one that this window showed before it was reloaded. */
export function ownVibeChat(): ShownChat | undefined {
  try {
    const stored = sessionStorage.getItem(OWN);
    return stored ? toShownChat(JSON.parse(stored)) : undefined;
  } catch {
    return undefined;
  }
}

export function rememberVibeChat(shown: ShownChat): void {
  lastVibeChat.set(shown);
  try {
    sessionStorage.setItem(OWN, JSON.stringify({ ...shown, library: useLibraryFolder.getState().path }));
  } catch {
    // A reload then shows what any window showed last.
  }
}
