import { ATOMS, UNREAD } from './segments.ts';

const BLOCKS =
  'address, article, aside, blockquote, body, button, caption, dd, details, dialog, div, dl, dt, fieldset, figcaption, ' +
  'figure, footer, form, h1, h2, h3, h4, h5, h6, header, hr, label, legend, li, main, nav, ol, p, pre, section, ' +
  'summary, table, tbody, td, tfoot, th, thead, tr, ul';

/** What is never translated; text that the user is writing is among it. */
export const LEFT_ALONE = `${UNREAD}, ${ATOMS}, pre, [contenteditable]:not([contenteditable=false])`;

export function isBlock(element: Element): boolean {
  if (element.matches(BLOCKS)) return true;
  if (element.matches(`br, ${UNREAD}, ${ATOMS}`)) return false;
  return element.querySelector(BLOCKS) !== null || !/^(inline|ruby)/.test(getComputedStyle(element).display);
}

const isBlank = (node: Node): boolean => node instanceof Text && node.data.trim() === '';
const isBreak = (node?: Node): boolean => node instanceof HTMLBRElement;
const isField = (node: Node): boolean => node instanceof Element && node.matches('input, select, textarea');
const hasWords = (node: Node): boolean => node instanceof Text && /\p{L}/u.test(node.data);

/** An element's own paragraphs, each a run of nodes in line, and the children that hold further ones. */
export function runsOf(parent: Element): { runs: ChildNode[][]; inner: Element[] } {
  const runs: ChildNode[][] = [];
  const inner: Element[] = [];
  let run: ChildNode[] = [];
  function endRun(): void {
    // The translation of a label stands before its field.
    while (run.length > 0 && [isBlank, isBreak, isField].some((ends) => ends(run.at(-1)!))) run.pop();
    const elements = run.filter((node) => node instanceof Element).filter((node) => !node.matches(`br, ${LEFT_ALONE}`));
    // A link on its own takes the translation inside, where it can be clicked too.
    const standApart = elements.length === 1 || elements.every(({ localName }) => localName === 'a');
    if (standApart && !run.some(hasWords)) inner.push(...elements);
    else runs.push(run);
    run = [];
  }
  for (const node of parent.childNodes) {
    if (node instanceof Element && node.matches(UNREAD)) continue;
    if (node instanceof Element && isBlock(node)) {
      endRun();
      inner.push(node);
    } else if (isBreak(node) && isBreak(run.findLast((other) => !isBlank(other)))) endRun();
    else if (node instanceof Element || node instanceof Text) run.push(node);
  }
  endRun();
  return { runs, inner: inner.filter((element) => !element.matches(LEFT_ALONE)) };
}
