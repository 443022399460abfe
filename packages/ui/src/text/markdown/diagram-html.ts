import { escapeHtml } from '../../kit/typeset/index.ts';
import { codeHtml, imageHtml, sourceHtml } from './image-html.ts';

/** A drawn diagram as an image, or why it could not be drawn. */
export type DiagramResult = { url: string; w: number; h: number } | { err: string };

/** What a diagram's container shows: its source while it is being drawn, then the drawing or what is wrong. */
export function diagramHtml(source: string, result?: DiagramResult): string {
  if (!result) return `<div class="md-mmd-wait">${codeHtml('mermaid', source)}</div>`;
  if ('err' in result) {
    return `${codeHtml('mermaid', source)}<div class="md-mmd-err">${escapeHtml(result.err)}</div>`;
  }
  const { url, w, h } = result;
  const image = imageHtml({
    source: url,
    alt: 'Mermaid',
    frame: 'md-svg-img md-mmd-img',
    draggable: false,
    width: w,
    height: h,
  });
  return image + sourceHtml('mermaid', source);
}

/** The place of a diagram in a text; the page draws into it as soon as it is shown. */
export const diagramContainer = (source: string): string =>
  `<div class="md-mmd mmd-busy">${diagramHtml(source)}</div>\n`;

/** Follows a diagram whose source is still growing: it shows as source and is not drawn yet. */
export const unfinishedDiagram = '<!--unfinished-diagram-->';
