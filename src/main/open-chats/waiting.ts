/*
 * Keeps what waits for a conversation's turn and shows it to pages. Requests from a page go
 * through the handlers to the shared lists, and `tell` carries changes back out to the windows.
 * Every sender is first turned into a device: a phone's page has its own, and any other page
 * counts as this computer.
 */
import { createWaitingLists, THIS_COMPUTER, type WaitingPorts } from '@lumivane/core/conversations';
import { allWindows, type Sender } from '@lumivane/runtime';
import { handle, sendTo } from '../channels/index.ts';
import { isPaired, remoteReady, virtualDevice } from '../remote/index.ts';
import { createBoxes } from './boxes.ts';

/** The device whose message boxes a page shows; null for a phone's page that is gone. */
const deviceOfPage = (page: number, role?: string): string | null =>
  role === 'phone' ? virtualDevice(page) : THIS_COMPUTER;

/** What waits for the conversations' turns, and goes back to who wrote it where none says it. */
export function createWaiting(
  ports: Pick<WaitingPorts<Sender>, 'read' | 'save' | 'isRunning' | 'isHeard' | 'isWithdrawn'>,
) {
  const { recallBoxes, ...boxes } = createBoxes();

  function deviceOf({ window, page }: Sender): string {
    const device = deviceOfPage(page, window?.role);
    // The next one asks again.
    if (!device) throw new Error('This page has gone');
    return device;
  }

  const lists = createWaitingLists<Sender>({
    ...ports,
    ...boxes,
    ...{ deviceOf, isPaired },
    async read(sender, key, use) {
      // Both must have resolved before anything is read; if either rejects, the read fails and
      // `ports.read` is not called.
      await Promise.all([recallBoxes(), remoteReady()]);
      return ports.read(sender, key, use);
    },
    tell(key, taken) {
      for (const window of allWindows()) {
        const device = deviceOfPage(window.id, window.role);
        // Without `taken`, each window gets the list as its own device may see it. With it, only
        // windows of the device in `taken.from` are told.
        if (device && !taken) sendTo(window, 'chat:queue', key, lists.shownTo(device, key));
        else if (device && device === taken?.from) sendTo(window, 'chat:op', key, { type: 'taken' });
      }
    },
  });

  return {
    ...lists,
    register(): void {
      handle('chat:queue', async (sender, key, isInFile) => {
        await lists.look(sender, key, isInFile);
        return lists.shownTo(deviceOf(sender), key);
      });
      handle('chat:changeQueue', (sender, key, change) =>
        lists.change(sender, key, change, `${sender.page} ${sender.load}`),
      );
      handle('chat:takeBack', lists.takeBack);
      handle('chat:whereIs', lists.whereIs);
    },
  };
}
