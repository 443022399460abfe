import type { ReactNode } from 'react';

export interface Choice<T extends string = string> {
  value: T;
  label: string;
  title?: string;
  icon?: ReactNode;
  disabled?: boolean;
}

interface SegmentsProps<T extends string> {
  /** Names the group for assistive technology. */
  label: string;
  value: T;
  options: readonly Choice<T>[];
  onChange: (value: T) => void;
  className?: string;
}

/** A few choices side by side, of which one holds. An option with an icon shows its label as a tooltip. */
export function Segments<T extends string>({ label, value, options, onChange, className }: SegmentsProps<T>) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset can't be laid out as one row of buttons
    <div className={className ? `seg ${className}` : 'seg'} role="group" aria-label={label}>
      {options.map((option) => (
        <button
          key={option.value}
          type="button"
          className={option.value === value ? 'on' : undefined}
          aria-pressed={option.value === value}
          aria-label={option.icon === undefined ? undefined : option.label}
          title={option.title ?? (option.icon === undefined ? undefined : option.label)}
          disabled={option.disabled}
          onClick={() => onChange(option.value)}
        >
          {option.icon ?? option.label}
        </button>
      ))}
    </div>
  );
}

interface PickerProps<T extends string> {
  value: T;
  /** Those of one group stand together under its name. */
  options: readonly PickerOption<T>[];
  onChange: (value: T) => void;
  disabled?: boolean;
  title?: string;
}

interface PickerOption<T extends string> {
  value: T;
  label: string;
  group?: string;
}

/** A dropdown. */
export function Picker<T extends string>({ value, options, onChange, disabled, title }: PickerProps<T>) {
  const shown = (members: readonly PickerOption<T>[]) =>
    members.map((option) => (
      <option key={option.value} value={option.value}>
        {option.label}
      </option>
    ));
  return (
    <select
      className="select"
      value={value}
      disabled={disabled}
      title={title}
      aria-label={title}
      onChange={(event) => onChange(event.currentTarget.value as T)}
    >
      {[...Map.groupBy(options, ({ group = '' }) => group)].map(([group, members]) =>
        group ? (
          <optgroup key={group} label={group}>
            {shown(members)}
          </optgroup>
        ) : (
          shown(members)
        ),
      )}
    </select>
  );
}

interface SectionProps {
  title?: ReactNode;
  /** Small text under the lines. */
  note?: ReactNode;
  children?: ReactNode;
}

/** Lines of settings that belong together. */
export function Section({ title, note, children }: SectionProps) {
  return (
    <section className="section">
      {title !== undefined && <h3>{title}</h3>}
      <div className="rows">{children}</div>
      {note !== undefined && <p className="note">{note}</p>}
    </section>
  );
}

interface RowProps {
  label: ReactNode;
  /** Small text under the label. */
  note?: ReactNode;
  children?: ReactNode;
}

const RowText = ({ label, note }: RowProps) => (
  <span className="row-text">
    <span className="row-label">{label}</span>
    {note && <span className="row-note">{note}</span>}
  </span>
);

/** A line of settings: what it is, and the control at its end. */
export function Row({ label, note, children }: RowProps) {
  return (
    <div className="row">
      <RowText label={label} note={note} />
      {children}
    </div>
  );
}

export function PickerRow<T extends string>({ label, note, ...picker }: PickerProps<T> & RowProps) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the dropdown is inside
    <label className="row">
      <RowText label={label} note={note} />
      <Picker {...picker} />
    </label>
  );
}

interface SwitchRowProps {
  label: ReactNode;
  note?: ReactNode;
  checked: boolean;
  onChange: (checked: boolean) => void;
  disabled?: boolean;
}

export function SwitchRow({ label, note, checked, onChange, disabled }: SwitchRowProps) {
  return (
    <label className="row">
      <RowText label={label} note={note} />
      <input
        type="checkbox"
        role="switch"
        className="switch"
        checked={checked}
        aria-checked={checked}
        disabled={disabled}
        onChange={(event) => onChange(event.currentTarget.checked)}
      />
    </label>
  );
}
