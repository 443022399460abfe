/*
 * Labelled inputs for a mark's popup: number, text and choice. The number and text fields share
 * Typed, which holds a draft while the user types and hands it over on Enter or on loss of focus.
 * The wrapper's commit gives back the tidied text and a promise, and a refusal brings the old
 * value back. A choice has no draft and reports at once.
 */
import { typedNumber } from '@lumivane/core/i18n';
import { type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from 'react';
import { isComposing } from '../../../kit/controls/index.ts';

interface FieldProps {
  name: string;
  label: string;
  disabled?: boolean;
}

/**
 * Keeps typing from reaching key handlers further up, such as shortcuts.
 */
const stop = (event: KeyboardEvent) => event.stopPropagation();

const Field = ({ label, children }: { label: string; children: ReactNode }) => (
  // biome-ignore lint/a11y/noLabelWithoutControl: the control is the label's child
  <label className="mu-rl-f">
    <span>{label}</span>
    {children}
  </label>
);

interface TextProps extends FieldProps {
  value: string;
  /** Gives the text to show afterwards, and whether it was taken. */
  commit: (text: string) => { text: string; taken?: Promise<boolean> };
  numeric?: boolean;
}

/** One change is committed once, though Enter is followed by the loss of the focus. */
function Typed({ name, label, disabled, value, commit, numeric = false }: TextProps) {
  const [text, setText] = useState(value);
  // A ref and not state: end must see it cleared at once when blur follows Enter, before another
  // render.
  const changed = useRef(false);
  // A new value from outside replaces the draft, even one still being typed.
  useEffect(() => {
    setText(value);
    changed.current = false;
  }, [value]);
  const end = () => {
    if (!changed.current) return;
    changed.current = false;
    // The tidied text shows right away. Only a promise that gives false restores the value;
    // without a promise the text stays.
    const { text: next, taken } = commit(text);
    setText(next);
    void taken?.then((done) => done || setText(value));
  };
  return (
    <Field label={label}>
      <input
        className="mu-mx-text"
        data-f={name}
        data-dirty={changed.current || undefined}
        inputMode={numeric ? 'decimal' : undefined}
        value={text}
        disabled={disabled}
        onChange={(event) => {
          changed.current = true;
          setText(event.target.value);
        }}
        onBlur={end}
        onKeyDown={(event) => {
          // Clearing the flag along with the draft means that the later blur commits nothing.
          if (event.key === 'Escape' && changed.current) {
            changed.current = false;
            setText(value);
          }
          stop(event);
          // An Enter that confirms an input method's candidate isn't the end of the entry.
          if (event.key === 'Enter' && !isComposing(event)) end();
        }}
      />
    </Field>
  );
}

interface NumberProps extends FieldProps {
  value: number;
  min: number;
  max: number;
  step?: number;
  /** Whether it was taken; nothing when there was nothing to change. */
  commit: (value: number) => Promise<boolean> | undefined;
}

export function RulerNumberField({ value, min, max, step = 1, commit, ...field }: NumberProps) {
  const take = (text: string) => {
    const given = typedNumber(text);
    // What can't be read as a number puts the old value back and commits nothing.
    if (!Number.isFinite(given)) return { text: String(value) };
    // Rounded to the step first, then held in the range. With step 0.01, 120.456 becomes 12046
    // steps, so 120.46; toFixed then strips the floating-point remainder.
    const next = Math.min(max, Math.max(min, Math.round(given / step) * step));
    const exact = Number(next.toFixed(4));
    return { text: String(exact), taken: commit(exact) };
  };
  return <Typed {...field} numeric value={String(value)} commit={take} />;
}

interface RulerTextProps extends FieldProps {
  value: string;
  commit: (text: string) => Promise<boolean> | undefined;
}

export function RulerTextField({ commit, ...field }: RulerTextProps) {
  // An empty text is passed on too; commit decides what it means.
  const take = (text: string) => ({ text: text.trim(), taken: commit(text.trim()) });
  return <Typed {...field} commit={take} />;
}

interface SelectProps extends FieldProps {
  value: string;
  options: readonly (readonly [value: string, label: string])[];
  change: (value: string) => void;
}

export const RulerSelectField = ({ name, label, disabled, value, options, change }: SelectProps) => (
  <Field label={label}>
    <select
      className="mu-mx-text"
      data-f={name}
      value={value}
      disabled={disabled}
      onChange={(event) => change(event.target.value)}
      onKeyDown={stop}
    >
      {options.map(([id, text]) => (
        <option key={id} value={id}>
          {text}
        </option>
      ))}
    </select>
  </Field>
);
