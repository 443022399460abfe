/*
 * Draws the mixer's top bar: adding a bus, clearing mutes and solos, opening the measuring and
 * mixing tools, and choosing meter and output. Most buttons only open a dialog or popover through
 * the shared state. The two clear switches edit the project themselves, through `commitEdit`. What
 * the engine lacks shows in two ways: measuring stays visible but disabled, while the goals and
 * the handbook disappear.
 */
import { tx } from '@lumivane/core/i18n';
import { MASTER, type MeterKind } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { AudioLines, BookOpen, FileOutput, Plus, Target } from 'lucide-react';
import { useMemo } from 'react';
import { IconButton } from '../../kit/controls/index.ts';
import { commitEdit } from '../edits/index.ts';
import { OutputDevicePicker } from '../output/index.ts';
import { canEditProject, useMissingCapability } from '../session/index.ts';
import { openMixDialog, openMixerPopover, useMixerView } from '../state/index.ts';
import { type StripInfo, useStripsSummary } from './model/index.ts';
import { METER_CHOICES } from './strips/index.ts';

/** Ends all solos or mutes; what people forget and then search for. */
function ClearSwitch({ project, ids, what }: { project: ProjectClient; ids: string[]; what: 'mute' | 'solo' }) {
  // One value for all the ids together; it lights the button and enables it, but the click doesn't
  // rely on it.
  const summary = useStripsSummary(project, what, ids);
  const label = what === 'solo' ? tx('取消全部独奏') : tx('取消全部静音');
  const clear = () => {
    // Reads each strip at the click and keeps those that are switched on, so the others get no
    // needless command.
    const on = ids.filter((id) => project.mirror.getRow('strips', id)?.[what]);
    // `what` becomes the name of the field: for "solo" each command carries `solo: false`.
    // `ungrouped` goes along with each of them.
    const commands = on.map((stripId) => ({ cmd: 'setStrip' as const, stripId, [what]: false, ungrouped: true }));
    // All commands go in one call under one label, not as an edit for each strip.
    void commitEdit(commands, label);
  };
  // While no summary is known the button counts as idle, so it is dark and disabled.
  const idle = summary === undefined || summary === 'none';
  return (
    <button
      type="button"
      className={`mu-mx-sw ${what}${idle ? '' : ' on'}`}
      title={label}
      aria-label={label}
      disabled={idle || !canEditProject()}
      onClick={clear}
    >
      {what === 'solo' ? 'S' : 'M'}
    </button>
  );
}

export function MixerToolbar({ project, strips }: { project: ProjectClient; strips: readonly StripInfo[] }) {
  const meterKind = useMixerView((view) => view.meterKind);
  // Null when the engine can measure; otherwise a text that replaces the button's label and tells
  // why it is disabled.
  const noProbe = useMissingCapability('probe');
  // Used only to hide the goals and the handbook, so its text isn't shown here.
  const noStages = useMissingCapability('stages');
  // The empty array makes `flatMap` drop an entry: "bfolder" strips and the master are left out,
  // so the clear switches don't touch them. The memo gives both switches the same list until the
  // strips change.
  const ids = useMemo(
    () => strips.flatMap(({ id, style }) => (style === 'bfolder' || id === MASTER ? [] : id)),
    [strips],
  );
  return (
    <div className="mu-mx-bar-top" role="toolbar" aria-label={tx('混音台')}>
      <button
        type="button"
        className="btn s sm"
        disabled={!canEditProject()}
        onClick={() => openMixDialog({ kind: 'bus' })}
      >
        <Plus size={13} aria-hidden />
        {tx('总线')}
      </button>
      <ClearSwitch project={project} ids={ids} what="mute" />
      <ClearSwitch project={project} ids={ids} what="solo" />
      <span className="mu-panel-gap" />
      <IconButton
        label={noProbe ?? tx('测量响度…')}
        disabled={noProbe !== null}
        onClick={() => openMixDialog({ kind: 'section', target: null })}
      >
        <AudioLines size={15} aria-hidden />
      </IconButton>
      {noStages === null && (
        <>
          <IconButton label={tx('参考目标…')} onClick={() => openMixDialog({ kind: 'goals' })}>
            <Target size={15} aria-hidden />
          </IconButton>
          <IconButton label={tx('混音手册')} onClick={() => openMixDialog({ kind: 'handbook' })}>
            <BookOpen size={15} aria-hidden />
          </IconButton>
        </>
      )}
      <IconButton label={tx('分轨导出…')} onClick={() => openMixerPopover({ kind: 'stems' })}>
        <FileOutput size={15} aria-hidden />
      </IconButton>
      <select
        className="mu-mx-out"
        aria-label={tx('电平表')}
        title={tx('电平表')}
        value={meterKind ?? 'sample_peak'}
        onChange={({ target: { value } }) => useMixerView.setState({ meterKind: value as MeterKind })}
      >
        {METER_CHOICES.map(([kind, name]) => (
          <option key={kind} value={kind}>
            {name()}
          </option>
        ))}
      </select>
      <OutputDevicePicker project={project} />
    </div>
  );
}
