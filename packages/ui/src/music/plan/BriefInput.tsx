import { type KeyboardEvent, useEffect, useState } from 'react';

export interface BriefInputProps {
  kind: 'number' | 'text';
  label: string;
  value: string;
  placeholder?: string;
  disabled?: boolean;
  invalid?: boolean;
  narrow?: boolean;
  /** False puts the former value back. */
  onCommit: (text: string) => unknown;
  /** Every change before that, so that it is not lost with the window; null once nothing is typed any more. */
  onTyping?: (text: string | null) => void;
}

/** A field that changes the brief when it is left. */
export function BriefInput({ kind, label, value, invalid, narrow, onCommit, onTyping, ...field }: BriefInputProps) {
  const [text, setText] = useState(value);
  useEffect(() => setText(value), [value]);
  const type = (typed: string) => {
    setText(typed);
    onTyping?.(typed);
  };
  const putBack = () => {
    setText(value);
    onTyping?.(null);
  };
  const shared = {
    'aria-label': label,
    'aria-invalid': invalid || undefined,
    spellCheck: false,
    value: text,
    ...field,
    onChange: ({ target }: { target: { value: string } }) => type(target.value),
    onBlur: () => (text === value || onCommit(text) === false) && putBack(),
    onKeyDown: (event: KeyboardEvent<HTMLInputElement | HTMLTextAreaElement>) => {
      event.stopPropagation();
      if (event.nativeEvent.isComposing) return;
      if (event.key === 'Enter') event.currentTarget.blur();
      if (event.key === 'Escape') putBack();
    },
  };
  const size = narrow ? ' narrow' : '';
  if (kind === 'number') return <input className={`mu-mx-num mu-br-num${size}`} inputMode="decimal" {...shared} />;
  // Grows with what is written in it.
  return <textarea className={`mu-mx-text mu-br-text${size}`} rows={1} {...shared} />;
}
