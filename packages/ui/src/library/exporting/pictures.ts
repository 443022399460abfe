import { newId } from '@lumivane/core/formats';
import { isWholeAddress, writtenAssetUrl } from '../../frame/app/index.ts';
import { dataAddress } from '../../kit/platform/index.ts';

/** Milliseconds to wait for a picture from the web. */
const PATIENCE = 10_000;

const sourceAttribute = (element: Element): string => (element.hasAttribute('src') ? 'src' : 'href');
const backgroundOf = ({ style }: HTMLElement | SVGElement) => /blob:[^"')]+/.exec(style.backgroundImage)?.[0];

/**
 * Puts the bytes of pictures that only this page can load into the element. One that fails is removed. Backgrounds and
 * pictures that recur, as on every slide of a deck, are written once, in a style rule.
 */
export async function inlineBlobImages(root: Element): Promise<void> {
  const images = Map.groupBy(root.querySelectorAll('img[src^="blob:"], image[href^="blob:"]'), (image) =>
    image.getAttribute(sourceAttribute(image)),
  );
  const backgrounds = Map.groupBy(root.querySelectorAll<HTMLElement>('[style*="blob:"]'), backgroundOf);
  const read = (address: string) =>
    fetch(address)
      .then(async (reply) => dataAddress(await reply.blob()))
      .catch(() => undefined);
  const rules: string[] = [];
  const share = (elements: Element[], property: string, data: string) => {
    // A page may get more pictures later, with rules of their own.
    const id = newId();
    for (const element of elements) element.setAttribute('data-picture', id);
    rules.push(`[data-picture="${id}"]{${property}:url("${data}")!important}`);
  };

  for (const [address, users] of images) {
    const data = address && (await read(address));
    const isShared = data && users.length > 1 && users.every(({ localName }) => localName === 'img');
    if (isShared) share(users, 'content', data);
    for (const image of users) {
      if (!data) image.remove();
      else if (isShared) image.removeAttribute('src');
      else image.setAttribute(sourceAttribute(image), data);
    }
  }
  for (const [address, users] of backgrounds) {
    const data = address && (await read(address));
    if (data) share(users, 'background-image', data);
  }
  if (rules.length > 0) root.append(Object.assign(document.createElement('style'), { textContent: rules.join('\n') }));
}

/** Points the pictures that name a file of the set at that file, and waits until they can be shown. */
export async function resolveImages(set: string, root: Element): Promise<void> {
  const resolve = async (image: HTMLImageElement) => {
    const { rel, src } = image.dataset;
    const written = rel ?? src ?? image.getAttribute('src');
    image.referrerPolicy = 'no-referrer';
    image.loading = 'eager';
    if (!written || (rel === undefined && src === undefined && isWholeAddress(written))) return;
    const address = isWholeAddress(written) ? written : await writtenAssetUrl(set, written);
    for (const attribute of ['data-rel', 'data-src', 'src']) image.removeAttribute(attribute);
    if (!address) return;
    image.src = address;
    await Promise.race([image.decode().catch(() => {}), new Promise((end) => setTimeout(end, PATIENCE))]);
  };
  await Promise.all([...root.querySelectorAll('img')].map(resolve));
}
