export { cleanAttributes } from './attributes.ts';
export { cleanCss } from './css.ts';
export { deepestDrawing, svgBlockExtension, svgDataUrl, svgImageHtml } from './image.ts';
export { sanitizeSvg } from './sanitize.ts';
