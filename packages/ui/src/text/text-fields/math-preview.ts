import { mathErrorHint } from './error-hints.ts';
import { renderMathLenient } from './lenient.ts';

/** Shows a formula being typed in an element, with what is wrong with it below. */
export function showMathPreview(body: HTMLElement, tex: string, display: boolean): void {
  const { html, error } = renderMathLenient(tex, display);
  body.innerHTML = html;
  if (error === undefined) return;
  const hint = document.createElement('div');
  hint.className = 'cm-math-preview-hint';
  hint.textContent = mathErrorHint(error);
  body.append(hint);
}
