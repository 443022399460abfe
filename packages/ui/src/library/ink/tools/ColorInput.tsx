import { useEffect, useRef } from 'react';

interface ColorInputProps {
  value: string;
  label: string;
  /** Follows the choice while the system's picker is open. */
  onLive?: (color: string) => void;
  onPick: (color: string) => void;
}

/** The system's colour field, as a round swatch. */
export function ColorInput({ value, label, onLive, onPick }: ColorInputProps) {
  const field = useRef<HTMLInputElement>(null);
  // React's change event is the field's every input; the field's own comes when the picker closes.
  useEffect(() => {
    const input = field.current!;
    const picked = () => onPick(input.value);
    input.addEventListener('change', picked);
    return () => input.removeEventListener('change', picked);
  }, [onPick]);
  return (
    <input
      ref={field}
      type="color"
      className="ink-color-input"
      title={label}
      aria-label={label}
      defaultValue={/^#[\da-f]{6}$/i.test(value) ? value : '#808080'}
      onInput={(event) => onLive?.(event.currentTarget.value)}
    />
  );
}
