const formulaOf = (node: Node): Element | null => {
  const element = node instanceof Element ? node : node.parentElement;
  return element?.closest('.katex-display') ?? element?.closest('.katex') ?? null;
};

/** Whether a node is text being edited, rather than something rendered, which may stand inside an editor too. */
function isEdited(node: Node): boolean {
  const element = node instanceof Element ? node : node.parentElement;
  const editor = element?.closest('input, textarea, .cm-editor, [contenteditable]:not([contenteditable="false"])');
  return Boolean(editor && !editor.contains(element!.closest('[contenteditable="false"]')));
}

/** The text of a range, with each formula as its TeX source between dollar signs; null without a formula. */
function textWithTex(range: Range): string | null {
  const box = document.createElement('div');
  box.append(range.cloneContents());
  const formulas = box.querySelectorAll('.katex');
  if (formulas.length === 0) return null;
  for (const head of box.querySelectorAll('.md-pre-head')) head.remove();
  for (const formula of formulas) {
    const tex = formula.querySelector('annotation')?.textContent?.trim() ?? formula.textContent;
    const display = formula.closest('.katex-display');
    const source = document.createElement(display ? 'div' : 'span');
    source.textContent = display ? `$$${tex}$$` : `$${tex}$`;
    (display ?? formula).replaceWith(source);
  }
  box.style.cssText = 'position:fixed;left:-10000px;top:0;width:2000px;white-space:pre-line';
  document.body.append(box);
  // biome-ignore lint/performance/useDomNodeTextContent: only what is laid out knows where its lines end
  const text = box.innerText ?? box.textContent;
  box.remove();
  return text
    .replace(/\u200b/g, '')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

function copy(event: ClipboardEvent): void {
  const selection = getSelection();
  if (event.defaultPrevented || !event.clipboardData || !selection?.rangeCount || selection.isCollapsed) return;
  const range = selection.getRangeAt(0).cloneRange();
  if (isEdited(range.commonAncestorContainer)) return;
  const first = formulaOf(range.startContainer);
  const last = formulaOf(range.endContainer);
  if (first) range.setStartBefore(first);
  if (last) range.setEndAfter(last);
  const text = textWithTex(range);
  if (text === null) return;
  event.clipboardData.setData('text/plain', text);
  event.preventDefault();
}

let installed = false;

/** Lets copied formulas arrive as their TeX source. */
export function installMathCopy(): void {
  if (installed) return;
  installed = true;
  document.addEventListener('copy', copy);
}
