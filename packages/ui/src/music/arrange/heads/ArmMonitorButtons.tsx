/*
 * Draws the two recording buttons of a track head, one to arm the track and one to step through
 * its input monitoring. A short click arms or disarms, while a long press or a right click opens a
 * menu instead. The press timer and the note that a menu was opened live in refs, since they pass
 * between pointer events and needn't draw anything anew.
 */
import { tx } from '@lumivane/core/i18n';
import { PROJECT_ROW, type TrackRow } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useEffect, useRef } from 'react';
import { useRow } from '../../mirror/index.ts';
import { useRecording } from '../../state/index.ts';

const LONG_PRESS_MS = 400;

interface ArmMonitorProps {
  project: ProjectClient;
  track: TrackRow;
  editable: boolean;
}

const MONITOR_LABELS = {
  off: () => tx('输入监听'),
  direct: () => tx('输入监听：直通'),
  fx: () => tx('输入监听：带效果'),
};

/** Arms a track for recording, and lets its input be heard. */
export function ArmMonitorButtons({ project, track, editable }: ArmMonitorProps) {
  const { supported, capturing, arming } = useRecording();
  const frozen = useRow(project.mirror, 'project', PROJECT_ROW)?.mixer?.strips?.[track.id]?.frozen === true;
  const press = useRef<ReturnType<typeof setTimeout> | undefined>(undefined);
  const opened = useRef(false);
  // A head that goes away during a press must not open its menu afterwards.
  useEffect(() => () => clearTimeout(press.current), []);
  // Stands below the hooks, which React needs in the same order at each drawing.
  if (!supported || !arming || track.kind === 'vocal') return null;
  const { armed = false, monitor = 'off' } = track.record ?? {};
  // While a recording runs, the buttons stay in use even where the project can't be edited.
  const enabled = editable || capturing;
  const monitors = project.hasFeature('record.monitor');
  const openMenu = (x: number, y: number) => {
    opened.current = true;
    arming.openMenu(track.id, x, y);
  };
  const release = () => clearTimeout(press.current);
  return (
    <>
      <button
        type="button"
        className={armed ? 'mu-th-btn mu-arm on' : 'mu-th-btn mu-arm'}
        title={tx('录音预备')}
        aria-label={tx('录音预备')}
        aria-pressed={armed}
        disabled={!enabled || frozen}
        onPointerDown={({ button, clientX, clientY }) => {
          // Each press starts with a clean note, or the menu of an earlier right click would
          // swallow this click.
          opened.current = false;
          if (button === 0) press.current = setTimeout(() => openMenu(clientX, clientY), LONG_PRESS_MS);
        }}
        onPointerUp={release}
        onPointerLeave={release}
        onContextMenu={(event) => {
          event.preventDefault();
          event.stopPropagation();
          // On a touch screen this event can come while the press timer still runs; stopping it
          // keeps the menu from opening twice.
          release();
          openMenu(event.clientX, event.clientY);
        }}
        onClick={({ ctrlKey }) => {
          // Letting go after a long press still raises a click, which must not arm the track as
          // well.
          if (!opened.current) arming.arm(track.id, !armed, ctrlKey);
        }}
      >
        R
      </button>
      <button
        type="button"
        className={monitor === 'off' ? 'mu-th-btn mu-mon' : 'mu-th-btn mu-mon on'}
        data-mon={monitor}
        title={monitors ? MONITOR_LABELS[monitor]() : tx('这个引擎不能监听输入')}
        aria-label={tx('输入监听')}
        aria-pressed={monitor !== 'off'}
        disabled={!enabled || !monitors}
        onClick={() => arming.cycleMonitor(track)}
      >
        I
      </button>
    </>
  );
}
