import { useAppStore } from '../../../frame/app/index.ts';
import { chatPath } from '../state/keys.ts';
import { platform } from '../state/platform.ts';
import { readChatFile } from '../state/read.ts';
import { settleMessages } from '../state/recover.ts';
import { patchSession, sessionOf, useChatStore } from '../state/store.ts';
import { turns } from '../state/turns.ts';
import { dropChat, forgetChat } from './delete.ts';
import { restoreHistory } from './history.ts';
import { savedElsewhereJustNow, withoutPublishing } from './mirror.ts';
import { lastSaveFailed, saveInFlight } from './save.ts';
import { withUnsavedReports } from './widgets.ts';

const isAtRest = (key: string): boolean => {
  const { loaded, running } = sessionOf(key);
  return loaded && !running && !lastSaveFailed(key) && !turns.has(key) && !saveInFlight(key);
};

async function reread(key: string): Promise<void> {
  const before = sessionOf(key);
  // Otherwise the next save sets the file aside, as it does with a damaged one.
  if (savedElsewhereJustNow(key) || !isAtRest(key)) return;
  const stored = await readChatFile(key).catch(() => 'damaged' as const);
  if (stored === 'damaged') return;
  if (sessionOf(key) !== before || !isAtRest(key)) return;
  if (!stored) return before.created ? dropChat(key) : undefined;
  if (stored.fields.updated === before.updated) return;
  restoreHistory(key, stored.transcript ?? [], true);
  const { fields } = stored;
  // Only the hub keeps a queue beyond its turn; any other is the sending computer's to give back.
  const queued = fields.engine === 'harness' ? fields.queued : [];
  const queuePaused = queued.length > 0 || undefined;
  const messages = withUnsavedReports(key, settleMessages(fields.messages));
  withoutPublishing(() => patchSession(key, { ...fields, messages, queued, queuePaused }));
}

/** Follows open conversations whose files another computer changed; the next save would undo that otherwise. */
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
