import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../frame/app/index.ts';
import { isVibeKey, sessionOf } from '../chat/index.ts';
import {
  type OpenOptions,
  openPaneTab,
  type PaneTab,
  paneOwner,
  paneTabKind,
  usePaneStore,
  wouldCoverChat,
} from '../pane-tabs/index.ts';
import { normalizePath, registerChatOpener } from '../thread/index.ts';
import { openMapInPane } from './maps/open-map.ts';
import { movedNote, noteExists } from './notes/notes.ts';

export interface PaneRequest extends OpenOptions {
  kind: string;
  /** A file's path, a map or node, a task id; for other kinds the tab's `arg`. */
  target?: string;
  view?: 'diff';
}

/** Shows what a conversation asks for in its pane, and gives the tab. None where no kind of tab can show it. */
export function openInSidePanel({ kind, target, ...options }: PaneRequest): PaneTab | undefined {
  if (kind === 'nodes') return openMapInPane(target, options);
  if (kind === 'tasks') return openPaneTab({ kind, target, ...options });
  const arg = kind === 'file' && target ? normalizePath(target) : target;
  return paneTabKind({ kind }) && openPaneTab({ kind, arg, ...options });
}

/** The `arg` of the tab with a turn's changes. It names the session, which may be a side chat. */
const turnArg = (sessionKey: string, turn: string): string => `${sessionKey} ${turn}`;

export function parseTurnArg(arg = ''): { sessionKey: string; turn: string } {
  const [sessionKey = '', turn = ''] = arg.split(' ');
  return { sessionKey, turn };
}

export const isOnScreen = (key: string): boolean =>
  isVibeKey(key) && useAppStore.getState().mode === 'zarize' && paneOwner(key) === usePaneStore.getState().chat;

/** Takes the requests of the thread, for the conversations that have the pane beside them. */
export function registerOpeners(): void {
  const open = (chatKey: string, kind: string, target?: string) =>
    isOnScreen(chatKey) && openInSidePanel({ kind, target, chatKey }) !== undefined;
  registerChatOpener('file', (chatKey, { path, line }) => {
    if (!isOnScreen(chatKey)) return false;
    return openPaneTab({ kind: 'file', arg: normalizePath(path), target: line?.toString(), chatKey }) !== undefined;
  });
  registerChatOpener('note', (key, { ref }) => {
    const note = movedNote(ref) ?? ref;
    if (noteExists(note)) return open(key, 'note', note);
    useAppStore.getState().showToast(tx('文件不在了'));
    return true;
  });
  registerChatOpener('map', (chatKey, { map }) => {
    if (!isOnScreen(chatKey) || wouldCoverChat(paneOwner(chatKey)!)) return false;
    return openMapInPane(map, { chatKey, from: 'agent' }) !== undefined;
  });
  registerChatOpener('tasks', (key, { task }) => !sessionOf(key).side && open(key, 'tasks', task));
  // A hub shell's turns have no checkpoints of ours.
  registerChatOpener(
    'turn',
    (key, { turn }) => sessionOf(key).engine !== 'harness' && open(key, 'turn', turnArg(key, turn)),
  );
}
