import { tx } from '@lumivane/core/i18n';

const SIDE = 40;
const FALLBACKS = ['monospace', 'serif'];
/** How many of the fallbacks each family differs from. */
const known = new Map<string, number>();

function draw(fonts: string): string {
  const canvas = new OffscreenCanvas(SIDE, SIDE);
  const pen = canvas.getContext('2d', { willReadFrequently: true });
  if (!pen) throw new Error('no canvas');
  pen.font = `32px ${fonts}`;
  pen.fillText(tx('永'), 2, 32);
  return pen.getImageData(0, 0, SIDE, SIDE).data.join();
}

function differences(family: string): number {
  const compare = () => {
    try {
      return FALLBACKS.filter((fallback) => draw(`"${family}", ${fallback}`) !== draw(fallback)).length;
    } catch {
      return 0;
    }
  };
  const answer = known.get(family) ?? compare();
  known.set(family, answer);
  return answer;
}

/** Whether a font is installed. Compares pixels, for the document's font set also answers for fonts it doesn't have. */
export const fontAvailable = (family: string): boolean => differences(family) === FALLBACKS.length;

/** Whether a text in this font would show in others. One that is itself a fallback counts as neither. */
export const fontMissing = (family: string): boolean => differences(family) === 0;
