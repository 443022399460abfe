/*
 * Brings a conversation into the store, with one read per key however many callers ask at once. A
 * read takes what `look` finds, settles its messages and queue, and patches the store in one step.
 * Only then does it start following, hand over the queue and run the load hooks.
 */
import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../../frame/app/index.ts';
import {
  isQueuePaused,
  patchSession,
  platform,
  sessionOf,
  settleMessages,
  toast,
  withoutStaleCards,
} from '../state/index.ts';
import { asKnown, look, startFollowing, takeLater } from './follow.ts';
import { loadHooks, runHooks } from './hooks.ts';
import { deletedKeys } from './save.ts';
import { handOverQueue, presentQueue } from './waiting.ts';
import { listening } from './wire.ts';

export class MissingChat extends Error {}

const loads = new Map<string, Promise<void>>();

/** The cards of a running turn that still wait, where another page shows them. */
const waitingCards = async (): Promise<number[]> => (await platform().agent.pendingApprovals(true)).map(({ id }) => id);

async function readIntoStore(key: string): Promise<void> {
  const { vault } = useAppStore.getState();
  const missing = () => new MissingChat(tx('找不到这段会话'));
  await listening();
  const now = await look(key);
  if (!now || now === 'gone') throw missing();
  const { number, fields, foreignLevel } = now;
  if (foreignLevel)
    toast(tx('这段对话的文件要智能体不问就动手，可这台设备没有这样选过，所以按默认的权限来。可以在权限菜单里改'));
  const isRunning = fields.running === true;
  const messages = isRunning
    ? withoutStaleCards(fields.messages, true, await waitingCards())
    : settleMessages(fields.messages);
  const waiting = await presentQueue(key, fields.queued.length > 0);
  // The awaits above give the window time to open another library, whose store must not receive
  // this conversation.
  if (useAppStore.getState().vault !== vault) throw missing();
  if (sessionOf(key).loaded) return;

  deletedKeys.delete(key);
  // A waiting message that already stands in the conversation is dropped: with ids a and b waiting
  // and a message whose `cp` is a, only b stays queued.
  const queued = waiting.filter(({ id }) => !messages.some(({ cp }) => cp === id));
  const queuePaused = isQueuePaused({ ...fields, queued, running: isRunning }) || undefined;
  asKnown(() => patchSession(key, { ...fields, messages, queued, queuePaused, running: isRunning, loaded: true }));
  startFollowing(key, number, fields.messages, foreignLevel ? ['perm'] : []);
  handOverQueue(key);
  void runHooks(loadHooks, key);
}

/** Reads a conversation into the store, unless it is there. */
export function loadChat(key: string): Promise<void> {
  if (sessionOf(key).loaded) return Promise.resolve();
  const read = () => readIntoStore(key).finally(() => takeLater(key));
  // Callers during a read get the same promise. The entry goes when it settles, so a failed read
  // can be tried again.
  const loading = loads.get(key) ?? read().finally(() => loads.delete(key));
  loads.set(key, loading);
  return loading;
}
