/*
 * Edits a whole number as free text and checks it when the field is left. The text and the error
 * mark are local state, and a change of the value from outside resets both. An accepted entry goes
 * to onChange, while a refused one stays visible with an alert.
 */
import { tx } from '@lumivane/core/i18n';
import { useEffect, useState } from 'react';
import { Row } from '../../kit/controls/index.ts';

interface RangedNumberRowProps {
  /** Names the input for style sheets and tests. */
  f: string;
  label: string;
  unit?: string;
  value: number | null;
  /** Both ends are allowed. */
  limits: readonly [lowest: number, highest: number];
  placeholder?: string;
  onChange: (value: number | null) => void;
}

/** A whole number within limits, which it tells. What lies outside of them stays in the field, and changes nothing. */
export function RangedNumberRow({ f, label, unit, value, limits, placeholder, onChange }: RangedNumberRowProps) {
  const shown = value === null ? '' : String(value);
  const [text, setText] = useState(shown);
  const [bad, setBad] = useState(false);
  useEffect(() => {
    setText(shown);
    setBad(false);
  }, [shown]);
  const [a, b] = limits;
  const commit = () => {
    const typed = text.trim();
    const number = Number(typed);
    // Empty text is tested first because Number('') is 0, and here it means null.
    const fits = typed === '' || (Number.isFinite(number) && number >= a && number <= b);
    setBad(!fits);
    // The limits are checked before rounding: with 1 to 10, 9.6 is passed on as 10, but 10.4 is
    // refused.
    if (fits) onChange(typed === '' ? null : Math.round(number));
  };
  const note = bad ? (
    <span className="mu-dl-bad" role="alert">
      {tx('请填 {a}–{b}', { a, b })}
    </span>
  ) : (
    tx('范围 {a}–{b}', { a, b })
  );
  return (
    <Row label={label} note={note}>
      <input
        type="number"
        className="mu-mx-num"
        data-f={f}
        aria-label={label}
        aria-invalid={bad || undefined}
        min={a}
        max={b}
        placeholder={placeholder}
        value={text}
        onChange={(event) => setText(event.target.value)}
        onBlur={commit}
        onKeyDown={(event) => {
          // Keys typed here do not bubble to handlers of surrounding components. Enter only leaves
          // the field, and the blur does the commit.
          event.stopPropagation();
          if (event.key === 'Enter') event.currentTarget.blur();
        }}
      />
      {unit && <span className="mu-dl-unit">{unit}</span>}
    </Row>
  );
}
