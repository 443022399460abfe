import { typedNumber } from '@lumivane/core/i18n';
import { useEffect, useState } from 'react';

interface SelectFieldProps<T extends number | string> {
  label: string;
  value: T;
  options: readonly (readonly [value: T, text: string])[];
  onChange: (value: T) => void;
  /** Names the row for style sheets and tests. */
  f?: string;
  disabled?: boolean;
}

export function DialogSelectField<T extends number | string>(props: SelectFieldProps<T>) {
  const { label, value, options, onChange, f, disabled } = props;
  return (
    <label className="mu-dl-field" data-f={f}>
      <span>{label}</span>
      <select
        className="mu-mx-select"
        aria-label={label}
        value={String(value)}
        disabled={disabled}
        onChange={(event) => onChange(options[event.target.selectedIndex]![0])}
      >
        {options.map(([option, text]) => (
          <option key={option} value={String(option)}>
            {text}
          </option>
        ))}
      </select>
    </label>
  );
}

interface TextFieldProps {
  label: string;
  value: string;
  onChange: (value: string) => void;
  placeholder?: string;
  f?: string;
}

export const DialogTextField = ({ label, value, onChange, placeholder, f }: TextFieldProps) => (
  <label className="mu-dl-field" data-f={f}>
    <span>{label}</span>
    <input
      className="mu-mx-text"
      aria-label={label}
      value={value}
      placeholder={placeholder}
      onChange={(event) => onChange(event.target.value)}
    />
  </label>
);

interface NumberFieldProps {
  label: string;
  value: number | null;
  /** Null only where a placeholder stands for "not set". */
  onChange: (value: number | null) => void;
  min?: number;
  max?: number;
  step?: number;
  unit?: string;
  f?: string;
  disabled?: boolean;
  placeholder?: string;
}

export function DialogNumberField(props: NumberFieldProps) {
  const { label, value, onChange, min = -Infinity, max = Infinity, step, unit, f, disabled, placeholder } = props;
  const shown = value === null ? '' : String(value);
  const [text, setText] = useState(shown);
  useEffect(() => setText(shown), [shown]);
  const commit = () => {
    if (text.trim() === '') {
      if (placeholder === undefined) setText(shown);
      else if (value !== null) onChange(null);
      return;
    }
    const number = typedNumber(text);
    if (!Number.isFinite(number) || number < min || number > max) setText(shown);
    else if (number !== value) onChange(number);
  };
  return (
    <label className="mu-dl-field" data-f={f}>
      <span>{label}</span>
      <input
        className="mu-mx-num"
        inputMode="decimal"
        aria-label={label}
        value={text}
        step={step}
        disabled={disabled}
        placeholder={placeholder}
        onChange={(event) => setText(event.target.value)}
        onBlur={commit}
        onKeyDown={(event) => event.key === 'Enter' && event.currentTarget.blur()}
      />
      {unit && <span className="mu-dl-unit">{unit}</span>}
    </label>
  );
}
