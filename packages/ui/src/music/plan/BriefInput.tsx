import { useEffect, useState } from 'react';

export interface BriefInputProps {
  kind: 'number' | 'text';
  label: string;
  value: string;
  placeholder?: string;
  min?: number;
  max?: number;
  step?: number;
  disabled?: boolean;
  invalid?: boolean;
  narrow?: boolean;
  /** False puts the former value back. */
  onCommit: (text: string) => unknown;
  /** Every change before that, so that it is not lost with the window. */
  onTyping?: (text: string) => void;
}

/** A field that changes the brief when it is left. */
export function BriefInput({ kind, label, value, invalid, narrow, onCommit, onTyping, ...field }: BriefInputProps) {
  const [text, setText] = useState(value);
  useEffect(() => setText(value), [value]);
  const type = (typed: string) => {
    setText(typed);
    onTyping?.(typed);
  };
  return (
    <input
      className={`${kind === 'number' ? 'mu-mx-num mu-br-num' : 'mu-mx-text mu-br-text'}${narrow ? ' narrow' : ''}`}
      inputMode={kind === 'number' ? 'decimal' : undefined}
      aria-label={label}
      aria-invalid={invalid || undefined}
      spellCheck={false}
      value={text}
      {...field}
      onChange={(event) => type(event.target.value)}
      onBlur={() => text !== value && onCommit(text) === false && type(value)}
      onKeyDown={(event) => {
        event.stopPropagation();
        if (event.nativeEvent.isComposing) return;
        if (event.key === 'Enter') event.currentTarget.blur();
        if (event.key === 'Escape') type(value);
      }}
    />
  );
}
