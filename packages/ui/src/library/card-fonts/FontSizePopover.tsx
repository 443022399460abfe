/*
 * Shows a text size as a pill button that opens a layer with a slider, and ties that pair to the
 * size of all cards. The popover keeps no size of its own: `value` comes in, changes go out
 * through `onChange`, and the number moves once the caller passes the new value back. Its one
 * piece of state is where the pill stood when clicked, which both places the layer and tells
 * whether it is open. The button for cards reads the stored preference and writes each change
 * straight to it.
 */
import { tx } from '@lumivane/core/i18n';
import { ALargeSmall } from 'lucide-react';
import { useState } from 'react';
import { MenuLayer, RangeSlider } from '../../kit/controls/index.ts';
import { CARD_SIZE, cardFonts, setCardSize } from './settings.ts';

export interface FontSizePopoverProps {
  value: number;
  onChange: (size: number) => void;
  /**
   * Optional, as a caller that stores every change in `onChange`, like the card button, has
   * nothing left to do here.
   */
  onCommit?: (size: number) => void;
  onReset: () => void;
  onOpen?: (open: boolean) => void;
  /** Of the pill. */
  className?: string;
}

/** A pill with a size of text, and the slider that changes it. */
export function FontSizePopover({ value, onChange, onCommit, onReset, onOpen, className }: FontSizePopoverProps) {
  // Null while closed. It is measured once per opening: a pill whose bottom is at 40 puts the
  // layer at y 46.
  const [place, setPlace] = useState<DOMRect | null>(null);
  // Opening and closing both pass through here, so `onOpen` hears of each.
  const show = (next: DOMRect | null) => {
    setPlace(next);
    onOpen?.(next !== null);
  };
  // The slider gets the unrounded value. The reset button goes by the rounded one, so at 13.4 the
  // pill says 13 and no reset is offered.
  const size = Math.round(value);
  return (
    <>
      <button
        type="button"
        className={[className, place && 'on'].filter(Boolean).join(' ')}
        title={tx('字号（也可以双指捏合、触控板捏合缩放）')}
        aria-haspopup="dialog"
        aria-expanded={place !== null}
        onClick={({ currentTarget }) => show(place ? null : currentTarget.getBoundingClientRect())}
      >
        <ALargeSmall size={16} aria-hidden />
        <span>{size}</span>
      </button>
      {place && (
        <MenuLayer
          x={place.left}
          y={place.bottom + 6}
          onClose={() => show(null)}
          role="dialog"
          label={tx('字号')}
          className="font-size"
        >
          <div>
            <span>{tx('字号')}</span>
            <strong>{size}</strong>
          </div>
          <div>
            <small aria-hidden="true">A</small>
            <RangeSlider
              aria-label={tx('字号')}
              min={CARD_SIZE.min}
              max={CARD_SIZE.max}
              ticks={9}
              value={value}
              onChange={onChange}
              onCommit={onCommit}
            />
            <span aria-hidden="true">A</span>
          </div>
          <p>{tx('双指捏合（触控板上捏合）也能缩放。')}</p>
          {size !== CARD_SIZE.usual && (
            <button type="button" className="btn s" onClick={onReset}>
              {tx('恢复 {def}', { def: CARD_SIZE.usual })}
            </button>
          )}
        </MenuLayer>
      )}
    </>
  );
}

/** The size of the text on all cards. */
export const CardSizeButton = ({ className }: { className?: string }) => (
  <FontSizePopover
    className={className}
    value={cardFonts.use().size}
    onChange={setCardSize}
    onReset={() => setCardSize(CARD_SIZE.usual)}
  />
);
