/*
 * Shows the menu that sets how the next recording goes, and keeps its list of audio inputs fresh.
 * Each field writes straight to the store through `setRecordSettings`, so there is nothing to
 * confirm. The menu is open while `settingsOpen` holds a position, and during that time an effect
 * asks the engine for devices again and again. The calibration button closes this menu and opens
 * the calibration dialog in the same store update.
 */
import { tx } from '@lumivane/core/i18n';
import { type AudioDevice, barAt, barStartTick } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { type ReactNode, useEffect } from 'react';
import { MenuLayer } from '../../../kit/controls/index.ts';
import { DialogSelectField } from '../../dialogs/index.ts';
import { setRecordSettings, useArrangeView, useRecording } from '../../state/index.ts';
import { mapsOf } from '../recorder.ts';

/**
 * Pause between the end of one device query and the start of the next.
 */
const LOOK_MS = 3000;

const bars = (n: number) => (n === 0 ? tx('没有') : tx('{n} 小节', { n }));
/**
 * The labels are functions, so texts are looked up when the menu is drawn, not when the module
 * loads. The order of the keys is the order of the options.
 */
const PUNCHES = { off: () => tx('关'), manual: () => tx('播放中按录音'), range: () => tx('只录一段') };
const MIDI_MODES = { overdub: () => tx('叠加'), replace: () => tx('替换'), takes: () => tx('另存一条轨') };

const choices = <T extends string>(labels: Record<T, () => string>) =>
  (Object.keys(labels) as T[]).map((key) => [key, labels[key]()] as const);

/** The loop, else the bar at the playhead and the next. */
function firstPunchRange(project: ProjectClient): [number, number] | null {
  const { loop } = useArrangeView.getState();
  const map = mapsOf(project)?.bars;
  // With no loop and no bar map this returns null, and the range stays unset.
  if (loop || !map) return loop;
  const { bar } = barAt(map, Math.max(0, project.playhead.read().tick));
  // The end is exclusive: with the playhead in bar 7 of a 4/4 song at 960 ticks a quarter, the
  // range is 23040 to 30720, bars 7 and 8.
  return [barStartTick(map, bar), barStartTick(map, bar + 2)];
}

/**
 * A select needs a string, so the empty one stands for the system's default; the field turns it
 * back into null when stored.
 */
const deviceOptions = (devices: readonly AudioDevice[]) =>
  [['', tx('系统默认')], ...devices.map(({ id, name }) => [id, name] as const)] as const;

function MidiLine(): ReactNode {
  const { midiInputs, midiError } = useRecording();
  const names = midiInputs.length > 0 ? tx('MIDI 键盘：{names}', { names: midiInputs.join(tx('、')) }) : null;
  return (
    <>
      {names}
      {names && midiError && <br />}
      {midiError}
    </>
  );
}

/** How the next recording goes. */
export function RecordSettings({ project }: { project: ProjectClient }) {
  const { settingsOpen: at, settings, devices } = useRecording();
  const open = at !== null;
  // Depends on `open`, not on the position, so moving the menu doesn't restart the queries.
  useEffect(() => {
    if (!open) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    // Clearing the timer can't recall a query under way, so this flag stops its answer from being
    // stored and from setting a new timer.
    let isOver = false;
    const look = async () => {
      // A failed query counts as no devices, and the next one still follows.
      const { inputs } = await project.call('audio.devices', {}).catch(() => ({ inputs: [] }));
      if (isOver) return;
      useRecording.setState({ devices: inputs });
      // Somebody may plug in a microphone now.
      timer = setTimeout(() => void look(), LOOK_MS);
    };
    void look();
    return () => {
      isOver = true;
      clearTimeout(timer);
    };
  }, [project, open]);
  // Must stay below the hooks, which React needs to run in the same order on every render.
  if (!at) return null;
  const { countIn, preRoll, punch, loopRec, midiMode, inputDevice } = settings;
  const counts = [0, 1, 2].map((n) => [n, bars(n)] as const);
  return (
    <MenuLayer
      {...at}
      role="dialog"
      className="mu-rec-pop"
      label={tx('录音设置')}
      onClose={() => useRecording.setState({ settingsOpen: null })}
    >
      <DialogSelectField
        label={tx('预备拍')}
        value={countIn}
        options={counts}
        onChange={(next) => setRecordSettings({ countIn: next })}
      />
      <DialogSelectField
        label={tx('提前播放')}
        value={preRoll}
        options={counts}
        onChange={(next) => setRecordSettings({ preRoll: next })}
      />
      <DialogSelectField
        label={tx('补录')}
        value={punch}
        options={choices(PUNCHES)}
        onChange={(next) =>
          setRecordSettings({
            punch: next,
            ...(next === 'range' && { punchRange: settings.punchRange ?? firstPunchRange(project) }),
          })
        }
      />
      <DialogSelectField
        label={tx('MIDI 录音')}
        value={midiMode}
        options={choices(MIDI_MODES)}
        onChange={(next) => setRecordSettings({ midiMode: next })}
      />
      <DialogSelectField
        label={tx('录音输入')}
        value={inputDevice ?? ''}
        options={deviceOptions(devices ?? [])}
        onChange={(next) => setRecordSettings({ inputDevice: next || null })}
      />
      <label className="mu-rec-check">
        <input
          type="checkbox"
          checked={loopRec}
          onChange={(event) => setRecordSettings({ loopRec: event.target.checked })}
        />
        {tx('循环录音：每一圈是一遍')}
      </label>
      <p className="mu-rec-note">
        <MidiLine />
      </p>
      <button
        type="button"
        className="btn s"
        onClick={() => useRecording.setState({ settingsOpen: null, calib: { step: 1, result: null, error: null } })}
      >
        {tx('测量延迟…')}
      </button>
    </MenuLayer>
  );
}
