import { useAppStore } from '../../../frame/app/index.ts';
import { chatPath, platform, sessionOf, turns, useChatStore } from '../state/index.ts';
import { dropChat, forgetChat } from './delete.ts';
import { lookAgain } from './follow.ts';

const isAtRest = (key: string): boolean => {
  const { loaded, running } = sessionOf(key);
  return loaded && !running && !turns.has(key);
};

async function reread(key: string): Promise<void> {
  const before = sessionOf(key);
  if (!before.created || !isAtRest(key)) return;
  const isThere = await lookAgain(key).catch(() => true);
  if (!isThere && isAtRest(key)) dropChat(key);
}

/** Follows open conversations whose files another computer changed. */
export function followChatFiles(paths: readonly string[]): void {
  for (const key of Object.keys(useChatStore.getState().sessions)) if (paths.includes(chatPath(key))) void reread(key);
}

/** Conversations belong to their library: none is carried into the next one that the window opens. */
export const followLibrary = (): (() => void) =>
  useAppStore.subscribe(({ vault }, before) => {
    if (vault === before.vault || !before.vault) return;
    for (const key of Object.keys(useChatStore.getState().sessions)) {
      if (turns.has(key)) platform().agent.abort(key).catch(console.warn);
      forgetChat(key);
    }
  });
