/*
 * Lays the marks of the cards and the stretch being marked over a slider of the playing time.
 * Marks and stretch get their place from `span` as shares of the duration, and both a click on a
 * mark and a move of the slider go through `seek`.
 */
import { tx } from '@lumivane/core/i18n';
import { formatClock } from '@lumivane/core/media';
import { type CSSProperties, memo, useMemo } from 'react';
import { useAppStore, useKeptSet } from '../../frame/app/index.ts';
import { RangeSlider } from '../../kit/controls/index.ts';
import { pdfToCard } from '../reading/index.ts';
import { sourceAnchors } from '../reading-tools/index.ts';
import { seek } from './playback.ts';

interface MarksProps {
  set: string;
  path: string;
  media: HTMLMediaElement | null;
  duration: number;
}

/**
 * Takes the two ends in either order, as a stretch may be marked backwards. From 30 to 10 in a
 * duration of 200 gives left 5% and width 10%. A time past the end is held at 100%.
 */
function span(from: number, to: number, duration: number): CSSProperties {
  const share = (seconds: number) => Math.min(100, (seconds / duration) * 100);
  return { left: `${share(Math.min(from, to))}%`, width: `${Math.abs(share(to) - share(from))}%` };
}

/** The moments that cards were made of. */
const Marks = memo(function Marks({ set, path, media, duration }: MarksProps) {
  // The cards are read with `getState`, which doesn't subscribe, so this number is what brings a
  // new render when they change.
  const rev = useAppStore((app) => app.rev);
  useKeptSet(set);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the cards change behind this number
  const anchors = useMemo(
    () => sourceAnchors(useAppStore.getState().vault?.cards.values() ?? [], set, path),
    [set, path, rev],
  );
  // The index keeps the keys distinct should one card come more than once.
  return anchors.map(({ card, color = 'blue', anchor }, index) => {
    if (anchor.type !== 'media') return null;
    const label = tx('{time} 的卡片', { time: formatClock(anchor.t) });
    return (
      <button
        key={`${card} ${index}`}
        type="button"
        className="media-mark"
        style={{ ...span(anchor.t, anchor.t2 ?? anchor.t, duration), color: `var(--c-${color})` }}
        title={label}
        aria-label={label}
        onClick={() => {
          // The jump happens on every click; the card is focused only if `pdfToCard` says so.
          seek(media, anchor.t);
          if (pdfToCard()) useAppStore.getState().focusCard(card);
        }}
      />
    );
  });
});

/** The slider of the time, below the marks of the cards. `from` is the start of a stretch that is being marked. */
export function Timeline({ time, from, ...marks }: MarksProps & { time: number; from?: number }) {
  // `time` is kept out of `marks`, so the memoised marks needn't render again with each tick of
  // playback.
  const { media, duration } = marks;
  return (
    <div className="media-timeline">
      <div className="media-marks">
        {duration > 0 && <Marks {...marks} />}
        {from !== undefined && <span className="media-mark open" style={span(from, time, duration)} />}
      </div>
      <RangeSlider
        className="media-seek"
        aria-label={tx('播放位置')}
        min={0}
        max={duration}
        step={0.1}
        value={Math.floor(time * 10) / 10}
        disabled={duration === 0}
        onChange={(to) => seek(media, to)}
      />
    </div>
  );
}
