import { handle, tellOthers } from '../channels/index.ts';
import { windowCount } from '../window-list/index.ts';
import { createChatJournal } from './journal.ts';

const isKey = (key: unknown): key is string => typeof key === 'string' && key.length < 300;

/** The windows of this computer share their message boxes. */
const HERE = 'here';

/** Passes what one window says of a conversation on to the others. */
export function registerChatMirror(): void {
  const journal = createChatJournal({ bytes: 2 * 2 ** 20, chats: 24 });
  /** The device that has an unsent message in its message box, by the message's id. */
  const unsentAt = new Map<string, number | typeof HERE>();

  handle('chat:publish', (sender, key, state) => {
    const rev = isKey(key) && typeof state === 'object' && state !== null ? journal.record(key, state) : 0;
    tellOthers(sender, 'chat:state', key, state, rev);
  });
  handle('chat:request', (sender, key) => tellOthers(sender, 'chat:request', key));
  handle('chat:op', (sender, key, action) => {
    if (action?.type === 'deleted') journal.forget(key);
    tellOthers(sender, 'chat:op', key, action);
  });
  handle('chat:since', (_, key, rev) =>
    isKey(key) && Number.isFinite(rev) ? journal.since(key, rev) : ({ rev: 0, none: true } as const),
  );
  handle('chat:windowCount', windowCount);
  handle('chat:claimUnsent', ({ window }, ids) => {
    const device = window?.role === 'phone' ? window.id : HERE;
    return ids.filter((id) => {
      if (!unsentAt.has(id)) unsentAt.set(id, device);
      return unsentAt.get(id) === device;
    });
  });
}
