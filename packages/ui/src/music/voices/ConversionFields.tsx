/*
 * Draws the controls for a voice conversion and keeps no settings of its own. Each slider shows a
 * value from `parameters` or its default, and a commit hands `onChange` an object with just the
 * field that was touched. The speaker choice appears once the model has two speakers or more.
 */
import { percentText, tx } from '@lumivane/core/i18n';
import { DialogSelectField } from '../dialogs/index.ts';
import type { VoiceModel } from '../state/index.ts';
import type { ConversionParameters } from './conversion.ts';
import { VcSlider } from './VcSlider.tsx';

const percent = (value: number) => percentText(Math.round(value * 100));
/**
 * Only a rise needs its sign added: 3 gives "+3", while 0 and -3 stay as they are.
 */
const semitones = (value: number) => (value > 0 ? `+${value}` : String(value));

interface ConversionFieldsProps {
  parameters: ConversionParameters;
  /** Nothing before the model was loaded. */
  info?: VoiceModel;
  disabled?: boolean;
  /** False when the engine refused. */
  onChange: (change: ConversionParameters) => unknown;
}

/** How a voice model is used. */
export function ConversionFields({ parameters, info, disabled, onChange }: ConversionFieldsProps) {
  // Defaults fill in what is undefined, for display only; none is sent until its slider is
  // committed. A null `speakerId` stands for the model's default speaker.
  const { transpose = 0, indexRate = 0.75, protect = 0.33, rmsMix = 0.25, speakerId = null } = parameters;
  const { speakers = [], defaultSpeaker } = info ?? {};
  const usual = speakers.find(({ id }) => id === defaultSpeaker)?.name;
  // `value` comes in as shown, and `sent` turns a shown value back, so the two formulas must stay
  // each other's inverse. With protect 0.33 the slider stands at 1 - 0.66 = 0.34, and committing
  // 0.34 sends (1 - 0.34) / 2 = 0.33.
  const share = (
    k: 'indexRate' | 'protect' | 'rmsMix',
    label: string,
    value: number,
    sent = (shown: number): number => shown,
  ) => (
    <VcSlider
      k={k}
      label={label}
      min={0}
      max={1}
      step={0.01}
      value={value}
      show={percent}
      disabled={disabled}
      onCommit={(next) => onChange({ [k]: sent(next) })}
    />
  );
  return (
    <>
      <VcSlider
        k="transpose"
        label={tx('变调')}
        min={-24}
        max={24}
        step={1}
        value={transpose}
        show={semitones}
        disabled={disabled}
        onCommit={(next) => onChange({ transpose: next })}
      />
      {share('indexRate', tx('音色保留度'), indexRate)}
      {/* Of these two the engine takes the opposite: at 0.5 nothing is protected, at 1 nothing followed. */}
      {share('protect', tx('清辅音保护'), 1 - 2 * protect, (shown) => (1 - shown) / 2)}
      {share('rmsMix', tx('响度跟随'), 1 - rmsMix, (shown) => 1 - shown)}
      {speakers.length > 1 && (
        <DialogSelectField
          f="speakerId"
          label={tx('说话人')}
          value={speakerId === null ? '' : String(speakerId)}
          options={[
            ['', usual ? `${tx('默认')} · ${usual}` : tx('默认')],
            ...speakers.map(({ id, name }) => [String(id), name] as const),
          ]}
          disabled={disabled}
          onChange={(id) => onChange({ speakerId: id === '' ? null : Number(id) })}
        />
      )}
    </>
  );
}
