import { DialogNumberField } from '../dialogs/index.ts';

interface CustomNumberFieldProps {
  /** Names the field for style sheets and tests. */
  f: string;
  label: string;
  unit: string;
  value: number | null;
  /** The preset's own value. */
  preset: number | null;
  range: readonly [min: number, max: number];
  onChange: (value: number | null) => void;
}

const placeholderOf = (preset: number | null) =>
  preset === null ? '—' : preset.toFixed(Number.isInteger(preset) ? 0 : 1).replace('−', '-');

/** A number that stands in place of the preset's. */
export const CustomNumberField = ({ preset, range: [min, max], ...field }: CustomNumberFieldProps) => (
  <DialogNumberField {...field} placeholder={placeholderOf(preset)} min={min} max={max} step={0.5} grid={0.1} />
);
