import type { CardAnchor } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { formatClock } from '@lumivane/core/media';

/** A page’s number, as short as can be. */
export const pageMark = (page: number): string => tx('p.{page}', { page });

/** The page or the moment that an excerpt comes from; empty for other places. */
export function anchorPlace(anchor: CardAnchor | undefined): string {
  if (anchor?.type === 'pdf') return pageMark(anchor.page);
  return anchor?.type === 'media' ? formatClock(anchor.t) : '';
}
