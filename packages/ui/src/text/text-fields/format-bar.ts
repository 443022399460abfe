/*
 * Floats a bar of format buttons over the selection in writable fields marked `data-latex` or
 * `data-markdown`, and handles the matching keys. Selection, scroll and focus events lead to
 * `refresh`, which shows or hides one shared bar for the focused field. Clicks and format keys
 * both end in `toggleInputFormat`, which edits the text, selects the same words again and redraws
 * the bar. Ranges are trimmed to the bare words first, because the search for markers looks
 * outwards from there.
 */
import { isMac, keyName } from '../../kit/shortcuts/index.ts';
import { isTextField, isWritable, replaceInField, type TextField, textLeft } from './field-text.ts';
import { enclosingFormat, peelFormats, type TextFormat, textFormats } from './format-marks.ts';
import { formulaMarkers, wrapSelection } from './wrap-selection.ts';

/**
 * The most layers of markers that one peeling or one search passes through.
 */
const rounds = 8;

/** Narrows a selection to the words in it: without the blanks and markers at its ends. */
export function trimFormatRange(text: string, start: number, end: number): { a: number; b: number } {
  // For ` **word** ` selected from 0 to 10, dropping the blanks gives 1 to 9 and peeling the stars
  // gives 3 to 7. A selection of nothing but blanks collapses to `a === b`, which callers must
  // check for.
  let [a, b] = [start, end];
  while (a < b && /\s/.test(text[a]!)) a++;
  while (b > a && /\s/.test(text[b - 1]!)) b--;
  const { from, to } = peelFormats(text, a, b, rounds);
  return { a: from, b: to };
}

/** Start and end of the opening and of the closing marker that give the range this format. */
export function findFormatMarks(
  text: string,
  a: number,
  b: number,
  format: TextFormat,
): [number, number, number, number] | null {
  const marks = enclosingFormat(text, a, b, format, rounds);
  return marks && [...marks.open, ...marks.close];
}

/** Gives the selected words a format, or takes it away when they have it. */
export function toggleInputFormat(field: TextField, format: TextFormat): void {
  const { a, b } = trimFormatRange(field.value, field.selectionStart ?? 0, field.selectionEnd ?? 0);
  if (a >= b) return;
  const words = field.value.slice(a, b);
  const marks = findFormatMarks(field.value, a, b, format);
  let start = a;
  if (marks) {
    const [openFrom, openTo, closeFrom, closeTo] = marks;
    // Markers of other formats between the words and the marks stay in `inner`. Taking bold from
    // `**<u>word</u>**` has `a` at 5 and marks 0, 2, 13, 15; what remains is `<u>word</u>`, and
    // the words now start at 5 - 2 = 3.
    const inner = field.value.slice(openTo, closeFrom);
    replaceInField(field, openFrom, closeTo, inner);
    start -= openTo - openFrom;
  } else {
    replaceInField(field, a, b, `${format.open}${words}${format.close}`);
    start += format.open.length;
  }
  field.setSelectionRange(start, start + words.length);
  showInputFormatBar(field);
}

let bar: { element: HTMLElement; buttons: Map<TextFormat, HTMLButtonElement> } | null = null;
/**
 * The field that a click on the bar acts on. It is set whenever the bar is shown and cleared when
 * `refresh` hides it.
 */
let served: TextField | null = null;

function createBar(): NonNullable<typeof bar> {
  const element = document.createElement('div');
  element.className = 'md-format-bar input-format-bar';
  element.setAttribute('role', 'toolbar');
  // Pressing a button would otherwise take focus from the field, and the bar would hide before the
  // click arrived.
  for (const type of ['mousedown', 'pointerdown']) element.addEventListener(type, (event) => event.preventDefault());
  const buttons = new Map<TextFormat, HTMLButtonElement>();
  for (const format of textFormats) {
    const button = document.createElement('button');
    button.type = 'button';
    button.tabIndex = -1;
    button.title = format.title();
    button.ariaLabel = format.title();
    const letter = document.createElement(format.sample);
    letter.textContent = format.sample === 'mark' ? 'A' : format.sample.toUpperCase();
    button.append(letter);
    button.addEventListener('click', (event) => {
      event.preventDefault();
      if (served) toggleInputFormat(served, format);
    });
    buttons.set(format, button);
    element.append(button);
  }
  document.body.append(element);
  return { element, buttons };
}

