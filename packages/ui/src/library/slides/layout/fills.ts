/*
 * Translates the fill, line and picture properties of shapes and backgrounds into CSS, and cropped
 * pictures into HTML. A shape's own fill or line is looked at first and the colour reference of
 * its style second. An undefined paint or an empty string means there is nothing to draw, which
 * lets callers fall back or leave the declaration out. The context supplies the theme, the
 * enclosing group and the relationships through which pictures are found.
 */
import { tx } from '@lumivane/core/i18n';
import { escapeHtml } from '../../../kit/typeset/index.ts';
import { svgAddress } from '../deck/pictures.ts';
import { pptxColor, resolveColor, withPlaceholderColor } from '../style/color.ts';
import type { Theme } from '../style/theme.ts';
import { attribute, child, children, type Maybe, numberOf, rounded } from '../xml/xml.ts';
import { type Context, cssString, DEFAULT_LINE_WIDTH, styleOf } from './context.ts';

/** The element that says how something is filled. */
export const fillOf = (properties: Maybe): Element | undefined =>
  children(properties).find(({ localName }) => localName.endsWith('Fill'));

function gradient(fill: Element, theme: Theme): string | undefined {
  // Positions are thousandths of a percent, so 50000 becomes 50%. They are sorted because CSS
  // moves a stop that lies before its predecessor up to it.
  const stops = children(child(fill, 'gsLst'), 'gs')
    .map((stop) => ({ color: pptxColor(stop, theme) ?? 'transparent', at: (numberOf(stop, 'pos') ?? 0) / 1000 }))
    .sort((one, other) => one.at - other.at)
    .map(({ color, at }) => `${color} ${rounded(at)}%`);
  if (stops.length === 0) return undefined;
  const focus = child(fill, 'path', 'fillToRect');
  if (focus) {
    // Finds the middle of the focus rectangle from its two insets: 50000 on both sides gives 50%,
    // 100000 on the near side alone gives 100%.
    const middle = (near: string, far: string) =>
      rounded(50 + ((numberOf(focus, near) ?? 0) - (numberOf(focus, far) ?? 0)) / 2000);
    return `radial-gradient(circle at ${middle('l', 'r')}% ${middle('t', 'b')}%,${stops.join(',')})`;
  }
  // Angles are stored in 60000ths of a degree and start from rightwards, while CSS starts from
  // upwards, hence the 90. Angle 0 becomes 90deg, and a missing one 180deg, from top to bottom.
  const angle = (numberOf(child(fill, 'lin'), 'ang') ?? 5_400_000) / 60_000 + 90;
  return `linear-gradient(${rounded(angle)}deg,${stops.join(',')})`;
}

/** A fill other than a picture as a CSS colour or gradient. A pattern is the mix that it looks like from afar. */
function paintOf(fill: Maybe, theme: Theme): string | undefined {
  // A colour that can't be resolved still yields a paint, so it isn't mistaken for the absence of
  // a fill.
  if (fill?.localName === 'solidFill') return pptxColor(fill, theme) ?? 'transparent';
  if (fill?.localName === 'gradFill') return gradient(fill, theme);
  if (fill?.localName !== 'pattFill') return undefined;
  const [front, back] = [pptxColor(child(fill, 'fgClr'), theme), pptxColor(child(fill, 'bgClr'), theme)];
  return `color-mix(in srgb,${front ?? 'black'} 30%,${back ?? 'white'})`;
}

/** The colour of a style's reference, such as "fillRef", unless it refers to nothing. */
function referredColor(style: Maybe, name: string, theme: Theme): string | undefined {
  // A missing index counts as 0, which refers to nothing.
  const reference = child(style, name);
  return (numberOf(reference, 'idx') ?? 0) > 0 ? pptxColor(reference, theme) : undefined;
}

export function shapePaint(properties: Maybe, style: Maybe, { theme, group }: Context): string | undefined {
  const fill = fillOf(properties);
  // The style counts just when the shape has no fill element at all. An explicit "noFill" is found
  // as a fill and ends as undefined, so it keeps the style's colour away.
  if (!fill) return referredColor(style, 'fillRef', theme);
  return paintOf(fill.localName === 'grpFill' ? fillOf(group) : fill, theme);
}

/** How a picture is faded and recoloured; without that, the words on it often can't be read. */
function pictureEffects(blipFill: Maybe, theme: Theme): string {
  const blip = child(blipFill, 'blip');
  const opacity = numberOf(child(blip, 'alphaModFix'), 'amt');
  // Two colours are needed for the matrix; with fewer, "light" is undefined and the picture keeps
  // its colours.
  const [dark, light] = children(child(blip, 'duotone')).map((color) => resolveColor(color, theme)?.channels);
  // Each row takes the pixel's brightness and spreads it between the dark and the light channel.
  // From 51 to 255 the row becomes 0.24 0.472 0.088 0 0.2 after the division by 255.
  const rows =
    light && dark?.map((from, at) => [...[0.3, 0.59, 0.11].map((weight) => weight * (light[at]! - from)), 0, from]);
  const matrix = rows
    ?.flat()
    .map((value) => rounded(value / 255))
    .join(' ');
  // The last row leaves alpha as it is. The colour space is named because SVG filters otherwise
  // calculate in linear RGB, which would shift the two colours.
  const filter = `<filter id="f" color-interpolation-filters="sRGB"><feColorMatrix values="${matrix} 0 0 0 1 0"/></filter>`;
  return styleOf(
    opacity !== undefined && `opacity:${rounded(opacity / 100_000)}`,
    child(blip, 'grayscl') && 'filter:grayscale(1)',
    matrix && `filter:url(${svgAddress(`<svg xmlns="http://www.w3.org/2000/svg">${filter}</svg>`)}#f)`,
  );
}

