import { isBlock } from './blocks.ts';

const PARAGRAPH = /^(?:p|h\d|ul|ol|dl|table|pre|blockquote|figure)$/;
const CELL = /^t[dh]$/;
/** What the reader shows beside the text. */
const BESIDE = 'rt, rp, .md-pre-head, .code-gutter, .nb-prompt, .tex-named';

/** A text as browsers copy it: empty lines between paragraphs, tabs between the cells of a row. */
export function plainTextOf(root: Element): string {
  const written: string[] = [];
  /** How many line ends go before the next words, and whether a blank would be one too many there. */
  let ends = 0;
  let isSpaced = true;
  const add = (text: string) => {
    if (!text) return;
    written.push('\n'.repeat(ends), text);
    ends = 0;
    isSpaced = /\s$/.test(text);
  };
  const endLine = (count: number, start: number) => {
    if (written.length > start) ends = Math.max(ends, count);
    isSpaced ||= count > 0;
  };
  /** `start` is how much was written before the cell that the node is in. */
  const write = (node: Node, isCode = false, start = 0) => {
    if (node.nodeType === Node.TEXT_NODE) {
      const { data } = node as Text;
      const words = isCode ? data : data.replace(/[ \t\r\n]+/g, ' ');
      add(isSpaced && !isCode ? words.trimStart() : words);
    }
    if (!(node instanceof Element) || node.matches(BESIDE)) return;
    const { localName } = node;
    const isCell = CELL.test(localName);
    const room = PARAGRAPH.test(localName) ? 2 : Number(isBlock(node) || localName === 'div');
    if (localName === 'br') add('\n');
    // An empty cell has its tab as well.
    else if (isCell && node.previousElementSibling) add('\t');
    else if (!isCell) endLine(room, start);
    const inside = isCell ? written.length : start;
    for (let child = node.firstChild; child; child = child.nextSibling)
      write(child, isCode || localName === 'pre', inside);
    if (!isCell) endLine(room, start);
    else if (written.length > inside) ends = 0;
  };
  write(root);
  return written.join('');
}
