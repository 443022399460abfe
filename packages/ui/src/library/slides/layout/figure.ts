import { svgAddress } from '../deck/pictures.ts';
import { customGeometry } from '../geometry/custom.ts';
import type { Geometry } from '../geometry/paths.ts';
import { presetGeometry } from '../geometry/presets.ts';
import { attribute, child, type Maybe, rounded } from '../xml/xml.ts';
import type { Box } from './boxes.ts';
import { type Context, EMU_PER_POINT, styleOf } from './context.ts';
import { type Line, lineOf, pptxBorderCss, pptxFillCss, shapePaint } from './fills.ts';

/** Where a shape's look comes from; each may be that of a placeholder which it inherits from. */
export interface Look {
  /** The properties that hold its fill, its line and its geometry. */
  filled: Maybe;
  lined: Maybe;
  shaped: Maybe;
  style: Maybe;
}

const points = (emu: number): number => rounded(emu / EMU_PER_POINT);

export function geometryOf({ shaped }: Look, { w, h }: Box): Geometry | undefined {
  const custom = child(shaped, 'custGeom');
  return custom
    ? customGeometry(custom, w, h, EMU_PER_POINT)
    : presetGeometry(child(shaped, 'prstGeom'), points(w), points(h));
}

const TIPS = new Map(
  Object.entries({
    triangle: 'M0 0L10 5 0 10Z',
    stealth: 'M0 0L10 5 0 10 3 5Z',
    arrow: 'M1 0L10 5 1 10 0 8.2 6 5 0 1.8Z',
    diamond: 'M2 5L7 0 12 5 7 10Z',
    oval: 'M2 5A5 5 0 0 0 12 5 5 5 0 0 0 2 5Z',
  }),
);
const TIP_SIZES = new Map(Object.entries({ sm: 2, lg: 5 }));

/** The marker of a line's end. Its id says all about it, since two decks side by side may both have it. */
function tipOf(end: Maybe, { color, width }: Line): { id: string; html: string } | undefined {
  const type = attribute(end, 'type') ?? '';
  const d = TIPS.get(type);
  if (!d) return undefined;
  const size = rounded((TIP_SIZES.get(attribute(end, 'w') ?? '') ?? 3) * Math.max(2, points(width)));
  const id = `${type}-${size}-${color}`.replace(/\W/g, '-');
  const place = `refX="7" refY="5" markerUnits="userSpaceOnUse" markerWidth="${size}" markerHeight="${size}"`;
  const html = `<marker id="${id}" viewBox="0 0 10 10" ${place} orient="auto-start-reverse" overflow="visible"><path d="${d}" fill="${color}"/></marker>`;
  return { id, html };
}

function strokeOf(ln: Maybe, line: Line): { attributes: string; markers: string } {
  const width = points(line.width);
  const [head, tail] = [tipOf(child(ln, 'headEnd'), line), tipOf(child(ln, 'tailEnd'), line)];
  const dashes = /dash/i.test(line.dash) ? [4, 3] : [1, 2];
  const attributes = [
    `stroke="${line.color}" stroke-width="${width}" stroke-linejoin="round"`,
    line.dash !== 'solid' && `stroke-dasharray="${dashes.map((length) => length * width).join(' ')}"`,
    head && `marker-start="url(#${head.id})"`,
    tail && `marker-end="url(#${tail.id})"`,
  ];
  return { attributes: attributes.filter(Boolean).join(' '), markers: (head?.html ?? '') + (tail?.html ?? '') };
}

/** CSS that cuts an element of the box's size to an outline. */
function maskCss({ paths }: Geometry, { w, h }: Box): string {
  const filled = paths.filter(({ noFill }) => !noFill).map(({ d }) => `<path d="${d}" fill-rule="evenodd"/>`);
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${points(w)} ${points(h)}" preserveAspectRatio="none">${filled.join('')}</svg>`;
  return `mask:url(${svgAddress(svg)}) 0 0/100% 100%`;
}

const face = (style: string, content = ''): string =>
  (style || content) && `<div class="pptx-face" style="${style}">${content}</div>`;

/** What is drawn of a shape: its fill, the picture in it and its line. */
export function figureHtml(
  look: Look,
  geometry: Geometry | undefined,
  box: Box,
  picture: string,
  context: Context,
): string {
  const background = pptxFillCss(look.filled, look.style, context);
  if (!geometry) {
    const border = pptxBorderCss(look.lined, look.style, context, 'rect');
    return picture ? face(background, picture) + face(border) : face(styleOf(background, border));
  }
  const paint = shapePaint(look.filled, look.style, context);
  const isPlain = paint !== undefined && !paint.includes('gradient');
  const masked =
    picture || (paint && !isPlain) ? face(styleOf(!isPlain && background, maskCss(geometry, box)), picture) : '';
  const ln = child(look.lined, 'ln');
  const line = lineOf(ln, look.style, context.theme);
  if (!line && !isPlain) return masked;
  const stroke = line && strokeOf(ln, line);
  const paths = geometry.paths.map(
    ({ d, noFill, noStroke }) =>
      `<path d="${d}" fill="${isPlain && !noFill && !picture ? paint : 'none'}" ${(!noStroke && stroke?.attributes) || ''}/>`,
  );
  // As large as the slide, since a line's own box may have no height; what reaches beyond is drawn too.
  const whole = `0 0 ${points(context.W)} ${points(context.H)}`;
  return `${masked}<svg class="pptx-figure" viewBox="${whole}" fill-rule="evenodd">${stroke?.markers ?? ''}${paths.join('')}</svg>`;
}
