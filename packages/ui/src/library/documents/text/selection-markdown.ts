import { codeSpan, escapeMarkdown, fencedCode } from '../../../text/markdown/index.ts';
import { isBlock } from './blocks.ts';
import { withWholeFormulas, writeFormulas } from './formulas.ts';
import { cellsToMarkdown } from './selected-cells.ts';
import { joinSoftLines } from './soft-lines.ts';

const BLOCKS = 'p, div, li, h1, h2, h3, h4, h5, h6, blockquote, tr, section, dt, dd, caption, figcaption';

const elementOf = (node: Node): Element | null => (node instanceof Element ? node : node.parentElement);
const withoutEnd = (text: string): string => text.replace(/\n+$/, '');

/** Saved pages also end the lines of code by elements. Changes the element. */
function codeOf(block: Element): string {
  for (const end of block.querySelectorAll('br')) end.replaceWith('\n');
  for (const line of block.querySelectorAll('div'))
    if (line.nextSibling instanceof Element && !line.textContent.endsWith('\n')) line.append('\n');
  return withoutEnd(block.textContent);
}

function contentsOf(range: Range): HTMLElement {
  const root = document.createElement('div');
  root.append(range.cloneContents());
  for (const extra of root.querySelectorAll('.code-gutter, .nb-prompt, .tex-named, rt, rp')) extra.remove();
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
  const code = codeOf(contentsOf(range));
  const before = lineBefore(block, range);
  const lines = /^[ \t]+$/.test(before) ? code.replace(new RegExp(`\\n[ \\t]{1,${before.length}}`, 'g'), '\n') : code;
  if (lines === '') return '';
  return lines.includes('\n') ? fencedCode(lines, block.dataset.lang) : codeSpan(lines);
}

const evenBlanks = (text: string): string =>
  text
    .replace(/[ \t\u00a0]+/g, ' ')
    .replace(/ ?\n ?/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();

/** Keeps the places of code and formulas while the text around them is evened out and escaped. */
const placeholder = /\uE000(\d+)\uE001(?=(\d?))/g;

/** Puts blocks on lines of their own, also where a text runs right up to one, as in a list within a list's item. */
function separateBlocks(root: Element): void {
  for (const element of root.querySelectorAll('*')) {
    const { previousSibling: before } = element;
    if (before && isBlock(element) && !isBlock(before) && /\S[^\S\n]*$/.test(before.textContent ?? ''))
      element.before('\n');
  }
  for (const element of root.querySelectorAll(BLOCKS)) element.append('\n');
}

/** The markdown that shows a selection in a section as it is: formulas as TeX, code in fences, other signs escaped. */
export function selectionToMarkdown(range: Range): string {
  const block = elementOf(range.commonAncestorContainer)?.closest('pre');
  if (block) return codeToMarkdown(block, range);
  const table = cellsToMarkdown(range);
  if (table !== null) return table;

  const root = contentsOf(withWholeFormulas(range));
  joinSoftLines(root);
  const kept: string[] = [];
  const keep = (markdown: string): string => `\uE000${kept.push(markdown) - 1}\uE001`;
  for (const code of root.querySelectorAll('pre'))
    code.replaceWith(`\n${keep(fencedCode(codeOf(code), code.dataset.lang))}\n`);
  writeFormulas(root, (tex, display) =>
    display ? `\n${keep(`$$${evenBlanks(tex)}$$`)}\n` : keep(`$${tex.replace(/\s+/g, ' ').trim()}$`),
  );
  for (const end of root.querySelectorAll('br')) end.replaceWith('\n');
  separateBlocks(root);
  for (const cell of root.querySelectorAll('td, th')) cell.append(' ');
  return escapeMarkdown(evenBlanks(root.textContent)).replace(placeholder, (_, index, digit) => {
    const markdown = kept[Number(index)] ?? '';
    // Before a digit, a dollar sign is read as part of a price.
    return digit ? `\\(${markdown.slice(1, -1)}\\)` : markdown;
  });
}
