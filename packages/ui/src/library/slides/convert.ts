import './slides.css';
import { tx } from '@lumivane/core/i18n';
import { extOf } from '@lumivane/core/library';
import { escapeHtml, loadedTypesetter, loadTypesetter } from '../../kit/typeset/index.ts';
import { type DocPart, docFromParts, hiddenMark, type SourceDoc } from '../documents/index.ts';
import { isCompoundFile, isZip, openPackage } from '../office-files/index.ts';
import { type Deck, openDeck, type Slide } from './deck/deck.ts';
import { cssString } from './layout/context.ts';
import { slideLayout } from './layout/layout-view.ts';
import { slideArticle, slideTitle } from './text/text-view.ts';
import { type Entries, entriesOf } from './xml/parts.ts';
import { flagOf } from './xml/xml.ts';

/** A slide that is read when it is first needed. One that can't be read says so, and leaves the others readable. */
function slidePart(deck: Deck, index: number, render: (deck: Deck, slide: Slide, caption: string) => string): DocPart {
  const label = tx('第 {v0} 页', { v0: index + 1 });
  let title: string | undefined;
  const read = (use: (slide: Slide) => string): string | undefined => {
    try {
      const slide = deck.slide(index);
      title ??= slide ? slideTitle(slide) : '';
      return slide && use(slide);
    } catch {
      return undefined;
    }
  };
  return {
    get title() {
      const named = title ?? read(slideTitle);
      return named ? `${label} · ${named}` : label;
    },
    get html() {
      // The label is drawn by the style sheet, so that a card's place is the same in every language.
      const caption = `<div class="pptx-label" style="--label:${cssString(label)}"></div>`;
      const html = read((slide) => {
        const isHidden = flagOf(slide.root, 'show') === false;
        return render(deck, slide, isHidden ? hiddenMark(tx('隐藏的幻灯片')) + caption : caption);
      });
      return html ?? `${caption}<p class="pptx-damaged">${escapeHtml(tx('这一页已损坏，读不出来'))}</p>`;
    },
  };
}

/** Loads the typesetter if a slide has a formula. Places are counted in the finished text, so it has to be there first. */
async function readyFormulas(slides: string[], entries: Entries): Promise<void> {
  if (!loadedTypesetter() && slides.some((path) => entries.text(path)?.includes('oMath'))) await loadTypesetter();
}

/** A deck as an article, or with the view "layout" as its slides. An old deck has only its texts. */
export async function convert(bytes: Uint8Array, name: string, view?: string): Promise<SourceDoc> {
  if (isCompoundFile(bytes) || (extOf(name) === 'ppt' && !isZip(bytes)))
    return (await import('../office/index.ts')).legacySlidesToDoc(bytes, name);
  if (bytes.length > 0 && !isZip(bytes)) throw new Error(tx('不是有效的 PowerPoint（.pptx）文件'));
  const entries = entriesOf(openPackage(bytes));
  const deck = openDeck(entries);
  await readyFormulas(deck.slides.slice(0, 1), entries);
  const parts = deck.slides.map((_, index) => slidePart(deck, index, view === 'layout' ? slideLayout : slideArticle));
  const doc = docFromParts(parts, deck.pictures.urls, true);
  return { ...doc, readyRest: () => readyFormulas(deck.slides, entries) };
}
