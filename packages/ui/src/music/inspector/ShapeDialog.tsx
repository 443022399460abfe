/*
 * Shows the form for shaping one track's expression, sends it to the project tool and displays the
 * answer. The dialog record names the track and the kind, and fieldsOf turns that kind into number
 * fields whose edits come back as partial settings. Those are merged into the form's state, which
 * shapeArgs converts into tool arguments, or into null while the form can't run. The same check
 * enables the buttons, so a preview, an apply and a clear differ just in the kind and the dry-run
 * flag they pass. The reply goes through readShapeResult and ends up in ShapeResult.
 */
import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useState } from 'react';
import { DialogNumberField, DialogSelectField, MusicDialog } from '../dialogs/index.ts';
import { canRunMusicTools, runProjectTool } from '../session/index.ts';
import { currentRoll, type DialogRecord } from '../state/index.ts';
import { SHAPE_LABELS } from './ExpressionSection.tsx';
import { ShapeResult } from './ShapeResult.tsx';
import {
  readShapeResult,
  SHAPE_DEFAULTS,
  type ShapeKind,
  type ShapeNote,
  type ShapeOutcome,
  type ShapeSettings,
  shapeArgs,
} from './shape.ts';

interface ShapeDialogProps {
  project: ProjectClient;
  dialog: DialogRecord;
  onClose: () => void;
}

interface FieldOf {
  label: string;
  unit: string;
  value: number;
  range: [min: number, max: number];
  /**
   * The returned part replaces its whole group in the settings, because the merge is one level
   * deep. A setter must therefore carry the group's other fields along, as the legato and vibrato
   * ones do by spreading.
   */
  set: (value: number) => Partial<ShapeSettings>;
}

/**
 * Any kind other than portamento and legato falls through to the four vibrato fields.
 */
function fieldsOf(kind: ShapeKind, { vib, port, leg }: ShapeSettings): FieldOf[] {
  if (kind === 'portamento')
    return [
      {
        label: tx('滑多久'),
        unit: 'ms',
        value: port.timeMs,
        range: [5, 2000],
        set: (timeMs) => ({ port: { timeMs } }),
      },
    ];
  if (kind === 'legato')
    return [
      {
        label: tx('软化多少'),
        unit: '%',
        value: Math.round(leg.amount * 100),
        range: [0, 100],
        // The amount is stored as a fraction but edited in percent: 0.2 is shown as 20, and
        // entering 35 stores 0.35.
        set: (percent) => ({ leg: { ...leg, amount: percent / 100 } }),
      },
      {
        label: tx('最大间隙'),
        unit: 'ms',
        value: leg.gapMs,
        range: [0, 500],
        set: (gapMs) => ({ leg: { ...leg, gapMs } }),
      },
    ];
  const vibrato = (label: string, unit: string, name: keyof typeof vib, range: [number, number]): FieldOf => ({
    label,
    unit,
    value: vib[name],
    range,
    set: (value) => ({ vib: { ...vib, [name]: value } }),
  });
  return [
    vibrato(tx('深度'), tx('音分'), 'depthCents', [1, 200]),
    vibrato(tx('速度'), 'Hz', 'rateHz', [0.5, 12]),
    vibrato(tx('延后'), 'ms', 'delayMs', [0, 10_000]),
    vibrato(tx('渐入'), 'ms', 'fadeMs', [0, 10_000]),
  ];
}

/** Of the piano roll, when it shows this track. */
function selectedNotes({ mirror }: ProjectClient, trackId: string): ShapeNote[] {
  const roll = currentRoll();
  if (roll?.trackId !== trackId) return [];
  // An id whose row is no longer in the mirror is dropped, since its bar could not be told.
  return roll.selected().flatMap((id) => {
    const note = mirror.getRow('notes', id);
    return note ? { id, bar: note.bar } : [];
  });
}

