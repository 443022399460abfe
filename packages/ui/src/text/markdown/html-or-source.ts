import { escapeHtml } from '../../kit/typeset/index.ts';

/** The rendered text, or the text as written where the parser gives up. */
export function htmlOrSource(text: string, render: (text: string) => string): string {
  try {
    return render(text);
  } catch (error) {
    console.error('A text could not be rendered', error);
    return `<pre>${escapeHtml(text)}</pre>`;
  }
}
