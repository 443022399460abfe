/*
 * Writes a copy of a PDF source with highlights, note numbers, handwriting, text boxes, folds and
 * bands on its pages, and the notes on pages behind them. The cards are first placed anew in the
 * file, since highlights and numbers both depend on those places. Each page is then laid out from
 * its pieces, cut if it has folds or bands, and drawn on in a fixed order: highlights, the overlay
 * laid out by the browser, ink, numbers. Places are fractions of the page, which the layout's size
 * turns into points.
 */
import { BlendMode, EncryptedPDFError, PDFDocument, type PDFPage, StandardFonts } from '@cantoo/pdf-lib';
import { cardKey } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { gapFactor, type InkText, parseAnnotations } from '@lumivane/core/ink';
import { annotationPath, type SourceEntry } from '@lumivane/core/library';
import { stemOf } from '@lumivane/core/media';
import { useAppStore } from '../../frame/app/index.ts';
import { cardMdToHtml, finishMarkdown } from '../../text/markdown/index.ts';
import {
  type AnchoredCard,
  anchoredCards,
  type ExportJob,
  pageToPdf,
  resolveImages,
  runExport,
  withStage,
} from '../exporting/index.ts';
import { PAGE_BASE, paperColor, paperStyle, readInkText, TEXT_SIZE } from '../ink/index.ts';
import {
  type CardHighlight,
  closePdf,
  currentAnchor,
  highlightsOf,
  openPdf,
  type PagePiece,
  pagePieces,
} from '../pdf/index.ts';
import { sourcePasswords } from '../reading/index.ts';
import { dropUnused } from './cut-text.ts';
import { drawInkOnPdf, pdfColor } from './draw-on-pdf.ts';
import { inkTextHtml, paperSheet } from './markup.ts';
import { annotatedName, cardColor, inReadingOrder, type Marked, NOTE_RULES, noteList } from './notes.ts';
import { cutPage, layOut, type PageLayout, slicesOf, within } from './page-layout.ts';

const TINT = 0.34;
const AREA_TINT = 0.12;
const NUMBER = { size: 7, color: '#2f5fae' };

/**
 * Loads without a password first and tries the given one only when the file proves encrypted;
 * other errors pass through. Without `updateMetadata: false` pdf-lib would set its own producer
 * and modification date.
 */
async function openForWriting(bytes: Uint8Array, password = ''): Promise<PDFDocument> {
  const options = { updateMetadata: false };
  try {
    return await PDFDocument.load(bytes, options);
  } catch (error) {
    if (!(error instanceof EncryptedPDFError)) throw error;
    return PDFDocument.load(bytes, { ...options, password }).catch(() => {
      throw new Error(tx('这份 PDF 有密码。请先打开它并输入密码，再导出。'));
    });
  }
}

/** A colour of the style sheets as a light window shows it. */
function inTheLight(css: string): string {
  // Styles resolve only for an element in the document, and the computed style is live, so the
  // colour is read before the probe is removed.
  const probe = document.body.appendChild(document.createElement('i'));
  Object.assign(probe.style, { colorScheme: 'only light', color: css });
  const { color } = getComputedStyle(probe);
  probe.remove();
  return color;
}

/** The cards with their places in the file as it is now. */
async function placeCards(bytes: Uint8Array, cards: AnchoredCard[], password = ''): Promise<AnchoredCard[]> {
  // Offers the known password once; null after a wrong one ends the asking.
  const opened = await openPdf(bytes, { password: async (wrong) => (wrong ? null : password) });
  try {
    const placed: AnchoredCard[] = [];
    for (const card of cards) {
      const anchor = card.anchor.type === 'pdf' ? await currentAnchor(opened, card.anchor, card.excerpt) : card.anchor;
      // A card whose passage is not found stays in the list, marked, so that the highlights and
      // numbers can skip it.
      placed.push(anchor ? { ...card, anchor } : { ...card, isGone: true });
    }
    return placed;
  } finally {
    await closePdf(opened);
  }
}

function drawHighlights(page: PDFPage, layout: PageLayout, highlights: readonly CardHighlight[]): void {
  const { width, height } = layout;
  // A cut page has several slices, and the highlights are drawn in each of them with that slice's
  // shift. Without highlights no slice is visited.
  for (const slice of highlights.length > 0 ? slicesOf(layout) : [])
    within(page, layout, slice, () => {
      // Rects run from the page's top left: [0.1, 0.2, 0.5, 0.02] on a page of 600 by 800 becomes
      // M60 160h300v16h-300Z.
      for (const { color: name, isArea, rects } of highlights) {
        const color = pdfColor(inTheLight(cardColor(name).swatch));
        // One path, so that it gets no darker where its lines overlap.
        const path = rects.map(
          ([x, y, w, h]) => `M${x * width} ${y * height}h${w * width}v${h * height}h${-w * width}Z`,
        );
        const paint = isArea ? { opacity: AREA_TINT, borderColor: color, borderWidth: 1 } : { opacity: TINT };
        // PDF heights count upwards, so a slice pushed down by 40 is drawn at y -40.
        page.drawSvgPath(path.join(''), { x: 0, y: -slice.shift, color, blendMode: BlendMode.Multiply, ...paint });
      }
    });
}