/** Shapes how the notes of an instrument are played. */
export function ShapeDialog({ project, dialog, onClose }: ShapeDialogProps) {
  const trackId = String(dialog.trackId);
  const kind = dialog.shape as ShapeKind;
  // The selection is read once, when the dialog mounts. Selecting other notes in the roll
  // afterwards does not change what this form works on.
  const [notes] = useState<readonly ShapeNote[]>(() => selectedNotes(project, trackId));
  // Two or more selected notes start the form on them; one or none starts it on the range. The
  // scope list below offers the notes under the same condition, so the initial value is among its
  // options.
  const [settings, setSettings] = useState<ShapeSettings>(() => ({
    ...SHAPE_DEFAULTS,
    scope: notes.length > 1 ? 'notes' : 'range',
  }));
  const [outcome, setOutcome] = useState<ShapeOutcome | null>(null);
  const [busy, setBusy] = useState(false);
  const set = (fields: Partial<ShapeSettings>) => {
    setSettings((now) => ({ ...now, ...fields }));
    // An outcome belongs to the settings it was computed from, so an edit removes it from view.
    setOutcome(null);
  };
  const { bars } = settings.range;
  // The kind is a parameter because the clear button runs 'clear' with the settings of whichever
  // form is open. An empty reply keeps the outcome already shown, while a reply that isn't ok
  // replaces it with null.
  const run = async (chosen: ShapeKind, dryRun: boolean) => {
    const args = shapeArgs(trackId, chosen, settings, dryRun, notes);
    if (!args) return;
    setBusy(true);
    const reply = await runProjectTool('tessik_shape_expression', args);
    setBusy(false);
    if (reply) setOutcome(readShapeResult(reply));
  };
  // The dry-run flag passed here has no influence on whether the arguments are null, so this one
  // check holds for previewing and applying alike.
  const disabled = busy || !canRunMusicTools() || shapeArgs(trackId, kind, settings, true, notes) === null;
  // An emptied bar field counts as 1 and fractions are rounded, so 3.6 is stored as 4.
  const barField = (label: string, name: 'start' | 'end') => (
    <DialogNumberField
      label={label}
      value={bars[name]}
      min={1}
      max={9999}
      onChange={(value) => set({ range: { bars: { ...bars, [name]: Math.round(value ?? 1) } } })}
    />
  );
  // Folds two settings into one choice: the scope 'notes' comes first, then bars.on separates
  // 'bars' from 'all'. The select's handler undoes this and keeps start and end, so switching to
  // the whole track and back restores the bars.
  const scope = settings.scope === 'notes' ? 'notes' : bars.on ? 'bars' : 'all';
  return (
    <MusicDialog
      name="expression"
      title={`${SHAPE_LABELS[kind]()} · ${project.mirror.getRow('tracks', trackId)?.name ?? trackId}`}
      onClose={onClose}
      foot={
        <>
          <button type="button" className="btn s aside" disabled={disabled} onClick={() => void run('clear', false)}>
            {SHAPE_LABELS.clear()}
          </button>
          <button type="button" className="btn s" disabled={disabled} onClick={() => void run(kind, true)}>
            {tx('先看看')}
          </button>
          <button
            type="button"
            className="btn p"
            data-act="apply-shape"
            disabled={disabled}
            onClick={() => void run(kind, false)}
          >
            {tx('应用')}
          </button>
        </>
      }
    >
      <DialogSelectField
        f="scope"
        label={tx('范围')}
        value={scope}
        options={[
          ...(notes.length > 1 ? [['notes', tx('选中的 {n} 个音', { n: notes.length })] as const] : []),
          ['all', tx('整条轨')] as const,
          ['bars', tx('一段小节')] as const,
        ]}
        onChange={(next) =>
          set({ scope: next === 'notes' ? 'notes' : 'range', range: { bars: { ...bars, on: next === 'bars' } } })
        }
      />
      {scope === 'bars' && (
        <>
          {barField(tx('从小节'), 'start')}
          {barField(tx('到小节'), 'end')}
        </>
      )}
      {fieldsOf(kind, settings).map((field) => (
        <DialogNumberField
          key={field.label}
          label={field.label}
          unit={field.unit}
          value={field.value}
          min={field.range[0]}
          max={field.range[1]}
          onChange={(value) => set(field.set(value ?? field.range[0]))}
        />
      ))}
      {outcome && <ShapeResult outcome={outcome} />}
    </MusicDialog>
  );
}
