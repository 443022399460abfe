import { type KeyboardEvent, useRef } from 'react';
import { isComposing, isWindowLeft } from '../../kit/controls/index.ts';

interface InlineNameInputProps {
  placeholder: string;
  /** The present name, for a renaming. */
  initial?: string;
  /** Called once: with the trimmed name, or null when there is none. */
  onDone: (name: string | null) => void;
}

/** A field for a name among the rows of a list. */
export function InlineNameInput({ placeholder, initial, onDone }: InlineNameInputProps) {
  const done = useRef(false);
  const end = (text: string) => {
    if (done.current) return;
    done.current = true;
    onDone(text.trim() || null);
  };
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    event.stopPropagation();
    if (isComposing(event)) return;
    if (event.key === 'Enter') end(event.currentTarget.value);
    else if (event.key === 'Escape') end('');
    else return;
    event.preventDefault();
  };
  return (
    <input
      className="text-input inline-name"
      // biome-ignore lint/a11y/noAutofocus: it appears to be typed into
      autoFocus
      autoComplete="off"
      placeholder={placeholder}
      aria-label={placeholder}
      defaultValue={initial}
      onFocus={(event) => {
        const { value } = event.currentTarget;
        const dot = value.lastIndexOf('.');
        event.currentTarget.setSelectionRange(0, dot > 0 ? dot : value.length);
      }}
      onKeyDown={onKeyDown}
      onBlur={(event) => isWindowLeft(event) || end(event.currentTarget.value)}
    />
  );
}
