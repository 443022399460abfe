import { lastWhere } from './last-where.ts';

/** What the page writes into a shown section: it does not count, since places are stored for the converted text. */
const ADDED = '.md-mmd summary, .md-mmd-err';

/**
 * The text of a section as it is shown, with the way between offsets and places in it. After any change but an addition at
 * the end, it has to be made anew.
 */
export class SectionText {
  length = 0;
  readonly #section: Element;
  readonly #nodes: Text[] = [];
  readonly #starts: number[] = [];
  #text = '';
  /** How many of the nodes `#text` has. */
  #read = 0;

  constructor(section: Element) {
    this.#section = section;
    this.grow();
  }

  /** Takes in what was added at the section's end. */
  grow(): void {
    const walker = document.createTreeWalker(this.#section, NodeFilter.SHOW_TEXT);
    walker.currentNode = this.#nodes.at(-1) ?? this.#section;
    let node = walker.nextNode() as Text | null;
    if (!node) return;
    const added = this.#section.querySelector(ADDED) !== null;
    for (; node; node = walker.nextNode() as Text | null) {
      if (added && node.parentElement?.closest(ADDED)) continue;
      this.#nodes.push(node);
      this.#starts.push(this.length);
      this.length += node.length;
    }
  }

  toString(): string {
    if (this.#read < this.#nodes.length) {
      const added = this.#nodes.slice(this.#read);
      this.#text += added.map(({ data }) => data).join('');
      this.#read = this.#nodes.length;
    }
    return this.#text;
  }

  /** How many characters stand before a place. */
  offsetOf(container: Node, offset: number): number {
    const before = document.createRange();
    before.setStart(this.#section, 0);
    before.setEnd(container, offset);
    const index = lastWhere(this.#nodes.length, (at) => before.comparePoint(this.#nodes[at]!, 0) <= 0);
    const node = this.#nodes[index];
    if (!node) return 0;
    if (node === container) return this.#starts[index]! + offset;
    // A place between elements lies at an end of a text, never inside one.
    return this.#starts[index]! + (before.comparePoint(node, node.length) <= 0 ? node.length : 0);
  }

  range(start: number, end = start): Range {
    const range = document.createRange();
    // Where two texts meet, a range begins in the second one and ends in the first.
    const first = lastWhere(this.#nodes.length, (at) => this.#starts[at]! <= start);
    range.setStart(...this.#point(first, start));
    if (end <= start) return range;
    const last = lastWhere(this.#nodes.length, (at) => this.#starts[at]! < end);
    range.setEnd(...this.#point(last, end));
    return range;
  }

  #point(index: number, offset: number): [node: Node, offset: number] {
    const node = this.#nodes[index];
    return node ? [node, Math.max(0, Math.min(node.length, offset - this.#starts[index]!))] : [this.#section, 0];
  }

  /** The first character of the first line that reaches below a height of the window, with that line's upper edge. */
  lineBelow(y: number): { offset: number; top: number } | null {
    const index = firstBelow(y, this.#nodes.length, (at) => boxNear(this.#nodes[at]!, y));
    const node = this.#nodes[index];
    if (!node) return null;
    const signBox = (at: number) => boxOf(node, at, at + 1);
    const sign = firstBelow(y, node.length, signBox);
    return sign < node.length ? { offset: this.#starts[index]! + sign, top: signBox(sign).top } : null;
  }
}

/** The box of a text. Far from the height it is that of the piece around it, which the browser need not lay out. */
function boxNear(node: Text, y: number): DOMRect {
  const piece = node.parentElement?.closest('.doc-chunk')?.getBoundingClientRect();
  return piece && (piece.top > y || piece.bottom < y) ? piece : boxOf(node, 0, node.length);
}

function boxOf(node: Text, from: number, to: number): DOMRect {
  const range = document.createRange();
  range.setStart(node, from);
  range.setEnd(node, to);
  return range.getBoundingClientRect();
}

/** The first of some boxes, given from above to below, that reaches below a height; those without height don't count. */
function firstBelow(y: number, count: number, boxAt: (index: number) => DOMRect): number {
  const isAbove = (index: number): boolean => {
    for (let at = index; at >= 0; at--) {
      const { height, bottom } = boxAt(at);
      if (height > 0) return bottom <= y;
    }
    return true;
  };
  let first = lastWhere(count, isAbove) + 1;
  while (first < count && boxAt(first).height === 0) first++;
  return first;
}
