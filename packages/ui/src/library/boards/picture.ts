/*
 * Paints a board onto a canvas of its own and encodes it as PNG. The size comes from the content
 * box plus margins, and all pictures are loaded before painting, which then runs without a pause:
 * items from the bottom up, then free texts, then ink. Each item or text is drawn with its corner
 * as the origin inside a saved state, so fonts, clips and opacity don't leak into the next. Sizes
 * are in board pixels, that is ink units times INK_UNITS, until the ink is drawn.
 */
import { tx } from '@lumivane/core/i18n';
import { type BoardDoc, type BoardItem, type Bounds, contentBox } from '@lumivane/core/ink';
import { assetUrl } from '../../frame/app/index.ts';
import { drawStrokes } from '../ink/index.ts';
import { INK_UNITS } from '../reading/index.ts';
import { loadImage } from './assets.ts';
import { colorVariable, displayName, field, hasHead, inPixels, isLive, stacked } from './items.ts';
import { SHAPE_FILL, SHAPE_STROKE, shapePaths } from './shapes.ts';
import { thumbnailOf } from './thumbnails.ts';

type Context = CanvasRenderingContext2D;

const MARGIN = 40;
const HEAD = 28;
const LONGEST_SIDE = 8192;
const PADDING = 12;
const LINE_HEIGHT = 1.4;
const DEFAULT_INKS = ['#1d1d1f', 'c:black'];

interface PictureStyle {
  font: string;
  /** One pixel of the screen, in pixels of the board. */
  screenPixel: number;
  color(variable: string): string;
}

/**
 * Used for a variable that the page's styles don't define; one that is missing here as well takes
 * the colour of --text.
 */
const FALLBACKS: Record<string, string> = {
  '--canvas': '#f5f5f7',
  '--text': '#1d1d1f',
  '--text2': '#6e6e73',
  '--card': '#ffffff',
  '--text3': '#a1a1a6',
};

/** A canvas understands neither variables nor `light-dark()`, so an element resolves them. */
function themeColors(): PictureStyle['color'] {
  // Lives as long as one export, so every variable is resolved once and the next export sees a
  // changed theme.
  const known = new Map<string, string>();
  return (variable) => {
    if (!known.has(variable)) {
      const probe = document.body.appendChild(document.createElement('i'));
      probe.style.color = `var(${variable}, ${FALLBACKS[variable] ?? FALLBACKS['--text']})`;
      // The probe must still be in the document here, because a detached element has no computed
      // colour.
      known.set(variable, getComputedStyle(probe).color);
      probe.remove();
    }
    return known.get(variable)!;
  };
}

/** The text, cut short with an ellipsis where it is wider than the room. */
function fitted(context: Context, text: string, room: number): string {
  if (context.measureText(text).width <= room) return text;
  // Every round measures the whole string again, so the cap bounds the work for a very long text.
  // Splitting by code points keeps surrogate pairs whole, and one character always stays before
  // the ellipsis.
  const characters = [...text].slice(0, 500);
  while (characters.length > 1 && context.measureText(`${characters.join('')}…`).width > room) characters.pop();
  return `${characters.join('')}…`;
}

/** The title above an item, whose top left corner is the origin. */
export function drawItemLabel(
  context: Context,
  item: BoardItem,
  text: string,
  style: PictureStyle,
  buttons: number,
): void {
  const pixel = style.screenPixel;
  // Buttons and text keep their screen size, so they take more of the board when zoomed out. At
  // zoom 0.5 a pixel counts 2: an item 200 wide with one button leaves 200 - (26 + 4) * 2 = 140.
  const room = inPixels(item).w - (buttons * 26 + 4) * pixel;
  if (!text || room <= 0) return;
  context.save();
  context.beginPath();
  context.rect(0, -HEAD * pixel, room, HEAD * pixel);
  context.clip();
  context.fillStyle = style.color('--text2');
  context.font = `${13 * pixel}px ${style.font}`;
  context.fillText(fitted(context, text, room), 0, -16 * pixel);
  context.restore();
}

