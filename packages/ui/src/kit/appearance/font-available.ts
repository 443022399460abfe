import { tx } from '@lumivane/core/i18n';

const SIDE = 40;
const known = new Map<string, boolean>();

function draw(fonts: string): string {
  const canvas = new OffscreenCanvas(SIDE, SIDE);
  const pen = canvas.getContext('2d', { willReadFrequently: true });
  if (!pen) throw new Error('no canvas');
  pen.font = `32px ${fonts}`;
  pen.fillText(tx('永'), 2, 32);
  return pen.getImageData(0, 0, SIDE, SIDE).data.join();
}

function compare(family: string): boolean {
  try {
    return ['monospace', 'serif'].every((fallback) => draw(`"${family}", ${fallback}`) !== draw(fallback));
  } catch {
    return false;
  }
}

/** Whether a font is installed. Compares pixels, for the document's font set also answers for fonts it doesn't have. */
export function fontAvailable(family: string): boolean {
  const answer = known.get(family) ?? compare(family);
  known.set(family, answer);
  return answer;
}
