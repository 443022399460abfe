import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { createWaitingLists } from '@lumivane/core/conversations';
import { parseJson } from '@lumivane/core/formats';
import { getFolder } from '@lumivane/runtime';
import { broadcast, handle, tellOthers } from '../channels/index.ts';
import { chatFileOf, isOwnChatFile } from '../chat-list/index.ts';
import { resolveInVault } from '../library/index.ts';
import { saveFile } from '../save/index.ts';
import { windowCount } from '../window-list/index.ts';
import { createChatJournal } from './journal.ts';

const isKey = (key: unknown): key is string => typeof key === 'string' && key.length < 300;

/** The windows of this computer share their message boxes. */
const HERE = 'here';
/** So many messages are remembered beyond the run. */
const MOST_HERE = 200;

/** Passes what one window says of a conversation on to the others. */
export function registerChatMirror(): void {
  const journal = createChatJournal({ bytes: 2 * 2 ** 20, chats: 24 });
  const queues = createWaitingLists((key, queue) => broadcast('chat:queue', key, queue));
  /** Where an unsent message stands in the message box, by the message's id. */
  const unsentAt = new Map<string, { device: string; isGone(): boolean }>();
  const fileOfThoseHere = join(getFolder('userData'), 'unsent.json');
  let recalled: Promise<void> | undefined;

  /** What stands in a message box of this computer does so after a crash too. */
  async function recallThoseHere(): Promise<void> {
    const ids = parseJson(await readFile(fileOfThoseHere, 'utf8').catch(() => ''));
    if (Array.isArray(ids)) for (const id of ids) unsentAt.set(id, { device: HERE, isGone: () => false });
  }

  async function rememberThoseHere(): Promise<void> {
    const ids = [...unsentAt].flatMap(([id, { device }]) => (device === HERE ? id : []));
    await saveFile(fileOfThoseHere, JSON.stringify(ids.slice(-MOST_HERE))).catch(console.error);
  }

  handle('chat:publish', (sender, key, state) => {
    const rev = isKey(key) && typeof state === 'object' && state !== null ? journal.record(key, state) : 0;
    tellOthers(sender, 'chat:state', key, state, rev);
  });
  handle('chat:request', (sender, key) => tellOthers(sender, 'chat:request', key));
  handle('chat:op', (sender, key, action) => {
    if (action?.type === 'deleted') {
      journal.forget(key);
      queues.forget(key);
    }
    tellOthers(sender, 'chat:op', key, action);
  });
  handle('chat:queue', async (sender, key, atRest) => {
    if (atRest && queues.list(key)?.length && !(await isOwnChatFile(resolveInVault(chatFileOf(key), sender))))
      queues.clear(key);
    return queues.list(key);
  });
  handle('chat:changeQueue', ({ page, load }, key, change) => queues.change(key, change, `${page} ${load}`));
  handle('chat:since', (_, key, rev) =>
    isKey(key) && Number.isFinite(rev) ? journal.since(key, rev) : ({ rev: 0, none: true } as const),
  );
  handle('chat:windowCount', windowCount);
  handle('chat:claimUnsent', async ({ page, window }, ids) => {
    const { virtualDevice } = await import('../remote/index.ts');
    // A phone's page may have gone before it hears that a message is for it, and then has no device any more.
    const device = virtualDevice(page) ?? (window?.role === 'phone' ? `page ${page}` : HERE);
    const isGone = () => device !== HERE && window?.isDestroyed() !== false;
    recalled ??= recallThoseHere();
    await recalled;
    const own = ids.filter((id) => {
      const holder = unsentAt.get(id);
      if (holder && holder.device !== device && !holder.isGone()) return false;
      unsentAt.set(id, { device, isGone });
      return true;
    });
    if (device === HERE && own.length > 0) await rememberThoseHere();
    return own;
  });
}
