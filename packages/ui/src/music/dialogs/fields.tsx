/*
 * Provides labelled select, text and number rows for dialogs, each controlled by its parent. The
 * select and the text field report every change at once, while the number field relies on
 * NumberInput and reports only after it is left.
 */
import { NumberInput } from './NumberInput.tsx';

interface SelectFieldProps<T extends number | string> {
  label: string;
  value: T;
  /**
   * The order matters only for display, but the rendered options must match this list one to one,
   * because a choice is looked up by its index.
   */
  options: readonly (readonly [value: T, text: string])[];
  onChange: (value: T) => void;
  /** Names the row for style sheets and tests. */
  f?: string;
  disabled?: boolean;
}

/**
 * The DOM returns option values as strings. Taking the value from options by index keeps its type,
 * so a number arrives as a number.
 */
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
  /**
   * Typed numbers outside the limits bring the old value back, since clamps is not passed on; the
   * arrow keys stop at the limits.
   */
  min?: number;
  max?: number;
  step?: number;
  /** What is typed counts to the nearest multiple of this. */
  grid?: number;
  unit?: string;
  f?: string;
  disabled?: boolean;
  placeholder?: string;
}

/**
 * A placeholder decides what emptying means: with one, null is committed; without one, the old
 * value returns. The void discards the result of onChange, so a parent cannot refuse a value by
 * returning false.
 */
export const DialogNumberField = ({ label, unit, f, placeholder, onChange, ...number }: NumberFieldProps) => (
  // biome-ignore lint/a11y/noLabelWithoutControl: the field is inside
  <label className="mu-dl-field" data-f={f}>
    <span>{label}</span>
    <NumberInput
      {...number}
      label={label}
      placeholder={placeholder}
      whenEmpty={placeholder === undefined ? undefined : null}
      onCommit={(value) => void onChange(value)}
    />
    {unit && <span className="mu-dl-unit">{unit}</span>}
  </label>
);
