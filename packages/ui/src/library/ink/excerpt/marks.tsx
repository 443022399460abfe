import type { PageRect } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { type CSSProperties, useEffect, useMemo, useRef, useState } from 'react';
import { useAppStore, useKeptSet } from '../../../frame/app/index.ts';
import { CARD_COLORS } from '../../../kit/appearance/index.ts';
import { pdfToCard } from '../../reading/index.ts';
import { sourceAnchors } from '../../reading-tools/index.ts';
import { placed } from '../layer/Selection.tsx';
import { useInkStore } from '../tools/store.ts';

/** Where a card was cut out of handwriting. */
export interface InkMark {
  card: string;
  color: string;
  rect: PageRect;
  /** Id of the notebook's page. */
  page?: string;
}

export function useInkHighlights(set: string, path: string): InkMark[] {
  const vault = useAppStore((app) => app.vault);
  const rev = useAppStore((app) => app.rev);
  useKeptSet(set);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the library's cards change with `rev`
  return useMemo(
    () =>
      sourceAnchors(vault?.cards.values() ?? [], set, path).flatMap(({ card, color = 'blue', anchor }) =>
        anchor.type === 'ink' && Array.isArray(anchor.rect) && vault?.referenced().has(card)
          ? [{ card, color, rect: anchor.rect, page: anchor.page?.toString() }]
          : [],
      ),
    [vault, rev, set, path],
  );
}

const FLASH = 1300;
/** The last jump that was followed. It stays so when the source is left and opened again. */
let followed = 0;

/** Shows the mark of the card that the application jumps to, once `isReady`. Gives the card that flashes. */
export function useMarkJumps(marks: InkMark[], isReady: boolean, show: (mark: InkMark) => void): string | null {
  const target = useAppStore((app) => app.navTarget);
  const [flashed, setFlashed] = useState<string | null>(null);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => {
    if (!isReady || !target || target.nonce === followed || !('card' in target)) return;
    const mark = marks.find(({ card }) => card === target.card);
    if (!mark) return;
    followed = target.nonce;
    show(mark);
    setFlashed(mark.card);
    clearTimeout(timer.current);
    timer.current = setTimeout(() => setFlashed(null), FLASH);
  });
  return flashed;
}

/** `unit` is the pixels of one unit in the positioned parent, whose corner is the document's origin. */
export function InkMarks({ marks, unit, flashed }: { marks: InkMark[]; unit: number; flashed: string | null }) {
  const selected = useAppStore((app) => app.card);
  const isLive = useInkStore((ink) => !ink.active);
  return (
    <div className={isLive ? 'ink-marks live' : 'ink-marks'}>
      {marks.map(({ card, color, rect }, index) => (
        <button
          key={index}
          type="button"
          className={['ink-mark', card === selected && 'on', card === flashed && 'flash'].filter(Boolean).join(' ')}
          aria-label={tx('摘录')}
          disabled={!isLive}
          style={
            { ...placed(rect, unit), '--tint': CARD_COLORS.find(({ name }) => name === color)?.tint } as CSSProperties
          }
          onClick={() => pdfToCard() && useAppStore.getState().focusCard(card)}
        />
      ))}
    </div>
  );
}
