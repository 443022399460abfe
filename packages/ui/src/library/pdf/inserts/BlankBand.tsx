/*
 * Shows one band of blank room in a page, holding either typed text or ink, with buttons and a
 * lower edge that change its height. Sizes arrive in pixels, while heights are saved as shares of
 * the page's height, so each new height passes through `heightFor`. A drag only previews its
 * height in the reader's `resizedBand` and saves on release; keys, fitting and the size slider's
 * commit save at once through `changeBand`.
 */
import { tx } from '@lumivane/core/i18n';
import { type Band, gapFactor } from '@lumivane/core/ink';
import { ALargeSmall, PenLine, Shrink, Trash2 } from 'lucide-react';
import { type KeyboardEvent, type PointerEvent, useRef, useState } from 'react';
import { IconButton, MenuLayer } from '../../../kit/controls/index.ts';
import { followDrag } from '../../../kit/drag/index.ts';
import { GapSlider, InkBand, setInkActive, useInkStore } from '../../ink/index.ts';
import { changeInserts } from '../navigation/scrolling.ts';
import { useReader } from '../state/reader.ts';
import { BandText } from './BandText.tsx';
import { changeBand, removeBand } from './placing.ts';

/** Heights of a band, in shares of its page's. */
const LOWEST = 0.03;
const HIGHEST = 5;
const KEY_STEP = 0.02;
/** The size of typed letters and the room below the lowest stroke, in shares of the page's width. */
const LETTERS = 15 / 800;
const BELOW_INK = 0.02;

interface BlankBandProps {
  band: Band;
  /**
   * In pixels, as are the page's sizes. Resizing starts from this and not from `band.h`.
   */
  height: number;
  pageWidth: number;
  pageHeight: number;
}

/**
 * Points lie flat in threes with the vertical place second, hence `at % 3 === 1`: of 0.1, 0.2, 1,
 * 0.3, 0.4, 1 it takes 0.4. Without strokes the result is 0.
 */
const lowestStroke = ({ ink = [] }: Band): number =>
  ink.reduce(
    (lowest, { pts }) => pts.reduce((most, value, at) => (at % 3 === 1 ? Math.max(most, value) : most), lowest),
    0,
  );

/** Room in a page to type or to write in, with its controls. */
export function BlankBand({ band, height, pageWidth, pageHeight }: BlankBandProps) {
  const reader = useReader();
  const frame = useRef<HTMLDivElement>(null);
  const writing = useInkStore((ink) => ink.active);
  const [sizeMenu, setSizeMenu] = useState<{ x: number; y: number } | null>(null);
  // While set, it goes before the band's own `fs`, so the letters follow the slider before
  // anything is saved.
  const [liveSize, setLiveSize] = useState<number | null>(null);
  const isText = band.kind === 'text';
  // Limits come first, then rounding up to four decimals, so that the content is not cut by a
  // fraction: 100 pixels on a page of 900 give 0.1112, which is 100.08 pixels.
  const heightFor = (pixels: number) => Math.ceil(Math.min(HIGHEST, Math.max(LOWEST, pixels / pageHeight)) * 1e4) / 1e4;
  const set = (fields: Partial<Band>, label: string) =>
    changeBand(reader, band.id, (now) => ({ ...now, ...fields }), label);
  // Text is measured as it is laid out, in pixels. Strokes are in shares of the page's width, so
  // they are multiplied by that, not by the height. An empty result still becomes `LOWEST`.
  const fitted = () =>
    heightFor(
      isText
        ? (frame.current?.querySelector<HTMLElement>('.pdf-band-words')?.offsetHeight ?? 0)
        : (lowestStroke(band) + BELOW_INK) * pageWidth,
    );

  const resize = (down: PointerEvent<HTMLElement>) => {
    if (down.button !== 0) return;
    down.preventDefault();
    const cancel = () => changeInserts(reader, { resizedBand: null });
    followDrag(down, {
      element: down.currentTarget,
      // `height` is the one from when the press began, so every move counts the whole way from
      // there and nothing adds up twice.
      move: ({ clientY }) =>
        changeInserts(reader, { resizedBand: { id: band.id, h: heightFor(height + clientY - down.clientY) } }),
      done() {
        // Read afresh from the store, since the moves wrote it after this closure was made.
        // Without a preview there is nothing to save.
        const { resizedBand } = reader.store.getState();
        if (resizedBand) set({ h: resizedBand.h }, tx('调整留白高度'));
        cancel();
      },
      cancel,
    });
  };
  const resizeByKey = (event: KeyboardEvent) => {
    // Other keys give undefined and keep their usual effect. On a page of 900 pixels a step is 18,
    // so a band of 90 grows to 108, saved as 0.12.
    const step = { ArrowDown: KEY_STEP, ArrowUp: -KEY_STEP }[event.key];
    if (!step) return;
    event.preventDefault();
    set({ h: heightFor(height + step * pageHeight) }, tx('调整留白高度'));
  };

  return (
    <div ref={frame} className="pdf-band" data-kind={band.kind} style={{ height }}>
      {isText ? (
        <BandText band={band} fontSize={LETTERS * pageWidth * (liveSize ?? gapFactor(band.fs))} heightFor={heightFor} />
      ) : (
        <InkBand
          set={reader.set}
          band={band}
          width={pageWidth}
          onChange={(change, label) => changeBand(reader, band.id, change, label)}
        />
      )}
      <div className="pdf-band-controls ink-own">
        {isText ? (
          <IconButton
            label={tx('调整留白字号')}
            onClick={({ currentTarget }) => {
              const { left, bottom } = currentTarget.getBoundingClientRect();
              setSizeMenu({ x: left, y: bottom + 4 });
            }}
          >
            <ALargeSmall size={15} aria-hidden />
          </IconButton>
        ) : (
          <IconButton label={tx('在这块留白里手写')} pressed={writing} onClick={() => setInkActive(!writing)}>
            <PenLine size={15} aria-hidden />
          </IconButton>
        )}
        <IconButton label={tx('留白贴合内容')} onClick={() => set({ h: fitted() }, tx('留白贴合内容'))}>
          <Shrink size={15} aria-hidden />
        </IconButton>
        <IconButton label={tx('删除这块留白')} onClick={() => removeBand(reader, band)}>
          <Trash2 size={15} aria-hidden />
        </IconButton>
      </div>
      <button
        type="button"
        className="pdf-band-edge ink-own"
        aria-label={tx('调整留白高度')}
        title={tx('调整留白高度')}
        onPointerDown={resize}
        onKeyDown={resizeByKey}
      />
      {sizeMenu && (
        <MenuLayer {...sizeMenu} role="dialog" label={tx('调整留白字号')} onClose={() => setSizeMenu(null)}>
          <GapSlider
            kind="size"
            value={gapFactor(band.fs)}
            onLive={setLiveSize}
            onCommit={(fs) => set({ fs }, tx('调整留白字号'))}
          />
        </MenuLayer>
      )}
    </div>
  );
}
