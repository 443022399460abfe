import { own } from '../codec/index.ts';
import type { Ipc } from './channel.ts';
import { afterThePage } from './keys.ts';

const withoutPlace = (address: string) => address.replace(/[?#].*$/s, '');

/** The page stays; what would lead elsewhere opens in the user's own browser, when it is a web address. */
export function keepPage(ipc: Ipc): void {
  const openOutside = (address: string) => {
    const { origin, href } = new URL(address, location.href);
    // The application's own addresses mean nothing to another browser.
    if (origin !== location.origin) ipc.send(own.outside, href);
  };

  window.open = (address) => {
    if (address) openOutside(String(address));
    return null;
  };
  const follow = (event: MouseEvent) => {
    if (event.defaultPrevented || event.button > 1) return;
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement && node.href !== '');
    if (!(link instanceof HTMLAnchorElement) || link.hasAttribute('download')) return;
    if (link.getAttribute('href')?.startsWith('#') && event.button === 0 && !link.target) return;
    event.preventDefault();
    openOutside(link.href);
  };
  afterThePage('click', follow);
  afterThePage('auxclick', follow);
  navigation.addEventListener('navigate', (event) => {
    const { url, sameDocument } = event.destination;
    if (event.downloadRequest !== null || sameDocument || event.navigationType === 'reload') return;
    // Only the page's own code may load it anew with another query; a link in a drawing may not.
    if (event.userInitiated || withoutPlace(url) !== withoutPlace(location.href)) event.preventDefault();
  });
}
