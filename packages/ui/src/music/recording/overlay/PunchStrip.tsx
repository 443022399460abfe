/*
 * Shows the punch range as a strip that can be dragged whole or by either end. A drag turns the
 * pointer's way into ticks, snaps the result and writes it to the record settings, from which the
 * strip is rendered again. Position and width are CSS sums over variables that `followTimeline`
 * sets, so zooming and scrolling move the strip without a render.
 */
import { tx } from '@lumivane/core/i18n';
import { snapTick } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import type { PointerEvent } from 'react';
import { followDrag } from '../../../kit/drag/index.ts';
import { currentArrangement, DRAG_START, setRecordSettings, useArrangeView, useRecording } from '../../state/index.ts';
import { followTimeline } from '../follow-timeline.ts';
import { mapsOf } from '../recorder.ts';

type Part = 'start' | 'whole' | 'end';

/** Below the ruler: the stretch that is recorded anew. Drag it, or one of its ends. */
export function PunchStrip({ project }: { project: ProjectClient }) {
  const { supported, settings } = useRecording();
  const { punch, punchRange: range } = settings;
  if (!supported || punch !== 'range' || !range) return null;
  const drag = (event: PointerEvent<HTMLElement>, part: Part) => {
    // The ends lie inside the strip: without this, pressing one would start a drag of the whole as
    // well.
    event.stopPropagation();
    const { nativeEvent, currentTarget } = event;
    const map = mapsOf(project)?.bars;
    const lanes = currentArrangement();
    if (nativeEvent.button !== 0 || !map || !lanes) return;
    const pressed = lanes.tickAtPage(nativeEvent.clientX);
    followDrag(nativeEvent, {
      element: currentTarget,
      threshold: DRAG_START,
      axis: 'x',
      scroll: lanes,
      move({ clientX }) {
        // Measured from the press and applied to the range as it was then, so snapping errors
        // don't add up along the way.
        const by = lanes.tickAtPage(clientX) - pressed;
        const snap = (tick: number) => snapTick(Math.max(0, tick), map, useArrangeView.getState(), 'smart');
        const start = part === 'end' ? range[0] : snap(range[0] + by);
        // Moving the whole snaps its start and keeps its length: [960, 1920] with a start snapped
        // to 1440 becomes [1440, 2400].
        const end = part === 'start' ? range[1] : part === 'end' ? snap(range[1] + by) : start + range[1] - range[0];
        // An end dragged onto or past the other is ignored, and the last valid range stays.
        if (end > start) setRecordSettings({ punchRange: [start, end] });
      },
      cancel: () => setRecordSettings({ punchRange: range }),
    });
  };
  return (
    <div
      ref={followTimeline}
      className="mu-punch-strip"
      role="img"
      aria-label={tx('补录区间')}
      title={tx('补录区间')}
      style={{
        left: `calc(${range[0]}px * var(--mu-ppt) + var(--mu-x))`,
        width: `calc(${range[1] - range[0]}px * var(--mu-ppt))`,
      }}
      onPointerDown={(event) => drag(event, 'whole')}
    >
      <i className="start" onPointerDown={(event) => drag(event, 'start')} />
      <i className="end" onPointerDown={(event) => drag(event, 'end')} />
    </div>
  );
}
