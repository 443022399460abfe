import { tx } from '@lumivane/core/i18n';
import {
  chatPath,
  isHubChat,
  liveTurn,
  platform,
  sessionKey,
  sessionOf,
  splitKey,
  toast,
  turns,
  useChatStore,
  VIBE,
} from '../state/index.ts';
import { forgetFollowed, look, lookAgain } from './follow.ts';
import { deleteHooks, fileHooks, runHooks, sideChatHost } from './hooks.ts';
import { releaseProject } from './hub-copies.ts';
import { newChat } from './open.ts';
import { deletedKeys } from './save.ts';
import { returnToComposer, sentImages } from './sent.ts';
import { isSentHere, takeUnsent } from './unsent.ts';

/** Takes a conversation out of this page. */
export function forgetChat(key: string): void {
  const { collection } = splitKey(key);
  const { sessions, active } = useChatStore.getState();
  const { [key]: session, ...others } = sessions;
  turns.get(key)?.ended.resolve();
  turns.delete(key);
  forgetFollowed(key);
  if (!session) return;
  const { [collection]: shown, ...otherActive } = active;
  useChatStore.setState({ sessions: others, active: shown === key ? otherActive : active });
  void runHooks(deleteHooks, key, session);
}

/** Takes out a conversation that is gone; where it was shown, an empty one takes its place. */
export function dropChat(key: string): void {
  const { collection } = splitKey(key);
  const wasShown = useChatStore.getState().active[collection] === key;
  forgetChat(key);
  if (wasShown) newChat(collection);
}

async function sideChatIds(parentKey: string): Promise<Set<string>> {
  const inMemory = Object.values(useChatStore.getState().sessions).filter(
    ({ side, parent }) => side && parent === parentKey,
  );
  return new Set([...((await sideChatHost?.sideChatsOf(parentKey)) ?? []), ...inMemory.map(({ chatId }) => chatId)]);
}

async function lastKnown(key: string) {
  if (sessionOf(key).loaded) return sessionOf(key);
  const now = await look(key).catch(() => null);
  return now && now !== 'gone' ? now.fields : undefined;
}

/** Deletes a conversation with its file, and with `cascade` its side chats. Rejects when a file can't be removed. */
export async function deleteChat(collection: string, chatId: string, cascade = true): Promise<void> {
  const key = sessionKey(collection, chatId);
  const path = chatPath(key);
  const { agent, fs } = platform();
  // The parent goes last: side chats without one would be taken for orphans, and written back as normal chats.
  if (cascade && collection === VIBE) for (const id of await sideChatIds(key)) await deleteChat(VIBE, id, false);

  const known = collection === VIBE ? await lastKnown(key) : undefined;
  deletedKeys.add(key);
  // Whoever waits for its answer must not take this for a failure.
  const turn = liveTurn(key);
  if (turn) turn.stopped = true;
  try {
    // Another window may run its turn, and would save it once more when that is stopped.
    await agent.sync.op(key, { type: 'deleted' });
    await agent.abort(key);
    await fs.remove(path);
  } catch (error) {
    deletedKeys.delete(key);
    // It goes on, and the main process sees that its file is still there.
    await lookAgain(key).catch(console.warn);
    throw error;
  }
  dropChat(key);
  takeUnsent(key);
  void runHooks(fileHooks, { key, kind: 'deleted' });
  if (known && (isHubChat(known) || known.workingCopy))
    await releaseProject(key, known).catch((error) => console.warn('[chat]', error));
  await agent.reset(key).catch((error) => console.warn('[chat]', error));
}

/**
 * The conversation is deleted elsewhere. What this page has said there, and nobody has answered to the end, goes into the
 * message box that shows instead.
 */
export function followDeletion(key: string): void {
  deletedKeys.add(key);
  const { messages, queued, running } = sessionOf(key);
  const question = running && messages.findLast(({ role }) => role === 'user');
  const asked = question ? [{ id: question.cp!, text: question.text }] : [];
  const waiting = [...asked, ...queued].filter(({ id }) => isSentHere(id));
  dropChat(key);
  const unanswered = new Map([...waiting, ...takeUnsent(key)].map((each) => [each.id, each]));
  if (unanswered.size === 0) return;
  const { collection } = splitKey(key);
  const shown = useChatStore.getState().active[collection] ?? newChat(collection);
  for (const { id, text } of unanswered.values()) {
    const message = messages.find(({ cp }) => cp === id) ?? queued.find((item) => item.id === id);
    returnToComposer(shown, message ?? { text }, sentImages.get(id));
  }
  toast(tx('这段对话刚在别处删掉了，还没答完的消息已经放进输入框'));
}
