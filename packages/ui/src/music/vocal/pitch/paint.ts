/*
 * Paints one frame of the pitch layer from a finished picture, asking it for cents along the width
 * and turning them into heights with yOfCents. Later shapes cover earlier ones, so the order runs
 * from the model's line over the curve and its points to the stroke and the box of a drag.
 */
import type { CanvasPainter, CanvasPalette } from '../../canvas/index.ts';

export interface PitchPicture {
  pal: CanvasPalette;
  /** Points without a height have no note to bend. */
  points: readonly { id: string; abs: boolean; x: number; y: number | undefined }[];
  selected: ReadonlySet<string>;
  /** Cents at a place. */
  curveAt(x: number): number | undefined;
  modelAt(x: number): number | undefined;
  yOfCents(cents: number): number;
  stroke: readonly { x: number; y: number }[] | null;
  box: { x0: number; y0: number; x1: number; y1: number } | null;
}

const STEP = 2;
/**
 * A selected point reaches 5 pixels plus half its 1.5 line, so 5.75. Beyond 6 pixels outside the
 * edge none of it would show.
 */
const ROOM = 6;

export function paintPitch({ context, width, height }: CanvasPainter, picture: PitchPicture): void {
  const { pal, points, selected, curveAt, modelAt, yOfCents, stroke, box } = picture;
  context.clearRect(0, 0, width, height);
  const line = (valueAt: (x: number) => number | undefined, color: string, thick: number) => {
    context.strokeStyle = color;
    context.lineWidth = thick;
    context.beginPath();
    // An undefined value lifts the pen. The next value then starts with moveTo, which leaves a gap
    // instead of a line across it.
    let isDown = false;
    for (let x = 0; x <= width; x += STEP) {
      const cents = valueAt(x);
      if (cents === undefined) isDown = false;
      else if (isDown) context.lineTo(x, yOfCents(cents));
      else {
        context.moveTo(x, yOfCents(cents));
        isDown = true;
      }
    }
    context.stroke();
  };
  line(modelAt, pal.dim, 1);
  // A rim keeps the curve apart from the notes below it.
  line(curveAt, pal.bg, 4);
  line(curveAt, pal.danger, 2);
  context.lineWidth = 1.5;
  for (const { id, abs, x, y } of points) {
    if (y === undefined || x < -ROOM || x > width + ROOM) continue;
    const chosen = selected.has(id);
    const size = chosen ? 5 : 3.5;
    context.beginPath();
    if (abs) context.rect(x - size, y - size, 2 * size, 2 * size);
    else context.arc(x, y, size, 0, 2 * Math.PI);
    context.fillStyle = chosen ? pal.accent : pal.bg;
    context.strokeStyle = chosen ? pal.bg : pal.danger;
    context.fill();
    context.stroke();
  }
  if (stroke) {
    context.strokeStyle = pal.accent;
    context.beginPath();
    // On an empty path the first lineTo only sets the start.
    for (const { x, y } of stroke) context.lineTo(x, y);
    context.stroke();
  }
  if (!box) return;
  const place = [box.x0, box.y0, box.x1 - box.x0, box.y1 - box.y0] as const;
  context.strokeStyle = pal.accent;
  context.fillStyle = pal.selection;
  context.globalAlpha = 0.16;
  context.fillRect(...place);
  // Set back before the outline, which would otherwise be as faint as the filling.
  context.globalAlpha = 1;
  context.strokeRect(...place);
}
