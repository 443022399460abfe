/*
 * Turns the page into one string and maps between offsets in it and places in the document.
 * `readPage` takes a snapshot that keeps each text node with the offset where it starts;
 * `offsetOf` leads from a place to an offset, and `find` from a stored passage back to a range.
 * `selectedPieces` works without that snapshot and reads a selection as it is displayed, with
 * formulas and code blocks as pieces of their own.
 */
import type { PagePassage, SelectedPiece } from '@lumivane/core/channels';
import { cleanQuote, matchQuote, normalise, SHORTEST_QUOTE } from '../../library/quotes/index.ts';

const UNREAD = 'script, style, noscript, template, textarea, select';
const FORMULAS = '.katex-display, .katex, .mwe-math-element, mjx-container, math';
/** In a longer text, looking for a changed passage would stall the page. */
const LONGEST_FUZZY = 300_000;

export type PageText = ReturnType<typeof readPage>;

/** The page's text as it is now, with the way between offsets and places in it. */
export function readPage() {
  const pieces: { node: Text; start: number }[] = [];
  let text = '';
  // Elements are visited only so that unread ones can be rejected, which drops their whole subtree
  // from the text and its offsets.
  const walker = document.createTreeWalker(
    document.body ?? document,
    NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT,
    (node) => (node instanceof Element && node.matches(UNREAD) ? NodeFilter.FILTER_REJECT : NodeFilter.FILTER_ACCEPT),
  );
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    if (!(node instanceof Text)) continue;
    pieces.push({ node, start: text.length });
    text += node.data;
  }
  let normalised: ReturnType<typeof normalise> | undefined;

  // Searches the pieces by halves, which works because they are in document order. A text node
  // that is itself the container gives start + offset; any other place gives the start of the
  // first piece after it, or the text's length if none follows.
  function offsetOf(container: Node, offset: number): number {
    const place = new Range();
    place.setStart(container, offset);
    let [low, high] = [0, pieces.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      const { node, start } = pieces[middle]!;
      if (node === container) return start + offset;
      if (place.comparePoint(node, 0) < 0) low = middle + 1;
      else high = middle;
    }
    return pieces[low]?.start ?? text.length;
  }

  // A passage that ends on a border between nodes stays in the earlier one: with pieces at 0 and
  // 5, an end of 5 falls in the first node at offset 5. The minimum guards against nodes that have
  // shrunk since the snapshot.
  function range(start: number, end: number): Range | null {
    const first = pieces.findLast((piece) => piece.start <= start);
    const last = pieces.findLast((piece) => piece.start < end);
    if (!first || !last) return null;
    const found = new Range();
    found.setStart(first.node, Math.min(first.node.length, start - first.start));
    found.setEnd(last.node, Math.min(last.node.length, end - last.start));
    return found;
  }

  /** Of equal passages, the visible one nearest to where it stood. `fuzzy` also finds one that was reworded a little. */
  function find({ start, end, quote = '' }: PagePassage, fuzzy: boolean): Range | null {
    if (!quote) return null;
    const places: number[] = [];
    for (let at = text.indexOf(quote); at >= 0; at = text.indexOf(quote, at + 1)) places.push(at);
    // The quote may be shorter than the passage it stands for, so the larger of the two lengths
    // counts. Layout is checked for the five nearest places at most.
    const nearest = places
      .sort((one, other) => Math.abs(one - start) - Math.abs(other - start))
      .slice(0, 5)
      .map((at) => range(at, at + Math.max(quote.length, end - start)));
    if (nearest.length > 0) return nearest.find((each) => each?.getClientRects().length) ?? nearest[0]!;

    const wanted = normalise(cleanQuote(quote)).norm;
    normalised ??= normalise(text);
    const { norm, at } = normalised;
    const isWorthIt = (fuzzy && norm.length <= LONGEST_FUZZY) || norm.includes(wanted);
    const match = wanted.length >= SHORTEST_QUOTE && isWorthIt && matchQuote(norm, wanted);
    // `at` leads from the normalised text back to the plain one. One past the last matched
    // character ends the quote, and whatever the passage had beyond its quote is added.
    return match ? range(at[match.start]!, at[match.end - 1]! + 1 + Math.max(0, end - start - quote.length)) : null;
  }

  return { text, offsetOf, find };
}

function formulaOf(element: Element): SelectedPiece {
  const math = element.closest('math') ?? element.querySelector('math');
  const tex =
    math?.querySelector('annotation[encoding="application/x-tex"]')?.textContent ?? math?.getAttribute('alttext');
  const display = element.matches('.katex-display') || math?.getAttribute('display') === 'block';
  return tex ? { tex, display } : (math ?? element).textContent;
}

/** What a person sees of a selection; formulas count as a whole. */
export function selectedPieces(range: Range): SelectedPiece[] {
  const pieces: SelectedPiece[] = [];
  const selected = (node: Text) =>
    node.data.slice(
      node === range.startContainer ? range.startOffset : 0,
      node === range.endContainer ? range.endOffset : undefined,
    );

  function read(node: Node, code?: { code: string }): void {
    if (!range.intersectsNode(node)) return;
    const add = (text: string) => {
      if (code) code.code += text;
      else pieces.push(text);
    };
    if (node instanceof Text) add(code ? selected(node) : selected(node).replace(/\s+/g, ' '));
    if (!(node instanceof Element) || node.matches(UNREAD)) return;
    const { display, visibility } = getComputedStyle(node);
    if (display === 'none' || visibility !== 'visible') return;
    if (node.matches(FORMULAS)) return void pieces.push(formulaOf(node));
    // The object is pushed before the children are read, so the code block keeps its place among
    // the pieces while their text is appended to it.
    const ownCode = !code && node.localName === 'pre' ? { code: '' } : undefined;
    if (ownCode) pieces.push(ownCode);
    const border = /^(inline|contents|ruby)/.test(display) ? '' : display === 'table-cell' ? ' ' : '\n';
    if (!code) add(border);
    for (const child of node.childNodes) read(child, code ?? ownCode);
    add(node.localName === 'br' ? '\n' : border);
  }
  if (document.body) read(document.body);
  return pieces.filter((piece) => piece !== '');
}
