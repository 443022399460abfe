/*
 * Rewrites SVG source as XML in a single pass over its tokens. A stack of open elements decides
 * what each end tag closes, and a count of refused ones silences everything inside them.
 * Attributes go through cleanAttributes and style text through cleanCss, and all text is escaped
 * on its way out.
 */
import { escapeHtml } from '../../../kit/typeset/index.ts';
import { decodeEntities } from '../html.ts';
import { cleanAttributes } from './attributes.ts';
import { cleanCss } from './css.ts';

/**
 * Looked up in lower case but written in the listed spelling, since XML tells case apart:
 * `lineargradient` becomes `linearGradient`.
 */
const elements = new Map(
  (
    'svg g defs symbol use title desc style switch view a image path rect circle ellipse line polyline polygon text ' +
    'tspan textPath marker linearGradient radialGradient stop pattern clipPath mask filter feBlend feColorMatrix ' +
    'feComponentTransfer feComposite feConvolveMatrix feDiffuseLighting feDisplacementMap feDistantLight feDropShadow ' +
    'feFlood feFuncA feFuncB feFuncG feFuncR feGaussianBlur feImage feMerge feMergeNode feMorphology feOffset ' +
    'fePointLight feSpecularLighting feSpotLight feTile feTurbulence animate animateMotion animateTransform set mpath'
  )
    .split(' ')
    .map((name) => [name.toLowerCase(), name]),
);

/**
 * The order matters: a `<` that starts none of the earlier forms is taken as text. In `a<b)
 * {}</script>` the first `<` meets another before any `>`, so the end tag is still found.
 */
const token =
  /<!--[\s\S]*?(?:-->|$)|<!\[CDATA\[([\s\S]*?)(?:\]\]>|$)|<!\w[^[>]*(\[[\s\S]*?\]\s*)?>|<\?[\s\S]*?(?:\?>|$)|<\/([^\s>]+)[^>]*>|<([a-z_][\w:.-]*)((?:"[^"]*"|'[^']*'|[^"'<>])*)>|([^<]+|<)/gi;

const unprintable = /[\0-\x08\x0b\x0c\x0e-\x1f\ufffe\uffff]/g;

/** The root's attributes with a size in pixels, which an image needs and many drawings leave to their view box. */
function sized(attributes: string): string {
  // Only plain numbers or pixels count. With `viewBox="0 0 40 20"`, a width of `100%` is replaced
  // by width 40 and height 20.
  const absolute = (name: string): boolean => new RegExp(` ${name}="[\\d.]+(?:px)?"`).test(attributes);
  const box = / viewBox="[\s,]*[-\d.e]+[\s,]+[-\d.e]+[\s,]+([\d.e]+)[\s,]+([\d.e]+)/.exec(attributes);
  if (!box || (absolute('width') && absolute('height'))) return attributes;
  return `${attributes.replace(/ (?:width|height)="[^"]*"/g, '')} width="${box[1]}" height="${box[2]}"`;
}

/**
 * The drawing as well-formed XML that only draws: elements and attributes by allow-list, unclosed tags closed.
 * Nothing comes back when the source holds no drawing or defines entities.
 */
export function sanitizeSvg(source: string): string | undefined {
  const open: { name: string; kept: boolean }[] = [];
  let svg = '';
  // Counts the refused elements that are open now; output is written only while it is 0.
  let dropped = 0;
  const close = (): void => {
    const { name, kept } = open.pop() as { name: string; kept: boolean };
    if (!kept) dropped--;
    else if (!dropped) svg += `</${name}>`;
  };

  for (const match of source.toWellFormed().replace(unprintable, '').matchAll(token)) {
    const [, data, subset, closing, tag, attributes = '', text] = match;
    if (subset) return undefined;
    if (closing) {
      const name = closing.toLowerCase().replace(/^svg:/, '');
      // An end tag also closes whatever was left open inside its element; one that matches nothing
      // open is ignored.
      if (open.some((element) => element.name.toLowerCase() === name)) {
        while (open.at(-1)?.name.toLowerCase() !== name) close();
        close();
      }
      if (svg && open.length === 0) break;
    } else if (tag) {
      const written = tag.replace(/^svg:/i, '');
      const name = elements.get(written.toLowerCase());
      if (!svg && name !== 'svg') continue;
      // An empty string means kept without attributes. Undefined means refused, either by an
      // unlisted name or by cleanAttributes.
      const clean = name && cleanAttributes(attributes.replace(/\/\s*$/, ''), name);
      const kept = clean !== undefined;
      if (kept && !dropped) {
        svg += svg ? `<${name}${clean}>` : `<svg xmlns="http://www.w3.org/2000/svg"${sized(clean)}>`;
      }
      if (!kept) dropped++;
      open.push({ name: name ?? written, kept });
      if (/\/\s*$/.test(attributes)) close();
    } else if (open.length > 0 && !dropped) {
      const plain = data ?? decodeEntities(text ?? '');
      svg += escapeHtml(open.at(-1)?.name === 'style' ? cleanCss(plain) : plain);
    }
  }
  while (open.length > 0) close();
  if (!svg) return undefined;
  return svg.includes('xlink:') ? svg.replace('<svg', '<svg xmlns:xlink="http://www.w3.org/1999/xlink"') : svg;
}
