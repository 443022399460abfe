import type { AnswerImage } from '@lumivane/core/practice';

const LONGEST_SIDE = 1800;

export const imageAddress = ({ data, mimeType }: AnswerImage): string => `data:${mimeType};base64,${data}`;

/** A photo or drawing in a size and format that every model takes. Rejects when the file is no picture. */
export async function readAnswerImage(file: Blob): Promise<AnswerImage> {
  const picture = await createImageBitmap(file);
  const scale = Math.min(1, LONGEST_SIDE / Math.max(picture.width, picture.height));
  const canvas = document.createElement('canvas');
  canvas.width = Math.ceil(picture.width * scale);
  canvas.height = Math.ceil(picture.height * scale);
  const context = canvas.getContext('2d')!;
  // What is transparent would turn black.
  context.fillStyle = '#fff';
  context.fillRect(0, 0, canvas.width, canvas.height);
  context.drawImage(picture, 0, 0, canvas.width, canvas.height);
  picture.close();
  return { data: canvas.toDataURL('image/jpeg', 0.9).split(',')[1]!, mimeType: 'image/jpeg' };
}
