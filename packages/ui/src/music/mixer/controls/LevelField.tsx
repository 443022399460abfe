import { useEffect, useState } from 'react';
import { formatDb, readDb } from './levels.ts';
import type { ValueHandle } from './value-handle.ts';

/** The level as a number that can be typed over. */
export function LevelField({
  value,
  handle,
  disabled,
  label,
}: {
  value: number;
  handle: ValueHandle;
  disabled?: boolean;
  label: string;
}) {
  const shown = formatDb(value);
  const [text, setText] = useState(shown);
  useEffect(() => setText(shown), [shown]);
  return (
    <input
      className="mu-mx-db"
      inputMode="decimal"
      aria-label={`${label} (dB)`}
      value={text}
      disabled={disabled}
      onChange={(event) => setText(event.target.value)}
      onFocus={(event) => event.currentTarget.select()}
      onBlur={() => {
        const typed = text === shown ? undefined : readDb(text);
        if (typed === undefined) setText(shown);
        else handle.set(typed, false);
      }}
      onKeyDown={(event) => {
        event.stopPropagation();
        if (event.key === 'Enter') event.currentTarget.blur();
        if (event.key !== 'Escape') return;
        event.preventDefault();
        setText(shown);
      }}
    />
  );
}
