import { type Card, cardKey } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { formatClock } from '@lumivane/core/media';
import { ArrowUpRight } from 'lucide-react';
import { setAppMode, useAppStore } from '../../../frame/app/index.ts';

function placeOf({ anchor }: Card): string {
  if (anchor?.type === 'pdf') return `p.${anchor.page}`;
  return anchor?.type === 'media' ? formatClock(anchor.t) : '';
}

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
        event.stopPropagation();
        setAppMode('reading');
        useAppStore.getState().jumpTo(cardKey(card));
      }}
    >
      {placeOf(card)}
      <ArrowUpRight size={12} aria-hidden />
    </button>
  );
}
