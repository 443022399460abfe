import { useEffect, useEffectEvent } from 'react';
import { isComposing, isWholePage, mayTakeFocus } from '../../kit/controls/index.ts';

/**
 * Plain keys of the overlay, by `KeyboardEvent.key` in lower case. They rest in text fields and under dialogs, and
 * Enter and Space stay with a focused button.
 */
export function usePracticeKeys(keys: Record<string, (() => unknown) | undefined>, repeating: string[] = []): void {
  const onKey = useEffectEvent((event: KeyboardEvent) => {
    if (event.defaultPrevented || event.ctrlKey || event.metaKey || event.altKey || isComposing(event)) return;
    const target = event.target as Element;
    if (!isWholePage(target) && !target.closest('.practice')) return;
    if (target.closest('textarea') || document.querySelector('.modal-backdrop, .settings-backdrop')) return;
    const key = event.key.toLowerCase();
    if (!keys[key] || ((key === 'enter' || key === ' ') && target.closest('button, a'))) return;
    event.preventDefault();
    if (!event.repeat || repeating.includes(key)) keys[key]();
  });
  useEffect(() => {
    window.addEventListener('keydown', onKey);
    return () => window.removeEventListener('keydown', onKey);
  }, []);
}

/** As a `ref`: the element has the focus from when it shows, unless something inside took it or a dialog is open. */
export function takeFocus(element: HTMLElement | null): void {
  if (!element || element.contains(document.activeElement) || !mayTakeFocus()) return;
  if (!document.querySelector('.modal-backdrop, .settings-backdrop')) element.focus({ preventScroll: true });
}
