import { type EditorView, WidgetType } from '@codemirror/view';

/**
 * A key is a quoted string, which may hold colons and escaped quotes, or runs to the first colon:
 * `title: a: b` gives `title` and `a: b`. Indented lines don't match and are left out.
 */
const row = /^("(?:[^"\\]|\\.)*"|[^\s:][^:]*):\s?(.*)$/;

const asText = (value: unknown): string =>
  typeof value === 'object' && value !== null ? JSON.stringify(value) : String(value);

function readValue(written: string): string {
  let value: unknown;
  try {
    value = JSON.parse(written);
  } catch {
    // What isn't JSON, such as a bare word or an unclosed list, is shown as written.
    return written.trim();
  }
  if (Array.isArray(value)) return value.map(asText).join(', ');
  if (typeof value !== 'object' || value === null) return String(value);
  // `{"page": 3, "parts": [1, 2]}` becomes `page: 3 · parts: 1, 2`.
  return Object.entries(value)
    .map(([key, inner]) => `${key}: ${Array.isArray(inner) ? inner.map(asText).join(', ') : asText(inner)}`)
    .join(' · ');
}

function readKey(written: string): string {
  try {
    return written[0] === '"' ? String(JSON.parse(written)) : written;
  } catch {
    return written;
  }
}

/** The properties at the head of a document, each as its key and a readable value. */
export function readProperties(source: string): { key: string; value: string }[] {
  return source
    .split('\n')
    .slice(1, -1)
    .flatMap((line) => {
      const found = row.exec(line);
      return found ? [{ key: readKey(found[1]!), value: readValue(found[2]!) }] : [];
    });
}

export class PropsWidget extends WidgetType {
  readonly source: string;

  constructor(source: string) {
    super();
    this.source = source;
  }

  override eq(other: PropsWidget): boolean {
    return other.source === this.source;
  }

  override toDOM(view: EditorView): HTMLElement {
    const element = document.createElement('div');
    element.className = 'cm-md-props';
    for (const { key, value } of readProperties(this.source)) {
      const line = document.createElement('div');
      for (const [name, text] of [
        ['k', key],
        ['v', value],
      ] as const) {
        const part = document.createElement('span');
        part.className = name;
        part.textContent = text;
        line.append(part);
      }
      element.append(line);
    }
    element.addEventListener('mousedown', () =>
      requestAnimationFrame(() => {
        view.focus();
        // Position 0 touches the properties, so the focused editor shows their source, unless it
        // is read-only.
        view.dispatch({ selection: { anchor: 0 } });
      }),
    );
    return element;
  }

  override ignoreEvent(): boolean {
    return true;
  }
}
