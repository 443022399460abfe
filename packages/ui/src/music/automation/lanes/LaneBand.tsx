/*
 * Fits the general lane canvas to the arrangement: the track is both the owner and the place of
 * the lane, and the time axis comes from the arrange view.
 */
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { currentArrangement, useArrangeView, useAutomationLanes } from '../../state/index.ts';
import { LaneCanvas } from './LaneCanvas.tsx';

interface LaneBandProps {
  project: ProjectClient;
  trackId: string;
  lane: string;
  width: number;
}

/**
 * Reads the store at the time of the call, so scrolling or zooming needs no render of the band.
 */
const view = () => {
  const { pxPerTick, originTick, width } = useArrangeView.getState();
  return { pxPerTick, originTick, width };
};
/**
 * Outside an arrangement element this is null, and the canvas then builds neither painter nor
 * editor.
 */
const probes = (canvas: HTMLElement) => canvas.closest<HTMLElement>('.mu-arr');

/** An open lane below its track. */
export function LaneBand({ project, trackId, lane, width }: LaneBandProps) {
  const height = useAutomationLanes((lanes) => lanes.laneH);
  return (
    <LaneCanvas
      className="mu-au-band"
      project={project}
      owner={trackId}
      where={trackId}
      lane={lane}
      width={width}
      height={height}
      group="arrange"
      view={view}
      scroll={currentArrangement}
      probes={probes}
    />
  );
}
