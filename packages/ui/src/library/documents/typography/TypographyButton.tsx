import { tx } from '@lumivane/core/i18n';
import { ALargeSmall } from 'lucide-react';
import { useLayoutEffect, useRef, useState } from 'react';
import { RangeSlider, useOutsideClick } from '../../../kit/controls/index.ts';
import { defaultTypography, type Typography, typographyKeys, typographyRanges } from './typography.ts';

interface TypographyButtonProps {
  value: Typography;
  /** Gets what was changed. */
  onChange: (changed: Partial<Typography>) => void;
}

const GAP = 8;

/** Opens the settings of how texts are set. */
export function TypographyButton({ value, onChange }: TypographyButtonProps) {
  const [open, setOpen] = useState(false);
  const around = useRef<HTMLSpanElement>(null);
  const popover = useRef<HTMLDivElement>(null);
  useOutsideClick(around, open, () => setOpen(false));

  useLayoutEffect(() => {
    const [button, element] = [around.current?.getBoundingClientRect(), popover.current];
    if (!open || !button || !element) return;
    const { offsetWidth: width, offsetHeight: height } = element;
    const left = button.left + (button.width - width) / 2;
    const above = button.top - GAP - height;
    element.style.left = `${Math.max(GAP, Math.min(left, innerWidth - GAP - width))}px`;
    // A toolbar at the window's top has its room below.
    element.style.top = `${above >= GAP ? above : Math.min(button.bottom + GAP, innerHeight - GAP - height)}px`;
  }, [open]);

  const isDefault = typographyKeys.every((key) => value[key] === defaultTypography[key]);
  return (
    <span ref={around} className="typography">
      <button
        type="button"
        className={open ? 'icon-btn on' : 'icon-btn'}
        title={tx('排版：字号、行距、页边距')}
        aria-label={tx('排版')}
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      >
        <ALargeSmall size={19} aria-hidden />
      </button>
      {open && (
        <div ref={popover} className="typography-popover" role="dialog" aria-label={tx('排版')}>
          {typographyKeys.map((key) => {
            const { label, min, max, step, format } = typographyRanges[key];
            return (
              <div key={key} className="typography-row">
                <span>{label()}</span>
                <RangeSlider
                  aria-label={label()}
                  value={value[key]}
                  min={min}
                  max={max}
                  step={step}
                  ticks={key === 'size'}
                  onChange={(changed) => onChange({ [key]: changed })}
                />
                <output>{format(value[key])}</output>
              </div>
            );
          })}
          <button type="button" className="btn s" disabled={isDefault} onClick={() => onChange(defaultTypography)}>
            {tx('恢复默认')}
          </button>
        </div>
      )}
    </span>
  );
}
