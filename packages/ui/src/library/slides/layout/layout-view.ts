import { tx } from '@lumivane/core/i18n';
import { type Deck, type Slide, shapeTree } from '../deck/deck.ts';
import { isFurniture, isTitle, placeholderOf } from '../deck/placeholders.ts';
import { schemeColor } from '../style/color.ts';
import { notesHtml } from '../text/text-view.ts';
import type { Part } from '../xml/parts.ts';
import { child, children, flagOf } from '../xml/xml.ts';
import { unchanged } from './boxes.ts';
import { type Context, createContext, styleOf } from './context.ts';
import { pptxFillCss, themeBackgroundCss } from './fills.ts';
import { shapeHtml } from './shapes.ts';

/** The slide's own background, else that of its layout or master. */
function backgroundCss(context: Context): string {
  const { slide } = context;
  for (const part of [slide, slide.layout, slide.master]) {
    const [fill] = children(child(part?.root, 'cSld', 'bg'));
    if (!part || !fill) continue;
    return fill.localName === 'bgRef'
      ? themeBackgroundCss(fill, context)
      : pptxFillCss(fill, undefined, { ...context, rels: part.rels });
  }
  return '';
}

/** What the master and the layout draw on the slide. Their placeholders only show where things go. */
function decorationHtml(context: Context): string {
  const { slide } = context;
  const showsInherited = (part?: Part) => flagOf(part?.root, 'showMasterSp') !== false;
  if (!showsInherited(slide)) return '';
  const parts = [showsInherited(slide.layout) ? slide.master : undefined, slide.layout].filter(
    (part) => part !== undefined,
  );
  const shapes = parts.flatMap((part) =>
    children(shapeTree(part))
      .filter((shape) => !placeholderOf(shape))
      .map((shape) => shapeHtml(shape, unchanged, { ...context, rels: part.rels })),
  );
  return `<div class="pptx-decoration">${shapes.join('')}</div>`;
}

/** A slide as it looks in the deck, with the HTML of its caption and its notes below. Its text is in the order of the text view. */
export function slideLayout(deck: Deck, slide: Slide, caption: string): string {
  const context = createContext(deck, slide);
  const decoration = decorationHtml(context);
  const shapes = children(shapeTree(slide))
    .map((shape) => ({
      html: shapeHtml(shape, unchanged, context),
      rank: isTitle(shape) ? 0 : isFurniture(shape) ? 2 : 1,
    }))
    .sort((one, other) => one.rank - other.rank)
    .map(({ html }) => html);
  const style = styleOf(
    `aspect-ratio:${deck.W}/${deck.H}`,
    `color:${schemeColor('tx1', slide.theme)}`,
    `background:${schemeColor('bg1', slide.theme)}`,
  );
  const canvas = `<div class="pptx-face" style="${backgroundCss(context)}"></div>${shapes.join('')}${decoration}`;
  const notes = notesHtml(deck, slide);
  return `<div class="doc-sheet pptx-slide" style="${style}">${canvas}</div>${caption}${notes && `<blockquote class="pptx-notes"><b>${tx('备注')}</b><br>${notes}</blockquote>`}`;
}
