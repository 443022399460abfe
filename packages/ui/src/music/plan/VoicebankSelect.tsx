/*
 * Lets the user choose a voicebank or one of its speakers, and shows the vocal range beside the
 * choice. The field's path decides which of the two it is; the voicebank itself is looked up from
 * the draft in both cases, so the speakers on offer follow the voicebank chosen there. Where there
 * is nothing to choose from, a plain text field takes the name. The range comes from a measurement
 * or from what the voicebank tells, and if neither has one, a button starts or cancels a
 * measurement.
 */
import { tx } from '@lumivane/core/i18n';
import { useMissingCapability } from '../session/index.ts';
import { rangeText, type VocalAsset } from '../singers/index.ts';
import { BriefInput } from './BriefInput.tsx';
import { useBriefStore } from './brief.ts';
import { valueAt } from './fields.ts';
import { bankOf, cancelProbe, probeKey, probeVoicebank, shownRange, useVoicebankProbe } from './voicebanks.ts';

/** How low and high the voice sings, and the way to measure it. */
function Range({ bank, speaker, ofSpeaker }: { bank: VocalAsset; speaker: string; ofSpeaker: boolean }) {
  // In the voicebank's own field `speaker` carries the voicebank's name, so it counts only in the
  // speaker field. Undefined asks for the voicebank without naming a speaker.
  const measured = ofSpeaker && speaker ? speaker : undefined;
  const key = probeKey(bank.path, measured);
  const probe = useVoicebankProbe(({ by }) => by[key]);
  const missing = useMissingCapability('voiceRange');
  // A range just measured goes before the one that the voicebank brings along.
  const range = probe?.range ?? shownRange(bank, speaker, ofSpeaker);
  const known = range ? rangeText(range) : '';
  const failures = { none: tx('量不出稳定的音域'), failed: tx('没量成') };
  // An error takes the place of the range. If no range is known, the button stays, so the
  // measurement can be repeated.
  const told = probe?.error ? failures[probe.error] : known;
  return (
    <>
      {told && <small title={probe?.warnings.join('\n') || undefined}>{told}</small>}
      {missing === null && !known && (
        <button
          type="button"
          className="btn s"
          disabled={probe?.cancelling}
          onClick={() => (probe?.busy ? cancelProbe(key) : void probeVoicebank(bank.path, measured))}
        >
          {probe?.busy ? tx('取消') : tx('测量音域')}
        </button>
      )}
    </>
  );
}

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
  // Read from the draft alone: a voicebank that only the engine's brief names doesn't bring up its
  // speakers.
  const asset = useBriefStore(({ draft }) => valueAt(draft, 'vocal.voicebank.assetId'));
  const isSpeaker = path.endsWith('speaker');
  const bank = bankOf(banks, asset);
  const value = typeof v === 'string' ? v : '';
  const choices = isSpeaker ? (bank?.speakers ?? []).map(({ name }) => name) : banks.map(({ name }) => name);
  const store = (text: string) => onChange(text.trim() || null);
  // This also holds for a speaker whose voicebank isn't found or lists none, and until validation
  // has loaded the voicebanks into the store.
  if (choices.length === 0)
    return <BriefInput kind="text" label={label} value={value} disabled={disabled} invalid={bad} onCommit={store} />;
  // A stored name that isn't among the choices stays selectable, so the select doesn't hide what
  // the brief says.
  const options = value && !choices.includes(value) ? [...choices, value] : choices;
  return (
    <>
      {bank && <Range bank={bank} speaker={value} ofSpeaker={isSpeaker} />}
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
