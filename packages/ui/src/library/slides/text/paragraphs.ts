/*
 * Turns the text of shapes and diagrams into HTML. Each paragraph becomes inline HTML through
 * pptxTextRuns, and those without visible text are dropped. textLines gives the rest as separate
 * strings for callers that join them themselves, while pptxTextParagraphs wraps them in paragraphs
 * and nested lists. Links are looked up in the relationships passed along, which must belong to
 * the part that holds the text.
 */
import { escapeHtml } from '../../../kit/typeset/index.ts';
import { chosenChildren, isRun, mathHtml, runText, webLink } from '../deck/content.ts';
import { type Entries, type Relationships, readPart } from '../xml/parts.ts';
import {
  attribute,
  child,
  children,
  descendant,
  descendants,
  type Maybe,
  numberOf,
  relationshipId,
} from '../xml/xml.ts';

function runHtml(run: Element, rels: Relationships): string {
  // Escaping comes first, since the tags added below must stay markup.
  let html = escapeHtml(runText(run));
  if (html === '') return '';
  const rPr = child(run, 'rPr');
  const baseline = numberOf(rPr, 'baseline') ?? 0;
  const tags = {
    b: attribute(rPr, 'b') === '1',
    i: attribute(rPr, 'i') === '1',
    u: (attribute(rPr, 'u') ?? 'none') !== 'none',
    sup: baseline > 0,
    sub: baseline < 0,
  };
  // Wraps from the inside out in the order of the record, so bold italic text becomes
  // `<i><b>…</b></i>`; a link goes around all of it.
  for (const [tag, applies] of Object.entries(tags)) if (applies) html = `<${tag}>${html}</${tag}>`;
  const link = webLink(rPr, rels);
  return link ? `<a href="${escapeHtml(link)}">${html}</a>` : html;
}

/** The inline HTML of a paragraph. */
export const pptxTextRuns = (paragraph: Element, rels: Relationships): string =>
  chosenChildren(paragraph)
    .map((piece) => {
      if (piece.localName === 'br') return '<br>';
      if (piece.localName === 'm') return mathHtml(piece);
      return isRun(piece) ? runHtml(piece, rels) : '';
    })
    .join('');

/**
 * Text is already escaped here, so a typed "<" is `&lt;` and isn't stripped as a tag. A paragraph
 * of nothing but line breaks counts as empty.
 */
const hasText = (html: string): boolean => html.replace(/<[^>]*>/g, '').trim() !== '';

/** The inline HTML of each paragraph that says something. */
export const textLines = (body: Maybe, rels: Relationships): string[] =>
  children(body, 'p')
    .map((paragraph) => pptxTextRuns(paragraph, rels))
    .filter(hasText);

/**
 * What the paragraph itself says wins: `buNone` takes it out of the list even in a bulleted body,
 * and `isBulleted` decides only when no bullet is written.
 */
function listKind(pPr: Maybe, isBulleted: boolean): 'ol' | 'ul' | undefined {
  if (child(pPr, 'buNone')) return undefined;
  if (child(pPr, 'buAutoNum')) return 'ol';
  return isBulleted || child(pPr, 'buChar') || child(pPr, 'buBlip') ? 'ul' : undefined;
}

/** The level of a paragraph, from 0 to 8. */
export const levelOf = (pPr: Maybe): number => Math.min(8, Math.max(0, Math.trunc(numberOf(pPr, 'lvl') ?? 0)));

/** A text body as paragraphs and nested lists. */
export function pptxTextParagraphs(body: Maybe, isBulleted: boolean, rels: Relationships): string {
  // The lists still open, outermost first; its length is the current depth, and closeTo pops from
  // it so that tags close in the right order.
  const open: string[] = [];
  let html = '';
  const closeTo = (depth: number) => {
    while (open.length > depth) html += `</${open.pop()}>`;
  };
  for (const paragraph of children(body, 'p')) {
    const inline = pptxTextRuns(paragraph, rels);
    if (!hasText(inline)) continue;
    const pPr = child(paragraph, 'pPr');
    const kind = listKind(pPr, isBulleted);
    if (!kind) {
      closeTo(0);
      html += `<p>${inline}</p>`;
      continue;
    }
    const level = levelOf(pPr);
    // Closes deeper lists, and the one at this level too if its kind differs. With two `ul` open,
    // an `ol` item at level 1 closes the inner one and opens an `ol` in its place.
    closeTo(open[level] === kind ? level + 1 : level);
    const start = numberOf(child(pPr, 'buAutoNum'), 'startAt') ?? 1;
    // A skipped level still needs its list: level 2 with nothing open opens three. Only the
    // innermost takes the start number, and that is above 1 only for `buAutoNum`, hence the fixed
    // `ol`.
    while (open.length <= level) {
      html += start > 1 && open.length === level ? `<ol start="${start}">` : `<${kind}>`;
      open.push(kind);
    }
    html += `<li>${inline}</li>`;
  }
  closeTo(0);
  return html;
}

/** The data part of a diagram frame. */
export const diagramData = (entries: Entries, rels: Relationships, frame: Element) =>
  readPart(entries, rels.get(relationshipId(descendant(frame, 'relIds'), 'dm'))?.target);

/** The texts of a diagram as a list. */
export function pptxDiagramText(entries: Entries, rels: Relationships, frame: Element): string {
  const data = diagramData(entries, rels, frame);
  if (!data) return '';
  // Links are resolved with the data part's own relationships, not the slide's.
  const texts = descendants(data.root, 'pt').map((point) => textLines(child(point, 't'), data.rels).join(' '));
  const items = texts.filter((text) => text !== '').map((text) => `<li>${text}</li>`);
  return items.length > 0 ? `<ul>${items.join('')}</ul>` : '';
}
