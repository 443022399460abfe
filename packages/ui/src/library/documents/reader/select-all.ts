import { plainTextOf } from '../text/plain-text.ts';
import { selectionToMarkdown } from '../text/selection-markdown.ts';
import type { DocReading } from './reader.ts';

/** A text of fewer pieces is left to the browser. */
const MANY = 20;
const ALL = 'all-selected';

/**
 * Selects all of a long text, and tells whether it did. The browser lays out whatever is selected, half a minute long for a
 * large table, so what is away from the view is empty until something else is selected.
 */
export function selectLongText({ text, view }: DocReading): boolean {
  const [root, frame] = [text.current, view.current];
  const pieces = root ? [...root.querySelectorAll<HTMLElement>('.doc-chunk')] : [];
  if (!root || !frame || frame.dataset.layout === 'pages' || pieces.length < MANY) return false;
  const settle = (piece: Element, isNear: boolean, height: number) => {
    piece.classList.toggle('near', isNear);
    (piece as HTMLElement).style.setProperty('--height', `${height}px`);
  };
  const boxes = pieces.map((piece) => piece.getBoundingClientRect());
  const { top, bottom, height } = frame.getBoundingClientRect();
  for (const [at, piece] of pieces.entries()) {
    const box = boxes[at]!;
    settle(piece, box.bottom > top - height && box.top < bottom + height, box.height);
  }
  root.classList.add(ALL);
  const watching = new IntersectionObserver(
    (seen) => {
      for (const { target, isIntersecting, boundingClientRect } of seen)
        settle(target, isIntersecting, boundingClientRect.height);
    },
    { root: frame, rootMargin: '100%' },
  );
  for (const piece of pieces) watching.observe(piece);
  const selection = getSelection()!;
  selection.selectAllChildren(root);
  const changed = () => {
    const isSelected = selection.anchorNode === root && selection.focusNode === root && !selection.isCollapsed;
    if (root.isConnected && isSelected) return;
    document.removeEventListener('selectionchange', changed);
    watching.disconnect();
    root.classList.remove(ALL);
  };
  document.addEventListener('selectionchange', changed);
  return true;
}

/** Copies a text of which `selectLongText` has selected all. Tells whether it has. */
export function copyLongText({ text, store }: DocReading, clipboard: DataTransfer): boolean {
  const { doc } = store.getState();
  if (!doc || !text.current?.classList.contains(ALL)) return false;
  const sections = doc.sections.map(({ el }) => el);
  const hasFormulas = sections.some((section) => section.querySelector('.katex, math'));
  const toText = (section: HTMLElement) => {
    if (!hasFormulas) return plainTextOf(section);
    const range = section.ownerDocument.createRange();
    range.selectNodeContents(section);
    return selectionToMarkdown(range);
  };
  clipboard.setData('text/plain', sections.map(toText).join('\n\n'));
  if (!hasFormulas) clipboard.setData('text/html', sections.map(({ innerHTML }) => innerHTML).join('\n'));
  return true;
}
