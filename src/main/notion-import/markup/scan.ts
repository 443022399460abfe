/*
 * Collects the child pages, media and mentioned pages of a page's markup, and reduces property
 * values to plain ones. The scan uses the inline converter's own patterns, so both recognise the
 * same elements.
 */
import type { NotionPick } from '@lumivane/core/channels';
import { isRecord, parseJson } from '@lumivane/core/formats';
import { attribute, linesOf, linkedPage, notionId, plainText, unwrap } from './elements.ts';
import { CHILD, LINK, MEDIA, MENTION, PAGE_MENTION, sourceOf, VERBATIM } from './inline.ts';

export interface Media {
  kind: string;
  src: string;
  caption: string;
}

export interface PageScan {
  children: NotionPick[];
  media: Media[];
  mentions: string[];
}

/** What a page refers to. What its code only quotes does not count. */
export function scanNotionPage(markup: string): PageScan {
  // Whole code blocks are dropped. In inline code "<" and "[" get a backslash, which the patterns
  // refuse, so a quoted image yields no media.
  const text = linesOf(markup)
    .flatMap((line) => (line.verbatim ? [] : line.text.replace(VERBATIM, (code) => code.replace(/[<[]/g, '\\$&'))))
    .join('\n');
  const children = new Map<string, NotionPick>();
  for (const [, kind, attributes = '', title] of text.matchAll(CHILD)) {
    const url = attribute(attributes, 'url');
    const id = notionId(url);
    // A self-closing element has no title and doesn't count as a child; of duplicates the first
    // stays.
    if (!id || title === undefined || children.has(id)) continue;
    children.set(id, { kind: kind === 'page' ? 'page' : 'database', id, url, title: plainText(title) });
  }
  const media = [...text.matchAll(MEDIA)]
    .map(([, kind = '', attributes = '', caption = '']) => ({
      kind,
      src: sourceOf(attributes),
      caption: plainText(caption),
    }))
    .filter(({ src }) => src);
  const mentions = [...text.matchAll(MENTION)].map(([, name = '', attributes = '']) =>
    PAGE_MENTION.test(name) ? notionId(attribute(attributes, 'url')) : null,
  );
  for (const [, image, label = '', target = ''] of text.matchAll(LINK)) {
    if (image) media.push({ kind: 'image', src: unwrap(target), caption: plainText(label) });
    else mentions.push(linkedPage(target));
  }
  // Links to other sites gave null and are sorted out here. Ids are made unique, media are not.
  return { children: [...children.values()], media, mentions: [...new Set(mentions.filter((id) => id !== null))] };
}

/** A property's value as a plain one. */
export function propertyValue(value: unknown): unknown {
  if (typeof value === 'string') {
    const list = value.trimStart().startsWith('[') && parseJson(value);
    return Array.isArray(list) ? propertyValue(list) : value;
  }
  if (Array.isArray(value)) return value.map(propertyValue).filter((item) => item !== undefined);
  // Null becomes undefined, which the list above filters out; 0 and false pass.
  if (!isRecord(value)) return value ?? undefined;
  // Opens a typed wrapper: type multi_select leads to the field of that name, so [{ name: 'x' }]
  // inside it ends as ['x'].
  if (typeof value.type === 'string' && Object.hasOwn(value, value.type)) return propertyValue(value[value.type]);
  const period = value.start && value.end ? `${value.start} – ${value.end}` : value.start;
  // A record with none of these fields is returned whole.
  return value.plain_text ?? value.name ?? period ?? value.url ?? value;
}
