export interface SizedSvg {
  svg: string;
  /** Whole pixels; 0 when the drawing names no size. */
  w: number;
  h: number;
}

const asXml = (svg: string): string => {
  if (typeof DOMParser === 'undefined') return svg;
  const element = new DOMParser().parseFromString(svg, 'text/html').querySelector('svg');
  return element ? new XMLSerializer().serializeToString(element) : svg;
};

/** The drawing as XML whose size in pixels follows from its view box, so that it can be shown as an image. */
export function normalizeDiagramSvg(text: string): SizedSvg {
  const svg = asXml(text);
  const found = /<svg(?=[\s>])(?:"[^"]*"|'[^']*'|[^"'>])*>/i.exec(svg);
  if (!found) return { svg, w: 0, h: 0 };
  const box = /\sviewBox\s*=\s*["']\s*-?[\d.e]+[\s,]+-?[\d.e]+[\s,]+([\d.e]+)[\s,]+([\d.e]+)/i.exec(found[0]);
  const [w, h] = box ? [Math.ceil(Number(box[1])), Math.ceil(Number(box[2]))] : [0, 0];
  let tag = found[0].replace(/\s(?:width|height|style)\s*=\s*(?:"[^"]*"|'[^']*')/gi, '');
  if (!/\sxmlns\s*=/.test(tag)) tag = tag.replace(/^<svg/i, '<svg xmlns="http://www.w3.org/2000/svg"');
  if (w && h) tag = tag.replace(/^<svg/i, `<svg width="${w}" height="${h}"`);
  return { svg: tag + svg.slice(found.index + found[0].length), w, h };
}
