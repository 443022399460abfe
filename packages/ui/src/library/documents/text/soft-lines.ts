import { isBlock } from './blocks.ts';

const cjk = '[\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}\\u3000-\\u303f\\uff00-\\uffef]';
const BETWEEN_CJK = new RegExp(`(?<=${cjk})\\s*\\n\\s*(?=${cjk})`, 'gu');

const isInline = (node: Node | null): boolean => node !== null && !isBlock(node);

/** Joins lines that only the file breaks: the page shows their ends as blanks, and cards would keep them. */
export function joinSoftLines(root: Element): void {
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  for (let node = walker.nextNode() as Text | null; node; node = walker.nextNode() as Text | null) {
    if (!node.data.includes('\n') || node.parentElement?.closest('pre')) continue;
    const { previousSibling, nextSibling } = node;
    let text = node.data.replace(BETWEEN_CJK, '').replace(/(?<=\S)\s*\n\s*(?=\S)/g, ' ');
    if (previousSibling instanceof HTMLBRElement) text = text.replace(/^\s+/, '');
    else if (isInline(previousSibling)) text = text.replace(/^\s+/, ' ');
    if (isInline(nextSibling)) text = text.replace(/\s+$/, ' ');
    node.data = text;
  }
}
