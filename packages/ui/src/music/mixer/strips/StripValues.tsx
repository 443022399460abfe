/*
 * Binds the fader, the level field and the pan knob of a strip to its values. Each takes its value
 * props from useStripValue, which also considers automation, and writes through a handle made by
 * stripHandle for the same field. The fader and the level field share one field, so they show the
 * same level.
 */
import { tx } from '@lumivane/core/i18n';
import type { StripParam, StripRow } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useInForce } from '../../automation/model/index.ts';
import { Fader, Knob, LevelField, stripHandle } from '../controls/index.ts';

interface ValueProps {
  project: ProjectClient;
  strip: StripRow;
  disabled: boolean;
  label: string;
}

/**
 * Automation names the level fader_db, while the strip row has it as faderDb.
 */
const FIELDS = { fader_db: 'faderDb', pan: 'pan' } as const;

function useStripValue({ project, strip }: ValueProps, param: Exclude<StripParam, 'mute'>, step: number) {
  const field = FIELDS[param];
  // The base row is passed beside the strip's own value, and a field missing from either counts as
  // 0: 0 dB or the centre.
  const stored = project.mirror.getBaseRow('strips', strip.id)?.[field] ?? 0;
  return useInForce(project, { kind: 'strip', stripId: strip.id, param }, { own: strip[field] ?? 0, stored, step });
}

export function StripFader(props: ValueProps) {
  const { project, strip, disabled, label } = props;
  const level = useStripValue(props, 'fader_db', 0.1);
  return <Fader {...level} handle={stripHandle(project, strip.id, 'faderDb')} disabled={disabled} label={label} />;
}

export function StripLevelField(props: ValueProps) {
  const { project, strip, disabled, label } = props;
  const level = useStripValue(props, 'fader_db', 0.1);
  return <LevelField {...level} handle={stripHandle(project, strip.id, 'faderDb')} disabled={disabled} label={label} />;
}

/**
 * Rounds before choosing a side, so -0.004 reads as centred and -0.254 as 25 percent left.
 */
const panText = (pan: number) => {
  const percent = Math.round(Math.abs(pan) * 100);
  if (percent === 0) return tx('正中');
  return pan < 0 ? tx('左 {percent}', { percent }) : tx('右 {percent}', { percent });
};

export function StripPan(props: ValueProps) {
  const { project, strip, disabled, label } = props;
  const pan = useStripValue(props, 'pan', 0.01);
  return (
    <Knob
      {...pan}
      min={-1}
      max={1}
      reset={0}
      label={label}
      textOf={panText}
      handle={stripHandle(project, strip.id, 'pan')}
      disabled={disabled}
    />
  );
}