/** Breaks between words, and inside one that is wider than a line. Closing punctuation begins no line. */
function wrapped(context: Context, text: string, width: number): string[] {
  // Spaces at the end don't count, so they hang over the edge instead of starting a new line.
  const fits = (line: string) => context.measureText(line.trimEnd()).width <= width;
  return text.split('\n').flatMap((paragraph) => {
    // Pieces are runs of spaces, single CJK or Hangul characters with the punctuation that follows
    // them, and runs of anything else. An empty paragraph has no pieces and still yields one empty
    // line.
    const words =
      paragraph.match(/\s+|[\u2e80-\u9fff\uac00-\ud7af][\p{Po}\p{Pe}]*|[^\s\u2e80-\u9fff\uac00-\ud7af]+/gu) ?? [];
    const lines = [''];
    for (const piece of words.flatMap((word) => (fits(word) ? word : [...word]))) {
      // An empty line takes any piece, even one that is too wide; otherwise a narrow box would
      // gain blank lines.
      if (lines.at(-1) && !fits(lines.at(-1) + piece)) lines.push(piece);
      else lines[lines.length - 1] += piece;
    }
    return lines;
  });
}

function drawLines(context: Context, text: string, size: number, font: string, width: number, top: number): void {
  context.font = `${size}px ${font}`;
  for (const [index, line] of wrapped(context, text, width).entries()) {
    context.fillText(line, 0, top + (index + 0.5) * size * LINE_HEIGHT);
  }
}

function drawShape(context: Context, item: BoardItem, color: string): void {
  const { outline, closed, head } = shapePaths(item);
  Object.assign(context, {
    fillStyle: color,
    strokeStyle: color,
    lineWidth: SHAPE_STROKE,
    lineCap: 'round',
    lineJoin: 'round',
  });
  context.stroke(new Path2D(outline + (head ?? '')));
  if (head) context.fill(new Path2D(head));
  // Set after the outline and head, which stay opaque. The caller's restore brings the opacity
  // back.
  context.globalAlpha = SHAPE_FILL;
  if (closed && item.data.fill) context.fill(new Path2D(outline));
}

function drawItem(context: Context, item: BoardItem, image: HTMLImageElement | null, style: PictureStyle): void {
  const { w, h } = inPixels(item);
  const { kind } = item;
  const { color, font } = style;
  // Must come before the clip below, since the label stands above the box and would be cut away.
  if (hasHead(item)) drawItemLabel(context, item, displayName(item), style, isLive(item) ? 1 : 0);
  if (kind === 'shape') {
    drawShape(context, item, color(colorVariable(item)));
    return;
  }
  const box = new Path2D();
  box.roundRect(0, 0, w, h, 6);
  const paint = (variable: string, opacity = 1) => {
    Object.assign(context, { fillStyle: color(variable), globalAlpha: opacity });
    context.fill(box);
    context.globalAlpha = 1;
  };
  const write = (text: string, size: number, variable: string, top = PADDING) => {
    context.fillStyle = color(variable);
    drawLines(context, text, size, font, w - 2 * PADDING, top);
  };
  // Text has no card, and a loaded picture covers its own. A frame's card is translucent, so what
  // lies beneath it shows through.
  if (kind !== 'text' && !image) paint('--card', kind === 'frame' ? 0.45 : 1);
  // The note's colour is a tint over the opaque card. A loaded image gets no border, but a
  // widget's screenshot does.
  if (kind === 'sticky') paint(colorVariable(item), 0.34);
  else if (kind !== 'text' && !(kind === 'image' && image)) {
    context.strokeStyle = color('--text3');
    context.stroke(box);
  }
  // Plain text is left unclipped, so it may run past its box.
  if (kind !== 'text') context.clip(box);
  if (image) {
    context.drawImage(image, 0, 0, w, h);
    return;
  }
  context.translate(PADDING, 0);
  if (kind === 'sticky' || kind === 'text') write(field(item, 'text'), kind === 'text' ? 17 : 15, '--text');
  else if (isLive(item)) write(field(item, 'fallback'), 14, '--text2');
  else if (kind !== 'frame') {
    // Measuring uses the current font, so it has to be set before the name is fitted. An image
    // that didn't load ends up here too, shown by its name and path.
    context.font = `15px ${font}`;
    write(fitted(context, displayName(item), w - 2 * PADDING), 15, '--text');
    write(field(item, 'path'), 12, '--text2', PADDING + 25);
  }
}