/** Each note's number stands in the margin, on the side of its passage. */
async function drawNumbers(page: PDFPage, number: number, layout: PageLayout, marked: Marked[]): Promise<void> {
  // The lowest baseline used so far on each side; -Infinity lets the first number stand beside its
  // passage.
  const taken = { left: -Infinity, right: -Infinity };
  for (const { anchor, number: note, isGone } of marked) {
    const rect = anchor.type === 'pdf' && !isGone && anchor.page === number && anchor.rects?.[0];
    if (!rect || note === undefined) continue;
    const font = await page.doc.embedFont(StandardFonts.HelveticaBold);
    const place = rect[1] * layout.height;
    // `top - shift` is where a slice began on the uncut page. With top 500 and shift 100 it began
    // at 400, so a passage at 450 gets its number near 550. A passage beyond the end of its slice
    // gets it at that end.
    const slice = slicesOf(layout).findLast(({ top, shift }) => top - shift <= place);
    const side = rect[0] < 0.5 ? 'left' : 'right';
    const top = slice ? Math.min(place + slice.shift, slice.top + slice.height) : 0;
    // Two notes at height 100 on one side get the baselines 108 and 116, so they never overlap.
    // This relies on `marked` being in reading order.
    taken[side] = Math.max(top, taken[side]) + NUMBER.size + 1;
    const text = `[${note}]`;
    const x = side === 'left' ? 8 : layout.width - 8 - font.widthOfTextAtSize(text, NUMBER.size);
    within(page, layout, { top: 0, height: layout.total }, () =>
      page.drawText(text, { x, y: -taken[side], font, size: NUMBER.size, color: pdfColor(NUMBER.color) }),
    );
  }
}

type BandPiece = Extract<PagePiece, { kind: 'band' }>;

/**
 * Used for measuring and for drawing alike, so that the height found in `withRoomForText` suits
 * what is printed.
 */
async function typeBand(set: string, block: HTMLElement, { text = '', fs }: BandPiece): Promise<void> {
  block.style.cssText += `;background:#fafafa;font-size:${TEXT_SIZE * gapFactor(fs)}px`;
  block.innerHTML = `<div class="md-card" style="padding:0.7em 7%;font-size:inherit;line-height:1.6">${cardMdToHtml(text)}</div>`;
  await Promise.all([finishMarkdown(block), resolveImages(set, block)]);
}

/** On the screen a band that is too low for its words scrolls; on paper it grows. `aspect` is that of its page. */
async function withRoomForText(set: string, piece: PagePiece, aspect: number): Promise<PagePiece> {
  if (piece.kind !== 'band' || piece.bandKind !== 'text') return piece;
  return withStage(async (stage) => {
    const block = stage.appendChild(paperSheet({ width: PAGE_BASE, height: 0 }, {}, ''));
    await typeBand(set, block, piece);
    // Pictures need their size before the height is read; one that fails to decode does not stop
    // the export.
    await Promise.allSettled([...block.querySelectorAll('img')].map((image) => image.decode()));
    // The height as a share of the page's, because `aspect` is height over width and the sheet is
    // PAGE_BASE wide.
    const needed = () => block.scrollHeight / (PAGE_BASE * aspect);
    // Laying it out asks for its fonts.
    if (needed() > 0) await document.fonts.ready;
    // Measured again, since the fonts may have changed the line breaks. A band grows but never
    // shrinks.
    return { ...piece, h: Math.max(piece.h, needed()) };
  });
}

