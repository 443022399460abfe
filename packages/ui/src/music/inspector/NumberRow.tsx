import { NumberInput } from '../dialogs/index.ts';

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

/** A number that is stored when its field is left. */
export const NumberRow = ({ label, unit, value, commit, ...number }: NumberRowProps) => (
  // biome-ignore lint/a11y/noLabelWithoutControl: the field is inside
  <label className="mu-insp-row">
    <span>{label}</span>
    <NumberInput
      {...number}
      label={label}
      value={Math.round(value * 10) / 10}
      clamps
      whenEmpty={0}
      onCommit={async (next) => next !== null && !!(await commit(next))}
    />
    {unit && <small>{unit}</small>}
  </label>
);
