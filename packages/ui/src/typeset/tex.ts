import type { KatexOptions } from 'katex';
import { escapeHtml } from './escape-html.ts';

type Typesetter = typeof import('katex').default;

let typesetter: Typesetter | null = null;
let loading: Promise<void> | null = null;

/** Loads the typesetter, which stays out of the page's start; resolves when formulas can be set at once. */
export function loadTypesetter(): Promise<void> {
  loading ??= import('katex').then(
    (module) => {
      typesetter = module.default;
    },
    (error) => {
      loading = null;
      throw error;
    },
  );
  return loading;
}

/** The typesetter for callers that need its errors; null until `loadTypesetter` has resolved. */
export const loadedTypesetter = (): Typesetter | null => typesetter;

/** What every formula of the interface is set with. Sizes are capped, so that a formula can't cover the page. */
export const texOptions = {
  strict: false,
  trust: false,
  throwOnError: false,
  errorColor: 'var(--bad)',
  maxSize: 40,
} satisfies KatexOptions;

/**
 * The formula as HTML with its TeX source in an `annotation` element; errors are shown in place. Before the typesetter
 * is there, it is the source in an element that fills itself as soon as it can.
 */
export function renderTex(tex: string, display: boolean, macros?: Record<string, string>): string {
  if (typesetter) {
    return typesetter.renderToString(tex, { ...texOptions, displayMode: display, macros: { ...macros } });
  }
  const settings = macros ? ` data-macros="${escapeHtml(JSON.stringify(macros))}"` : '';
  return `<span class="tex-wait${display ? ' katex-display' : ''}"${settings}>${escapeHtml(tex)}</span>`;
}