/** Shows the formats over a field's selection, with those marked that it has. */
export function showInputFormatBar(field: TextField): void {
  bar ??= createBar();
  served = field;
  const { element, buttons } = bar;
  const [start, end] = [field.selectionStart ?? 0, field.selectionEnd ?? 0];
  const { a, b } = trimFormatRange(field.value, start, end);
  for (const [format, button] of buttons) {
    // An empty range has no format, even if the cursor stands between markers.
    const on = a < b && findFormatMarks(field.value, a, b, format) !== null;
    button.classList.toggle('on', on);
    button.ariaPressed = String(on);
  }
  element.classList.toggle('glass', document.documentElement.dataset.mode === 'glass');
  // The bar has to be visible before its size is read below, since a hidden element measures 0.
  element.hidden = false;

  const box = field.getBoundingClientRect();
  const { width, height } = element.getBoundingClientRect();
  const left = Math.max(4, Math.min(textLeft(field, start) - 8, window.innerWidth - width - 4));
  // With the field's top at 30 and a bar 36 high this is -14, less than the margin of 4, so the
  // bar goes below the field instead.
  const above = box.top - height - 8;
  element.style.left = `${left}px`;
  element.style.top = `${above >= 4 ? above : box.bottom + 8}px`;
}

/** Fields whose text is shown as markdown: they carry `data-latex` or `data-markdown`. */
const takesFormats = (target: unknown): target is TextField =>
  isTextField(target) && isWritable(target) && target.matches('[data-latex], [data-markdown]');

function refresh(): void {
  const field = document.activeElement;
  // A field without a selection reports null for both ends, which counts as collapsed and hides
  // the bar.
  if (takesFormats(field) && field.selectionStart !== field.selectionEnd) showInputFormatBar(field);
  else if (bar && !bar.element.hidden) {
    bar.element.hidden = true;
    served = null;
  }
}

/**
 * The state of Shift must match exactly, so Ctrl+X without Shift still cuts.
 */
const keys: Record<string, { id: TextFormat['id']; shift: boolean }> = {
  B: { id: 'bold', shift: false },
  I: { id: 'italic', shift: false },
  U: { id: 'underline', shift: false },
  X: { id: 'strike', shift: true },
  H: { id: 'highlight', shift: true },
};

/**
 * Plain Ctrl with no other modifier, and not on a Mac.
 */
const isFormulaKey = (event: KeyboardEvent): boolean =>
  event.ctrlKey && !(event.metaKey || event.altKey || event.shiftKey || isMac());

let installed = false;

/** Gives text fields that show markdown the format bar and the formatting keys. */
export function installInputFormatting(): void {
  if (installed) return;
  installed = true;
  let frame = 0;
  const refreshSoon = () => {
    // One user action can fire several of these events; dropping the pending frame leaves a single
    // refresh for them.
    cancelAnimationFrame(frame);
    // Elsewhere, as in a terminal, what a key brings would have to wait for the frame after this one.
    if (served || takesFormats(document.activeElement)) frame = requestAnimationFrame(refresh);
  };
  for (const type of ['select', 'selectionchange', 'mouseup', 'keyup', 'input', 'focusin'])
    document.addEventListener(type, refreshSoon, true);
  document.addEventListener('scroll', refreshSoon, { capture: true, passive: true });
  window.addEventListener('resize', refreshSoon);
  // Focus has settled on its new element only after this event, so `refresh` runs from a timer.
  document.addEventListener('focusout', () => setTimeout(refresh), true);
  // Capturing on the document sees a key before handlers further down can stop it, as `MathInput`
  // does with nearly all its keys.
  document.addEventListener(
    'keydown',
    (event) => {
      const letter = keyName(event);
      const key = keys[letter];
      const field = event.target;
      const marker =
        isFormulaKey(event) && Object.entries(formulaMarkers).find(([own]) => own.toUpperCase() === letter)?.[1];
      // The key is consumed only if `wrapSelection` reports that it did something.
      if (marker && takesFormats(field) && wrapSelection(field, marker)) {
        event.preventDefault();
        event.stopImmediatePropagation();
      }
      if (!key || !(event.metaKey || event.ctrlKey) || event.altKey || event.shiftKey !== key.shift) return;
      // Without a selection the key is left to the browser and to other handlers.
      if (!takesFormats(field) || field.selectionStart === field.selectionEnd) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      toggleInputFormat(field, textFormats.find(({ id }) => id === key.id)!);
    },
    true,
  );
}
