import type { KatexOptions } from 'katex';
import { escapeHtml } from './escape-html.ts';
import { lateLibrary } from './late-library.ts';

type Typesetter = typeof import('katex').default;

const waiting = 'tex-wait';

const katex = lateLibrary(
  waiting,
  async () => (await import('katex')).default,
  (element) => {
    const { macros } = element.dataset;
    const display = element.classList.contains('katex-display');
    element.outerHTML = typesetOrSource(element.textContent ?? '', display, macros ? JSON.parse(macros) : undefined);
  },
);

/** Resolves when formulas are set at once, for callers that can't let them fill themselves in the page. */
export const loadTypesetter = (): Promise<Typesetter> => katex.load();

/** Sets the formulas that wait below `root`, while the window goes on answering. */
export const fillFormulas = (root: Element): Promise<void> => katex.fillIn(root);

/** The typesetter for callers that need its errors; null until `loadTypesetter` has resolved. */
export const loadedTypesetter = (): Typesetter | null => katex.loaded();

/** What every formula of the interface is set with. Sizes are capped, so that a formula can't cover the page. */
export const texOptions = {
  strict: false,
  trust: false,
  throwOnError: false,
  errorColor: 'var(--bad)',
  maxSize: 40,
} satisfies KatexOptions;

const MOST_KEPT = 300;
/** The latest formulas as HTML: a text that grows or is edited shows most of its formulas as before. */
const kept = new Map<string, string>();

function setOnce(typesetter: Typesetter, tex: string, display: boolean, macros = {}): string {
  const key = JSON.stringify([tex, display, macros]);
  const known = kept.get(key);
  if (known !== undefined) return known;
  const drawn = typesetter.renderToString(tex, { ...texOptions, displayMode: display, macros: { ...macros } });
  // So its letters don't tell how the text around it runs.
  const html = drawn.replace(/^<span class="[^"]*"/, '$& dir="ltr"');
  if (kept.size >= MOST_KEPT) kept.delete(kept.keys().next().value!);
  kept.set(key, html);
  return html;
}

/**
 * The formula as an element with its source, for `fillFormulas` to set. So the text around it can be cleaned first, which
 * takes far longer for the many elements of a formula that is set.
 */
export function waitingTex(tex: string, display: boolean, macros?: Record<string, string>): string {
  const own = macros && Object.keys(macros).length > 0 ? ` data-macros="${escapeHtml(JSON.stringify(macros))}"` : '';
  return `<span class="${display ? 'katex-display ' : ''}${waiting}"${own}>${escapeHtml(tex)}</span>`;
}

/**
 * The formula as HTML with its TeX source in an `annotation` element; errors are shown in place. Until the typesetter
 * has been loaded, it is an element with the source, which fills itself.
 */
export function renderTex(tex: string, display: boolean, macros?: Record<string, string>): string {
  const typesetter = katex.loaded();
  if (typesetter) return setOnce(typesetter, tex, display, macros);
  katex.fillWaiting();
  return waitingTex(tex, display, macros);
}

/** The same, but a formula that is nested beyond what the typesetter can follow shows its source. */
function typesetOrSource(tex: string, display: boolean, macros?: Record<string, string>): string {
  try {
    return renderTex(tex, display, macros);
  } catch {
    return `<code>${escapeHtml(tex)}</code>`;
  }
}