/** What only a browser can lay out, on clear paper: text boxes, bands and the lines of folds. */
async function overlayOf(set: string, layout: PageLayout, texts: InkText[]): Promise<HTMLElement> {
  // From the page's points to the sheet's pixels; every top and height below goes through it.
  const scale = PAGE_BASE / layout.width;
  const sheet = paperSheet({ width: PAGE_BASE, height: Math.ceil(layout.total * scale) }, {}, '');
  for (const { piece, top, height } of layout.pieces) {
    const block = sheet.appendChild(
      paperSheet({ width: PAGE_BASE, height: height * scale }, { position: 'absolute', top: `${top * scale}px` }, ''),
    );
    if (piece.kind === 'content') {
      // The top of the piece in page widths, not heights: y0 0.5 on a page of 600 by 900 gives
      // 0.75.
      const offset = (piece.y0 * layout.height) / layout.width;
      block.innerHTML = await inkTextHtml(set, texts, PAGE_BASE, PAGE_BASE, [0, offset]);
    } else if (piece.kind === 'fold')
      block.innerHTML = `<hr style="margin:${(height * scale) / 2}px 0 0;border:0;border-top:1px dashed #999">`;
    else if (piece.kind === 'band' && piece.bandKind === 'text') await typeBand(set, block, piece);
    else if (piece.kind === 'band')
      Object.assign(block.style, paperStyle({ ...piece, paper: paperColor(piece.paper) }, PAGE_BASE));
  }
  return sheet;
}

async function drawOverlay(page: PDFPage, layout: PageLayout, sheet: HTMLElement, job: ExportJob): Promise<void> {
  // Read back from the inline style, so the sheet must carry its height there in pixels.
  const size = { width: PAGE_BASE, height: Number.parseFloat(sheet.style.height) };
  const [printed] = await page.doc.embedPdf(
    await pageToPdf(sheet, { title: '', size, rules: 'html,body{background:none}' }, job),
  );
  // A CSS pixel is 0.75 points, so the printed sheet is PAGE_BASE * 0.75 points wide and is
  // stretched to the page's width.
  const scale = layout.width / (PAGE_BASE * 0.75);
  // drawPage places the lower left corner, hence the negative full height to bring the top edge to
  // the origin.
  within(page, layout, { top: 0, height: layout.total }, () =>
    page.drawPage(printed!, { x: 0, y: -printed!.height * scale, xScale: scale, yScale: scale }),
  );
}

/** Hands a PDF over as it is read: with highlights, handwriting, folds and bands, and the cards' notes behind it. */
export function exportAnnotatedPdf(set: string, source: SourceEntry): Promise<void> {
  const { name, path } = source;
  return runExport(annotatedName(source), async (job) => {
    const { vault, showToast } = useAppStore.getState();
    const bytes = await vault?.readSource(set, path);
    if (!vault || !bytes) {
      showToast(tx('找不到原文文件'));
      return null;
    }
    const annotations = parseAnnotations(await readInkText(set, annotationPath(path)));
    const password = sourcePasswords.find(set, path);
    const pdf = await openForWriting(bytes, password);
    const cards = await anchoredCards(set, path);
    // Without cards the file need not be opened a second time just to find places.
    const marked = inReadingOrder(cards.length > 0 ? await placeCards(bytes, cards, password) : []);
    const highlights = highlightsOf(
      marked.filter(({ isGone }) => !isGone).map(({ card, color, anchor }) => ({ card: cardKey(card), color, anchor })),
    );
    const pages = pdf.getPages();
    for (const [index, page] of pages.entries()) {
      await job.progress(index, pages.length);
      const number = index + 1;
      const on = <T extends { page?: number }>(list: T[] = []) => list.filter((one) => one.page === number);
      // Laid out without pieces just for the page's size: the bands need its aspect to find their
      // heights, and only then can the real layout be made.
      const { width, height } = layOut(page, []);
      const pieces = pagePieces(number, annotations).map((piece) => withRoomForText(set, piece, height / width));
      const layout = layOut(page, await Promise.all(pieces));
      const isCut = layout.pieces.some(({ piece }) => piece.kind !== 'content');
      const texts = on(annotations.texts);
      // Cutting comes before all drawing, so that highlights, ink and numbers land on the new
      // layout and are not cut themselves.
      if (isCut) await cutPage(page, layout);
      drawHighlights(page, layout, highlights.get(number) ?? []);
      // Each overlay is a print of its own, so pages without cuts or text boxes go without.
      if (isCut || texts.length > 0) await drawOverlay(page, layout, await overlayOf(set, layout, texts), job);
      drawInkOnPdf(page, on(annotations.ink), layout);
      await drawNumbers(page, number, layout, marked);
    }
    const notes = await noteList(set, marked);
    if (notes) {
      const printed = await PDFDocument.load(await pageToPdf(notes, { title: stemOf(name), rules: NOTE_RULES }, job));
      // pdf-lib adds pages only to the document that owns them, so the printed ones are copied
      // over first.
      for (const page of await pdf.copyPages(printed, printed.getPageIndices())) pdf.addPage(page);
    }
    // Embedded fonts and pages become objects of the document only on a flush, so it must come
    // before `dropUnused` goes to work.
    await pdf.flush();
    dropUnused(pdf);
    // Form fields keep the look they have in the file instead of being drawn anew.
    return pdf.save({ updateFieldAppearances: false });
  });
}
