import { tx } from '@lumivane/core/i18n';
import { escapeHtml } from '../../kit/typeset/index.ts';
import { iconHtml } from './icons.ts';

export interface MarkdownImage {
  /** Address as written, for the view to resolve. */
  source: string;
  /** Escaped already, as is `title`. */
  alt: string;
  title?: string | null;
  /** Classes of the frame beside `md-img-wrap`. */
  frame?: string;
  width?: number;
  height?: number;
  draggable?: boolean;
}

export const copyImageButton = (): string =>
  `<button class="img-copy" type="button" title="${escapeHtml(tx('复制图片'))}">${iconHtml('copy')}</button>`;

export const copyCodeButton = (): string =>
  `<button class="md-pre-copy" type="button" title="${escapeHtml(tx('复制'))}">${iconHtml('copy')}</button>`;

/** An image with its copy button. The address stands in `data-src` until the view that shows it sets `src`. */
export function imageHtml({ source, alt, title, frame, width, height, draggable = true }: MarkdownImage): string {
  const size = width && height ? ` width="${width}" height="${height}"` : '';
  const more = `${title ? ` title="${title}"` : ''}${draggable ? '' : ' draggable="false"'}${size}`;
  return (
    `<span class="md-img-wrap${frame ? ` ${frame}` : ''}">` +
    `<img class="md-img" alt="${alt}"${more} data-src="${escapeHtml(source)}">${copyImageButton()}</span>`
  );
}

/** The source of a drawing, folded under it. */
export const sourceHtml = (language: string, source: string): string =>
  `<details class="md-svg-src"><summary>${escapeHtml(tx('查看源码'))}</summary>${codeHtml(language, source)}</details>`;

export const codeHtml = (language: string, source: string): string =>
  `<pre><code class="language-${language}">${escapeHtml(source.trim())}\n</code></pre>`;
