import { isVibeKey } from '../../chat/index.ts';
import { openPaneTab, paneOf, paneOwner, shownTabOf } from '../../pane-tabs/index.ts';
import { mediaKindOf, normalizePath } from '../../thread/index.ts';
import { isOnScreen } from '../open.ts';

const isPage = (path: string) => /\.html?$/i.test(path);
const isPreviewable = (path: string) =>
  isPage(path) || /\.(?:md|markdown|pdf)$/i.test(path) || mediaKindOf(path) !== undefined;

/** Shows what an agent has made beside its conversation: the latest file, or the first that a rewind gave back. */
export function previewAgentFile(key: string, paths: string[], restored: boolean): void {
  const owner = paneOwner(key);
  const path = restored ? paths.find(isPreviewable) : paths.findLast(isPreviewable);
  if (!owner || !path || !isVibeKey(key)) return;
  const arg = normalizePath(path);
  const shown = shownTabOf(paneOf(owner));
  if (shown?.kind === 'file' && shown.arg === arg) return;
  // A page's scripts run as soon as it shows, and can reach the network: that is for the user to start.
  openPaneTab({ kind: 'file', arg, chatKey: key, focus: isOnScreen(key) && !isPage(path), from: 'agent' });
}
