import { BriefInput } from './BriefInput.tsx';
import { useBriefStore } from './brief.ts';
import { valueAt } from './fields.ts';
import { bankOf, rangeText, shownRange } from './voicebanks.ts';

interface VoicebankSelectProps {
  path: string;
  label: string;
  v: unknown;
  disabled?: boolean;
  bad?: boolean;
  onChange: (value: string | null) => void;
}

/** A singing voice or one of its speakers; without voices on this computer, its name. */
export function VoicebankSelect({ path, label, v, disabled, bad, onChange }: VoicebankSelectProps) {
  const banks = useBriefStore((brief) => brief.banks);
  const asset = useBriefStore(({ draft }) => valueAt(draft, 'vocal.voicebank.assetId'));
  const isSpeaker = path.endsWith('speaker');
  const bank = bankOf(banks, asset);
  const value = typeof v === 'string' ? v : '';
  const choices = isSpeaker ? (bank?.speakers ?? []).map(({ name }) => name) : banks.map(({ name }) => name);
  const store = (text: string) => onChange(text.trim() || null);
  if (choices.length === 0)
    return <BriefInput kind="text" label={label} value={value} disabled={disabled} invalid={bad} onCommit={store} />;
  const range = bank && shownRange(bank, v, isSpeaker);
  const options = value && !choices.includes(value) ? [...choices, value] : choices;
  return (
    <>
      {range && <small>{rangeText(range)}</small>}
      <select
        className="mu-mx-select"
        aria-label={label}
        aria-invalid={bad || undefined}
        value={value}
        disabled={disabled}
        onChange={(event) => store(event.target.value)}
        onKeyDown={(event) => event.stopPropagation()}
      >
        <option value="">—</option>
        {options.map((option) => (
          <option key={option}>{option}</option>
        ))}
      </select>
    </>
  );
}
