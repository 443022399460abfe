/*
 * Turns one field of the brief into the control that fits its kind and turns what the user enters
 * back into a typed value. FieldControl chooses by kind; a list of records renders FieldControl
 * again for each part, so changes climb from the part through the whole list to the caller. Text
 * and number fields go through fieldText on the way out and readTyped on the way back. Throughout,
 * null means that the user's value is taken away, while undefined from readTyped means that the
 * input can't be used.
 */
import { translated, tx } from '@lumivane/core/i18n';
import type { BriefField } from '@lumivane/core/music';
import { Plus, X } from 'lucide-react';
import { IconButton } from '../../kit/controls/index.ts';
import { sectionLabel } from '../arrange/ruler/labels.ts';
import { listOf, textsOf } from '../session/index.ts';
import { BriefInput } from './BriefInput.tsx';
import { withValue } from './fields.ts';
import { VoicebankSelect } from './VoicebankSelect.tsx';

interface SectionSelectProps {
  label: string;
  value: string;
  sections: readonly string[];
  disabled?: boolean;
  /** What holds while nothing is chosen. */
  placeholder?: string;
  onChange: (value: string) => void;
}

/** One of the song's sections, by its type. */
export function SectionSelect({ label, value, sections, disabled, placeholder, onChange }: SectionSelectProps) {
  // A value that none of the song's sections has any more still gets an option, or the select
  // couldn't show it. With sections verse and chorus and the value bridge, the list has all three.
  const options = value && !sections.includes(value) ? [...sections, value] : sections;
  return (
    <select
      className="mu-mx-select"
      aria-label={label}
      value={value}
      disabled={disabled}
      onChange={(event) => onChange(event.target.value)}
      onKeyDown={(event) => event.stopPropagation()}
    >
      <option value="">{placeholder ? `— ${sectionLabel(placeholder)}` : '—'}</option>
      {options.map((section) => (
        <option key={section} value={section}>
          {sectionLabel(section)}
        </option>
      ))}
    </select>
  );
}

/** How a value stands in a text field. */
function fieldText(value: unknown): string {
  if (Array.isArray(value)) return textsOf(value).join(tx('、'));
  // Flags, objects and missing values give an empty text, which lets the placeholder show.
  return typeof value === 'string' || typeof value === 'number' ? String(value) : '';
}

/** What was typed, as the brief holds it: null for an empty field, undefined for what is no number. */
export function readTyped({ kind }: Pick<BriefField, 'kind'>, typed: string): unknown {
  const text = typed.trim();
  if (kind === 'texts') {
    // Runs of separators count as one, and an empty item becomes an empty array, which flatMap
    // drops: "piano, strings;;" gives ["piano", "strings"].
    const items = text.split(/[,，、;；\n]+/).flatMap((item) => item.trim() || []);
    return items.length > 0 ? items : null;
  }
  // Must come before the conversion, since Number('') is 0 and an emptied field would be stored as
  // zero.
  if (!text) return null;
  if (kind !== 'number' && kind !== 'whole') return text;
  // Accepts the typographic minus and a decimal comma: "−6" gives -6 and "120,5" gives 120.5.
  const number = Number(text.replace('−', '-').replace(/^(\d+),(\d+)$/, '$1.$2'));
  // Something like "12a" ends here as NaN. The undefined makes the commit below return false, and
  // BriefInput then puts the former text back.
  if (!Number.isFinite(number)) return undefined;
  // A whole number is rounded rather than refused, so 2.5 becomes 3. The field's min and max
  // aren't applied here; they only serve as a hint in the placeholder.
  return kind === 'whole' ? Math.round(number) : number;
}

export interface FieldControlProps {
  field: BriefField;
  /** Names the control for assistive technology. */
  label: string;
  value: unknown;
  /** What holds while the user has said nothing. */
  fallback: unknown;
  sections: readonly string[];
  disabled: boolean;
  bad: boolean;
  /** Null takes the value away. */
  onChange: (value: unknown) => void;
  /** Undefined once nothing is typed any more. */
  onTyping?: (value: unknown) => void;
}

