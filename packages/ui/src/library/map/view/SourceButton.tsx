/*
 * Draws a small button that names the place of a card's anchor. A click switches the app to
 * reading mode and then jumps to the card by its key.
 */
import { type Card, cardKey } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { ArrowUpRight } from 'lucide-react';
import { setAppMode, useAppStore } from '../../../frame/app/index.ts';
import { anchorPlace } from '../../cards/index.ts';

/** Where an excerpt comes from, and the way there. */
export function SourceButton({ card }: { card: Card }) {
  return (
    <button
      type="button"
      className="go"
      tabIndex={-1}
      title={tx('在原文里查看')}
      aria-label={tx('在原文里查看')}
      onClick={(event) => {
        // Keeps the click from also reaching handlers on what surrounds the button.
        event.stopPropagation();
        setAppMode('reading');
        useAppStore.getState().jumpTo(cardKey(card));
      }}
    >
      {anchorPlace(card.anchor)}
      <ArrowUpRight size={12} aria-hidden />
    </button>
  );
}
