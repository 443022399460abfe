import { isText } from '../../../frame/app/index.ts';

interface SelectableText {
  /** The scroll view, which has the focus while it is read by keys. */
  view: HTMLElement;
  /** What the texts stand in, as a selector. */
  texts: string;
  /** Offers what is selected. */
  offer: (selection: Selection) => void;
  /** Takes the offer back while the selection changes. */
  withdraw: () => void;
}

type Box = Pick<DOMRect, 'top' | 'bottom' | 'left' | 'right'>;

/** The first word that shows whole. What lies out of sight is passed over without a look at its lines. */
function firstWord({ view, texts }: SelectableText): Range | null {
  const frame = view.getBoundingClientRect();
  const isAway = ({ top, bottom, left, right }: Box) =>
    bottom <= frame.top || top >= frame.bottom || right <= frame.left || left >= frame.right;
  const walker = document.createTreeWalker(view, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT, (node) => {
    if (!(node instanceof Element)) return NodeFilter.FILTER_ACCEPT;
    const box = node.getBoundingClientRect();
    return box.width > 0 && box.height > 0 && isAway(box) ? NodeFilter.FILTER_REJECT : NodeFilter.FILTER_SKIP;
  });
  const words = new Intl.Segmenter(undefined, { granularity: 'word' });
  const range = document.createRange();
  for (let node = walker.nextNode() as Text | null; node; node = walker.nextNode() as Text | null) {
    if (!node.parentElement?.closest(texts)) continue;
    for (const { segment, index, isWordLike } of words.segment(node.data)) {
      if (!isWordLike) continue;
      range.setStart(node, index);
      range.setEnd(node, index + segment.length);
      const { top, bottom, left, right, height } = range.getBoundingClientRect();
      if (height > 0 && top >= frame.top && bottom <= frame.bottom && !isAway({ top, bottom, left, right }))
        return range;
    }
  }
  return null;
}

const select = (selection: Selection, { startContainer, startOffset, endContainer, endOffset }: Range) =>
  selection.setBaseAndExtent(startContainer, startOffset, endContainer, endOffset);

/**
 * Lets a passage be selected without a mouse: Shift and an arrow begin with the first word in sight, and the browser goes on
 * from there. What is selected is offered when Shift is released. Gives the function that ends this.
 */
export function followSelectionKeys(text: SelectableText): () => void {
  const { view, texts, offer, withdraw } = text;
  const listening = new AbortController();
  const options = { signal: listening.signal };
  const selected = (selection: Selection): boolean => {
    const { anchorNode: node, isCollapsed } = selection;
    const element = node instanceof Element ? node : node?.parentElement;
    return !isCollapsed && view.contains(node) && element?.closest(texts) != null;
  };
  const pressed = (event: KeyboardEvent) => {
    const selection = getSelection();
    if (!event.shiftKey || !event.key.startsWith('Arrow') || event.defaultPrevented) return;
    if (!selection || isText(event.target)) return;
    withdraw();
    if (selected(selection)) return;
    const word = firstWord(text);
    if (!word) return;
    event.preventDefault();
    select(selection, word);
  };
  const released = (event: KeyboardEvent) => {
    const selection = getSelection();
    if (event.key === 'Shift' && selection && !isText(event.target) && selected(selection)) offer(selection);
  };
  view.addEventListener('keydown', pressed, options);
  view.addEventListener('keyup', released, options);
  return () => listening.abort();
}

/** How long a view has to stand still until what is selected in it is offered, in milliseconds. */
const STILL = 100;

/** Selects a passage that the view is being scrolled to, hands the keys to the text, and offers it on arrival. */
export function selectShown(view: HTMLElement, range: Range, offer: (selection: Selection) => void): void {
  const selection = getSelection();
  if (!selection) return;
  view.focus({ preventScroll: true });
  select(selection, range);
  const chosen = String(selection);
  let last = Number.NaN;
  const look = () => {
    if (!view.isConnected || selection.isCollapsed || String(selection) !== chosen) return;
    if (view.scrollTop === last) {
      offer(selection);
      return;
    }
    last = view.scrollTop;
    setTimeout(look, STILL);
  };
  look();
}
