import { typedNumber } from '@lumivane/core/i18n';
import { type KeyboardEvent, type MouseEvent, useEffect, useState } from 'react';

interface CommitFieldProps<T> {
  value: T;
  label: string;
  disabled?: boolean;
  className?: string;
  /** Anything false or rejected puts the old value back. */
  onCommit: (value: T) => unknown;
}

function useCommitted(shown: string, read: (text: string) => unknown, commit: (text: string) => unknown) {
  const [text, setText] = useState(shown);
  useEffect(() => setText(shown), [shown]);
  const onBlur = async () => {
    if (read(text) === undefined) {
      setText(shown);
      return;
    }
    const done = await Promise.resolve(commit(text)).catch(() => false);
    if (done === false) setText(shown);
  };
  return {
    value: text,
    onChange: (event: { target: { value: string } }) => setText(event.target.value),
    onBlur: () => void onBlur(),
    onClick: (event: MouseEvent) => event.stopPropagation(),
    onKeyDown: (event: KeyboardEvent<HTMLInputElement>) => {
      event.stopPropagation();
      if (event.key === 'Enter') event.currentTarget.blur();
    },
  };
}

export function CommitTextField({ value, label, disabled, className = '', onCommit }: CommitFieldProps<string>) {
  const field = useCommitted(
    value,
    (text) => (text.trim() === value ? undefined : text),
    (text) => onCommit(text.trim()),
  );
  return (
    <input
      className={`mu-mx-text ${className}`}
      aria-label={label}
      placeholder={label}
      disabled={disabled}
      {...field}
    />
  );
}

interface CommitNumberProps extends CommitFieldProps<number> {
  min: number;
  max: number;
  step?: number;
}

export function CommitNumberField(props: CommitNumberProps) {
  const { value, label, disabled, className = '', min, max, step, onCommit } = props;
  const fits = (text: string) => {
    const number = typedNumber(text);
    return Number.isFinite(number) && number >= min && number <= max && number !== value ? number : undefined;
  };
  const field = useCommitted(String(value), fits, (text) => onCommit(typedNumber(text)));
  return (
    <input
      className={`mu-mx-num ${className}`}
      inputMode="decimal"
      aria-label={label}
      title={label}
      step={step}
      disabled={disabled}
      {...field}
    />
  );
}
