import { dressMarkdown, type MarkdownPlace } from '../connect.ts';
import { drawDiagrams } from '../diagrams/index.ts';
import type { StreamedBlock } from './stream-markdown.ts';

interface WrittenBlock {
  block: StreamedBlock;
  nodes: ChildNode[];
}

/** Code that is still being written is coloured anew with each update, so only while it is short. */
const longestOpenCode = 4000;

/** What holds the items of a list, or the rows of a table with its frame. */
const holderOfItems = (element: Element | null | undefined): Element | null | undefined =>
  element?.matches('ul, ol') ? element : element?.querySelector('tbody');

/**
 * Shows a growing text in an element: each call puts in what has changed since the one before, so what stays keeps its
 * place, its selection and its loaded pictures. It gives the elements that it put in.
 */
export function blockWriter(root: Element, place: MarkdownPlace): (blocks: readonly StreamedBlock[]) => Element[] {
  let written: WrittenBlock[] = [];

  const write = (block: StreamedBlock, next: ChildNode | null): WrittenBlock => {
    const made = document.createElement('template');
    made.innerHTML = block.html;
    dressMarkdown(made.content, place, block.open ? longestOpenCode : undefined);
    const before = next ? (next as Element).previousElementSibling : root.lastElementChild;
    const holder = block.goesOn ? holderOfItems(before) : null;
    const nodes = [...((holder && holderOfItems(made.content.firstElementChild)) ?? made.content).childNodes];
    if (holder) holder.append(...nodes);
    else for (const node of nodes) root.insertBefore(node, next);
    return { block, nodes };
  };

  return (blocks) => {
    const same = (at: number): boolean => written.at(at)?.block === blocks.at(at);
    const shorter = Math.min(written.length, blocks.length);
    let start = 0;
    while (start < shorter && same(start)) start++;
    let end = 0;
    while (end < shorter - start && same(-1 - end) && !blocks.at(-1 - end)?.goesOn) end++;
    const following = written.slice(written.length - end);
    const next = following.flatMap(({ nodes }) => nodes)[0] ?? null;
    for (const { nodes } of written.slice(start, written.length - end)) for (const node of nodes) node.remove();
    const changed = blocks.slice(start, blocks.length - end).map((block) => write(block, next));
    written = [...written.slice(0, start), ...changed, ...following];
    if (changed.some(({ block }) => block.html.includes('mmd-busy'))) drawDiagrams(root);
    return changed.flatMap(({ nodes }) => nodes).filter((node) => node instanceof Element);
  };
}
