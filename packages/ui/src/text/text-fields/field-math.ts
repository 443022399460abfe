/*
 * Listens on the document for typing in writable text fields that carry `data-latex`, and drives
 * two things from it: expansion of the snippet before the cursor, and a floating preview of the
 * formula around it. For a typed character the expansion runs inside the input event itself, while
 * the preview waits for the next frame and then reads the field as it stands. With `latexSuite`
 * off, nothing expands and the preview stays hidden.
 */
import type { TypingMemory } from '@lumivane/core/math';
import { expandAt } from './expand-at.ts';
import { isTextField, isWritable, replaceInField, type TextField, textLeft } from './field-text.ts';
import { latexSuite } from './latex-suite.ts';
import { findMathContext } from './math-context.ts';
import { showMathPreview } from './math-preview.ts';

const takesMath = (target: unknown): target is TextField =>
  isTextField(target) && isWritable(target) && target.hasAttribute('data-latex');

/**
 * What `expandAt` returned for a field goes back in with that field's next call. The weak keys let
 * a removed field be collected together with its entry.
 */
const memories = new WeakMap<TextField, TypingMemory>();

/** Expands the snippet that ends at a field's cursor. */
export function expandInField(field: TextField): void {
  const position = field.selectionStart;
  // Expansion needs a bare cursor with text before it. Input types such as email report no
  // selection at all, hence the null check.
  if (!latexSuite.get() || position === null || position === 0 || position !== field.selectionEnd) return;
  const { match, memory } = expandAt({ text: field.value, position, memory: memories.get(field) });
  if (match) {
    // With `$x^{2$}` and the cursor at 6, closing the formula gives remove 1, removeAfter 1 and
    // the text `}$`: characters 5 to 7 are replaced, the result is `$x^{2}$`, and without stops
    // the cursor lands at 7.
    const from = position - match.remove;
    replaceInField(field, from, position + (match.removeAfter ?? 0), match.text);
    const place = match.stops[0]?.[0] ?? { from: match.text.length, to: match.text.length };
    field.setSelectionRange(from + place.from, from + place.to);
  }
  // Stored after the replacement, so it wins over anything that the replacement's own input event
  // led to.
  memories.set(field, memory);
}

let preview: { box: HTMLElement; body: HTMLElement } | null = null;

function createPreview(): NonNullable<typeof preview> {
  const box = document.createElement('div');
  box.className = 'cm-math-preview input-math-preview';
  const body = document.createElement('div');
  body.className = 'cm-math-preview-body';
  box.append(body);
  document.body.append(box);
  return { box, body };
}

/** Shows the formula at a field's cursor below the field, or nothing. */
export function fieldMathPreview(field: TextField | null): void {
  const position = latexSuite.get() ? (field?.selectionStart ?? null) : null;
  const math = field && position !== null ? findMathContext(field.value, position) : null;
  const tex = math ? field!.value.slice(math.innerFrom, math.innerTo) : '';
  if (!field || !math || !tex.trim()) {
    if (preview) preview.box.hidden = true;
    return;
  }
  preview ??= createPreview();
  const { box, body } = preview;
  showMathPreview(body, tex, math.block);
  // Must come before the measuring below, because a box that is not laid out has an `offsetWidth`
  // of 0.
  box.hidden = false;
  const left = Math.min(textLeft(field, math.outerFrom), window.innerWidth - box.offsetWidth - 8);
  box.style.left = `${Math.max(8, left)}px`;
  box.style.top = `${field.getBoundingClientRect().bottom + 2}px`;
}

const updatePreview = () => fieldMathPreview(takesMath(document.activeElement) ? document.activeElement : null);

let installed = false;

/** Gives every field with the attribute `data-latex` math typing and a preview. */
export function installFieldMath(): void {
  if (installed) return;
  installed = true;
  const updateSoon = () => {
    // A preview that is still showing also asks for an update, so that it can hide once focus has
    // left the field.
    if (preview?.box.hidden === false || takesMath(document.activeElement)) requestAnimationFrame(updatePreview);
  };
  document.addEventListener('input', (event) => {
    const { data, isComposing } = event as InputEvent;
    // Pasted strings and deletions do not expand; composed text is left to the `compositionend`
    // listener.
    if (takesMath(event.target) && !isComposing && data?.length === 1) expandInField(event.target);
    updateSoon();
  });
  document.addEventListener('compositionend', ({ target }) => {
    if (takesMath(target)) setTimeout(() => expandInField(target));
  });
  document.addEventListener('selectionchange', updateSoon);
  document.addEventListener('focusin', updateSoon);
  // While focus is leaving, `activeElement` is not yet the next field, so the check waits for a
  // timer.
  document.addEventListener('focusout', () => setTimeout(updatePreview));
}
