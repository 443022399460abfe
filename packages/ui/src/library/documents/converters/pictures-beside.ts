import { isInnerPath } from '@lumivane/core/formats';
import { isSameName, joinPath, parentOf, pictureFolders, withoutStepsUp } from '@lumivane/core/library';
import { decodeAddress, nameInAddress } from '@lumivane/core/text';
import { useAppStore } from '../../../frame/app/index.ts';

/**
 * Gives the pictures that a text names their places in its set: there, or beside the text. A name also finds its file
 * where another system stored its accents or capitals in its own way.
 */
export async function findPictures(root: ParentNode, { set, path }: { set: string; path: string }): Promise<void> {
  const { vault } = useAppStore.getState();
  const images = root.querySelectorAll<HTMLImageElement>('img[data-rel]');
  if (!vault || images.length === 0) return;
  const listings = new Map<string, Promise<string[]>>();
  const namesIn = (folder: string) => {
    const listing =
      listings.get(folder) ??
      vault.fs.list(joinPath(set, folder)).then(
        (entries) => entries.map(({ name }) => name),
        () => [],
      );
    listings.set(folder, listing);
    return listing;
  };
  async function find(folder: string, written: string): Promise<string | undefined> {
    const place = folder.split('/').filter(Boolean);
    for (const part of written.split('/')) {
      if (part === '' || part === '.') continue;
      if (part === '..') {
        if (place.pop() === undefined) return undefined;
        continue;
      }
      const names = await namesIn(place.join('/'));
      const name = names.includes(part) ? part : names.find((other) => isSameName(other, part));
      if (name === undefined) return undefined;
      place.push(name);
    }
    return place.join('/');
  }
  /** Also where the text has been put into another folder without its pictures, or into another set with them. */
  async function findNamed(written: string): Promise<string | undefined> {
    const picture = withoutStepsUp(written);
    if (!isInnerPath(picture)) return undefined;
    for (const folder of pictureFolders(vault!, set, parentOf(path))) {
      const place = await find(folder, picture);
      if (place) return place;
    }
  }
  for (const image of images) {
    const address = image.dataset.rel!;
    const name = nameInAddress(address);
    const plain = decodeAddress(address);
    // Programs on Windows may have written backslashes.
    const spellings = name === undefined ? new Set([address, plain, plain.replaceAll('\\', '/')]) : [name];
    for (const written of spellings) {
      const place =
        (name === undefined ? await find('', written.replace(/^(?:\.\.?\/)+/, '')) : undefined) ??
        (await find(parentOf(path), written)) ??
        (await findNamed(written));
      if (!place) continue;
      image.dataset.rel = place;
      break;
    }
  }
}
