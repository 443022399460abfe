import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';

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

/** Keeps a conversation's messages in order, however long their attachments take. A failure is shown, then `giveBack` runs. */
export function sendInOrder(key: string, deliver: () => Promise<void>, giveBack: () => void): void {
  const sending = (underWay.get(key) ?? Promise.resolve()).then(async () => {
    if (!(await attempt(deliver))) giveBack();
    if (underWay.get(key) === sending) underWay.delete(key);
  });
  underWay.set(key, sending);
}
