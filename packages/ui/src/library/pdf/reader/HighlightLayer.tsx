/*
 * Lays one tinted box over a page for each rectangle of each highlight. Rectangles are shares of
 * the page's size, so as percentages they follow a zoom without being worked out again.
 */
import type { PageRect } from '@lumivane/core/formats';
import type { CSSProperties } from 'react';
import { CARD_COLORS } from '../../../kit/appearance/index.ts';
import type { CardHighlight } from '../pages/highlights.ts';

const percent = (value: number): string => `${value * 100}%`;

const rectStyle = ([x, y, w, h]: PageRect): CSSProperties => ({
  left: percent(x),
  top: percent(y),
  width: percent(w),
  height: percent(h),
});

/**
 * An unknown or missing colour gives undefined, and React then leaves `--tint` out.
 */
const tintOf = (color: string | undefined): string | undefined => CARD_COLORS.find(({ name }) => name === color)?.tint;

/** What the cards mark on a page. It lies under the text, so that the text stays selectable. */
export function HighlightLayer({
  highlights,
  flashed,
}: {
  highlights: readonly CardHighlight[];
  flashed: string | null;
}) {
  if (highlights.length === 0) return null;
  return (
    <div className="pdf-highlights" aria-hidden>
      {highlights.map(({ card, color, isArea, rects }, index) => {
        const className = ['pdf-mark', isArea && 'area', card === flashed && 'flash'].filter(Boolean).join(' ');
        // A card can have several highlights, so the keys come from positions and not from the
        // card. All boxes of the flashed card flash together.
        return rects.map((rect, at) => (
          <i
            key={`${index} ${at}`}
            className={className}
            data-card={card}
            style={{ ...rectStyle(rect), '--tint': tintOf(color) } as CSSProperties}
          />
        ));
      })}
    </div>
  );
}
