import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';
import { keepUnsent, useChatStore } from '../chat/index.ts';
import type { Draft } from './drafts.ts';
import { showUnderway } from './Underway.tsx';

/** Runs what the user asked for and shows its failure as a toast. Tells whether it went well. */
export async function attempt(action: () => unknown): Promise<boolean> {
  try {
    await action();
    return true;
  } catch (error) {
    useAppStore.getState().showToast(cleanErrorText(error));
    return false;
  }
}

const underWay = new Map<string, Promise<void>>();

/**
 * Keeps a conversation's messages in order, however long their attachments take. `deliver` gets the id under which the
 * text is kept meanwhile, should the page end. A failure is shown, then `giveBack` runs.
 */
export function sendInOrder(
  key: string,
  { text, attachments, id = crypto.randomUUID() }: Draft,
  deliver: (id: string) => Promise<void>,
  giveBack: () => void,
): void {
  const forget = keepUnsent(key, id, text, attachments.length > 0);
  const stopShowing = showUnderway(key, id, text);
  async function send(): Promise<void> {
    const isDelivered = await attempt(() => deliver(id));
    stopShowing();
    if (!isDelivered) giveBack();
    if (!isDelivered || !(key in useChatStore.getState().sessions)) forget();
    if (underWay.get(key) === sending) underWay.delete(key);
  }
  // At once where it can: the page draws before anything that was awaited goes on.
  const sending = underWay.get(key)?.then(send) ?? send();
  underWay.set(key, sending);
}
