/** Marks the page with `hl-flat` when it can't style text highlights, so that they are drawn in a plainer way. */
export function probeHighlightSupport(): void {
  const rule = document.createElement('style');
  rule.textContent = '::highlight(jx-probe) { background-color: rgb(1, 2, 3); }';
  document.head.append(rule);
  let color = '';
  try {
    color = getComputedStyle(document.body, '::highlight(jx-probe)').backgroundColor.replace(/\s/g, '');
  } catch {
    // An engine that does not know the selector can't style it either.
  }
  rule.remove();
  document.documentElement.classList.toggle('hl-flat', color !== 'rgb(1,2,3)');
}
