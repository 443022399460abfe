import { tx } from '@lumivane/core/i18n';
import { isField, mayTakeFocus } from './focus.ts';

/** Milliseconds after which no field is expected any more. */
const LONGEST = 10_000;

/**
 * Call it when the user opens what will take the focus into a text field, once it has loaded. What is typed until then
 * goes into that field, and to nothing else. A phone's keyboard stays closed.
 */
export function typeAhead(): void {
  const { activeElement, body, documentElement } = document;
  if (documentElement.classList.contains('mobile') || activeElement?.matches('.typed-ahead') || !mayTakeFocus()) return;
  const box = document.createElement('textarea');
  box.className = 'typed-ahead';
  box.ariaLabel = tx('正在打开…');
  box.onblur = () => {
    // The window is left, not the box.
    if (document.activeElement === box) return;
    // Once the field has placed its cursor. Where the user has gone elsewhere by himself, none has the focus yet.
    queueMicrotask(() => {
      box.remove();
      if (box.value && isField(document.activeElement)) document.execCommand('insertText', false, box.value);
    });
  };
  body.append(box);
  box.focus({ preventScroll: true });
  setTimeout(() => box.remove(), LONGEST);
}
