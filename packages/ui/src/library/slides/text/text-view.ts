/*
 * Turns a slide into a piece of HTML for reading as text. slideArticle flattens the shape tree,
 * drops the furniture, puts titles first and sends each shape to shapeHtml, which picks a form by
 * the kind of element. Frames branch once more into table, picture, chart or diagram. Content that
 * yields nothing becomes an empty string, so the pieces can simply be joined.
 */
import { tx } from '@lumivane/core/i18n';
import { escapeHtml } from '../../../kit/typeset/index.ts';
import { readChart } from '../deck/chart-data.ts';
import { chosenChildren, plainText } from '../deck/content.ts';
import { type Deck, type Slide, shapeTree, speakerNotes } from '../deck/deck.ts';
import { isFurniture, isTitle, nonVisual, placeholderOf } from '../deck/placeholders.ts';
import { attribute, child, descendant, flagOf, type Maybe } from '../xml/xml.ts';
import { pptxDiagramText, pptxTextParagraphs, textLines } from './paragraphs.ts';
import { chartTable, plainTable } from './tables.ts';

/** The visible shapes in the deck's order, with those of groups in their group's place. */
function shapesOf(tree: Maybe): Element[] {
  // The hidden test runs before groups are opened, so a hidden group takes everything in it along.
  return chosenChildren(tree)
    .filter((shape) => !flagOf(nonVisual(shape, 'cNvPr'), 'hidden'))
    .flatMap((shape) => (shape.localName === 'grpSp' ? shapesOf(shape) : [shape]));
}

/**
 * Searches the flattened shapes, so a title inside a group is found and a hidden one is passed
 * over.
 */
export const slideTitle = (slide: Slide): string =>
  plainText(child(shapesOf(shapeTree(slide)).find(isTitle), 'txBody'));

function pictureHtml(picture: Element, { pictures }: Deck, { rels }: Slide): string {
  const address = pictures.address(child(picture, 'blipFill'), rels);
  const alt = escapeHtml(attribute(nonVisual(picture, 'cNvPr'), 'descr') ?? '');
  return address ? `<p><img src="${address}" alt="${alt}"></p>` : '';
}

function frameHtml(frame: Element, deck: Deck, slide: Slide): string {
  const table = descendant(frame, 'tbl');
  if (table) return plainTable(table, slide.rels);
  const picture = descendant(frame, 'pic');
  if (picture) return pictureHtml(picture, deck, slide);
  // The diagram is the last resort: it gives an empty string when the frame has no diagram data,
  // so a frame of an unknown kind leaves no trace.
  const chart = readChart(deck.entries, slide.rels, frame);
  return chart ? chartTable(chart) : pptxDiagramText(deck.entries, slide.rels, frame);
}

function shapeHtml(shape: Element, deck: Deck, slide: Slide): string {
  if (shape.localName === 'pic') return pictureHtml(shape, deck, slide);
  if (shape.localName === 'graphicFrame') return frameHtml(shape, deck, slide);
  const body = child(shape, 'txBody');
  if (isTitle(shape)) {
    const lines = textLines(body, slide.rels);
    // Several lines stay within one heading; an empty title gives no heading at all.
    return lines.length > 0 ? `<h2>${lines.join('<br>')}</h2>` : '';
  }
  const ph = placeholderOf(shape);
  // A placeholder without a type counts as a body and gets bullets by default. A plain text box
  // has no placeholder, so only bullets written in its paragraphs show.
  const isBulleted = ph !== undefined && ['body', 'obj'].includes(attribute(ph, 'type') ?? 'body');
  return pptxTextParagraphs(body, isBulleted, slide.rels);
}

/** The lines of a slide's speaker notes; empty when it has none. */
export function notesHtml(deck: Deck, slide: Slide): string {
  const notes = speakerNotes(deck, slide);
  // The notes come with their own relationships, which their links need instead of the slide's.
  return notes ? textLines(notes.body, notes.rels).join('<br>') : '';
}

/** A slide as a piece of an article: the HTML of its caption, its title, the rest in the deck's order, then the notes. */
export function slideArticle(deck: Deck, slide: Slide, caption: string): string {
  const shapes = shapesOf(shapeTree(slide)).filter((shape) => !isFurniture(shape));
  // Both filters keep the deck's order within their half, and if there are several titles they all
  // come first.
  const ordered = [...shapes.filter(isTitle), ...shapes.filter((shape) => !isTitle(shape))];
  const txt = notesHtml(deck, slide);
  // Empty notes stay an empty string, which avoids a quote block with only its heading.
  const notes = txt && tx('<blockquote><p><b>备注</b></p><p>{txt}</p></blockquote>', { txt });
  return caption + ordered.map((shape) => shapeHtml(shape, deck, slide)).join('') + notes;
}
