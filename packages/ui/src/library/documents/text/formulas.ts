const TYPESET = '.katex-display, .katex';

const elementOf = (node: Node): Element | null => (node instanceof Element ? node : node.parentElement);

/** The outermost typeset formula around a node. */
const formulaAround = (node: Node): Element | null => {
  const element = elementOf(node);
  return element?.closest('.katex-display') ?? element?.closest('.katex, math') ?? null;
};

/** The range with whole formulas at its ends: a piece of one means nothing. */
export function withWholeFormulas(range: Range): Range {
  const whole = range.cloneRange();
  const [first, last] = [formulaAround(range.startContainer), formulaAround(range.endContainer)];
  if (first) whole.setStartBefore(first);
  if (last) whole.setEndAfter(last);
  return whole;
}

const sourceOf = (formula: Element): string | null =>
  formula.querySelector('annotation[encoding="application/x-tex"]')?.textContent.trim() ?? null;

/** Replaces the formulas below an element by what `write` makes of their TeX. */
export function writeFormulas(root: Element, write: (tex: string, display: boolean) => string): void {
  for (const formula of root.querySelectorAll(TYPESET)) {
    const tex = sourceOf(formula);
    if (tex !== null && root.contains(formula))
      formula.replaceWith(write(tex, formula.classList.contains('katex-display')));
  }
  for (const formula of root.querySelectorAll('math')) {
    const tex = formula.getAttribute('alttext') ?? sourceOf(formula);
    const display = formula.getAttribute('display') === 'block';
    formula.replaceWith(tex === null ? formula.textContent : write(tex, display));
  }
}
