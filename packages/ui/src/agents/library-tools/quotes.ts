/*
 * Finds the quotes of an agent's cards in their sources, so that the cards jump there.
 */
import { type Card, type CardAnchor, type CardPart, isRecord, newId } from '@lumivane/core/formats';
import { mt, tx } from '@lumivane/core/i18n';
import type { SourceEntry } from '@lumivane/core/library';
import { cleanErrorText } from '../../frame/app/index.ts';
import { escapeMarkdown, linkWebPictures } from '../../text/markdown/index.ts';
import { type Args, library, setOf } from './library.ts';
import { readingSourceRef, resolveSourceRef } from './lookups.ts';
import { ANCHOR_QUOTE, noSuchPage, type SourceText, sourceOf, withSourceText } from './source-text.ts';
import { placeLabel } from './texts.ts';
import { countArg, lines, textArg } from './wording.ts';

export interface QuotePlace {
  source?: string;
  page?: number;
  quote?: string;
  crop: boolean;
  excerpt?: string;
}

export interface Placement {
  /** `page`: only the page is known; `web`: the quote is looked for when the page is opened. */
  status: 'found' | 'page' | 'web' | 'none';
  /** The source's path. */
  source?: string;
  name?: string;
  /** The place in words. */
  label?: string;
  anchor?: CardAnchor;
  /** Path of the picture that was cut out. */
  image?: string;
  /** Why nothing was recorded. */
  why?: string;
}

const MOST_EXTRA_QUOTES = 8;

export const quoteNotFound = (): string => mt('没找到原句', 'quote not found');

/** Nothing when the arguments name no place. */
export function parsePlace(args: Args): QuotePlace | undefined {
  const [source, quote, page] = [textArg(args.source), textArg(args.quote), countArg(args.page)];
  if (!source && !quote && !page) return undefined;
  const { excerpt } = args;
  return {
    ...(source && { source }),
    ...(page && { page }),
    ...(quote && { quote }),
    crop: args.crop === true,
    ...(typeof excerpt === 'string' && excerpt.trim() && { excerpt }),
  };
}

/** A card's excerpt: as it was given, or else its quote. A model reads documents as Markdown, but PDFs as plain text. */
export function excerptOf(place: QuotePlace | undefined, placement?: Placement): string | undefined {
  const isMarkdown = placement?.anchor?.type === 'doc' && placement.status !== 'web';
  return place?.excerpt ?? (place?.quote && (isMarkdown ? place.quote : escapeMarkdown(place.quote)));
}

function sourceFor(set: string, name: string | undefined): SourceEntry {
  if (name) return resolveSourceRef(set, name);
  const [only, second] = setOf(set).sources;
  return only && !second ? only : sourceOf(set, readingSourceRef(set, name));
}

async function locate(source: SourceEntry, text: SourceText, place: QuotePlace, id: string): Promise<Placement> {
  const { page, crop } = place;
  const quote = place.quote ?? place.excerpt;
  const at = (anchor: CardAnchor) => ({ source: source.path, name: source.name, label: placeLabel(anchor), anchor });
  const anchor = quote ? await text.find(quote, page) : null;
  if (anchor) {
    const png = crop ? await text.crop?.(anchor) : undefined;
    const image = png && (await library().writeAsset(source.set, `${id}.png`, png));
    return { status: 'found', ...at(anchor), ...(image && { image }) };
  }
  if (page && page <= text.count) return { status: 'page', ...at(text.top(page)) };
  if (page) return { status: 'none', why: noSuchPage(text, source.name, page) };
  return {
    status: 'none',
    why: quote ? quoteNotFound() : mt('没有给 quote 或 page', 'neither quote nor page was given'),
  };
}

/** Looks for a place in the set's sources. Never fails; a picture that is cut out is named after the card's id. */
export async function placeQuote(set: string, place: QuotePlace, id: string): Promise<Placement> {
  try {
    const source = sourceFor(set, place.source);
    if (source.kind === 'web' && place.quote) {
      const anchor: CardAnchor = {
        type: 'doc',
        section: 0,
        start: 0,
        end: 0,
        quote: place.quote.slice(0, ANCHOR_QUOTE),
      };
      return { status: 'web', source: source.path, name: source.name, label: '', anchor };
    }
    return await withSourceText(set, source.path, (text) => locate(source, text, place, id));
  } catch (error) {
    return { status: 'none', why: cleanErrorText(error) };
  }
}

