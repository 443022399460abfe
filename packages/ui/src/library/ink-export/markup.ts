import type { PageRect } from '@lumivane/core/formats';
import type { InkText, Stroke } from '@lumivane/core/ink';
import { cardMdToHtml, finishMarkdown } from '../../text/markdown/index.ts';
import { resolveImages } from '../exporting/index.ts';
import { inkColor, MARKER_OPACITY, pathOf, TEXT_SIZE } from '../ink/index.ts';

/** Strokes as an SVG element at the top left corner of its container. `viewBox` is in units. */
export function inkSvg(
  strokes: readonly Stroke[],
  viewBox: PageRect,
  width: number,
  height: number,
  onDark = false,
): string {
  const paths = strokes.map((stroke) => {
    const color = inkColor(stroke.color, onDark);
    const line = `stroke-width="${Number(stroke.size)}" stroke-linecap="round" stroke-linejoin="round"`;
    const blend = onDark ? '' : 'style="mix-blend-mode:multiply"';
    const paint =
      stroke.tool === 'marker'
        ? `fill="none" stroke="${color}" ${line} opacity="${MARKER_OPACITY}" ${blend}`
        : `fill="${color}"`;
    return `<path d="${pathOf(stroke)}" ${paint}/>`;
  });
  const box = `viewBox="${viewBox.join(' ')}" width="${width}" height="${height}" preserveAspectRatio="none"`;
  return `<svg xmlns="http://www.w3.org/2000/svg" ${box} style="position:absolute;left:0;top:0;overflow:visible">${paths.join('')}</svg>`;
}

/**
 * Text boxes as placed blocks of HTML, with their formulas and pictures. They are laid out at `base` pixels a unit and
 * shown at `scale`; the offsets are the units at the container's corner.
 */
export async function inkTextHtml(
  set: string,
  texts: readonly Omit<InkText, 'id' | 'fs'>[],
  scale: number,
  base: number,
  [offsetX, offsetY] = [0, 0],
  onDark = false,
): Promise<string> {
  const holder = document.createElement('div');
  for (const { x, y, w, text } of texts) {
    const block = holder.appendChild(Object.assign(document.createElement('div'), { className: 'md-card' }));
    block.style.cssText = `position:absolute;left:${(x - offsetX) * scale}px;top:${(y - offsetY) * scale}px;width:${w * base}px;
      transform:scale(${scale / base});transform-origin:0 0;font-size:${TEXT_SIZE}px;line-height:1.55;overflow-wrap:anywhere;
      color:${onDark ? '#ececf0' : '#1d1d1f'}`;
    block.innerHTML = cardMdToHtml(text);
  }
  await Promise.all([finishMarkdown(holder), resolveImages(set, holder)]);
  return holder.innerHTML;
}

/** A sheet to be printed. */
export function paperSheet(size: { width: number; height: number }, paper: object, html: string): HTMLElement {
  const sheet = Object.assign(document.createElement('div'), { innerHTML: html });
  sheet.style.cssText = `position:relative;overflow:hidden;width:${size.width}px;height:${size.height}px`;
  Object.assign(sheet.style, paper);
  return sheet;
}
