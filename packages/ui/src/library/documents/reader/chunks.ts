import { isBlock, isWide, sizeWith } from '../text/blocks.ts';
import { divideTables } from './tables.ts';

/** Shorter sections are laid out whole. */
const LONG = 60_000;
/** About how much is laid out together, which is some views high: characters, and for each element as many more. */
const CHUNK = 6_000;
const ELEMENT = 5;

const FRAMES = /^(?:article|div|main|section)$/;

/** Whether a node is a large table or holds one, which has pieces of its own. */
const isDivided = (node: Node): boolean =>
  node instanceof Element && (node.matches('.doc-table') || node.querySelector('.doc-table') !== null);

/** The element whose children are the paragraphs: pages often wrap them in several frames. */
function frameOf(section: Element): Element {
  const most = 0.8 * section.textContent.length;
  let frame = section;
  for (;;) {
    const inner = [...frame.children].find(
      (child) => FRAMES.test(child.localName) && !child.matches('.doc-table') && child.textContent.length > most,
    );
    if (!inner) return frame;
    frame = inner;
  }
}

/** About how high a paragraph will be, in lines. */
const linesOf = (text: string): number => Math.ceil(text.length / (isWide(text.slice(0, 40)) ? 36 : 76));

function makeChunk(nodes: ChildNode[]): void {
  const chunk = document.createElement('div');
  chunk.className = 'doc-chunk md';
  const lines = nodes.reduce((sum, { textContent }) => sum + linesOf(textContent ?? ''), 0);
  const gaps = nodes.filter((node) => node instanceof Element).length;
  chunk.style.containIntrinsicBlockSize = `auto calc(${lines}lh + ${(0.85 * gaps).toFixed(1)}em)`;
  nodes[0]?.before(chunk);
  for (const node of nodes) chunk.append(node);
}

/** Divides a long text, or a part of one, into pieces that the browser lays out only when they come near the view. */
export function divideLongSection(section: Element, isPart = false): void {
  divideTables(section);
  if (!isPart && section.textContent.length < LONG) return;
  const pieces: ChildNode[][] = [];
  let length = CHUNK;
  for (const node of frameOf(section).childNodes) {
    if (isDivided(node)) {
      length = CHUNK;
      pieces.push([]);
      continue;
    }
    const isHeading = node instanceof Element && /^h\d$/.test(node.localName);
    // What is in a line with its neighbours can't be parted from them.
    if (isBlock(node) && length >= (isHeading ? CHUNK / 2 : CHUNK)) {
      pieces.push([]);
      length = 0;
    }
    pieces.at(-1)?.push(node);
    length += sizeWith(ELEMENT, node);
  }
  for (const nodes of pieces) if (nodes.length > 0) makeChunk(nodes);
}

/** Has a place of a long text laid out with what is around it, so that its height is the true one. */
export function layOutAround(node: Node): void {
  const piece = (node instanceof Element ? node : node.parentElement)?.closest<HTMLElement>('.doc-chunk');
  for (const near of [piece?.previousElementSibling, piece, piece?.nextElementSibling])
    if (near instanceof HTMLElement) {
      near.style.contentVisibility = 'visible';
      near.classList.add('near');
    }
}
