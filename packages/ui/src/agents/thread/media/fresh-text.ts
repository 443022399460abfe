/** As long as the animation of `.fresh-text`. */
const FADE_MS = 240;

/** A piece of streamed text: the offset at which it begins, and when it came. */
export interface Arrival {
  at: number;
  t: number;
}

/** Wraps what arrived a moment ago so that it fades in; after a redraw the fade goes on where it was. */
export function markFreshText(nodes: Text[], arrivals: Arrival[], now: number): void {
  const fresh = arrivals.filter(({ t }) => now - t < FADE_MS);
  let start = 0;
  for (const node of nodes) {
    const from = start;
    start += node.length;
    // Blanks between rows or items, code and formulas have a structure that a wrapper would break.
    if (!node.data.trim() || !node.parentElement || node.parentElement.closest('pre, .katex')) continue;
    for (const { at, t } of fresh.toReversed()) {
      if (at - from >= node.length) continue;
      const cut = at - from + (/[\uDC00-\uDFFF]/.test(node.data[at - from] ?? '') ? -1 : 0);
      const piece = cut > 0 ? node.splitText(cut) : node;
      const mark = document.createElement('span');
      mark.className = 'fresh-text';
      mark.style.animationDelay = `${-Math.round(now - t)}ms`;
      piece.replaceWith(mark);
      mark.append(piece);
      if (piece === node) break;
    }
  }
}

function textNodesOf(element: Element): Text[] {
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  const nodes: Text[] = [];
  while (walker.nextNode()) nodes.push(walker.currentNode as Text);
  return nodes;
}

/** Fades in what a growing text gains. Call it with the elements that were just written at the end of `whole`. */
export function createFadeIn(): (written: Element[], whole: Element) => void {
  let arrivals: Arrival[] = [];
  let length: number | undefined;
  return (written, whole) => {
    const now = performance.now();
    const total = whole.textContent.trimEnd().length;
    arrivals = arrivals.filter(({ at, t }) => now - t < FADE_MS && at < total);
    if (length !== undefined && total > length) arrivals.push({ at: length, t: now });
    length = total;
    const last = written.at(-1);
    if (!last) return;
    const start = total - last.textContent.trimEnd().length;
    markFreshText(
      textNodesOf(last),
      arrivals.map(({ at, t }) => ({ at: at - start, t })),
      now,
    );
  };
}