function pictureBackground(blipFill: Maybe, context: Context): string {
  // Call this as a method of the context: it reads the relationships from "this", so a copy with
  // other "rels" looks the picture up in another part.
  const image = context.image(blipFill);
  const laid = child(blipFill, 'tile') ? 'repeat' : 'center/cover no-repeat';
  return image ? styleOf(`background:url(${image}) ${laid}`, pictureEffects(blipFill, context.theme)) : '';
}

/** The CSS background of a shape or a slide. */
export function pptxFillCss(properties: Maybe, style: Maybe, context: Context): string {
  // Pictures are handled here for backgrounds alone; a picture fill in other properties gives no
  // CSS.
  const picture = properties?.localName === 'bgPr' && child(properties, 'blipFill');
  if (picture) return pictureBackground(picture, context);
  const paint = shapePaint(properties, style, context);
  return paint ? `background:${paint}` : '';
}

/** The CSS background of a slide that names one of the theme's. */
export function themeBackgroundCss(reference: Element, context: Context): string {
  const theme = withPlaceholderColor(context.theme, reference);
  const index = numberOf(reference, 'idx') ?? 0;
  // Indexes count from 1, and those above 1000 mean the list of background fills: 1002 is its
  // second entry. Index 0 finds no entry, which leaves the reference's own colour.
  const fill = children(child(theme.formats, index > 1000 ? 'bgFillStyleLst' : 'fillStyleLst'))[(index % 1000) - 1];
  const paint = paintOf(fill, theme) ?? pptxColor(reference, theme);
  // The theme's picture is named by the theme's relationships and not by the slide's, so the
  // context is copied with those.
  const picture = theme.rels && pictureBackground(fill, { ...context, theme, rels: theme.rels });
  return picture || (paint ? `background:${paint}` : '');
}

export interface Line {
  color: string;
  /** In EMU. */
  width: number;
  dash: string;
}

export function lineOf(ln: Maybe, style: Maybe, theme: Theme): Line | undefined {
  // Checked first, since an explicit "noFill" must win over the line that the style refers to.
  if (child(ln, 'noFill')) return undefined;
  const own = child(ln, 'solidFill') ?? child(ln, 'gradFill', 'gsLst', 'gs');
  const color = pptxColor(own, theme) ?? referredColor(style, 'lnRef', theme);
  if (!color) return undefined;
  // A missing width means 12700 EMU, one point, and thinner lines are raised to half a point so
  // that a width of 0 still shows.
  const width = Math.max(DEFAULT_LINE_WIDTH / 2, numberOf(ln, 'w') ?? DEFAULT_LINE_WIDTH);
  return { color, width, dash: attribute(child(ln, 'prstDash'), 'val') ?? (child(ln, 'custDash') ? 'dash' : 'solid') };
}

export const lineCss = ({ color, width, dash }: Line, { emu }: Context): string =>
  `${emu(width)} ${dash === 'solid' ? 'solid' : 'dashed'} ${color}`;

/** The CSS border of a shape. */
export function pptxBorderCss(properties: Maybe, style: Maybe, context: Context, preset: string): string {
  // A border would frame the box of a line and not follow the line itself.
  const line = preset === 'line' ? undefined : lineOf(child(properties, 'ln'), style, context.theme);
  return line ? `border:${lineCss(line, context)}` : '';
}

/** A picture that fills the element around it, cropped. */
export function pptxPictureHtml(blipFill: Maybe, context: Context, alt = ''): string {
  const address = context.image(blipFill);
  if (!address) return '';
  // An img element can't repeat its picture, so tiles are laid as a background.
  if (child(blipFill, 'tile')) return `<div class="pptx-face" style="${pictureBackground(blipFill, context)}"></div>`;
  const sides = (rectangle: Maybe) => (side: string) => (numberOf(rectangle, side) ?? 0) / 1000;
  const [inset, crop] = [sides(child(blipFill, 'stretch', 'fillRect')), sides(child(blipFill, 'srcRect'))];
  const place = (left: number, top: number, width: number, height: number) =>
    `left:${rounded(left)}%;top:${rounded(top)}%;width:${rounded(width)}%;height:${rounded(height)}%`;
  const box = place(inset('l'), inset('t'), 100 - inset('l') - inset('r'), 100 - inset('t') - inset('b'));
  // Enlarges the picture until the part left by the crop fills the box. With 20% cut on the left
  // and 30% on the right the scale is 2, so the image is 200% wide and starts at -40%. The lower
  // bound of 1 prevents division by zero when the crop leaves nothing.
  const scaleX = 100 / Math.max(1, 100 - crop('l') - crop('r'));
  const scaleY = 100 / Math.max(1, 100 - crop('t') - crop('b'));
  const image = styleOf(
    place(-crop('l') * scaleX, -crop('t') * scaleY, 100 * scaleX, 100 * scaleY),
    pictureEffects(blipFill, context.theme),
  );
  return `<div class="pptx-picture" style="${box}"><img src="${address}" alt="${escapeHtml(alt)}" style="${image}"></div>`;
}

/** Stands in for a picture or an object that a page can't show. Its words are no part of the slide's text. */
export const missingPictureHtml = (): string =>
  `<div class="pptx-missing" style="--label:${cssString(tx('这个图片或对象无法显示'))}"></div>`;
