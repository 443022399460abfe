/*
 * Offers the operators and singing modes for the selected notes of a vocal track, and asks for an
 * operator's values. The button builds its menu from the roll's selection, the current lane and
 * the known capabilities. An item then either applies at once or opens a dialog. OperatorDialog
 * collects the numbers and hands them as a record to applyOperator, which writes the curve.
 */
import { tx } from '@lumivane/core/i18n';
import type { VocalMode } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { Spline } from 'lucide-react';
import { useState } from 'react';
import { IconButton, type MenuItem, PopupMenu } from '../../../kit/controls/index.ts';
import { laneSpecOf } from '../../automation/model/index.ts';
import { DialogNumberField, DialogSelectField, MusicDialog } from '../../dialogs/index.ts';
import { useField } from '../../mirror/index.ts';
import { dialogs } from '../../places/index.ts';
import { canShape, canSingAs, knownCapabilities, useVocalCapabilities } from '../../singers/index.ts';
import { currentRoll, type DialogRecord, openMusicDialog, useRecording } from '../../state/index.ts';
import { setRapMode } from '../rap/tools.ts';
import { applyOperator } from './apply.ts';
import { OPERATORS, type OperatorKind, type OperatorValues, operatorParam, operatorRecord } from './records.ts';

/**
 * The labels are functions so that tx runs when the menu is built, not when the module loads.
 */
const MODES: readonly [VocalMode, () => string][] = [
  ['normal', () => tx('普通')],
  ['rap', () => tx('说唱')],
  ['growl', () => tx('嘶吼')],
  ['whisper', () => tx('耳语')],
];

const canOpen = (kind: string) => dialogs.all().some(({ id }) => id === kind);

/**
 * The mode change can come back with 'need_pitch'; the dialog then goes on with the same notes and
 * mode.
 */
async function sing(trackId: string, noteIds: readonly string[], mode: VocalMode): Promise<void> {
  const done = await setRapMode(trackId, noteIds, mode);
  if (done === 'need_pitch') openMusicDialog({ kind: 'rap-pitch', trackId, noteIds, mode });
}

function itemsOf(project: ProjectClient, trackId: string, lane: string): MenuItem[] {
  const roll = currentRoll();
  const selected = roll?.selected() ?? [];
  const disabled = selected.length === 0 || !roll?.canEdit();
  // The lane 'expr.tension' gives 'tension'; a lane without that prefix falls back to 'pitch'.
  const chosen = lane.startsWith('expr.') ? lane.slice('expr.'.length) : 'pitch';
  const caps = knownCapabilities(project, trackId);
  // Notes without a mode count as 'normal'. A mode is checked only if the whole selection shares
  // it: two rap notes and a normal one give two modes, so none is checked.
  const modes = new Set(selected.map((id) => project.mirror.getRow('notes', id)?.vocalMode ?? 'normal'));
  return [
    ...OPERATORS.map(({ kind, label }): MenuItem => {
      const param = operatorParam(kind, chosen);
      const run = () => {
        // Clearing needs no values and runs at once. For the others 'kind' already names the
        // dialog, so the operator travels in a field of its own.
        if (kind === 'clear') void applyOperator(project, operatorRecord(kind, param, {}), label());
        else openMusicDialog({ kind: 'operator', operator: kind, param });
      };
      const name = kind === 'clear' ? label() : `${label()}…`;
      // Besides the selection, the voice decides: an operator is disabled if the voice can't shape
      // the parameter it would write.
      return { id: `op-${kind}`, label: name, disabled: disabled || !canShape(caps, param), run };
    }),
    { separator: true },
    ...(canOpen('tune')
      ? [{ id: 'tune', label: tx('人声调教…'), run: () => openMusicDialog({ kind: 'tune', trackId }) }]
      : []),
    { id: 'rap', label: tx('说唱工具…'), run: () => openMusicDialog({ kind: 'rap', trackId }) },
    { separator: true },
    { heading: tx('唱法') },
    ...MODES.map(
      ([mode, label]): MenuItem => ({
        id: `mode-${mode}`,
        label: label(),
        radio: true,
        checked: modes.size === 1 && modes.has(mode),
        disabled: disabled || !canSingAs(caps, mode),
        run: () => void sing(trackId, selected, mode),
      }),
    ),
  ];
}

