import { dataAddress } from '../../../kit/platform/index.ts';

export interface ScaleOptions {
  /** The longer side in pixels, at most; a smaller picture keeps its size. */
  longest: number;
  type: string;
  quality?: number;
}

/** Draws a picture anew; as a JPEG on white. Null when it can't be encoded; fails when it can't be decoded. */
export async function drawScaled(picture: Blob, { longest, type, quality }: ScaleOptions): Promise<Blob | null> {
  const bitmap = await createImageBitmap(picture);
  const scale = Math.min(1, longest / Math.max(bitmap.width, bitmap.height));
  const canvas = document.createElement('canvas');
  canvas.width = Math.max(1, Math.round(bitmap.width * scale));
  canvas.height = Math.max(1, Math.round(bitmap.height * scale));
  const context = canvas.getContext('2d');
  if (context) {
    if (type === 'image/jpeg') {
      context.fillStyle = '#fff';
      context.fillRect(0, 0, canvas.width, canvas.height);
    }
    context.imageSmoothingQuality = 'high';
    context.drawImage(bitmap, 0, 0, canvas.width, canvas.height);
  }
  bitmap.close();
  return context && new Promise((done) => canvas.toBlob(done, type, quality));
}

export interface ModelPicture {
  /** In base64. */
  data: string;
  mimeType: string;
  /** An object URL of the same bytes, for the caller to release. */
  url: string;
}

export const base64Of = async (blob: Blob): Promise<string> => (await dataAddress(blob)).replace(/^[^,]*,/, '');

/** A picture as models get it: a JPEG of at most 1600 pixels. */
export async function downscalePicture(picture: Blob): Promise<ModelPicture> {
  const blob = (await drawScaled(picture, { longest: 1600, type: 'image/jpeg', quality: 0.85 })) ?? picture;
  return { data: await base64Of(blob), mimeType: blob.type || 'image/jpeg', url: URL.createObjectURL(blob) };
}
