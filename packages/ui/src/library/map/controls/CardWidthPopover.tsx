/*
 * Shows a set's card width on a pill and opens a slider for it. Dragging changes only `pending`;
 * the vault is written when the slider commits, and the new width comes back through `value`.
 */
import { tx } from '@lumivane/core/i18n';
import { MoveHorizontal } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useAppStore } from '../../../frame/app/index.ts';
import { MenuLayer, RangeSlider } from '../../../kit/controls/index.ts';
import { CARD_W } from '../../reading/index.ts';
import { Pill } from './Pill.tsx';

/**
 * In steps of 10, these bounds allow 51 widths.
 */
const NARROWEST = 220;
const WIDEST = 720;

export interface CardWidthPopoverProps {
  /** Id of the set. */
  set: string;
  /**
   * The width in force, which the pill goes on showing while the slider is dragged.
   */
  value: number;
}

/** The width of all cards of a set that have none of their own. */
export function CardWidthPopover({ set, value }: CardWidthPopoverProps) {
  const [pending, setPending] = useState(value);
  // Follows a width that changes outside the slider. Without this, the reset button would leave
  // the slider on the old number.
  useEffect(() => setPending(value), [value]);
  // Called without a width by the reset button, which shows only while the width differs from
  // `CARD_W`.
  const commit = (width?: number) => void useAppStore.getState().vault?.setCardWidth(set, width);
  return (
    <Pill text={value} title={tx('卡片宽度')} icon={<MoveHorizontal size={14} aria-hidden />}>
      {({ x, y, onClose }) => (
        <MenuLayer x={x} y={y} onClose={onClose} role="dialog" label={tx('卡片宽度')} className="map-width">
          <div
            onPointerLeave={({ pointerType, buttons }) => {
              // Only a mouse that leaves with no button held closes the layer: a drag may run past
              // its edge, and touch or the mobile layout keeps it open.
              const phone = document.documentElement.classList.contains('mobile');
              if (pointerType === 'mouse' && buttons === 0 && !phone) onClose();
            }}
          >
            <div className="map-width-row">
              <span>{tx('卡片宽度')}</span>
              <strong>{pending}</strong>
            </div>
            <RangeSlider
              aria-label={tx('卡片宽度')}
              min={NARROWEST}
              max={WIDEST}
              step={10}
              ticks={11}
              value={pending}
              onChange={setPending}
              onCommit={(width) => width !== value && commit(width)}
            />
            <p>{tx('整个集合的默认宽度。单张卡片拖右下角单独调整宽和高。')}</p>
            {value !== CARD_W && (
              <button type="button" className="btn s" onClick={() => commit()}>
                {tx('恢复 {CARD_W}', { CARD_W })}
              </button>
            )}
          </div>
        </MenuLayer>
      )}
    </Pill>
  );
}
