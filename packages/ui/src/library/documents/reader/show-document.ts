import { nextTurn } from '../../../kit/platform/index.ts';
import { fillFormulas } from '../../../kit/typeset/index.ts';
import { answerClicks, drawDiagrams, dressMarkdown } from '../../../text/markdown/index.ts';
import { moveChildren } from '../sections/sanitize-section.ts';
import type { DocSection, SourceDoc } from '../sections/source-doc.ts';
import { holdWebPictures } from '../sections/web-pictures.ts';
import { isBlock, sizeWith } from '../text/blocks.ts';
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

/** Copies of some neighbours in a section, ready to be put into the page. */
function copyOf({ el }: DocSection, nodes: readonly Node[], set: string, onHeld?: () => void): HTMLElement {
  // In the section's own document at first, where nothing loads.
  const copy = el.ownerDocument.createElement('div');
  for (const node of nodes) copy.append(node.cloneNode(true));
  if (onHeld && holdWebPictures(copy)) onHeld();
  document.adoptNode(copy);
  // Before it is in the page, which would lay out the whole first.
  divideLongSection(copy, nodes.length < el.childNodes.length);
  for (const image of copy.querySelectorAll('img')) {
    image.decoding = 'async';
    image.draggable = false;
    // Whoever keeps a picture need not know who reads the text.
    image.referrerPolicy = 'no-referrer';
    if (image.dataset.rel !== undefined) findPicture(image);
  }
  nameLinks(copy);
  dressMarkdown(copy, { set, webImages: true });
  return copy;
}

/** How many sections are shown before the first frame, and behind one that is asked for, so that it can be scrolled to. */
const FIRST = 3;
const BEHIND = 6;
/** About how much of a section is put into the page together: its characters, and for each element as many as it costs. */
const PART = 100_000;
const ELEMENT = 40;
/** So many characters fill the view, and the first frame waits for no further section. */
const VIEW_FULL = 10_000;
/** Milliseconds: the wait for the first frame, and the longest stretch of adding sections. */
const PAUSE = 50;
const SLICE = 12;

export interface ShownDocument {
  /** Has a section shown with all before it, while the window goes on answering. Nothing to wait for when it is. */
  reach(section: number): Promise<void> | undefined;
  /** Has all shown now. */
  showAll(): void;
  /** Whether all of a section is in the page. */
  isWhole(section: number): boolean;
  /** Until then the text of some sections may still change. */
  ready: Promise<void>;
  letGo(): void;
}

/**
 * Puts a copy of the document's sections into an element, and brings them to life: the first ones at once, the others
 * while the window goes on answering. With `onHeld` nothing loads from the network, and it hears when something would.
 */
export function showDocument(
  root: HTMLElement,
  { sections, readyRest }: SourceDoc,
  set: string,
  onHeld?: () => void,
): ShownDocument {
  root.replaceChildren();
  let isGone = false;
  const connections: (() => void)[] = [];
  /** What of the last section in the page comes next. */
  let next: Node | null = null;
  const isShownUpTo = (count: number) => !next && root.childElementCount >= Math.min(count, sections.length);
  const showNext = () => {
    if (!next) {
      const { el } = sections[root.childElementCount]!;
      connections.push(answerClicks(root.appendChild(document.importNode(el, false)), { set }));
      next = el.firstChild;
    }
    const nodes: Node[] = [];
    // What is in a line with its neighbours can't be parted from them.
    for (let length = 0; next && (length < PART || !isBlock(next)); next = next.nextSibling) {
      nodes.push(next);
      length += sizeWith(ELEMENT, next);
    }
    const place = root.lastElementChild!;
    const copy = copyOf(sections[root.childElementCount - 1]!, nodes, set, onHeld);
    const hasDiagrams = copy.querySelector('.md-mmd') !== null;
    moveChildren(copy, place);
    if (hasDiagrams) drawDiagrams(place);
  };
  /** Tells whether that was enough. */
  const showSlice = (count: number): boolean => {
    const end = performance.now() + SLICE;
    while (!isShownUpTo(count) && performance.now() < end) showNext();
    return isShownUpTo(count);
  };
  const showUpTo = async (count: number) => {
    do await nextTurn();
    while (!isGone && !showSlice(count));
  };
  const showMore = () => {
    if (!showSlice(sections.length)) timer = setTimeout(showMore);
  };
  /** Sections that somebody asked for before the typesetter was there keep their finished text from now on. */
  const fillEarly = () => Promise.all(sections.slice(0, root.childElementCount).map(({ el }) => fillFormulas(el)));
  const ready = Promise.withResolvers<void>();
  if (!readyRest) ready.resolve();
  const showRest = async () => {
    // What is missing after a failure fills itself in later.
    await readyRest?.()
      .then(fillEarly)
      .catch(() => {});
    ready.resolve();
    if (!isGone) showMore();
  };
  const first = readyRest ? 1 : FIRST;
  while (!isShownUpTo(first) && root.textContent.length < VIEW_FULL) showNext();
  let timer = setTimeout(showRest, PAUSE);
  return {
    reach(section) {
      const count = section + 1 + BEHIND;
      return isGone || showSlice(count) ? undefined : showUpTo(count);
    },
    showAll() {
      while (!isShownUpTo(sections.length)) showNext();
    },
    isWhole: (section) => section < root.childElementCount - (next ? 1 : 0),
    ready: ready.promise,
    letGo() {
      isGone = true;
      ready.resolve();
      clearTimeout(timer);
      for (const disconnect of connections) disconnect();
    },
  };
}
