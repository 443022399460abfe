import { typedNumber } from '@lumivane/core/i18n';
import { type ComponentProps, useEffect, useState } from 'react';
import { clamp } from '../state/index.ts';

interface NumberInputProps
  extends Pick<ComponentProps<'input'>, 'title' | 'disabled' | 'placeholder' | 'onClick' | 'onKeyDown'> {
  label: string;
  value: number | null;
  min?: number;
  max?: number;
  /** By so much the arrow keys change it. */
  step?: number;
  /** What is typed counts to the nearest multiple of this. */
  grid?: number;
  /** What is typed beyond the limits becomes the nearest one that is allowed, not the old value. */
  clamps?: boolean;
  /** What an emptied field stands for; without it, the old value comes back. */
  whenEmpty?: number | null;
  className?: string;
  /** False, or a rejection, puts the old value back. */
  onCommit: (value: number | null) => unknown;
}

const exact = (value: number) => Number(value.toFixed(6));

/** A number that can be typed in peace: it counts once its field is left. */
export function NumberInput(props: NumberInputProps) {
  const { label, value, min = -Infinity, max = Infinity, step = 1, grid, clamps, whenEmpty, onCommit } = props;
  const { title, disabled, placeholder, className = '', onClick, onKeyDown } = props;
  const shown = value === null ? '' : String(value);
  const [text, setText] = useState(shown);
  useEffect(() => setText(shown), [shown]);

  /** Undefined for what is no number, or lies beyond the limits. */
  const typed = (): number | null | undefined => {
    const number = text.trim() === '' ? whenEmpty : typedNumber(text);
    if (number == null) return number;
    const next = clamps ? clamp(number, min, max) : number;
    if (!Number.isFinite(next) || next < min || next > max) return undefined;
    return grid ? exact(Math.round(next / grid) * grid) : next;
  };
  const leave = async () => {
    if (text === shown) return;
    const next = typed();
    const isNew = next !== undefined && next !== value;
    const taken = isNew && (await Promise.resolve(onCommit(next)).catch(() => false)) !== false;
    if (!taken) setText(shown);
  };
  return (
    <input
      className={`mu-mx-num ${className}`.trim()}
      inputMode="decimal"
      aria-label={label}
      title={title}
      placeholder={placeholder}
      disabled={disabled}
      value={text}
      onClick={onClick}
      onChange={(event) => setText(event.target.value)}
      onBlur={() => void leave()}
      onKeyDown={(event) => {
        onKeyDown?.(event);
        if (event.key === 'Enter') event.currentTarget.blur();
        const way = { ArrowUp: 1, ArrowDown: -1 }[event.key];
        if (!way) return;
        event.preventDefault();
        const from = typedNumber(text);
        setText(String(exact(clamp((Number.isFinite(from) ? from : 0) + way * step, min, max))));
      }}
    />
  );
}
