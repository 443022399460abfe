import type { ControlPointRow } from '@lumivane/core/music';
import type { CanvasPainter, CanvasPalette, SlotColors } from '../../canvas/index.ts';
import { type LaneBox, tickOfX, xOfTick, yOfValue } from '../editor/geometry.ts';
import { curveRuns } from '../model/index.ts';

export interface LanePicture {
  box: LaneBox;
  points: readonly ControlPointRow[];
  selected: ReadonlySet<string>;
  range: readonly [number, number] | null;
  /** What holds before the first point. */
  resting: number;
  off: boolean;
  colors: SlotColors;
  pal: CanvasPalette;
}

/** Closer together than this, points would cover the curve. */
const ROOM = 5;
const runs: number[][] = [];

export function paintLane({ context, width, height }: CanvasPainter, picture: LanePicture): void {
  const { box, points, range, resting, off, colors, pal } = picture;
  const { view } = box;
  context.clearRect(0, 0, width, height);
  context.fillStyle = pal.rowLine;
  context.fillRect(0, height - 1, width, 1);
  context.globalAlpha = off ? 0.35 : 1;
  if (range) {
    const x = xOfTick(view, range[0]);
    context.fillStyle = pal.selection;
    context.globalAlpha *= 0.16;
    context.fillRect(x, 0, xOfTick(view, range[1]) - x, height - 1);
    context.globalAlpha = off ? 0.35 : 1;
  }
  const first = points[0] ? xOfTick(view, points[0].tick) : width;
  if (first > 0) {
    const y = Math.round(yOfValue(box, resting)) + 0.5;
    context.strokeStyle = pal.dim;
    context.lineWidth = 1;
    context.setLineDash([4, 4]);
    context.beginPath();
    context.moveTo(0, y);
    context.lineTo(Math.min(first, width), y);
    context.stroke();
    context.setLineDash([]);
  }
  const end = tickOfX(view, width);
  context.strokeStyle = colors.edge;
  context.lineWidth = 1.5;
  for (const run of curveRuns(points, view.originTick, end, 2 / view.pxPerTick, runs)) {
    context.beginPath();
    for (let at = 0; at < run.length; at += 2) context.lineTo(xOfTick(view, run[at]), yOfValue(box, run[at + 1]));
    context.stroke();
    context.lineTo(xOfTick(view, run[run.length - 2]), height - 1);
    context.lineTo(xOfTick(view, run[0]), height - 1);
    context.fillStyle = colors.fill;
    context.fill();
  }
  paintHandles(context, picture, width);
  context.globalAlpha = 1;
}

/** All that look alike in one path: a lane may have thousands. */
function paintHandles(context: CanvasPainter['context'], picture: LanePicture, width: number): void {
  const { box, points, selected, colors, pal } = picture;
  const plain = new Path2D();
  const chosen = new Path2D();
  let last = -Infinity;
  for (const { id, tick, value } of points) {
    const x = xOfTick(box.view, tick);
    if (x > width + ROOM) break;
    const isChosen = selected.has(id);
    if (x < -ROOM || (!isChosen && x - last < ROOM)) continue;
    last = x;
    const radius = isChosen ? 4 : 3;
    const path = isChosen ? chosen : plain;
    const y = yOfValue(box, value);
    path.moveTo(x + radius, y);
    path.arc(x, y, radius, 0, 2 * Math.PI);
  }
  context.fillStyle = pal.bg;
  context.strokeStyle = colors.edge;
  context.fill(plain);
  context.stroke(plain);
  context.fillStyle = pal.accent;
  context.fill(chosen);
}
