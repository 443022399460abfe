import { withWholeFormulas, writeFormulas } from './formulas.ts';
import { joinSoftLines } from './soft-lines.ts';

const CODE = 'pre[data-lang]';
const BLOCKS = 'p, div, li, h1, h2, h3, h4, h5, h6, blockquote, tr, section';

const elementOf = (node: Node): Element | null => (node instanceof Element ? node : node.parentElement);
const withoutEnd = (text: string): string => text.replace(/\n+$/, '');
const fenced = (language: string | undefined, code: string): string => `\`\`\`${language ?? ''}\n${code}\n\`\`\``;

function contentsOf(range: Range): HTMLElement {
  const root = document.createElement('div');
  root.append(range.cloneContents());
  for (const extra of root.querySelectorAll('.code-gutter, .nb-prompt')) extra.remove();
  return root;
}

/** What stands before the selection on its first line. */
function lineBefore(block: Element, range: Range): string {
  const before = document.createRange();
  before.setStart(block.querySelector('code') ?? block, 0);
  before.setEnd(range.startContainer, range.startOffset);
  return before.toString().split('\n').at(-1) ?? '';
}

/** Code that is selected from the first sign of an indented line loses that line's indentation everywhere. */
function codeToMarkdown(block: HTMLElement, range: Range): string {
  const code = withoutEnd(contentsOf(range).textContent);
  const before = lineBefore(block, range);
  const lines = /^[ \t]+$/.test(before) ? code.replace(new RegExp(`\\n[ \\t]{1,${before.length}}`, 'g'), '\n') : code;
  if (lines === '') return '';
  return lines.includes('\n') ? fenced(block.dataset.lang, lines) : `\`${lines}\``;
}

/** Keeps the places of code blocks while the blanks around them are evened out. */
const placeholder = /\uE000(\d+)\uE001/g;

/** The markdown of a selection in a section: formulas as TeX, code in fences. */
export function selectionToMarkdown(range: Range): string {
  const block = elementOf(range.commonAncestorContainer)?.closest<HTMLElement>(CODE);
  if (block) return codeToMarkdown(block, range);

  const root = contentsOf(withWholeFormulas(range));
  joinSoftLines(root);
  const codes: string[] = [];
  for (const code of root.querySelectorAll<HTMLElement>(CODE)) {
    const count = codes.push(fenced(code.dataset.lang, withoutEnd(code.textContent)));
    code.replaceWith(`\n\uE000${count - 1}\uE001\n`);
  }
  writeFormulas(root);
  for (const end of root.querySelectorAll('br')) end.replaceWith('\n');
  for (const element of root.querySelectorAll(BLOCKS)) element.append('\n');
  for (const cell of root.querySelectorAll('td, th')) cell.append(' ');
  return root.textContent
    .replace(/[ \t\u00a0]+/g, ' ')
    .replace(/ ?\n ?/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
    .replace(placeholder, (_, index) => codes[Number(index)] ?? '');
}
