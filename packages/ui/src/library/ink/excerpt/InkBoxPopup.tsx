/*
 * Shows the captured box with a toolbar beside it, and reports the user's decision through
 * `onPick`. The colour chosen in the picker is held in the popup and goes out with either kind of
 * card; without a choice it stays undefined. Escape routes, such as a press on the backdrop,
 * report null instead. The toolbar is placed from the box's window coordinates, which is why
 * everything is rendered into the document's body.
 */
import { tx } from '@lumivane/core/i18n';
import { type CSSProperties, useEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { CARD_COLORS } from '../../../kit/appearance/index.ts';
import { useLayer } from '../../../kit/controls/index.ts';
import { AskButton } from '../../reading/index.ts';
import type { InkCapture, InkPick } from './capture.ts';

/**
 * The lower bound wins when the bounds cross: in a window 300 wide the popup's `most` is 0, and
 * its left edge still becomes 8.
 */
const between = (least: number, value: number, most: number): number => Math.max(least, Math.min(most, value));

interface InkBoxPopupProps {
  pending: InkCapture & { screen: DOMRect };
  /** Null cancels. */
  onPick: (pick: InkPick | null) => void;
}

/** Asks whether a boxed part of handwriting stays a picture or is read as text. */
export function InkBoxPopup({ pending: { screen, png }, onPick }: InkBoxPopupProps) {
  const popup = useRef<HTMLDivElement>(null);
  const [color, setColor] = useState<string>();
  useLayer(popup, true, () => onPick(null));
  useEffect(() => {
    const onKey = (event: KeyboardEvent) => {
      // With the focus inside the popup, Enter is left to the focused button, so that it does not
      // also start recognition.
      if (event.key !== 'Enter' || popup.current?.contains(document.activeElement)) return;
      event.preventDefault();
      event.stopPropagation();
      onPick({ recognize: true, color });
    };
    // Listening in the capture phase on the window takes Enter before handlers deeper in the page
    // get it.
    window.addEventListener('keydown', onKey, true);
    // `color` is a dependency because the listener closes over it; without it, Enter would send an
    // earlier choice.
    return () => window.removeEventListener('keydown', onKey, true);
  }, [onPick, color]);
  const left = between(8, screen.left + screen.width / 2 - 140, innerWidth - 300);
  // The popup goes above only if there is little room below and enough above. In a window 800
  // high, a box from 500 to 720 qualifies (720 > 680, 500 > 170) and gets `bottom` 310.
  const isAbove = screen.bottom > innerHeight - 120 && screen.top > 170;
  // A tall box can leave no room on either side, and the popup then lies over it: from 100 to 790
  // in a window 800 high, 800 is limited to 690.
  const top = between(60, screen.bottom + 10, innerHeight - 110);
  const place = isAbove ? { bottom: innerHeight - screen.top + 10 } : { top };
  // Asking closes the popup without making a card; the picture goes to the ask button as a blob.
  const ask = (picture: Uint8Array) => {
    onPick(null);
    return { picture: new Blob([picture as Uint8Array<ArrayBuffer>]) };
  };
  return createPortal(
    <div className="ink-box-backdrop" onPointerDown={(event) => event.target === event.currentTarget && onPick(null)}>
      <AreaBox box={screen} />
      <div
        ref={popup}
        className="ink-group ink-box-popup"
        role="toolbar"
        aria-label={tx('摘录')}
        style={{ left, ...place, maxWidth: innerWidth - left - 8 }}
        onMouseDown={(event) => event.preventDefault()}
      >
        <BoxColorPicker value={color} onChange={setColor} />
        <button type="button" className="btn s" onClick={() => onPick({ recognize: false, color })}>
          {tx('保留图片')}
        </button>
        <button type="button" className="btn p" title={tx('回车')} onClick={() => onPick({ recognize: true, color })}>
          {tx('识别为文字')}
        </button>
        {png && <AskButton subject={() => ask(png)} />}
      </div>
    </div>,
    document.body,
  );
}

export const AreaBox = ({ box: { left, top, width, height } }: { box: DOMRect }) => (
  <div className="ink-area-box" style={{ left, top, width, height }} />
);

const swatch = (color: string | undefined) => ({ '--swatch': color }) as CSSProperties;

function BoxColorPicker({ value, onChange }: { value?: string; onChange: (color: string) => void }) {
  const [open, setOpen] = useState(false);
  const chosen = CARD_COLORS.find(({ name }) => name === value);
  if (!open)
    return (
      <button
        type="button"
        className={chosen ? 'ink-swatch' : 'ink-color-input'}
        title={chosen ? tx('换颜色') : tx('选颜色（不选就用默认颜色）')}
        aria-label={tx('选颜色')}
        style={swatch(chosen?.swatch)}
        onClick={() => setOpen(true)}
      />
    );
  return CARD_COLORS.map((color) => (
    <button
      key={color.name}
      type="button"
      className="ink-swatch"
      title={tx('用这个颜色')}
      aria-label={tx('颜色 {c}', { c: color.label() })}
      aria-pressed={color === chosen}
      style={swatch(color.swatch)}
      onClick={() => {
        onChange(color.name);
        setOpen(false);
      }}
    />
  ));
}
