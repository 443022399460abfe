import { isVibeKey, sessionOf, turnStart } from '../../chat/index.ts';
import { openPaneTab, paneOf, paneOwner, shownTabOf } from '../../pane-tabs/index.ts';
import { joinRoot, mediaKindOf, messageDigest, normalizePath } from '../../thread/index.ts';
import { isOnScreen } from '../open.ts';

const isPage = (path: string) => /\.html?$/i.test(path);
const isPreviewable = (path: string) =>
  isPage(path) || /\.(?:md|markdown|pdf)$/i.test(path) || mediaKindOf(path) !== undefined;

/** What the tools for editing have written in the conversation's latest turn. Anybody may have changed other files. */
function writtenInTurn(key: string): Set<string> {
  const { messages, project } = sessionOf(key);
  const touches = messages
    .slice(Math.max(0, turnStart(messages, messages.length - 1)))
    .flatMap((message) => messageDigest(message).touches);
  return new Set(touches.map(({ path }) => normalizePath(joinRoot(project, path))));
}

/** Shows what an agent has written beside its conversation: the latest file, or the first that a rewind gave back. */
export function previewAgentFile(key: string, paths: string[], restored: boolean): void {
  const owner = paneOwner(key);
  const shown = paths.filter(isPreviewable);
  const written = restored || shown.length === 0 ? undefined : writtenInTurn(key);
  const path = written ? shown.findLast((each) => written.has(normalizePath(each))) : shown[0];
  if (!owner || !path || !isVibeKey(key)) return;
  const arg = normalizePath(path);
  const open = shownTabOf(paneOf(owner));
  if (open?.kind === 'file' && open.arg === arg) return;
  // A page's scripts run as soon as it shows, and can reach the network: that is for the user to start.
  openPaneTab({ kind: 'file', arg, chatKey: key, focus: isOnScreen(key) && !isPage(path), from: 'agent' });
}
