import { marked, type Token } from 'marked';
import { escapeHtml } from '../../kit/typeset/index.ts';
import { decodeEntities } from './html.ts';

const SOURCE = /\ssrc\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s>]+))/i;
const isWeb = (address: string): boolean => /^\s*https?:/i.test(address);

function asLink(token: Token): string | null {
  if (token.type === 'image') {
    if (!isWeb(decodeEntities(token.href))) return null;
    const address = token.raw.slice(token.raw.indexOf(']') + 1);
    return token.text ? token.raw.slice(1) : `[${URL.parse(token.href)?.host ?? token.href}]${address}`;
  }
  if (token.type !== 'html') return null;
  return token.raw.replace(/<img\b[^>]*>/gi, (tag: string) => {
    const address = decodeEntities(SOURCE.exec(tag)?.slice(1).find(Boolean) ?? '');
    return isWeb(address) ? `<a href="${escapeHtml(address)}">${escapeHtml(address)}</a>` : tag;
  });
}

/**
 * A text with links in place of its pictures from the web, which would load as soon as it is shown: their addresses may
 * carry something out. Those that stand in `known` stay.
 */
export function linkWebPictures(text: string, known = ''): string {
  if (!/!\[|<img/i.test(text)) return text;
  let linked = text;
  marked.walkTokens(marked.lexer(text), (token) => {
    const link = known.includes(token.raw) ? null : asLink(token);
    if (link !== null && link !== token.raw) linked = linked.replaceAll(token.raw, () => link);
  });
  return linked;
}
