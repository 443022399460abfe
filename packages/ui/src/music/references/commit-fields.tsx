/*
 * Two form fields that hand a value on only when the user has finished with it. The text field
 * keeps its own draft and passes it to onCommit on blur; the number field leaves drafts to
 * NumberInput and filters out null. Both keep clicks and key presses from reaching handlers
 * further out.
 */
import { type SyntheticEvent, useEffect, useState } from 'react';
import { NumberInput } from '../dialogs/index.ts';

interface CommitFieldProps<T> {
  value: T;
  label: string;
  disabled?: boolean;
  className?: string;
  /** Anything false or rejected puts the old value back. */
  onCommit: (value: T) => unknown;
}

const stop = (event: SyntheticEvent) => event.stopPropagation();

export function CommitTextField({ value, label, disabled, className = '', onCommit }: CommitFieldProps<string>) {
  const [text, setText] = useState(value);
  useEffect(() => setText(value), [value]);
  const leave = async () => {
    const next = text.trim();
    // An unchanged text is not sent at all. Only false or a rejection counts as refused, so a
    // handler that returns undefined has accepted the text.
    const taken = next !== value && (await Promise.resolve(onCommit(next)).catch(() => false)) !== false;
    if (!taken) setText(value);
  };
  return (
    <input
      className={`mu-mx-text ${className}`}
      aria-label={label}
      placeholder={label}
      disabled={disabled}
      value={text}
      onClick={stop}
      onChange={(event) => setText(event.target.value)}
      onBlur={() => void leave()}
      onKeyDown={(event) => {
        stop(event);
        // Enter only blurs, so the commit runs once, from onBlur.
        if (event.key === 'Enter') event.currentTarget.blur();
      }}
    />
  );
}

interface CommitNumberProps extends CommitFieldProps<number> {
  min: number;
  max: number;
  step?: number;
}

export const CommitNumberField = ({ label, onCommit, ...number }: CommitNumberProps) => (
  <NumberInput
    {...number}
    label={label}
    title={label}
    onClick={stop}
    onKeyDown={stop}
    onCommit={(value) => value !== null && onCommit(value)}
  />
);
