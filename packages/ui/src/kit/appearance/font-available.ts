import { tx } from '@lumivane/core/i18n';

const SIDE = 40;
const FALLBACKS = ['monospace', 'serif'];
/** How many of the fallbacks each family differs from, by text and family. */
const known = new Map<string, number>();

function draw(text: string, fonts: string): string {
  const canvas = new OffscreenCanvas(SIDE, SIDE);
  const pen = canvas.getContext('2d', { willReadFrequently: true });
  if (!pen) throw new Error('no canvas');
  pen.font = `32px ${fonts}`;
  pen.fillText(text, 2, 32);
  return pen.getImageData(0, 0, SIDE, SIDE).data.join();
}

function differences(text: string, family: string): number {
  const compare = () => {
    try {
      return FALLBACKS.filter((fallback) => draw(text, `"${family}", ${fallback}`) !== draw(text, fallback)).length;
    } catch {
      return 0;
    }
  };
  const key = text + family;
  const answer = known.get(key) ?? compare();
  known.set(key, answer);
  return answer;
}

/** Whether a font is installed. Compares pixels, for the document's font set also answers for fonts it doesn't have. */
export const fontAvailable = (family: string): boolean => differences(tx('永'), family) === FALLBACKS.length;

/**
 * Whether a text in this font would show in others. The fallbacks may take their Chinese characters from the very font,
 * but then their Latin letters are of another.
 */
export const fontMissing = (family: string): boolean => !fontAvailable(family) && differences('g', family) === 0;
