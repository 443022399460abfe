// Reading one page from the connector.
import { type JsonRecord, listOf, parseJson, recordOf, textOf } from '@lumivane/core/formats';
import { type Calls, dataOf } from './calls.ts';
import type { NotionAnswer } from './io.ts';
import { attribute, notionId, propertyValue, unwrap } from './markup/index.ts';

/**
 * Each pass asks for the blocks that the one before found missing, so this also bounds how deep
 * nested gaps are followed.
 */
const MAX_PASSES = 20;
const OWN_FIELDS = /^_*(?:title|url|id|page_?url|created_?time|last_?edited_?time)_*$/i;
const TAG_FIELDS = /^(?:tags?|labels?|标签|タグ|태그|etiquetas?|étiquettes?|теги)$/i;

export interface Page {
  title: string;
  icon: string;
  cover: string;
  properties: JsonRecord;
  content: string;
  /** Download addresses by the sources that the content names. */
  references: JsonRecord;
  /** Of a database. */
  dataSources: string[];
  /** The blocks that were left out. */
  missing: string[];
  /** Something was left out that can't be asked for. */
  isCut: boolean;
}

export const addressOf = (value: unknown): string => unwrap(textOf(propertyValue(value)));

function pageOf(answer: NotionAnswer): Page {
  const given = recordOf(dataOf(answer));
  // What stands at the top level wins over the same field in the metadata.
  const data = { ...recordOf(given.metadata), ...given };
  const text = textOf(data.text) || answer.text;
  // The first opening and the last closing tag, so that content which itself mentions the closing
  // tag isn't cut short there.
  const [start, end] = [text.indexOf('<content>'), text.lastIndexOf('</content>')];
  const head = start < 0 ? text : text.slice(0, start);
  const [wrapper, , attributes = ''] = /<(page|database|data-source)(\s[^\n]*)>\s*$/m.exec(head) ?? [];
  // A text without a content tag is a page with nothing in it only if its head has both a wrapper
  // and one of these elements. Otherwise the whole text is taken as content.
  const described = /<(?:properties|ancestor-path|data-sources?|blank-page)[\s>]/.test(head) && wrapper;
  // Where no closing tag follows, the content runs to the end of the text.
  const inner = text.slice(start + '<content>'.length, end < start ? undefined : end).replace(/^\n|\n$/g, '');
  // Ids count only in a truncated answer. One that is truncated but names none becomes `isCut`, as
  // nothing can be asked for.
  const missing = data.truncated ? listOf(data.unknown_block_ids ?? data.unknownBlockIds).map(textOf) : [];
  const sources = [...head.matchAll(/<data-source(\s[^\n]*)>/g)].map(([, own = '']) => attribute(own, 'url'));
  const own = (name: string) => (start >= 0 || described ? attribute(attributes, name) : '');
  return {
    title: textOf(data.title).trim(),
    icon: addressOf(data.icon) || own('icon'),
    cover: addressOf(data.cover) || own('cover'),
    properties: recordOf(data.properties ?? parseJson(/<properties>(.*?)<\/properties>/s.exec(head)?.[1] ?? '')),
    content: start >= 0 ? inner : described ? '' : text,
    references: recordOf(data.references),
    dataSources: [...new Set(sources.filter(Boolean))],
    missing,
    isCut: Boolean(data.truncated) && missing.length === 0,
  };
}

/** In the place of its placeholder and as deep as that, else at the end. */
function withBlock(content: string, id: string, block: string): string {
  // The line loses its dashes before the comparison, so an id is found in either spelling. The
  // placeholder's leading tabs go before every line of the block: at two tabs, a block of three
  // lines moves in by two on each.
  const lines = content.split('\n');
  const digits = notionId(id) ?? id;
  const at = lines.findIndex((line) => /^\t*<unknown\b/.test(line) && line.replaceAll('-', '').includes(digits));
  if (at < 0) return `${content}\n${block}`;
  return lines.with(at, block.replace(/^/gm, /^\t*/.exec(lines[at] ?? '')?.[0] ?? '')).join('\n');
}

/** A long page comes in pieces; `whole` is false when one of them could not be had. */
export async function fetchPage(calls: Calls, address: string, signal: AbortSignal) {
  const fields = calls.fieldsOf('fetch');
  const field = fields.includes('url') && !fields.includes('id') ? 'url' : 'id';
  const fetch = async (id: string) => pageOf(await calls.call('fetch', { [field]: id }));
  // A failure here rejects the whole call, while one of a later block only makes the page
  // incomplete.
  const page = await fetch(address);
  const asked = new Set<string>();
  let whole = !page.isCut;
  for (let pass = 0; pass < MAX_PASSES && !signal.aborted; pass++) {
    // Emptying the list first lets the ids that blocks add below wait for the next pass.
    for (const id of page.missing.splice(0)) {
      // An id is asked for once, even if that failed, so blocks that name each other can't go
      // round in circles. Meeting it again makes `whole` false.
      const block = asked.has(id) ? undefined : await fetch(id).catch(() => undefined);
      asked.add(id);
      if (!block || block.isCut) whole = false;
      if (!block) continue;
      page.content = withBlock(page.content, id, block.content);
      page.references = { ...page.references, ...block.references };
      page.missing.push(...block.missing);
    }
  }
  // Ids are left over when the passes run out or the signal aborts between them.
  return { page, whole: whole && page.missing.length === 0 };
}

export function pageProperties(given: JsonRecord, title: string): { properties: JsonRecord; tags: string[] } {
  // A value equal to the title is dropped under whatever name, as are empty texts and lists; 0 and
  // false stay.
  const kept = Object.entries(given)
    .map(([name, value]) => [name, propertyValue(value)] as const)
    .filter(([name, value]) => !OWN_FIELDS.test(name) && value !== undefined && value !== '' && value !== title)
    .filter(([, value]) => !Array.isArray(value) || value.length > 0);
  // Text is split at commas: "a, b, a" gives a and b. The field also stays among the properties.
  const tags = kept
    .filter(([name]) => TAG_FIELDS.test(name))
    .flatMap(([, value]) => (Array.isArray(value) ? value : String(value).split(',')))
    .map((tag) => String(tag).trim());
  return { properties: Object.fromEntries(kept), tags: [...new Set(tags.filter(Boolean))] };
}
