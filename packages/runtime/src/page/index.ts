import * as addresses from '../addresses/index.ts';
import { own } from '../codec/index.ts';
import { type Ipc, openChannel } from './channel.ts';
import { keepBrowserOut } from './keys.ts';
import { leaveInOrder } from './leaving.ts';
import { pageLink, share, shared } from './link.ts';
import { keepPage } from './links.ts';
import { learnPaths } from './paths.ts';
import { joinUtilities } from './utilities.ts';

export type { Ipc } from './channel.ts';
export { pathFor } from './paths.ts';

/** Joins the page to the main process. The bridge calls it once, before the page's own scripts run. */
export function connectPage(): Ipc {
  const link = pageLink();
  share(link.addresses);
  const channel = openChannel((again) => {
    const socket = new WebSocket(`${link.socket}${again ? '?again' : ''}`);
    socket.binaryType = 'arraybuffer';
    return socket;
  });
  leaveInOrder(channel);
  keepBrowserOut(link.developing, () => channel.send(own.quit));
  keepPage(channel);
  learnPaths(channel);
  joinUtilities(channel, link.socket);
  return channel;
}

/** `kq-media://…` and its siblings as an address that the DOM or a fetch can load; others stay as they are. */
export const toPageAddress = (address: string): string => addresses.toPageAddress(address, shared().addresses);
export const fromPageAddress = (address: string): string => addresses.fromPageAddress(address, shared().addresses);
