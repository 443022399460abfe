import { isWholeAddress, writtenAssetUrl } from '../../text/markdown/index.ts';

/** Milliseconds to wait for a picture from the web. */
const PATIENCE = 10_000;

export const dataAddress = (blob: Blob): Promise<string> =>
  new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result as string);
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(blob);
  });

/** Puts the bytes of pictures that only this page can load into their elements. One that fails is removed. */
export async function inlineBlobImages(root: Element): Promise<void> {
  const inline = async (image: Element) => {
    const attribute = image.hasAttribute('src') ? 'src' : 'href';
    try {
      const reply = await fetch(image.getAttribute(attribute) as string);
      image.setAttribute(attribute, await dataAddress(await reply.blob()));
    } catch {
      image.remove();
    }
  };
  await Promise.all([...root.querySelectorAll('img[src^="blob:"], image[href^="blob:"]')].map(inline));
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
