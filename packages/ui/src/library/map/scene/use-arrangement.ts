import type { MapNode, MindMap } from '@lumivane/core/formats';
import { useMemo } from 'react';
import { useAppStore } from '../../../frame/app/index.ts';
import { preference } from '../../../kit/preferences/index.ts';
import { CARD_W } from '../../reading/index.ts';
import { estimateCardSize } from '../layout/estimate.ts';
import type { Size } from '../layout/layout-map.ts';
import { type Arrangement, arrange } from './arrangement.ts';
import { knownHeight } from './heights.ts';
import type { LiveHeights } from './live-heights.ts';

/** Whether subtrees keep to bands of their own on this device. */
export const spreadOut = preference('map-spread', false);

/** The width of cards without one of their own. */
export const useCardWidth = (set: string): number =>
  useAppStore((app) => {
    const width = app.vault?.sets.get(set)?.meta.cardWidth;
    return typeof width === 'number' && width > 0 ? width : CARD_W;
  });

/** Lays the map out anew whenever it, its cards or their heights have changed. */
export function useArrangement(
  map: MindMap,
  width: number,
  banded: boolean,
  heights: LiveHeights | undefined,
  measured: number,
): Arrangement {
  const vault = useAppStore((app) => app.vault);
  const rev = useAppStore((app) => app.rev);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the cards and their heights change behind these numbers
  return useMemo(() => {
    const sizeOf = (node: MapNode, depth: number): Size => {
      const card = vault?.card(node.card);
      const w = node.w ?? (card ? width : estimateCardSize(null, depth).w);
      const measuredHeight = heights?.get(node.node) ?? (card && knownHeight(card, w, node === map.root));
      return { w, h: node.h ?? measuredHeight ?? estimateCardSize(card, depth, w).h };
    };
    return arrange(map, sizeOf, banded);
  }, [vault, rev, map, width, banded, heights, measured]);
}
