/*
 * Shows a text field with the old name selected and reports the outcome through onDone when it
 * loses focus. Enter and Escape only blur the field, so onBlur is the single way out.
 */
import { tx } from '@lumivane/core/i18n';
import { useEffect, useRef } from 'react';
import { isComposing, isWindowLeft } from '../../../kit/controls/index.ts';

/** Types a name over. Gives the new one, or nothing when it stays as it is. */
export function NameField({ name, onDone }: { name: string; onDone: (next?: string) => void }) {
  const field = useRef<HTMLInputElement>(null);
  useEffect(() => field.current?.select(), []);
  return (
    <input
      ref={field}
      className="mu-mx-rename"
      aria-label={tx('名字')}
      defaultValue={name}
      maxLength={80}
      onBlur={(event) => {
        // Leaving the window is not the end of typing.
        if (isWindowLeft(event)) return;
        const next = event.currentTarget.value.trim();
        onDone(next === '' || next === name ? undefined : next);
      }}
      onPointerDown={(event) => event.stopPropagation()}
      onKeyDown={(event) => {
        event.stopPropagation();
        // While a character is being composed, Enter belongs to the input method.
        if (isComposing(event)) return;
        // With the old name back, onBlur finds no change.
        if (event.key === 'Escape') event.currentTarget.value = name;
        if (event.key === 'Escape' || event.key === 'Enter') event.currentTarget.blur();
      }}
    />
  );
}
