import { connectMarkdown } from '../../../text/markdown/index.ts';
import type { SourceDoc } from '../document/source-doc.ts';
import { divideLongSection } from './chunks.ts';

/** Links have no address, so that no click can leave the page; the keyboard and a screen reader know them all the same. */
function nameLinks(root: Element): void {
  for (const link of root.querySelectorAll<HTMLElement>('[data-goto], [data-ext], [data-wiki]')) {
    link.setAttribute('role', 'link');
    link.tabIndex = 0;
    if (link.dataset.ext && !link.title) link.title = link.dataset.ext;
  }
}

/** Has a picture of the library looked for; until then, and where there is none, its frame says what it shows. */
function findPicture(image: HTMLImageElement): void {
  const { alt, parentElement } = image;
  image.dataset.src = image.dataset.rel;
  image.alt = '';
  parentElement?.setAttribute('data-alt', alt);
  const found = () => {
    image.alt = alt;
    parentElement?.removeAttribute('data-alt');
  };
  image.addEventListener('load', found, { once: true });
}

/**
 * Puts a copy of the document's sections into an element, and brings them to life. Gives the function that lets go of
 * them.
 */
export function showDocument(root: HTMLElement, doc: SourceDoc, set: string): () => void {
  const sections = doc.sections.map(({ el }) => document.importNode(el, true));
  // Before they are in the page, which would lay out the whole first.
  for (const section of sections) divideLongSection(section);
  root.replaceChildren(...sections);
  for (const image of root.querySelectorAll('img')) {
    image.decoding = 'async';
    image.draggable = false;
    // Whoever keeps a picture need not know who reads the text.
    image.referrerPolicy = 'no-referrer';
    if (image.dataset.rel !== undefined) findPicture(image);
  }
  nameLinks(root);
  return connectMarkdown(root, { set });
}
