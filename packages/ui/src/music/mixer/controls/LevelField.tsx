/*
 * Shows the level in force as text until it gets the focus, then offers the level set by hand for
 * typing. Leaving the field reads the text and stores it through the handle; Enter does so by
 * leaving the field.
 */
import { useState } from 'react';
import { flushSync } from 'react-dom';
import { inForceText } from '../../automation/model/index.ts';
import { formatDb, readDb } from './levels.ts';
import type { ValueHandle } from './value-handle.ts';

interface LevelFieldProps {
  value: number;
  /** The one set by hand, while another is in force. It is what can be typed over. */
  own?: number;
  handle: ValueHandle;
  disabled?: boolean;
  label: string;
}

/** The level as a number that can be typed over. */
export function LevelField({ value, own, handle, disabled, label }: LevelFieldProps) {
  // Null while nobody is editing; the field then follows `value`.
  const [typed, setTyped] = useState<string | null>(null);
  const held = formatDb(own ?? value);
  return (
    <input
      className={own === undefined ? 'mu-mx-db' : 'mu-mx-db auto'}
      inputMode="decimal"
      aria-label={`${label} (dB)`}
      title={own === undefined ? undefined : inForceText(formatDb(value), held)}
      value={typed ?? formatDb(value)}
      disabled={disabled}
      onChange={(event) => setTyped(event.target.value)}
      onFocus={({ currentTarget }) => {
        // The new text has to be in the input before `select()`, or the later render would replace
        // what was selected.
        flushSync(() => setTyped(held));
        currentTarget.select();
      }}
      onBlur={() => {
        // Untouched text stores nothing, so passing through the field does not round −6.04 to
        // −6.0.
        const level = typed === null || typed === held ? undefined : readDb(typed);
        setTyped(null);
        if (level !== undefined) handle.set(level, false);
      }}
      onKeyDown={(event) => {
        event.stopPropagation();
        if (event.key === 'Enter') event.currentTarget.blur();
        if (event.key !== 'Escape') return;
        event.preventDefault();
        // The field keeps the focus, and the blur that follows finds the text equal to `held` and
        // stores nothing.
        setTyped(held);
      }}
    />
  );
}
