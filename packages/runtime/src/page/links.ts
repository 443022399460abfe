import { own } from '../codec/index.ts';
import type { Ipc } from './channel.ts';
import { afterThePage } from './keys.ts';

const withoutPlace = (address: string) => address.replace(/[?#].*$/s, '');

/** The page stays; what would lead elsewhere opens in the user's own browser, when it is a web address. */
export function keepPage(ipc: Ipc): void {
  const openOutside = (address: string) => ipc.send(own.outside, new URL(address, location.href).href);

  window.open = (address) => {
    if (address) openOutside(String(address));
    return null;
  };
  const follow = (event: MouseEvent) => {
    if (event.defaultPrevented || event.button > 1) return;
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement && node.href !== '');
    if (!(link instanceof HTMLAnchorElement) || link.hasAttribute('download')) return;
    if (withoutPlace(link.href) === withoutPlace(location.href) && event.button === 0 && !link.target) return;
    event.preventDefault();
    openOutside(link.href);
  };
  afterThePage('click', follow);
  afterThePage('auxclick', follow);
  navigation.addEventListener('navigate', (event) => {
    const { url, sameDocument } = event.destination;
    if (event.downloadRequest === null && !sameDocument && withoutPlace(url) !== withoutPlace(location.href))
      event.preventDefault();
  });
}
