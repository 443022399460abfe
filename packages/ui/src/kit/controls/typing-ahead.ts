import { tx } from '@lumivane/core/i18n';
import { mayTakeFocus } from './focus.ts';

/** Milliseconds after which no field is expected any more. */
const LONGEST = 10_000;

const FIELDS = { message: '.vibe-text', note: '.cm-content', terminal: '.xterm textarea' };

/** What the text field is for that somebody is about to write in. */
export type Writing = keyof typeof FIELDS;

/**
 * Call it when the user opens what will take the focus into such a field, once it has loaded. What is typed until then
 * goes into that field, and to nothing else. A phone's keyboard stays closed. Does nothing where none will be written in.
 */
export function typeAhead(writing?: Writing): void {
  if (!writing) return;
  const { activeElement, body, documentElement } = document;
  if (documentElement.classList.contains('mobile') || !mayTakeFocus()) return;
  if (activeElement?.matches(`.typed-ahead[data-writing=${writing}]`)) return;
  const box = document.createElement('textarea');
  box.className = 'typed-ahead';
  box.dataset.writing = writing;
  box.ariaLabel = tx('正在打开…');
  const end = new AbortController();
  const handOver = () => {
    // The window is left, not the box.
    if (document.activeElement === box) return;
    end.abort();
    // Once the field has placed its cursor. Where the user has gone elsewhere by himself, none has the focus yet.
    queueMicrotask(() => {
      box.remove();
      const isThere = document.activeElement?.matches(FIELDS[writing]);
      if (box.value && isThere) document.execCommand('insertText', false, box.value);
    });
  };
  box.addEventListener('blur', handOver, { signal: end.signal });
  // While the window is left, a field takes the focus without a word to the box.
  window.addEventListener('focus', handOver, { signal: end.signal });
  body.append(box);
  box.focus({ preventScroll: true });
  setTimeout(() => box.blur(), LONGEST);
}

/** Call it when no such field comes after all. What was typed for it is dropped. */
export function endTypingAhead(): void {
  const { activeElement } = document;
  if (activeElement?.matches('.typed-ahead')) (activeElement as HTMLElement).blur();
}
