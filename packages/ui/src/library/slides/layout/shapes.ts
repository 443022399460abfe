/*
 * Turns the shape elements of a slide into positioned HTML. shapeHtml picks a drawing function by
 * element name; groups, diagrams and alternate content go back through shapesHtml, handing down a
 * changed transform or context, so nested shapes land in slide coordinates. Ordinary shapes look
 * up their box, look and text settings along a lineage of placeholders, nearest first. Finished
 * content passes through placed, which takes the next layer number, so the order of calls decides
 * the stacking. An empty string means that there is nothing to draw.
 */
import { readChart } from '../deck/chart-data.ts';
import { chosenBranch, holdsMath } from '../deck/content.ts';
import { findLayoutPlaceholder, nonVisual, placeholderOf, roleOf } from '../deck/placeholders.ts';
import { pptxColor } from '../style/color.ts';
import { diagramData, pptxDiagramText } from '../text/paragraphs.ts';
import { readPart } from '../xml/parts.ts';
import { attribute, child, children, defined, descendant, flagOf, type Maybe } from '../xml/xml.ts';
import { type Box, boxOf, insideGroup, pptxBoxStyle, type Transform, unchanged } from './boxes.ts';
import { chartHtml } from './chart.ts';
import { type Context, styleOf } from './context.ts';
import { figureHtml, geometryOf, type Look } from './figure.ts';
import { fillOf, missingPictureHtml, pptxPictureHtml } from './fills.ts';
import { columnWidths, pptxTableHtml } from './table.ts';
import { type Inheritance, textBodyHtml } from './text-body.ts';

/** A shape, followed by the placeholders of the layout and the master that it inherits from. */
function lineageOf(shape: Element, { slide }: Context): Element[] {
  const ph = placeholderOf(shape);
  if (!ph) return [shape];
  const inLayout = findLayoutPlaceholder(slide.layout?.root, ph);
  // The master is searched with the layout's own placeholder where one was found, since its type
  // and index can differ from those on the slide. The slide's placeholder serves when the layout
  // has no match.
  const inMaster = findLayoutPlaceholder(slide.master?.root, (inLayout && placeholderOf(inLayout)) ?? ph);
  return [shape, inLayout, inMaster].filter((one) => one !== undefined);
}

/**
 * The nearest element that states a box supplies all of it; position and size are not mixed from
 * several. Graphic frames keep their xfrm directly below themselves, hence the second lookup.
 */
const inheritedBox = (lineage: Element[]): Box | undefined =>
  lineage.map((one) => boxOf(child(one, 'spPr', 'xfrm') ?? child(one, 'xfrm'))).find((box) => box !== undefined);

function textInheritance(lineage: Element[], { deck, slide, theme }: Context): Inheritance {
  // The most general placeholder of the lineage decides the role, because the slide's own often
  // says no more than an index.
  const ph = lineage.map(placeholderOf).findLast((one) => one !== undefined);
  const role = ph && roleOf(ph);
  const name = role === 'title' ? 'titleStyle' : role === 'body' ? 'bodyStyle' : 'otherStyle';
  // A shape that is no placeholder takes the deck's default text style, so the name chosen above
  // has no effect for it.
  const general = ph ? child(slide.master?.root, 'txStyles', name) : deck.defaultTextStyle;
  // The shape's own list style is left out here because paragraphsHtml reads it from the body and
  // applies it last.
  const placeholders = lineage.slice(1).map((one) => child(one, 'txBody', 'lstStyle'));
  const font = child(lineage[0], 'style', 'fontRef');
  const run = defined({
    color: pptxColor(font, theme),
    font: attribute(font, 'idx') === 'major' ? '+mj-lt' : undefined,
  });
  // The lineage runs from the nearest to the most general, while the lists must start with the
  // most general, so the placeholders are reversed.
  return { lists: [general, ...placeholders.reverse()], run };
}

/**
 * The box must already be in slide coordinates, as no further transform is applied. Empty content
 * comes back as it is, without a div and without using up a layer number.
 */
const placed = (box: Box, context: Context, content: string): string =>
  content &&
  `<div class="pptx-shape" style="${pptxBoxStyle(context, unchanged, box)};z-index:${context.nextLayer()}">${content}</div>`;

/** Text is never mirrored with its shape. */
const unmirrored = ({ flipH = false, flipV = false }: Box): string => (flipH === flipV ? '' : 'transform:scaleX(-1)');

/** A shape, a connector or a picture. */
function drawnShapeHtml(shape: Element, transform: Transform, context: Context): string {
  const lineage = lineageOf(shape, context);
  const own = inheritedBox(lineage);
  if (!own) return '';
  const box = transform(own);
  const properties = lineage.map((one) => child(one, 'spPr'));
  // These are looked up one by one, so a shape that sets just its outline still takes its fill and
  // its form from the layout or the master. The first three hold the properties element in which
  // the setting was found, not the setting itself.
  const look: Look = {
    filled: properties.find(fillOf),
    lined: properties.find((one) => child(one, 'ln')),
    shaped: properties.find((one) => child(one, 'prstGeom') ?? child(one, 'custGeom')),
    style: child(shape, 'style'),
  };
  const alt = attribute(nonVisual(shape, 'cNvPr'), 'descr');
  const picture = pptxPictureHtml(child(shape, 'blipFill') ?? child(shape, 'spPr', 'blipFill'), context, alt);
  // A pic element without a usable picture gets the mark for a missing one. Another shape whose
  // picture fill fails goes on and is still drawn with its outline and text.
  if (shape.localName === 'pic' && !picture) return placed(box, context, missingPictureHtml());
  const geometry = geometryOf(look, box);
  const figure = figureHtml(look, geometry, box, picture, context);
  const bodies = lineage.map((one) => child(one, 'txBody'));
  const text = (place: string) => textBodyHtml(bodies, textInheritance(lineage, context), context, place);
  // The shapes of a diagram say where their text lies.
  const textBox = boxOf(child(shape, 'txXfrm'));
  // The text box uses the same coordinates as the shape, so it goes through the same transform,
  // and the two rotations add up: a shape turned by 90 degrees whose text is turned by -90 has
  // level text. The figure is placed first and so takes its layer before the text.
  if (textBox)
    return (
      placed(box, context, figure) +
      placed(transform({ ...textBox, rot: (own.rot ?? 0) + (textBox.rot ?? 0) }), context, text(''))
    );
  // Some geometries name an inner area for their text. Without one, only the counter-mirroring is
  // passed on, and a shape flipped both ways needs none, as that equals a half turn.
  const insets = geometry?.textInsets?.map(context.pt).join(' ');
  return placed(box, context, figure + text(styleOf(insets && `inset:${insets}`, unmirrored(box))));
}

