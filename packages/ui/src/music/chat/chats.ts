import {
  defaultEngine,
  defaultPerm,
  defaultVibeMode,
  newChatId,
  openChat,
  patchSession,
  sessionKey,
  sessionOf,
  splitKey,
  useChatStore,
  VIBE,
} from '../../agents/chat/index.ts';
import { useVibeStore } from '../../agents/zarize/index.ts';
import { perProject } from '../state/index.ts';

/** Which conversation each song showed last. */
const shown = perProject<{ chat: string }>('music-chats', ({ chat }) =>
  typeof chat === 'string' ? { chat } : undefined,
);

export const rememberChat = (path: string, key: string): void => shown.save(path, { chat: splitKey(key).chatId });

/** An empty conversation of the song; one that was left without a message comes back. */
export function newMusicChat(path: string): string {
  const { sessions, active } = useChatStore.getState();
  const blank = Object.entries(sessions).find(
    ([, { music, loaded, messages, running }]) => music === path && loaded && messages.length === 0 && !running,
  );
  if (blank) return blank[0];
  const key = sessionKey(VIBE, newChatId());
  const { model, effort } = sessionOf(active[VIBE] ?? '');
  const vibeMode = defaultVibeMode.get() === 'full' ? 'full' : 'bare';
  const engine = vibeMode === 'full' && defaultEngine.get() === 'pro' ? 'pro' : undefined;
  patchSession(key, { loaded: true, music: path, model, effort, vibeMode, engine, perm: defaultPerm.get() });
  return key;
}

/** Loads a conversation without making it Zarize's own. Null when it isn't the song's, or is gone. */
export async function openMusicChat(path: string, chatId: string): Promise<string | null> {
  const key = sessionKey(VIBE, chatId);
  const opened = await openChat(VIBE, chatId, true);
  return opened && sessionOf(key).music === path ? key : null;
}

/** The conversation to begin with: the last one shown, else the newest, else an empty one. */
export async function firstMusicChat(path: string): Promise<string> {
  const last = shown.load(path)?.chat ?? useVibeStore.getState().chats.find(({ music }) => music === path)?.id;
  return (last && (await openMusicChat(path, last))) || newMusicChat(path);
}
