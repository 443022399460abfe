import { useEffect, useState } from 'react';
import { clamp } from '../state/index.ts';

interface NumberRowProps {
  label: string;
  unit?: string;
  value: number;
  min: number;
  max: number;
  step: number;
  disabled?: boolean;
  /** Anything false puts the old value back. */
  commit: (value: number) => unknown;
}

const SAME = 0.000_001;

/** A number that is stored when its field is left. */
export function NumberRow({ label, unit, value, min, max, step, disabled, commit }: NumberRowProps) {
  const shown = String(Math.round(value * 10) / 10);
  const [text, setText] = useState(shown);
  useEffect(() => setText(shown), [shown]);
  const leave = async () => {
    const next = clamp(Number(text.trim().replace('−', '-')), min, max);
    const changed = Number.isFinite(next) && text !== shown && Math.abs(next - value) > SAME;
    if (!changed || !(await commit(next))) setText(shown);
  };
  return (
    <label className="mu-insp-row">
      <span>{label}</span>
      <input
        type="number"
        className="mu-mx-num"
        value={text}
        min={min}
        max={max}
        step={step}
        disabled={disabled}
        onChange={(event) => setText(event.target.value)}
        onBlur={() => void leave()}
        onKeyDown={(event) => event.key === 'Enter' && event.currentTarget.blur()}
      />
      {unit && <small>{unit}</small>}
    </label>
  );
}