interface OperatorsProps {
  project: ProjectClient;
  trackId: string;
}

/** Shapes the expression of the selected notes of a voice. */
export function OperatorMenu({ project, trackId }: OperatorsProps) {
  // Operators is a component of its own so that its hooks run only for vocal tracks.
  const kind = useField(project.mirror, 'tracks', trackId, 'kind');
  return kind === 'vocal' ? <Operators project={project} trackId={trackId} /> : null;
}

function Operators({ project, trackId }: OperatorsProps) {
  const lane = useRecording((recording) => recording.lane);
  const [menu, setMenu] = useState<{ x: number; y: number; items: MenuItem[] } | null>(null);
  useVocalCapabilities(project, trackId);
  return (
    <>
      <IconButton
        label={tx('算子')}
        className="mu-au-roll-ops"
        aria-haspopup="menu"
        onClick={(event) => {
          const { left, bottom } = event.currentTarget.getBoundingClientRect();
          // The items are a snapshot of this click: selection, lane and checks don't follow later
          // changes while the menu is open.
          setMenu({ x: left, y: bottom + 2, items: itemsOf(project, trackId, lane) });
        }}
      >
        <Spline size={14} aria-hidden />
      </IconButton>
      {menu && <PopupMenu {...menu} className="mu-au-menu" label={tx('算子')} onClose={() => setMenu(null)} />}
    </>
  );
}

/** Asks for an operator's values. */
export function OperatorDialog(props: { project: ProjectClient; dialog: DialogRecord; onClose: () => void }) {
  const { project, dialog, onClose } = props;
  // These are the fields that itemsOf gives to openMusicDialog. The cast checks nothing, so both
  // places must change together.
  const { operator, param } = dialog as unknown as { operator: OperatorKind; param: string };
  const entry = OPERATORS.find(({ kind }) => kind === operator);
  const fields = entry?.fields ?? [];
  // The start values are taken on the first render only; later renders keep what was typed.
  const [values, setValues] = useState<OperatorValues>(() =>
    Object.fromEntries(fields.map(({ name, start }) => [name, start])),
  );
  // Only a ramp shows this choice, though it is passed to operatorRecord for the other operators
  // too.
  const [smooth, setSmooth] = useState<'smooth' | 'linear'>('smooth');
  // This return must stay below the hooks, which React needs in the same order on each render.
  if (!entry) return null;
  const { min, max, unit } = laneSpecOf({ kind: 'expression', trackId: '', param });
  // A shift is a difference, so it may span the whole lane either way: a lane from −1200 to 1200
  // allows −2400 to 2400. Bounds of a field's own are spread later and win over these.
  const reach = operator === 'shift' ? { min: min - max, max: max - min, unit } : { min, max, unit };
  const apply = () => {
    // The dialog closes without waiting for the edit. applyOperator looks up the track and the
    // notes itself, so they are those of this moment, not of the opening.
    onClose();
    void applyOperator(project, operatorRecord(operator, param, values, smooth === 'smooth'), entry.label());
  };
  return (
    <MusicDialog
      name="operator"
      title={entry.label()}
      onClose={onClose}
      foot={
        <>
          <button type="button" className="btn" onClick={onClose}>
            {tx('取消')}
          </button>
          <button type="button" className="btn p" onClick={apply}>
            {tx('应用')}
          </button>
        </>
      }
    >
      {fields.map(({ name, label, start: _, ...bounds }) => (
        <DialogNumberField
          key={name}
          f={name}
          label={label()}
          value={values[name]}
          {...reach}
          {...(operator === 'vibrato' && { unit: undefined })}
          {...bounds}
          onChange={(value) => value !== null && setValues({ ...values, [name]: value })}
        />
      ))}
      {operator === 'ramp' && (
        <DialogSelectField
          label={tx('形状')}
          value={smooth}
          options={[
            ['smooth', tx('平滑')],
            ['linear', tx('直线')],
          ]}
          onChange={setSmooth}
        />
      )}
    </MusicDialog>
  );
}
