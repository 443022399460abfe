import type { CardAnchor } from '@lumivane/core/formats';
import { formatClock } from '@lumivane/core/media';

/** The page or the moment that an excerpt comes from; empty for other places. */
export function anchorPlace(anchor: CardAnchor | undefined): string {
  if (anchor?.type === 'pdf') return `p.${anchor.page}`;
  return anchor?.type === 'media' ? formatClock(anchor.t) : '';
}
