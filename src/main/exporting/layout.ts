import type { PdfOpts } from '@lumivane/core/channels';
import type { PrintOptions } from '@lumivane/runtime';

const pixelsPerInch = 96;
const longestSide = 200;

/** One page of the content's own size, made smaller where PDF pages end; without a full size, A4 pages. */
export function pdfLayout({ width = 0, height = 0 }: PdfOpts = {}): PrintOptions {
  if (!width || !height) return { margin: 0.6 };
  const zoom = Math.min(1, (longestSide * pixelsPerInch) / Math.max(width, height));
  return { width: (width * zoom) / pixelsPerInch, height: (height * zoom) / pixelsPerInch, margin: 0, zoom };
}
