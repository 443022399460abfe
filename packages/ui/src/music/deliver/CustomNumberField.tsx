import { typedNumber } from '@lumivane/core/i18n';
import { useEffect, useState } from 'react';

interface CustomNumberFieldProps {
  /** Names the field for style sheets and tests. */
  f: string;
  label: string;
  unit: string;
  value: number | null;
  /** The preset's own value. */
  preset: number | null;
  range: readonly [min: number, max: number];
  onChange: (value: number | null) => void;
}

const placeholderOf = (preset: number | null) =>
  preset === null ? '—' : preset.toFixed(Number.isInteger(preset) ? 0 : 1).replace('−', '-');

/** A number that stands in place of the preset's. */
export function CustomNumberField({ f, label, unit, value, preset, range, onChange }: CustomNumberFieldProps) {
  const [min, max] = range;
  const shown = value === null ? '' : String(value);
  const [text, setText] = useState(shown);
  useEffect(() => setText(shown), [shown]);
  const commit = () => {
    if (text.trim() === '') {
      if (value !== null) onChange(null);
      return;
    }
    const number = typedNumber(text);
    const rounded = Math.round(number * 10) / 10;
    if (!Number.isFinite(number) || number < min || number > max) setText(shown);
    else if (rounded === value) setText(String(rounded));
    else onChange(rounded);
  };
  return (
    <label className="mu-dl-field" data-f={f}>
      <span>{label}</span>
      <input
        className="mu-mx-num"
        inputMode="decimal"
        aria-label={label}
        placeholder={placeholderOf(preset)}
        step={0.5}
        min={min}
        max={max}
        value={text}
        onChange={(event) => setText(event.target.value)}
        onBlur={commit}
        onKeyDown={(event) => event.key === 'Enter' && event.currentTarget.blur()}
      />
      <span className="mu-dl-unit">{unit}</span>
    </label>
  );
}
