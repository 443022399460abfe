import { type AppState, switchMode, useAppStore } from '../../../frame/app/index.ts';
import { useChatStore, VIBE } from '../../chat/index.ts';
import { openPaneTab } from '../../pane-tabs/index.ts';
import { newTerminalKey } from './keys.ts';

/** By terminal key: the command that is typed once its shell is ready. */
export const prefills = new Map<string, string>();

export const hasTerminal = ({ platform, vault }: AppState): boolean =>
  platform?.terminal !== undefined && platform.agent !== undefined && vault !== null;

/** Zarize opens a chat when it first shows. */
function chatOnScreen(): Promise<string> {
  return new Promise((resolve) => {
    const look = () => {
      const key = useChatStore.getState().active[VIBE];
      if (!key) return;
      stop();
      resolve(key);
    };
    const stop = useChatStore.subscribe(look);
    look();
  });
}

/** Opens a new terminal beside the Zarize chat, with the command typed in but not run. */
export async function openTerminal(command: string, { closeSettings = false } = {}): Promise<void> {
  const { mode, patch } = useAppStore.getState();
  if (closeSettings) patch({ settingsOpen: false });
  if (mode !== 'zarize') switchMode('zarize');
  const chatKey = await chatOnScreen();
  const key = newTerminalKey(chatKey);
  // A line break or another control key would run it.
  prefills.set(key, command.replace(/\p{Cc}+/gu, ' ').trim());
  openPaneTab({ kind: 'terminal', arg: key, chatKey });
}
