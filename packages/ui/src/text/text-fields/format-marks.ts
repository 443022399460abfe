/*
 * Finds the markers of inline formats around or inside a range by comparing text, without parsing
 * markdown. `peelFormats` moves inwards past markers at the range's ends, and `enclosingFormat`
 * moves outwards until it meets the wanted one. Bold and italic share the star, so runs of stars
 * are judged by length, while the other formats are matched by their literal markers. Each round
 * passes one layer, and `rounds` limits how many.
 */
import { tx } from '@lumivane/core/i18n';

/** An inline format of the card markdown and the markers that make it. */
export interface TextFormat {
  id: 'bold' | 'italic' | 'underline' | 'strike' | 'highlight';
  open: string;
  close: string;
  /**
   * A function, so the text is looked up when a title is needed and not when the module loads.
   */
  title: () => string;
  /** The element that shows what the format looks like. */
  sample: 'b' | 'i' | 'u' | 's' | 'mark';
}

export const textFormats: TextFormat[] = [
  { id: 'bold', open: '**', close: '**', title: () => tx('加粗'), sample: 'b' },
  { id: 'italic', open: '*', close: '*', title: () => tx('斜体'), sample: 'i' },
  { id: 'underline', open: '<u>', close: '</u>', title: () => tx('下划线'), sample: 'u' },
  { id: 'strike', open: '~~', close: '~~', title: () => tx('删除线'), sample: 's' },
  { id: 'highlight', open: '==', close: '==', title: () => tx('高亮'), sample: 'mark' },
];

/**
 * The pattern also matches an empty run, so `exec` finds a match even without stars.
 */
const starsAfter = (text: string, at: number) => /^\**/.exec(text.slice(at, at + 64))![0].length;
const starsBefore = (text: string, at: number) => /\**$/.exec(text.slice(Math.max(0, at - 64), at))![0].length;
const isStars = (format: TextFormat) => format.id === 'bold' || format.id === 'italic';

/** Moves a range inwards past the markers that it holds at its ends. */
export function peelFormats(text: string, from: number, to: number, rounds: number): { from: number; to: number } {
  for (let round = 0; round < rounds; round++) {
    const inner = text.slice(from, to);
    // Only stars present on both sides count, and at most three, which is bold plus italic: `**a*`
    // loses one on each side and becomes `*a`.
    const stars = Math.min(starsAfter(inner, 0), starsBefore(inner, inner.length), 3);
    // Something must remain between the markers, so `****` is left as it is.
    if (stars > 0 && inner.length > 2 * stars) {
      from += stars;
      to -= stars;
      continue;
    }
    const held = textFormats.find(
      (format) =>
        !isStars(format) &&
        inner.length > format.open.length + format.close.length &&
        inner.startsWith(format.open) &&
        inner.endsWith(format.close),
    );
    if (!held) break;
    from += held.open.length;
    to -= held.close.length;
  }
  return { from, to };
}

/** The markers of one format around a range, looking past those of other formats. */
export function enclosingFormat(
  text: string,
  from: number,
  to: number,
  wanted: TextFormat,
  rounds: number,
): { open: [number, number]; close: [number, number] } | null {
  for (let round = 0; round < rounds; round++) {
    const stars = Math.min(starsBefore(text, from), starsAfter(text, to));
    // One star is italic, two are bold, three are both. For bold, `***w***` yields the inner two
    // stars on each side, so removing them leaves `*w*`; for italic, a run of exactly two does not
    // count and is passed over.
    const length =
      stars === 0 ? 0 : wanted.id === 'bold' && stars >= 2 ? 2 : wanted.id === 'italic' && stars !== 2 ? 1 : 0;
    if (length > 0) return { open: [from - length, from], close: [to, to + length] };
    if (stars > 0) {
      from -= stars;
      to += stars;
      continue;
    }
    const around = textFormats.find(
      (format) => !isStars(format) && text.endsWith(format.open, from) && text.startsWith(format.close, to),
    );
    if (!around) return null;
    const open: [number, number] = [from - around.open.length, from];
    const close: [number, number] = [to, to + around.close.length];
    // Compared by identity, so `wanted` must be an entry of `textFormats` and not a copy.
    if (around === wanted) return { open, close };
    from = open[0];
    to = close[1];
  }
  return null;
}
