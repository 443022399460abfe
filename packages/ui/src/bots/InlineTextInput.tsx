/*
 * Keeps a local draft of one line and hands it to `onSave` when the field loses focus. Enter and
 * Escape both work by causing that blur, so `finish` is the one place that decides.
 */
import { type KeyboardEvent, useEffect, useState } from 'react';
import { useSaveOnLeaving } from '../frame/app/index.ts';
import { isComposing } from '../kit/controls/index.ts';

interface InlineTextInputProps {
  label: string;
  value: string;
  onSave: (text: string) => void;
  placeholder?: string;
  disabled?: boolean;
  maxLength?: number;
  /** Keeps the former value in place of an empty one. */
  required?: boolean;
}

/** One line that is saved when the keyboard leaves it. */
export function InlineTextInput({ label, value, onSave, required, ...field }: InlineTextInputProps) {
  const [text, setText] = useState(value);
  // A value that changes from outside replaces the draft.
  useEffect(() => setText(value), [value]);
  const finish = () => {
    // Compared after trimming: " Ann " over "Ann" saves nothing and just restores the field.
    const next = text.trim();
    if (next === value || (required && !next)) setText(value);
    else onSave(next);
  };
  const typed = useSaveOnLeaving(finish);
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    // Enter may be confirming an input method's candidate here, not the line.
    if (isComposing(event)) return;
    const { currentTarget } = event;
    if (event.key === 'Enter') currentTarget.blur();
    if (event.key !== 'Escape') return;
    event.stopPropagation();
    setText(value);
    // Waits a frame so that the restored text is rendered first; an immediate blur would run
    // `finish` with the old draft and save it.
    requestAnimationFrame(() => currentTarget.blur());
  };
  return (
    <input
      className="text-input"
      aria-label={label}
      value={text}
      onChange={(event) => {
        setText(event.currentTarget.value);
        typed();
      }}
      onBlur={finish}
      onKeyDown={onKeyDown}
      {...field}
    />
  );
}
