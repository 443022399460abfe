/*
 * Turns TeX text into an article and keeps it up to date while someone types. Each change cancels
 * the former update and schedules a new one, which reuses the elements of unchanged blocks and
 * builds only the others. Building gives way to the browser at intervals and stops once its text
 * is outdated.
 */
import { type MouseEvent, useEffect, useRef } from 'react';
import { assetUrl } from '../../frame/app/index.ts';
import { fillFormulas, loadTypesetter } from '../../kit/typeset/index.ts';
import { colourCodeBlocks } from '../documents/index.ts';
import { showHtml } from '../source-editing/index.ts';
import { texToHtml } from './html/document.ts';
import { placePictures, type TexPlace } from './pictures.ts';

const PAUSE = 250;
/** The longest stretch of building paragraphs, in milliseconds. */
const SLICE = 15;

/** Writes texts into an element. Paragraphs that were in the text before are not made again. */
function previewWriter(root: HTMLElement, place: TexPlace): (text: string, isWanted: () => boolean) => Promise<void> {
  // The HTML that each element was built from, since formulas, colours and pictures change the
  // element afterwards. Weak keys let removed elements be freed.
  const made = new WeakMap<Element, string>();
  return async (text, isWanted) => {
    const blocks = [...texToHtml(text).blocks];
    const showPictures = async (element: Element) => {
      await placePictures(element, text, place);
      for (const image of element.querySelectorAll<HTMLImageElement>('img[data-rel]'))
        image.src = (await assetUrl(place.set, image.dataset.rel!)) ?? '';
    };
    // Grouping by HTML copes with repeated blocks: two equal paragraphs form a list of two, and
    // each use takes one out.
    const former = Map.groupBy(root.children, (element) => made.get(element));
    const kept = blocks.map((html) => former.get(html)?.shift());
    // What nobody took is gone from the text. Going from A B C to A X C removes B; the walk below
    // then passes A, inserts X before C and passes C, so kept elements never move.
    for (const element of [...former.values()].flat()) element.remove();
    let next = root.firstElementChild;
    let pauseAt = performance.now() + SLICE;
    for (const [index, html] of blocks.entries()) {
      const element = kept[index] ?? showHtml(html);
      // Formulas are filled before the element goes in, so the raw form is not seen. The wait may
      // outlast the text, hence the check after it.
      if (!kept[index]) await fillFormulas(element);
      if (!isWanted()) return;
      if (element === next) next = element.nextElementSibling;
      else root.insertBefore(element, next);
      if (kept[index]) continue;
      made.set(element, html);
      void colourCodeBlocks(element);
      void showPictures(element);
      if (performance.now() < pauseAt) continue;
      await new Promise((resume) => setTimeout(resume));
      if (!isWanted()) return;
      pauseAt = performance.now() + SLICE;
    }
  };
}

function followReference({ target, currentTarget }: MouseEvent): void {
  const place = target instanceof Element && target.closest<HTMLElement>('[data-goto]')?.dataset.goto;
  // `CSS.escape` is needed because an ID may hold characters, such as a colon, that mean something
  // in a selector.
  if (place) currentTarget.querySelector(`#${CSS.escape(place.slice(2))}`)?.scrollIntoView({ block: 'center' });
}

/** The article that a text makes, a moment after it last changed. */
export function TexPreview({ text, fontSize, place }: { text: string; fontSize: number; place: TexPlace }) {
  const section = useRef<HTMLElement>(null);
  const write = useRef<ReturnType<typeof previewWriter>>(null);
  useEffect(() => {
    let isWanted = true;
    const show = async () => {
      await loadTypesetter();
      if (!isWanted || !section.current) return;
      write.current ??= previewWriter(section.current, place);
      await write.current(text, () => isWanted);
    };
    // After a failure the former article stays.
    const timer = setTimeout(() => show().catch(console.error), write.current ? PAUSE : 0);
    // Clearing the timer stops an update that has not begun; the flag stops one that is already
    // under way.
    return () => {
      isWanted = false;
      clearTimeout(timer);
    };
  }, [text, place]);
  return (
    <div className="tex-preview">
      <div className="doc-inner" style={{ fontSize }}>
        {/* biome-ignore lint/a11y: the reader has the same links for the keyboard */}
        <section ref={section} className="doc-section md" onClick={followReference} />
      </div>
    </div>
  );
}