/** The fields that a placement gives its card; none when nothing was recorded. */
export function placedFields(placement: Placement | undefined): Pick<Card, 'source' | 'anchor' | 'image'> {
  if (!placement?.anchor) return {};
  const { source, anchor, image } = placement;
  return { source, anchor, ...(image && { image }) };
}

/** Makes merged parts of further quotes. Those that name no source are looked for in `source`. */
export async function placeMoreQuotes(set: string, quotes: unknown, source?: string) {
  const result = { parts: [] as CardPart[], placements: [] as Placement[], missed: 0, found: 0 };
  for (const item of Array.isArray(quotes) ? quotes.slice(0, MOST_EXTRA_QUOTES) : []) {
    const place = isRecord(item) ? parsePlace(item) : undefined;
    if (!place?.quote) continue;
    const placement = await placeQuote(set, { source, ...place, crop: false }, newId());
    result[placement.status === 'found' ? 'found' : 'missed']++;
    if (placement.status === 'none') continue;
    result.parts.push({
      source: placement.source,
      anchor: placement.anchor,
      excerpt: excerptOf({ ...place, excerpt: undefined }, placement),
    });
    result.placements.push(placement);
  }
  return result;
}

function placementLine({ status, name, label, anchor, image, why }: Placement): string | undefined {
  if (status === 'found') {
    const n = anchor?.type === 'pdf' ? anchor.rects.length : 0;
    return (
      mt(`原文定位：${name} ${label}`, `Located in source: ${name} ${label}`) +
      (n > 0 ? mt(`，${n} 行`, `, ${n} lines`) : '') +
      (image ? mt('，已截图', ', cropped to an image') : '')
    );
  }
  if (status === 'page')
    return mt(
      `没在原文里找到这句原句，只记了 ${label}（能跳到这一页，没有高亮）。可以从 read_page 返回的文字层里逐字复制更有特征的一两句，用 update_card 补上位置`,
      `The quote was not found in the source; only ${label} was recorded (it can jump to that page, with no highlight). You can copy one or two more distinctive sentences verbatim from the text layer returned by read_page and add the location with update_card`,
    );
  if (status === 'web')
    return mt(
      '网页原文：存了原句，打开网页时按原句高亮',
      'Web source: the quote was saved and will be highlighted when the page is opened',
    );
  return why && mt(`没有记原文位置：${why}`, `No source location recorded: ${why}`);
}

/** For the end of a card tool's reply; the counts are those of `placeMoreQuotes`. */
export function placementReport(placement: Placement | undefined, missed = 0, located = 0): string {
  const report = lines(
    placement && placementLine(placement),
    located > 0 &&
      mt(`more_quotes：${located} 段已定位`, `more_quotes: ${located} located`) +
        (missed === 0 ? mt('，全部找到', ', all found') : ''),
    missed > 0 && mt(`more_quotes 里有 ${missed} 段没找到原句`, `${missed} quote(s) in more_quotes were not found`),
  );
  return report && `\n${report}`;
}

/** For the user. */
export function placeStatusText({ status, label }: Placement): string {
  if (status === 'found') return mt(`原文 ${label} 已定位`, `Located in the source at ${label}`);
  if (status === 'page') return mt(`只记了 ${label}，没找到原句`, `Only recorded ${label}; the quote was not found`);
  return status === 'web'
    ? mt('网页原文，打开时按原句查找', 'Web source; the quote will be searched for when it is opened')
    : '';
}

/** The parts with the excerpts that `part_excerpts` gives them. */
export function applyPartExcerpts(parts: CardPart[] | undefined, changes: unknown): CardPart[] | undefined {
  if (!Array.isArray(changes) || changes.length === 0) return parts;
  const changed = [...(parts ?? [])];
  for (const change of changes) {
    const { index, excerpt }: Args = change ?? {};
    const at = Number(index) - 1;
    if (!changed[at])
      throw new Error(
        tx('没有合并段 {index}（这张卡片有 {length} 个合并段）', { index: String(index), length: changed.length }),
      );
    if (typeof excerpt !== 'string') throw new Error(tx('part_excerpts 每项要有 excerpt'));
    changed[at] = { ...changed[at], excerpt: linkWebPictures(excerpt, changed[at].excerpt) };
  }
  return changed;
}