/** The shapes that a diagram was last laid out to; without them, the list of its texts. */
function diagramHtml(frame: Element, box: Box, transform: Transform, context: Context): string {
  const { deck, rels } = context;
  const id = attribute(descendant(diagramData(deck.entries, rels, frame)?.root, 'dataModelExt'), 'relId');
  const drawing = readPart(deck.entries, rels.get(id ?? '')?.target);
  // The drawing's coordinates begin at the frame's corner and have its scale. With the frame at
  // (100, 200), a shape at (10, 20) lands at (110, 220) before the outer transform.
  const inFrame = insideGroup(transform, box, { ...box, x: 0, y: 0 });
  // Pictures inside the drawing are named by the drawing's own relationships, so these must
  // replace the slide's. A drawing that yields no HTML falls through to the list of texts.
  const drawn = drawing && shapesHtml(child(drawing.root, 'spTree'), inFrame, { ...context, rels: drawing.rels });
  if (drawn) return drawn;
  const list = pptxDiagramText(deck.entries, rels, frame);
  return placed(
    transform(box),
    context,
    list ? `<div class="pptx-chart" style="font-size:${context.pt(16)}">${list}</div>` : missingPictureHtml(),
  );
}

/** A table, a chart, a diagram, or the picture of an embedded object. */
function frameHtml(frame: Element, transform: Transform, context: Context): string {
  const box = inheritedBox(lineageOf(frame, context));
  if (!box) return '';
  const table = descendant(frame, 'tbl');
  if (table) {
    // The sum of the columns wins over the frame's width: two columns of 3,000,000 make a table
    // 6,000,000 wide whatever the frame says. The frame counts when the sum is zero.
    const w = columnWidths(table).reduce((sum, width) => sum + width, 0) || box.w;
    return placed(transform({ ...box, w }), context, pptxTableHtml(table, context));
  }
  if (descendant(frame, 'relIds')) return diagramHtml(frame, box, transform, context);
  const chart = readChart(context.deck.entries, context.rels, frame);
  const content = chart
    ? chartHtml(chart, transform(box), context)
    : pptxPictureHtml(descendant(frame, 'blipFill'), context);
  return placed(transform(box), context, content || missingPictureHtml());
}

function groupHtml(group: Element, transform: Transform, context: Context): string {
  const properties = child(group, 'grpSpPr');
  const xfrm = child(properties, 'xfrm');
  const [box, inner] = [boxOf(xfrm), boxOf(xfrm, 'chOff', 'chExt')];
  // A grpFill refers to the fill of an outer group, so the group already in the context stays. Any
  // other fill makes this group the one that its shapes refer to.
  const fill = fillOf(properties);
  const filled = fill && fill.localName !== 'grpFill' ? { ...context, group: properties } : context;
  // The child space is scaled onto the group's box: a child space 2 wide in a box 4 wide doubles
  // its shapes. Without a child space the box maps onto itself, and without a box the outer
  // transform goes on unchanged.
  return shapesHtml(group, box ? insideGroup(transform, box, inner ?? box) : transform, filled);
}

/**
 * A formula comes with a picture of it, which is shown, while its text lies unseen on top for selection and search.
 * Where that picture can't be shown, the text is.
 */
export function pptxAlternateContent(alternate: Element, transform: Transform, context: Context): string {
  const choice = child(alternate, 'Choice');
  const picture = holdsMath(choice) ? shapesHtml(child(alternate, 'Fallback'), transform, context) : '';
  // The fallback counts as a picture only if an image really came out of it. A mark for a missing
  // picture holds none, so the formula is then drawn visibly.
  if (!picture.includes('<img')) return shapesHtml(chosenBranch(alternate), transform, context);
  return `${picture}<div class="pptx-ghost">${shapesHtml(choice, transform, context)}</div>`;
}

export function shapeHtml(shape: Element, transform: Transform, context: Context): string {
  // Hiding a group hides its contents too, as they are never visited.
  if (flagOf(nonVisual(shape, 'cNvPr'), 'hidden')) return '';
  switch (shape.localName) {
    case 'sp':
    case 'cxnSp':
    case 'pic':
      return drawnShapeHtml(shape, transform, context);
    case 'grpSp':
      return groupHtml(shape, transform, context);
    case 'graphicFrame':
      return frameHtml(shape, transform, context);
    case 'AlternateContent':
      return pptxAlternateContent(shape, transform, context);
    default:
      return '';
  }
}

/**
 * Children are drawn in document order, so later shapes take later layers. Property elements among
 * the children match no case in shapeHtml and add nothing.
 */
const shapesHtml = (tree: Maybe, transform: Transform, context: Context): string =>
  children(tree)
    .map((shape) => shapeHtml(shape, transform, context))
    .join('');
