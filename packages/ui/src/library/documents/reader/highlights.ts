/*
 * Finds where the anchors of a set's cards stand in the loaded text and marks them there. The
 * effect groups anchors by colour, turns each into a range, and hands the ranges of one colour
 * over together. The same ranges are kept in reading.highlights, where highlightAt finds the card
 * for a place in the text. Each new run first undoes the marks of the last.
 */
import type { DocAnchor } from '@lumivane/core/formats';
import { useEffect } from 'react';
import { useAppStore, useKeptSet } from '../../../frame/app/index.ts';
import { COLOR_NAMES, type ColorName } from '../../../kit/appearance/index.ts';
import { markRanges, sourceAnchors } from '../../reading-tools/index.ts';
import type { SectionText } from '../text/section-text.ts';
import { imageAt } from './images.ts';
import { type DocReading, sectionText, useDocState, useReading } from './reader.ts';

/** What a card marks in the text. */
export interface DocHighlight {
  /** Key of the card. */
  card: string;
  range: Range;
  /**
   * Characters covered; highlightAt prefers the smallest where highlights overlap.
   */
  length: number;
}

/** Where a card's text stands now. A source that was edited may have moved it. */
export function findAnchor(text: SectionText, { start, end, quote }: DocAnchor): { start: number; end: number } | null {
  const written = String(text);
  // Without a quote, or with the quote still in its place, the offsets are trusted as long as they
  // lie within the text.
  if (!quote || written.startsWith(quote, start)) return end <= text.length ? { start, end } : null;
  let nearest = -1;
  // Each occurrence is tried, overlapping ones too. For a start of 100 and finds at 40 and 130,
  // 130 wins with a distance of 30 against 60; of two equally near, the earlier stays.
  for (let at = written.indexOf(quote); at >= 0; at = written.indexOf(quote, at + 1))
    if (nearest < 0 || Math.abs(at - start) < Math.abs(nearest - start)) nearest = at;
  // The length is kept: 100 to 160, found at 130, becomes 130 to 190, cut at the end of the text.
  return nearest < 0 ? null : { start: nearest, end: Math.min(text.length, nearest + end - start) };
}

/**
 * An unknown or missing colour falls back to the first one, so a card is marked in any case.
 */
const colourOf = (color: string | undefined): ColorName => COLOR_NAMES.find((name) => name === color) ?? COLOR_NAMES[0];

/** Marks what the set's cards were made from. */
export function useHighlights(): void {
  const reading = useReading();
  const vault = useAppStore((app) => app.vault);
  const rev = useAppStore((app) => app.rev);
  const texts = useDocState((state) => state.texts);
  useKeptSet(reading.set);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the library's cards change with `rev`, the text with `texts`
  useEffect(() => {
    const byColour = Map.groupBy(sourceAnchors(vault?.allCards() ?? [], reading.set, reading.path), ({ color }) =>
      colourOf(color),
    );
    const undo: (() => void)[] = [];
    // Emptied before the ranges are built anew, so that no click meets a range of an earlier text.
    reading.highlights = [];
    for (const [colour, anchors] of byColour) {
      const ranges: Range[] = [];
      for (const { card, anchor } of anchors) {
        if (anchor.type !== 'doc') continue;
        const section = Number(anchor.section);
        const text = sectionText(reading, section);
        // An anchor without extent belongs to a picture, which is marked as an element because
        // there are no characters to range over.
        if (anchor.end <= anchor.start) {
          const image = imageAt(reading, section, anchor.start);
          if (image) undo.push(markImage(image, colour, card));
          continue;
        }
        // While a section is only partly there, an anchor beyond its end waits for a later run.
        // Searching now could settle on an earlier repetition of the quote.
        if (!text || (anchor.end > text.length && !reading.isWhole(section))) continue;
        const place = findAnchor(text, anchor);
        if (!place) continue;
        const range = text.range(place.start, place.end);
        ranges.push(range);
        reading.highlights.push({ card, range, length: place.end - place.start });
      }
      undo.push(markRanges(`kq-mark-${colour}`, ranges));
    }
    return () => {
      for (const end of undo) end();
    };
  }, [reading, vault, rev, texts]);
}

/**
 * The key and colour are put on the element itself, and the returned function takes both off
 * again.
 */
function markImage(image: HTMLImageElement, colour: ColorName, card: string): () => void {
  image.dataset.card = card;
  image.style.setProperty('--mark', `var(--c-${colour})`);
  return () => {
    delete image.dataset.card;
    image.style.removeProperty('--mark');
  };
}

/** The shortest highlight at a place in the text, since longer ones can be reached beside it. */
export const highlightAt = ({ highlights }: DocReading, node: Node, offset: number): DocHighlight | undefined =>
  highlights
    .filter(({ range }) => range.isPointInRange(node, offset))
    .sort((one, other) => one.length - other.length)[0];
