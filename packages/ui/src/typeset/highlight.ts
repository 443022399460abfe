import hljs from 'highlight.js/lib/common';
import { escapeHtml } from './escape-html.ts';

export interface HighlightOptions {
  /** Numbers the lines in a gutter beside the code. */
  lineNumbers?: boolean;
}

const gutter = (code: string): string => {
  const lines = code.replace(/\n$/, '').split('\n').length;
  const numbers = Array.from({ length: lines }, (_, index) => index + 1).join('\n');
  return `<span class="code-gutter" aria-hidden="true">${numbers}</span>`;
};

/** The code as a `pre` element with coloured tokens; an unknown language gives plain text. */
export function highlightCode(code: string, language: string, { lineNumbers = false }: HighlightOptions = {}): string {
  const known = hljs.getLanguage(language) !== undefined;
  const html = known ? hljs.highlight(code, { language, ignoreIllegals: true }).value : escapeHtml(code);
  return `<pre data-lang="${escapeHtml(language)}">${lineNumbers ? gutter(code) : ''}<code>${html}</code></pre>`;
}
