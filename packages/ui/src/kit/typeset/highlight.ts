import { escapeHtml } from './escape-html.ts';
import { lateLibrary } from './late-library.ts';

export interface HighlightOptions {
  /** Numbers the lines in a gutter beside the code. */
  lineNumbers?: boolean;
}

const waiting = 'code-wait';

const highlighter = lateLibrary(
  waiting,
  async () => (await import('highlight.js/lib/common')).default,
  (element) => {
    const language = element.closest<HTMLElement>('[data-lang]')?.dataset.lang ?? '';
    element.classList.remove(waiting);
    element.innerHTML = colour(element.textContent ?? '', language);
  },
);

/** Colours the code that waits below `root`. */
export const fillCode = (root: Element): Promise<void> => highlighter.fillIn(root);

function colour(code: string, language: string): string {
  const library = highlighter.loaded();
  return library?.getLanguage(language)
    ? library.highlight(code, { language, ignoreIllegals: true }).value
    : escapeHtml(code);
}

function gutter(code: string): string {
  const count = code.replace(/\n$/, '').split('\n').length;
  const numbers = Array.from({ length: count }, (_, index) => index + 1);
  return `<span class="code-gutter" aria-hidden="true">${numbers.join('\n')}</span>`;
}

/**
 * The code as a `pre` element; the colours of its language come at once or, the first time, a moment after it was
 * inserted. An unknown language gives plain text.
 */
export function highlightCode(code: string, language: string, { lineNumbers = false }: HighlightOptions = {}): string {
  const ready = highlighter.loaded() !== null;
  if (!ready) highlighter.fillWaiting();
  const start = `<pre data-lang="${escapeHtml(language)}">${lineNumbers ? gutter(code) : ''}`;
  return `${start}<code${ready ? '' : ` class="${waiting}"`}>${colour(code, language)}</code></pre>`;
}

/**
 * Colours code that is in an element already; it stays plain until its library is there. Code above the longest length
 * stays plain for good, since colouring it would hold up the page.
 */
export async function colourCode(element: HTMLElement, language: string, longest = 60_000): Promise<void> {
  const code = element.textContent ?? '';
  if (code.length > longest) return;
  const library = highlighter.loaded() ?? (await highlighter.load());
  if (library.getLanguage(language) && element.textContent === code) element.innerHTML = colour(code, language);
}
