import { escapeHtml } from '../../kit/typeset/index.ts';

const tag = /<\/?([a-z][a-z0-9-]*)((?:"[^"]*"|'[^']*'|[^"'>])*)>/gi;
const withoutValue = /^(?:\s+(?:open|checked|disabled|reversed|hidden|controls)\b)*\s*\/?$/i;
/** Elements that take all that follows for their own text, until they are closed. */
const swallowing = /^(?:iframe|noembed|noframes|plaintext|script|select|style|template|textarea|title|xmp)$/;
const known = new Map<string, boolean>();

function isElement(name: string): boolean {
  let found = known.get(name);
  if (found === undefined) {
    found = !name.includes('-') && !(document.createElement(name) instanceof HTMLUnknownElement);
    known.set(name, found);
  }
  return found;
}

/** Whether a tag would hide the text after it, since its counterpart is missing: `--format=<style>`. */
function swallows(html: string, name: string, isEnd: boolean): boolean {
  return swallowing.test(name) && !new RegExp(`<${isEnd ? '' : '/'}${name}[\\s>]`, 'i').test(html);
}

/** Markup in which what only looks like a tag stays to be read: `List<String>`, `<your-name>`, `a <b and c> d`. */
export const keepUnknownTags = (html: string): string =>
  /<math[\s>]/i.test(html)
    ? html
    : html.replace(tag, (whole: string, written: string, attributes: string) => {
        const name = written.toLowerCase();
        const isTag = isElement(name) && (attributes.includes('=') || withoutValue.test(attributes));
        return isTag && !swallows(html, name, whole.startsWith('</')) ? whole : escapeHtml(whole);
      });
