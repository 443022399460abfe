/*
 * Turns the inline markup of one block into markdown, and holds the patterns that the page scan
 * shares. The conversion runs in passes: finished pieces such as code, links and media are set
 * aside under numbered marks, so later passes can't read them as markup, and are put back near the
 * end. The resolver decides whether a page or file is linked within the library or by its address.
 */
import { ATTRIBUTES, attribute, elements, linkedPage, notionId, pageAddress, plainText, unwrap } from './elements.ts';

/** What the import knows so far. */
export interface Resolver {
  /** The name, without extension, of the source that a page has become. */
  page(id: string): { name: string; title: string } | undefined;
  /** Where a download lies, seen from the page; `isSource` for one beside it that the library opens by name. */
  media(src: string): { path: string; isSource?: boolean } | undefined;
}

export const MEDIA = elements('image|file|pdf|video|audio');
export const CHILD = elements('page|database');
export const MENTION = elements('mention-[\\w-]+');
export const PAGE_MENTION = /^mention-(?:page|database|data-source)$/;
/** As the sign of an image, text and target. */
export const LINK = /(!?)(?<!\\)\[((?:\\.|[^[\]\\\n])*)\]\(((?:[^()\s]|\([^()\s]*\))+)\)/g;
/**
 * Math between dollar signs and backticks fills the first group; code must close with as many
 * backticks as it opened with, on the same line.
 */
export const VERBATIM = /\$`([^`]*)`\$|(?<![\\`])(`+)(?!`)[^\n]*?(?<!`)\2(?!`)/g;

const STYLE_TAG = new RegExp(`(?<!\\\\)<(/?)(?:span|color|text)${ATTRIBUTES}>`, 'g');
const ATTRIBUTE_BLOCK = /\s*(?<!\\)\{(?:\s*[\w-]+="[^"]*")+\s*\}\s*$/;

const labelOf = (text: string) => text.replace(/[[\]\\]/g, '\\$&');
/**
 * encodeURIComponent leaves parentheses alone, though they could end the target, so the table
 * supplies them: "a (1).png" becomes "a%20%281%29.png".
 */
const targetOf = (address: string) => address.replace(/[\s()<>]/g, (char) => escapes[char] ?? encodeURIComponent(char));
const escapes: Record<string, string> = { '(': '%28', ')': '%29' };

export const link = (text: string, address: string): string => `[${labelOf(text)}](${targetOf(address)})`;

function wikilink(name: string, text: string): string {
  // Brackets and bars would end or split the link. Only the label is cleaned; the name is written
  // as given.
  const label = text.replace(/[[\]|]/g, ' ').trim();
  return label && label !== name ? `[[${name}|${label}]]` : `[[${name}]]`;
}

/** To the imported page, else back to Notion. */
function pageLink(url: string, text: string, resolver: Resolver): string {
  const id = notionId(url);
  const page = id ? resolver.page(id) : undefined;
  if (page) return wikilink(page.name, text || page.title);
  // A relative address with an id becomes a full one. With neither a web address nor an id, the
  // bare text is left.
  const address = /^https?:/.test(url) ? url : id && pageAddress(id);
  return address ? link(text || 'Notion', address) : text;
}

export const sourceOf = (attributes: string): string =>
  attribute(attributes, 'source') || attribute(attributes, 'src') || attribute(attributes, 'url');

function mediaLink(kind: string, src: string, caption: string, resolver: Resolver): string {
  const file = resolver.media(src);
  if (file?.isSource) return wikilink(file.path, caption);
  // Percent signs are encoded here, before link adds its own, and link leaves them alone: "50%
  // a.png" ends as "50%25%20a.png". A source without a download is an address already and stays as
  // it is.
  const path = file?.path.replace(/[%#?]/g, encodeURIComponent) ?? src;
  return kind === 'image' ? `!${link(caption, path)}` : link(caption || file?.path.split('/').at(-1) || kind, path);
}

function mention(name: string, attributes: string, text: string, resolver: Resolver): string {
  const url = attribute(attributes, 'url');
  if (PAGE_MENTION.test(name)) return pageLink(url, text || attribute(attributes, 'title'), resolver);
  if (name === 'mention-user') return `@${text.replace(/^@/, '') || attribute(attributes, 'name') || 'user'}`;
  if (name !== 'mention-date' && name !== 'mention-reminder') return url ? link(text || url, url) : text;
  // Joins a date with its time, where the trim covers a missing one: start 2025-01-01 and
  // startTime 09:00 give "2025-01-01 09:00".
  const moment = (edge: string) => `${attribute(attributes, edge)} ${attribute(attributes, `${edge}Time`)}`.trim();
  return [moment('start'), moment('end')].filter(Boolean).join(' – ') || text;
}

/** Of the styles only underlining stays. They nest to any depth. */
function unstyled(text: string): string {
  // One entry per open tag, so a closing tag knows whether its partner was underlined. For a red
  // span around an underlined one the stack is false, true, and only the inner close writes a tag.
  const underlined: boolean[] = [];
  return text.replace(STYLE_TAG, (_, closing, attributes) => {
    if (closing) return underlined.pop() ? '</u>' : '';
    underlined.push(attribute(attributes, 'underline') === 'true');
    return underlined.at(-1) ? '<u>' : '';
  });
}

/** One block's text as markdown. In a table's cell it stays on one line. */
export function notionInline(markup: string, resolver: Resolver, cell = false): string {
  const kept: string[] = [];
  const keep = (text: string) => `\uE000${kept.push(text) - 1}\uE001`;
  const restore = (text: string): string =>
    text.replace(/\uE000(\d+)\uE001/g, (mark, index) => kept[Number(index)] ?? mark);
  // Restoring is a single pass that doesn't look inside what it puts back, so a caption holding
  // marks must be resolved before it is set aside itself.
  const words = (content = '') => restore(plainText(content));

  // Has to come first, or the passes below would convert markup that code merely quotes.
  let text = markup.replace(VERBATIM, (code, math?: string) => keep(math === undefined ? code : `$${math.trim()}$`));
  text = text
    .replace(LINK, (whole, image: string, label: string, target: string) => {
      if (image) return keep(mediaLink('image', unwrap(target), words(label), resolver));
      if (linkedPage(target)) return keep(pageLink(unwrap(target), words(label), resolver));
      // Other links stay in the text, so styles in their labels are still handled; just the braces
      // around the address go.
      return whole.slice(0, -target.length - 1).concat(unwrap(target), ')');
    })
    .replace(MEDIA, (_, kind, attributes, caption) => {
      const src = sourceOf(attributes);
      // Without a source there is nothing to link, and the caption remains as text.
      return src ? keep(mediaLink(kind, src, words(caption), resolver)) : (caption ?? '');
    })
    .replace(CHILD, (_, _kind, attributes, title) =>
      keep(pageLink(attribute(attributes, 'url'), words(title), resolver)),
    );
  text = unstyled(
    text.replace(MENTION, (_, name, attributes, content) => keep(mention(name, attributes, words(content), resolver))),
  );
  // Breaks and the trailing attribute block are replaced before the marks are resolved, so a <br>
  // inside code survives.
  text = restore(text.replace(/(?<!\\)<br\s*\/?>/g, '\n').replace(ATTRIBUTE_BLOCK, ''));
  // Also inside code: a table is cut into cells before anything else is read.
  return cell ? text.replace(/\\?\|/g, '\\|').replaceAll('\n', ' ') : text;
}
