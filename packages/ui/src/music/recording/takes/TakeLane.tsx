/*
 * Draws the takes of one recording round under their track and lets the user choose which take
 * sounds where. `TakeLane` finds the takes whose name matches the lane, and a `TakePiece` draws
 * each one, marking the parts in use. A click, a stroke or Enter ends in `choose`, which works out
 * new segments and commits them to the clip. Places are kept in ticks for drawing and in samples
 * for choosing, so the time map is needed on both ways.
 */
import { tx } from '@lumivane/core/i18n';
import { type AudioClipRow, sampleOfTick, type Take, type TimeMap, tickOfSample } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { type PointerEvent, useRef, useState } from 'react';
import { followDrag } from '../../../kit/drag/index.ts';
import { commitEdit } from '../../edits/index.ts';
import { useTable } from '../../mirror/index.ts';
import { canEditProject } from '../../session/index.ts';
import { clamp, currentArrangement, DRAG_START, TAKE_LANE, useArrangeView } from '../../state/index.ts';
import { followTimeline } from '../follow-timeline.ts';
import { mapsOf } from '../recorder.ts';
import { compOf, compTakeRange, segmentsOf } from './comp.ts';
import { clipsWithTakes, takeName } from './open-takes.ts';

interface TakeProps {
  clip: AudioClipRow;
  take: Take;
  time: TimeMap;
}

/** Ticks, placed by the lanes' own zoom and scrolling. */
const place = (from: number, to: number) => ({
  left: `calc(${from}px * var(--mu-ppt) + var(--mu-x))`,
  width: `calc(${to - from}px * var(--mu-ppt))`,
});

/** One take of a clip. A click lets it sound as a whole, a stroke over a part lets that part sound. */
function TakePiece({ clip, take, time }: TakeProps) {
  // Start and present end of the stroke in ticks, in the order stroked, so the second may be the
  // smaller.
  const [brush, setBrush] = useState<[number, number] | null>(null);
  const start = sampleOfTick(time, take.startTick);
  // The length is counted at the take's own rate: 88200 samples at 44100 become 96000 in a song at
  // 48000.
  const end = start + (take.lengthSamples * time.sampleRate) / take.sampleRate;
  const endTick = tickOfSample(time, end);
  const segments = segmentsOf(clip, time);
  const choose = (from: number, to: number) => {
    const clipStart = sampleOfTick(time, clip.startTick);
    const clipEnd = clipStart + (clip.lengthSamples * time.sampleRate) / clip.source.sampleRate;
    // A take may reach beyond its clip, but the choice is cut to the clip's bounds.
    const inside = (sample: number) => Math.min(Math.max(sample, clipStart), clipEnd);
    const next = compTakeRange(segments, inside(from), inside(to), take.id);
    void commitEdit([{ cmd: 'updateAudioClip', audioClipId: clip.id, comp: compOf(next, time) }], tx('选用录音'));
  };
  // Others may have chosen too while this one is stroked.
  const latest = useRef(choose);
  // Renewed on each render, so a stroke that ends later works on the clip's present segments, not
  // on those from when it began.
  latest.current = choose;
  const onPointerDown = (event: PointerEvent) => {
    // Comes before the button check, so other mouse buttons don't reach the elements around it
    // either.
    event.stopPropagation();
    const { nativeEvent, currentTarget } = event;
    if (nativeEvent.button !== 0) return;
    const tickAt = ({ clientX }: globalThis.PointerEvent) => {
      const { left } = currentTarget.getBoundingClientRect();
      // The element's left edge is the take's start: 48 px at 0.1 px a tick is 480 ticks in. Edge
      // and zoom are read at each move, so scrolling during the stroke doesn't shift the result.
      return clamp(take.startTick + (clientX - left) / useArrangeView.getState().pxPerTick, take.startTick, endTick);
    };
    const from = tickAt(nativeEvent);
    followDrag(nativeEvent, {
      element: currentTarget,
      threshold: DRAG_START,
      axis: 'x',
      scroll: currentArrangement(),
      move: (at) => setBrush([from, tickAt(at)]),
      done(at) {
        setBrush(null);
        // Both ends may come in reverse; `compTakeRange` takes them in either order.
        latest.current(sampleOfTick(time, from), sampleOfTick(time, tickAt(at)));
      },
      click: () => latest.current(start, end),
      cancel: () => setBrush(null),
    });
  };
  return (
    <button
      type="button"
      className="mu-take"
      style={place(take.startTick, endTick)}
      aria-label={tx('选用第 {name} 遍', { name: takeName(take) })}
      disabled={!canEditProject()}
      onPointerDown={onPointerDown}
      onKeyDown={(event) => {
        // Pointer choices go through the drag, so the keyboard needs its own way. Repeats are
        // ignored, or a held key would commit again and again.
        if (event.key === 'Enter' && !event.repeat) choose(start, end);
      }}
    >
      {segments
        .filter(({ takeId }) => takeId === take.id)
        .map(({ startSample, endSample }) => {
          // A segment may reach past the take, so only the part they share is marked.
          const from = Math.max(start, startSample);
          const to = Math.min(end, endSample);
          // Share of the take's length: in a take of 400 samples, a part from 100 to 200 gets 25%
          // for both left and width.
          const share = (sample: number) => `${(100 * sample) / (end - start)}%`;
          return (
            <i key={startSample} className="used" style={{ left: share(from - start), width: share(to - from) }} />
          );
        })}
      {brush && (
        <i
          className="brush"
          style={{
            left: `calc(${Math.min(...brush) - take.startTick}px * var(--mu-ppt))`,
            width: `calc(${Math.abs(brush[1] - brush[0])}px * var(--mu-ppt))`,
          }}
        />
      )}
    </button>
  );
}

interface LaneProps {
  project: ProjectClient;
  trackId: string;
  lane: string;
}

/** What was recorded in one round, below its track. */
export function TakeLane({ project, trackId, lane }: LaneProps) {
  // Called for its subscription only: the lane is drawn again when clips change, while the rows
  // are read below.
  useTable(project.mirror, 'audioClips');
  const time = mapsOf(project)?.time();
  // A lane's id is the `TAKE_LANE` prefix followed by the take's name.
  const name = lane.slice(TAKE_LANE.length);
  if (!time) return null;
  return (
    <div ref={followTimeline} className="mu-take-lane">
      {clipsWithTakes(project, trackId).flatMap((clip) =>
        (clip.takes ?? [])
          .filter((take) => takeName(take) === name)
          .map((take) => <TakePiece key={take.id} clip={clip} take={take} time={time} />),
      )}
    </div>
  );
}

export const TakeHead = ({ lane }: LaneProps) => (
  <div className="mu-take-head">{tx('第 {name} 遍', { name: lane.slice(TAKE_LANE.length) })}</div>
);
