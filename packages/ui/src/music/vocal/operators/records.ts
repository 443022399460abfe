/*
 * Describes the edits that can be made to a parameter curve, and turns a dialog's numbers into one
 * typed record. OPERATORS lists the fields with their starting values, operatorParam settles which
 * parameter is shaped, operatorRecord picks from the filled-in values what the chosen kind needs,
 * and operatorTarget finds the clip and notes to work on. Field names tie these together: a name
 * in OPERATORS has to match the key that operatorRecord reads.
 */
import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { currentRoll, useArrangeView } from '../../state/index.ts';

/** What can be done to an expression parameter of the selected notes in one step. */
export type OperatorRecord =
  | { op: 'vibrato'; depthCents: number; rateHz: number; delayRatio: number; fadeInRatio: number }
  | { op: 'scoop'; fromCents: number; lengthTicks: number }
  | { op: 'fall'; toCents: number; lengthTicks: number }
  | { op: 'set'; param: string; value: number }
  | { op: 'ramp'; param: string; from: number; to: number; interp: 'smooth' | 'linear' }
  | { op: 'shift'; param: string; delta: number }
  | { op: 'scale'; param: string; factor: number }
  | { op: 'clear'; param: string };

export type OperatorKind = OperatorRecord['op'];
export type OperatorValues = Record<string, number>;

interface Field {
  name: string;
  /**
   * A function, so that the text is looked up when it is needed and not once when the module
   * loads.
   */
  label: () => string;
  start: number;
  unit?: string;
  min?: number;
  max?: number;
}

const field = (name: string, label: () => string, start: number, more: Partial<Field> = {}): Field => ({
  name,
  label,
  start,
  ...more,
});
const length = field('lengthTicks', () => tx('长度'), 240, { unit: 'tick', min: 1, max: 3840 });
const cents = { unit: '¢', min: -2400, max: 2400 };

/** In the menu's order, with what the dialog asks. */
export const OPERATORS: readonly { kind: OperatorKind; label: () => string; fields: readonly Field[] }[] = [
  {
    kind: 'vibrato',
    label: () => tx('颤音'),
    fields: [
      field('depthCents', () => tx('深度'), 40, { unit: '¢', min: 1, max: 400 }),
      field('rateHz', () => tx('速率'), 5.5, { unit: 'Hz', min: 0.5, max: 12 }),
      field('delayRatio', () => tx('延后'), 0.3, { min: 0, max: 0.95 }),
      field('fadeInRatio', () => tx('渐入'), 0.3, { min: 0, max: 1 }),
    ],
  },
  { kind: 'scoop', label: () => tx('上滑音'), fields: [field('fromCents', () => tx('起点'), -200, cents), length] },
  { kind: 'fall', label: () => tx('滑落'), fields: [field('toCents', () => tx('落到'), -300, cents), length] },
  { kind: 'set', label: () => tx('设值'), fields: [field('value', () => tx('值'), 0)] },
  {
    kind: 'ramp',
    label: () => tx('渐变'),
    fields: [field('from', () => tx('从'), 0), field('to', () => tx('到'), 0)],
  },
  { kind: 'shift', label: () => tx('整体加'), fields: [field('delta', () => tx('偏移'), 0)] },
  { kind: 'scale', label: () => tx('整体乘'), fields: [field('factor', () => tx('倍数'), 1, { min: -10, max: 10 })] },
  { kind: 'clear', label: () => tx('清除曲线'), fields: [] },
];

/** These always shape the pitch, whatever lane is chosen. */
const SHAPES_PITCH: ReadonlySet<OperatorKind> = new Set(['vibrato', 'scoop', 'fall']);
export const operatorParam = (kind: OperatorKind, chosen: string): string =>
  SHAPES_PITCH.has(kind) ? 'pitch' : chosen;

/**
 * Takes the values as they are, without applying a field's min and max; the caller has to supply
 * each field of the kind.
 */
export function operatorRecord(
  kind: OperatorKind,
  param: string,
  values: OperatorValues,
  smooth = true,
): OperatorRecord {
  const { depthCents, rateHz, delayRatio, fadeInRatio, fromCents, toCents, value, from, to, delta, factor } = values;
  // Kinds without a length have no such key, so this is NaN for them, and their branches leave it
  // out.
  const lengthTicks = Math.round(values.lengthTicks);
  switch (kind) {
    case 'vibrato':
      return { op: kind, depthCents, rateHz, delayRatio, fadeInRatio };
    case 'scoop':
      return { op: kind, fromCents, lengthTicks };
    case 'fall':
      return { op: kind, toCents, lengthTicks };
    case 'set':
      return { op: kind, param, value };
    case 'ramp':
      return { op: kind, param, from, to, interp: smooth ? 'smooth' : 'linear' };
    case 'shift':
      return { op: kind, param, delta };
    case 'scale':
      return { op: kind, param, factor };
    case 'clear':
      return { op: kind, param };
  }
}

/** The clip that an operator touches, and the selected notes in it. */
export function operatorTarget({
  mirror,
}: Pick<ProjectClient, 'mirror'>): { clipId: string; noteIds: string[] } | null {
  const roll = currentRoll();
  if (!roll) return null;
  const clipOf = (id: string) => mirror.getRow('notes', id)?.clipId;
  const selected = roll.selected();
  // The first selected note decides the clip. This is undefined when nothing is selected or the
  // mirror has no row for that note, and then the clip is looked for on the roll's track.
  const clipId = selected.length > 0 ? clipOf(selected[0]) : undefined;
  // Notes of other clips drop out, so the target stays within one clip: with a and b in one clip
  // and c in another, selecting a, b, c gives a and b.
  if (clipId !== undefined) return { clipId, noteIds: selected.filter((id) => clipOf(id) === clipId) };
  const clips = mirror.clipIdsOfTrack(roll.trackId);
  const { selClips } = useArrangeView.getState();
  // Prefers the track's first clip that is selected in the arrangement, then simply its first
  // clip.
  const clip = clips.find((id) => selClips.has(id)) ?? clips[0];
  // An empty noteIds means a clip without chosen notes, while null means there is no clip to work
  // on.
  return clip === undefined ? null : { clipId: clip, noteIds: [] };
}
