import { escapeHtml } from '../../kit/typeset/index.ts';

const tag = /<\/?([a-z][a-z0-9-]*)((?:"[^"]*"|'[^']*'|[^"'>])*)>/gi;
const withoutValue = /^(?:\s+(?:open|checked|disabled|reversed|hidden|controls)\b)*\s*\/?$/i;
const known = new Map<string, boolean>();

function isElement(name: string): boolean {
  let found = known.get(name);
  if (found === undefined) {
    found = !name.includes('-') && !(document.createElement(name) instanceof HTMLUnknownElement);
    known.set(name, found);
  }
  return found;
}

/** Markup in which what only looks like a tag stays to be read: `List<String>`, `<your-name>`, `a <b and c> d`. */
export const keepUnknownTags = (html: string): string =>
  /<math[\s>]/i.test(html)
    ? html
    : html.replace(tag, (whole, name: string, attributes: string) =>
        isElement(name.toLowerCase()) && (attributes.includes('=') || withoutValue.test(attributes))
          ? whole
          : escapeHtml(whole),
      );
