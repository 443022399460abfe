import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../../frame/app/index.ts';
import {
  beginningOf,
  dropBeginning,
  isHubChat,
  isLeftOpen,
  isQueuePaused,
  patchSession,
  platform,
  readChatFile,
  readChatFront,
  readChatThere,
  sessionOf,
  settleMessages,
  toast,
  withoutStaleCards,
} from '../state/index.ts';
import { asKnown, look, startFollowing } from './follow.ts';
import { restoreHistory } from './history.ts';
import { loadHooks, runHooks } from './hooks.ts';
import { deletedKeys, saveChat } from './save.ts';
import { handOverQueue, presentQueue } from './waiting.ts';
import { listening } from './wire.ts';

export class MissingChat extends Error {}

const loads = new Map<string, Promise<void>>();

/** The cards of a running turn that still wait, where another page shows them. */
const waitingCards = async (): Promise<number[]> => (await platform().agent.pendingApprovals(true)).map(({ id }) => id);

/** Another page may have begun the conversation a moment ago. */
async function readUnsaved(key: string) {
  await listening();
  const now = await look(key, { number: 0, updated: '' }).catch(() => null);
  const fields = now && now !== 'gone' ? now.fields : undefined;
  return fields && { fields, transcript: undefined, foreignLevel: false };
}

async function readIntoStore(key: string): Promise<void> {
  const { vault } = useAppStore.getState();
  function isStillWanted(): boolean {
    if (useAppStore.getState().vault !== vault) throw new MissingChat(tx('找不到这段会话'));
    if (sessionOf(key).loaded) return false;
    deletedKeys.delete(key);
    return true;
  }
  const front = await readChatFront(key);
  const filed = front ?? (await readChatThere(key)) ?? (await readChatFile(key));
  const stored = filed ?? beginningOf(key) ?? (await readUnsaved(key));
  if (filed) dropBeginning(key);
  if (!stored) throw new MissingChat(tx('找不到这段会话'));
  const { transcript, foreignLevel } = stored;
  if (foreignLevel)
    toast(tx('这段对话的文件要智能体不问就动手，可这台设备没有这样选过，所以按默认的权限来。可以在权限菜单里改'));
  await listening();
  // What other pages have said and nobody has saved is newer than the file.
  const { updated = null } = stored.fields;
  const isLeft = isLeftOpen(stored.fields, stored.fields.messages.at(-1));
  // The main process knows how it went on.
  const heard = await look(key, { number: 0, updated: isLeft ? '' : updated }).catch(() => null);
  const { number = 0, shown, fields: latest } = (heard !== 'gone' && heard) || {};
  const fields = { ...stored.fields, ...latest, ...shown };
  const isHeard = number > 0;
  const isRunning = shown?.running === true;
  const messages = isRunning
    ? withoutStaleCards(fields.messages, true, isHeard ? await waitingCards() : [])
    : settleMessages(fields.messages);
  const waiting = await presentQueue(key, fields.queued.length > 0);
  if (!isStillWanted()) return;

  if (front) restoreHistory(key, 'in the file');
  if (!front && transcript && !isRunning) restoreHistory(key, transcript);
  const queued = waiting.filter(({ id }) => !messages.some(({ cp }) => cp === id));
  const queuePaused = isQueuePaused({ ...fields, queued, running: isRunning }) || undefined;
  asKnown(() => patchSession(key, { ...fields, messages, queued, queuePaused, running: isRunning, loaded: true }));
  startFollowing(key, number, fields.messages, foreignLevel ? ['perm'] : []);
  if (!isHubChat(fields)) handOverQueue(key);
  if (!isRunning && !filed) void saveChat(key);
  void runHooks(loadHooks, key);
}

/** Reads a conversation into the store, unless it is there: what is in memory is never older than the file. */
export function loadChat(key: string): Promise<void> {
  if (sessionOf(key).loaded) return Promise.resolve();
  const loading = loads.get(key) ?? readIntoStore(key).finally(() => loads.delete(key));
  loads.set(key, loading);
  return loading;
}
