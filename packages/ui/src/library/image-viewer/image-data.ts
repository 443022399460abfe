import { tx } from '@lumivane/core/i18n';

const KEPT = ['image/png', 'image/jpeg', 'image/gif', 'image/webp'];

async function draw(image: HTMLImageElement): Promise<Blob> {
  const failed = () => new Error(tx('图片无法复制'));
  const canvas = document.createElement('canvas');
  canvas.width = image.naturalWidth || image.width;
  canvas.height = image.naturalHeight || image.height;
  try {
    canvas.getContext('2d')?.drawImage(image, 0, 0, canvas.width, canvas.height);
    return await new Promise((resolve, reject) => {
      canvas.toBlob((blob) => (blob ? resolve(blob) : reject(failed())), 'image/png');
    });
  } catch {
    throw failed();
  }
}

/** The data of a shown picture: its file when that is of a usual kind, else a PNG of what it shows. */
export async function imageBlob(image: HTMLImageElement): Promise<Blob> {
  try {
    const blob = await (await fetch(image.currentSrc || image.src)).blob();
    if (blob.size > 0 && KEPT.includes(blob.type)) return blob;
  } catch {
    // Another site may refuse its pictures to scripts, though the page can show them.
  }
  return draw(image);
}

/** The picture as PNG, the one kind that every clipboard takes. */
export async function imagePng(image: HTMLImageElement): Promise<Blob> {
  const blob = await imageBlob(image);
  if (blob.type === 'image/png') return blob;
  const copy = new Image();
  copy.src = URL.createObjectURL(blob);
  try {
    await copy.decode();
    return await draw(copy);
  } finally {
    URL.revokeObjectURL(copy.src);
  }
}