async function imageOf(item: BoardItem, set: string): Promise<HTMLImageElement | null> {
  // Widgets and pages can't be drawn directly, so their last screenshot stands in; with none,
  // their fallback words are written.
  if (isLive(item)) return loadImage(thumbnailOf(item));
  return item.kind === 'image' ? loadImage(await assetUrl(set, field(item, 'src'))) : null;
}

/** The board in the theme's colours; null when it is empty. Labels get the size that they have on screen at `zoom`. */
export async function exportBoardPng(
  doc: BoardDoc,
  set: string,
  box: Bounds | null = contentBox(doc),
  zoom = 1,
): Promise<Uint8Array | null> {
  if (!box) return null;
  const items = stacked(doc.items);
  // The results keep the order of the items, which the index below relies on. One rejection fails
  // the whole export.
  const images = await Promise.all(items.map((item) => imageOf(item, set)));
  const { fontFamily, colorScheme } = getComputedStyle(document.body);
  // The lower limit keeps a zoom of 0 from dividing by zero; a screen pixel is at most 20 board
  // pixels.
  const style = { font: fontFamily || 'sans-serif', screenPixel: 1 / Math.max(0.05, zoom), color: themeColors() };
  const left = box[0] * INK_UNITS - MARGIN;
  // Labels stand above their items, outside the content box, so the topmost one needs extra room.
  const top = box[1] * INK_UNITS - MARGIN - (items.some(hasHead) ? HEAD * style.screenPixel : 0);
  const [width, height] = [box[2] * INK_UNITS + MARGIN - left, box[3] * INK_UNITS + MARGIN - top];
  // Twice the size up to a longest side of 4096; beyond that it shrinks to keep within the limit,
  // so 16384 gives 0.5.
  const scale = Math.min(2, LONGEST_SIDE / Math.max(width, height));

  const canvas = document.createElement('canvas');
  canvas.width = Math.max(1, Math.round(width * scale));
  canvas.height = Math.max(1, Math.round(height * scale));
  const context = canvas.getContext('2d')!;
  context.fillStyle = style.color('--canvas');
  context.fillRect(0, 0, canvas.width, canvas.height);
  // Comes after the background, which is filled in canvas pixels. From here the board point (left,
  // top) lands on the canvas corner.
  context.setTransform(scale, 0, 0, scale, -left * scale, -top * scale);
  context.textBaseline = 'middle';
  const at = (x: number, y: number, draw: () => void) => {
    context.save();
    context.translate(x * INK_UNITS, y * INK_UNITS);
    draw();
    context.restore();
  };
  for (const [index, item] of items.entries()) at(item.x, item.y, () => drawItem(context, item, images[index]!, style));
  context.fillStyle = style.color('--text');
  for (const { x, y, w, fs, text } of doc.texts ?? []) {
    at(x, y, () => drawLines(context, String(text), fs * INK_UNITS, style.font, w * INK_UNITS, 0));
  }
  // Strokes are in ink units, unlike the items and texts above, so this scale must follow them.
  context.scale(INK_UNITS, INK_UNITS);
  // The default inks follow the theme's text colour, so they stay readable on a dark board; chosen
  // colours are kept.
  const ink = doc.ink.map((one) => (DEFAULT_INKS.includes(one.color) ? { ...one, color: style.color('--text') } : one));
  // A scheme such as 'light dark' allows both, so the system's preference decides.
  const onDark =
    colorScheme === 'dark' || (colorScheme.includes('dark') && matchMedia('(prefers-color-scheme: dark)').matches);
  drawStrokes(context, ink, { onDark, multiply: false });

  const png = await new Promise<Blob | null>((encoded) => canvas.toBlob(encoded, 'image/png'));
  if (!png) throw new Error(tx('截图失败'));
  return png.bytes();
}