function Records({ field, value, fallback, onChange, ...shared }: FieldControlProps) {
  // While the user has no list, the fallback's records are shown, and the first change stores the
  // complete list, with that change in it, as the user's own.
  const records = listOf(value ?? fallback);
  // Removing the last record passes null instead of an empty list, so the user's value goes away
  // and the fallback can show again.
  const change = (next: object[]) => onChange(next.length > 0 ? next : null);
  return (
    <div className="mu-br-records">
      {records.map((record, index) => (
        <div key={index} className="mu-br-record">
          {field.of?.map((part) => (
            <div key={part.path}>
              <small>{translated(part.name)}</small>
              <FieldControl
                {...shared}
                field={part}
                label={`${shared.label} ${index + 1} · ${translated(part.name)}`}
                value={record[part.path]}
                fallback={undefined}
                onTyping={undefined}
                onChange={(next) => change(records.with(index, withValue(record, part.path, next)))}
              />
            </div>
          ))}
          <IconButton label={tx('去掉')} disabled={shared.disabled} onClick={() => change(records.toSpliced(index, 1))}>
            <X size={13} aria-hidden />
          </IconButton>
        </div>
      ))}
      <IconButton
        label={tx('加一项：{name}', { name: shared.label })}
        disabled={shared.disabled}
        onClick={() => change([...records, {}])}
      >
        <Plus size={13} aria-hidden />
      </IconButton>
    </div>
  );
}

/** The control that a field of the brief needs. */
export function FieldControl(props: FieldControlProps) {
  const { field, label, value, fallback, sections, disabled, bad, onChange, onTyping } = props;
  // The kind decides which of these matter: choices only for a choice, min and max only for the
  // hint of a number field.
  const { kind, choices, min, max } = field;
  switch (kind) {
    case 'records':
      return <Records {...props} />;
    case 'section':
      return (
        <SectionSelect
          label={label}
          value={fieldText(value)}
          placeholder={fieldText(fallback)}
          sections={sections}
          disabled={disabled}
          onChange={(next) => onChange(next || null)}
        />
      );
    // Both kinds share one control, which tells them apart by the end of the path.
    case 'voicebank':
    case 'speaker':
      return (
        <VoicebankSelect path={field.path} label={label} v={value} disabled={disabled} bad={bad} onChange={onChange} />
      );
    case 'flag':
    case 'choice': {
      // Pairs each real value with its text. The DOM only hands back strings, so a change looks up
      // the pair whose String(value) matches and passes on the real one: "false" becomes the
      // boolean false. The `??` there keeps that false, while the empty option finds no pair and
      // gives null.
      const options: [unknown, string][] =
        kind === 'flag'
          ? [
              [true, tx('是')],
              [false, tx('否')],
            ]
          : (choices ?? []).map((choice) => [choice.value, translated(choice.name)]);
      const textOfOption = (option: unknown) => options.find(([one]) => one === option)?.[1];
      // A value outside the choices gets an option of its own at the end, so it stays visible
      // until the user picks another.
      const own = value !== undefined && !textOfOption(value);
      return (
        <select
          className="mu-mx-select"
          aria-label={label}
          aria-invalid={bad || undefined}
          value={value === undefined ? '' : String(value)}
          disabled={disabled}
          onChange={({ target }) => onChange(options.find(([one]) => String(one) === target.value)?.[0] ?? null)}
          onKeyDown={(event) => event.stopPropagation()}
        >
          <option value="">{textOfOption(fallback) ? `— ${textOfOption(fallback)}` : '—'}</option>
          {options.map(([option, text]) => (
            <option key={text} value={String(option)}>
              {text}
            </option>
          ))}
          {own && <option value={String(value)}>{String(value)}</option>}
        </select>
      );
    }
    default: {
      // Returning false is the signal for BriefInput to restore its text; null from an emptied
      // field is a valid result and does reach onChange.
      const commit = (typed: string) => {
        const read = readTyped(field, typed);
        if (read === undefined) return false;
        onChange(read);
        return true;
      };
      const isNumber = kind === 'number' || kind === 'whole';
      return (
        <BriefInput
          kind={isNumber ? 'number' : 'text'}
          label={label}
          value={fieldText(value)}
          placeholder={fieldText(fallback) || (isNumber && min !== undefined ? `${min} … ${max}` : '')}
          disabled={disabled}
          invalid={bad}
          narrow={kind === 'pitch'}
          onCommit={commit}
          onTyping={onTyping && ((typed) => onTyping(typed === null ? undefined : (readTyped(field, typed) ?? null)))}
        />
      );
    }
  }
}
