import { newId } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../frame/app/index.ts';
import { pictureName } from '../cards/index.ts';

/** Null for what is no picture. */
export async function loadImage(address: string | null | undefined): Promise<HTMLImageElement | null> {
  if (!address) return null;
  const image = new Image();
  image.src = address;
  return image.decode().then(
    () => image,
    () => null,
  );
}

export interface StoredPicture {
  /** Its path in the set. */
  src: string;
  /** In pixels. */
  width: number;
  /** Height ÷ width. */
  aspect: number;
}

/** Keeps a picture as a new asset of the set. One that can't be decoded counts as 480 by 360. */
export async function storePicture(set: string, picture: Blob): Promise<StoredPicture> {
  const { vault } = useAppStore.getState();
  if (!vault) throw new Error(tx('还没打开书库'));
  const src = await vault.writeAsset(set, pictureName(newId(), picture.type), await picture.bytes());
  const address = URL.createObjectURL(picture);
  const image = await loadImage(address);
  URL.revokeObjectURL(address);
  return image?.naturalWidth
    ? { src, width: image.naturalWidth, aspect: image.naturalHeight / image.naturalWidth }
    : { src, width: 480, aspect: 0.75 };
}
