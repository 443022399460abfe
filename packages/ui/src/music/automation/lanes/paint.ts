/*
 * Draws one lane on a canvas, from the backdrop over the selected range, the dashed resting line
 * and the filled curve to the handles on top; the order of the steps is the order of the layers. A
 * clip limits the work to the given stretch, so a caller can repaint just what changed, and save
 * and restore keep clip, alpha and styles from leaking out. Points must be sorted by tick, since
 * the handles stop at the first one past the end.
 */
import { type ControlPointRow, pointBefore } from '@lumivane/core/music';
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

/** Points in one stretch of this width share a handle, or they would cover the curve. */
const ROOM = 5;
/** How far a point's handle and the corners of its line reach to either side. */
const REACH = 8;
/**
 * One array for all lanes, emptied by curveRuns on each call, so its content must be used up
 * before the next lane is painted.
 */
const runs: number[][] = [];

/** Paints a lane anew between two ticks. */
export function paintLane(
  { context, canvas, width, height }: CanvasPainter,
  picture: LanePicture,
  [from, to]: readonly [number, number] = [-Infinity, Infinity],
): void {
  const { box, points, range, resting, off, colors, pal } = picture;
  const { view } = box;
  // Between whole pixels, an edge would show.
  const density = canvas.width / width;
  // Rounds outwards to device pixels: at density 2, an edge at 92.3 becomes floor(184.6) / 2 = 92.
  const left = Math.max(0, Math.floor((xOfTick(view, from) - REACH) * density) / density);
  const right = Math.min(width, Math.ceil((xOfTick(view, to) + REACH) * density) / density);
  // An empty stretch, such as changedStretch gives for two equal states, ends here.
  if (left >= right) return;
  context.save();
  context.beginPath();
  context.rect(left, 0, right - left, height);
  context.clip();
  context.clearRect(0, 0, width, height);
  context.fillStyle = pal.rowLine;
  context.fillRect(0, height - 1, width, 1);
  context.globalAlpha = off ? 0.35 : 1;
  if (range) {
    const x = xOfTick(view, range[0]);
    context.fillStyle = pal.selection;
    // Multiplied and not set, so the range of a lane that is off fades too: 0.35 * 0.16 = 0.056.
    context.globalAlpha *= 0.16;
    context.fillRect(x, 0, xOfTick(view, range[1]) - x, height - 1);
    context.globalAlpha = off ? 0.35 : 1;
  }
  // A lane without points gets the resting line over its full width.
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
  const start = tickOfX(view, left - REACH);
  const end = tickOfX(view, right + REACH);
  context.strokeStyle = colors.edge;
  context.lineWidth = 1.5;
  for (const run of curveRuns(points, start, end, 2 / view.pxPerTick, runs)) {
    context.beginPath();
    // On an empty path the first lineTo only sets the starting point, so no moveTo is needed.
    for (let at = 0; at < run.length; at += 2) context.lineTo(xOfTick(view, run[at]), yOfValue(box, run[at + 1]));
    context.stroke();
    // Added after the stroke, so the sides and the bottom of the area get the fill but no edge
    // line.
    context.lineTo(xOfTick(view, run[run.length - 2]), height - 1);
    context.lineTo(xOfTick(view, run[0]), height - 1);
    context.fillStyle = colors.fill;
    context.fill();
  }
  paintHandles(context, picture, start, end);
  context.restore();
}

function addDisc(context: CanvasPainter['context'], x: number, y: number, radius: number): void {
  // Starts a new subpath; without it, a line would join each disc to the one before.
  context.moveTo(x + radius, y);
  context.arc(x, y, radius, 0, 2 * Math.PI);
}

/** All that look alike in one path: a lane may have thousands. */
function paintHandles(context: CanvasPainter['context'], picture: LanePicture, start: number, end: number): void {
  const { box, points, selected, colors, pal } = picture;
  const { pxPerTick } = box.view;
  const chosen: number[] = [];
  context.beginPath();
  // Counted from tick 0 and not from the view's edge, so scrolling doesn't change which point of a
  // group has the handle. At 0.01 px per tick, ticks 1000 and 1400 share place 2, and 1500 begins
  // place 3.
  const placeOf = (point: ControlPointRow | undefined) => point && Math.floor((point.tick * pxPerTick) / ROOM);
  // The point before the stretch sets `last`, so a partial repaint picks the same handles as a
  // full one.
  const before = pointBefore(points, start);
  let last = placeOf(points[before]);
  for (let index = before + 1; index < points.length && points[index].tick <= end; index++) {
    const point = points[index];
    const place = placeOf(point);
    const isChosen = selected.has(point.id);
    const isFirst = place !== last;
    last = place;
    if (!isChosen && !isFirst) continue;
    const x = xOfTick(box.view, point.tick);
    const y = yOfValue(box, point.value);
    if (isChosen) chosen.push(x, y);
    else addDisc(context, x, y, 3);
  }
  context.fillStyle = pal.bg;
  context.strokeStyle = colors.edge;
  context.fill();
  context.stroke();
  context.beginPath();
  for (let at = 0; at < chosen.length; at += 2) addDisc(context, chosen[at], chosen[at + 1], 4);
  context.fillStyle = pal.accent;
  context.fill();
}
