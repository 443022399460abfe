/*
 * Expands snippets typed into plain text fields that carry `data-latex`, and shows the formula at
 * the cursor in one floating box shared by them all. Listeners on the document, added once, cover
 * typing, composition, selection and focus. Typing expands first and asks for the preview in the
 * next frame, so that the preview reads the expanded text.
 */
import { endsInCommand, expandTyped } from '@lumivane/core/math';
import { isTextField, isWritable, replaceInField, type TextField, textLeft } from './field-text.ts';
import { latexSuite } from './latex-suite.ts';
import { findMathContext, isInCode } from './math-context.ts';
import { showMathPreview } from './math-preview.ts';
import { activeSnippets } from './snippet-table.ts';

const takesMath = (target: unknown): target is TextField =>
  isTextField(target) && isWritable(target) && target.hasAttribute('data-latex');

/** Where an expansion has just left a command, per field. */
const commandEnds = new WeakMap<TextField, number>();

/** Expands the snippet that ends at a field's cursor. */
export function expandInField(field: TextField): void {
  const position = field.selectionStart;
  // Only a bare cursor with text before it can end a snippet; a selection is left alone.
  if (!latexSuite.get() || position === null || position === 0 || position !== field.selectionEnd) return;
  const text = field.value;
  const math = findMathContext(text, position);
  const found = expandTyped(activeSnippets(), {
    text,
    position,
    math,
    afterCommand: commandEnds.get(field) === position - 1,
  });
  // What was remembered counts for one call. A command that ended at 5 matters when the cursor now
  // stands at 6, one character further.
  commandEnds.delete(field);
  if (!found || (!math && isInCode(text, position))) return;
  const from = position - found.remove;
  replaceInField(field, from, position, found.text);
  // Stops count from the start of the inserted text: inserted at 10, a stop from 6 to 6 puts the
  // cursor at 16. Without stops it goes to the end.
  const place = found.stops[0]?.[0] ?? { from: found.text.length, to: found.text.length };
  field.setSelectionRange(from + place.from, from + place.to);
  if (endsInCommand(found)) commandEnds.set(field, from + found.text.length);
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
  // Must come before the width is read, since a box that is not displayed measures 0.
  box.hidden = false;
  const left = Math.min(textLeft(field, math.outerFrom), window.innerWidth - box.offsetWidth - 8);
  // In a window 400 wide, a box of 300 for a formula at 200 moves to 92. If the box is too wide,
  // the left margin wins.
  box.style.left = `${Math.max(8, left)}px`;
  box.style.top = `${field.getBoundingClientRect().bottom + 2}px`;
}

const updatePreview = () => fieldMathPreview(takesMath(document.activeElement) ? document.activeElement : null);

let installed = false;

/** Gives every field with the attribute `data-latex` math typing and a preview. */
export function installFieldMath(): void {
  if (installed) return;
  installed = true;
  const updateSoon = () => requestAnimationFrame(updatePreview);
  document.addEventListener('input', (event) => {
    const { data, isComposing } = event as InputEvent;
    // Text still being composed waits for `compositionend`.
    if (takesMath(event.target) && !isComposing && data?.length === 1) expandInField(event.target);
    updateSoon();
  });
  document.addEventListener('compositionend', ({ target }) => {
    if (takesMath(target)) setTimeout(() => expandInField(target));
  });
  document.addEventListener('selectionchange', updateSoon);
  document.addEventListener('focusin', updateSoon);
  // While focus is leaving, the next field is not active yet, hence the delay.
  document.addEventListener('focusout', () => setTimeout(updatePreview));
}
