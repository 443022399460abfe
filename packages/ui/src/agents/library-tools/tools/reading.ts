/*
 * Lists the sources of a collection and reads them page by page, as text, as search results or
 * with a picture of one page. `readSource` settles the range of pages and hands it to `placesOf`
 * or `pagesOf`. Both stop at a limit and end with the arguments for the next call, so a long
 * source can be read in several calls without gaps. Web links take a separate path, as only their
 * address is stored.
 */
import type { ToolReply } from '@lumivane/core/channels';
import { mt } from '@lumivane/core/i18n';
import { joinPath, type SourceEntry } from '@lumivane/core/library';
import { decodeText } from '@lumivane/core/text';
import { normalise } from '../../../library/quotes/index.ts';
import { base64Of } from '../../thread/index.ts';
import { type Args, library, setName, setOf } from '../library.ts';
import { resolveSetRef, resolveSourceRef } from '../lookups.ts';
import { noSuchPage, requireInside, type SourceText, withSourceText } from '../source-text.ts';
import { countArg, firstOf, lines, listed, textArg } from '../wording.ts';
import { passage } from './searching.ts';

const MOST_SOURCES = 500;
const MOST_CHARACTERS = 20_000;
const MOST_PLACES = 40;
const PLACES_PER_PAGE = 10;
/** What follows this closely stands in the same passage. */
const SAME_PLACE = 80;

export function listSources(args: Args): string {
  const { id, sources, folders } = setOf(resolveSetRef(args.set));
  const cards = Map.groupBy(library().known.cardsOf(id), ({ source }) => source);
  const listing = sources
    .map(({ path, kind }) => {
      const [name, n] = [path.replace(/^sources\//, ''), cards.get(path)?.length ?? 0];
      return mt(`- ${name}（${kind}，${n} 张卡片）`, `- ${name} (${kind}, ${n} card(s))`);
    })
    .sort();
  return lines(
    mt(
      `集合「${setName(id)}」有 ${sources.length} 份原文`,
      `Collection "${setName(id)}" has ${sources.length} source(s)`,
    ),
    ...firstOf(listing, MOST_SOURCES),
    folders.length > 0 && mt(`文件夹：${listed(folders)}`, `Folders: ${listed(folders)}`),
  );
}

const unitName = ({ unit }: SourceText, number: number): string =>
  unit === 'page' ? mt(`第 ${number} 页`, `page ${number}`) : mt(`第 ${number} 节`, `section ${number}`);

const heading = ({ unit, count }: SourceText, name: string): string =>
  mt(`${name}（共 ${count} ${unit === 'page' ? '页' : '节'}）`, `${name} (${count} ${unit}(s))`);

/** Lists where a text occurs, whatever line breaks and hyphens stand in it. */
async function placesOf(source: SourceText, sought: string, first: number, last: number): Promise<string> {
  // Both sides are normalised the same way, or a phrase broken across lines would not match.
  const wanted = normalise(sought).norm;
  const places: string[] = [];
  let number = first;
  // The limit is tested between pages, so the list can pass 40: with 39 places, a page may still
  // add 10. An empty `wanted` skips the loop and is reported as not found.
  for (; wanted && number <= last && places.length < MOST_PLACES; number++) {
    const text = await source.text(number);
    const { norm, at } = normalise(text);
    let found = norm.indexOf(wanted);
    for (let count = 0; found >= 0 && count < PLACES_PER_PAGE; count++) {
      // Given only for a page too long for one answer. It is the start of the line with the match
      // (0 on the first line), in the form that `readSource` takes as `offset`. `at` leads from
      // the normalised text back to the original.
      const offset = text.length > MOST_CHARACTERS ? `, offset ${text.lastIndexOf('\n', at[found]) + 1}` : '';
      places.push(`- ${unitName(source, number)}${offset}: ${passage(text, at[found]!)}`);
      // Skips the match and 80 more characters: a match of 10 at index 100 continues the search at
      // 190.
      found = norm.indexOf(wanted, found + wanted.length + SAME_PLACE);
    }
  }
  if (places.length === 0) return mt(`没有找到「${sought}」。`, `"${sought}" does not occur.`);
  // Pages are left only when the limit ended the loop; `number` is then the first page not yet
  // searched.
  return lines(...places, number <= last && mt(`（用 page: ${number} 接着找）`, `(go on with page: ${number})`));
}

/** As many whole pages as fit; a single one that is too long comes in pieces. */
async function pagesOf(source: SourceText, first: number, last: number, offset: number): Promise<string> {
  const blank = source.picture
    ? mt('（没有文字层；用 image: true 看这一页的图片）', '(no text layer; see this page with image: true)')
    : mt('（空）', '(empty)');
  const readOn = (where: string) => mt(`（还没读完：用 ${where} 接着读）`, `(there is more: read on with ${where})`);
  const pieces: string[] = [];
  let room = MOST_CHARACTERS;
  for (let number = first; number <= last; number++) {
    // The offset applies to the first page alone; later pages start at their beginning. A page
    // without text gets a remark in its place, so that it is not silently missing.
    const text = (await source.text(number)).slice(number === first ? offset : 0) || blank;
    // A later page that does not fit is left whole for the next call. Only the first is ever cut,
    // or an answer could come out empty.
    if (text.length > room && number > first) return lines(...pieces, readOn(`page: ${number}`));
    const title = `--- ${[unitName(source, number), source.title?.(number)].filter(Boolean).join(' · ')} ---`;
    if (text.length > room) {
      const lineEnd = text.lastIndexOf('\n', room) + 1;
      // Cuts after a line break if that keeps more than half the room. With 20,000 free, a line
      // ending at 15,000 is used, but one at 6,000 is not, and the cut falls at 20,000.
      const end = lineEnd > room / 2 ? lineEnd : room;
      // `end` counts within the slice, so the old offset is added: 20,000 plus 15,000 reads on at
      // 35,000. A hard cut can split a surrogate pair, which `toWellFormed` repairs.
      return lines(title, text.slice(0, end).toWellFormed(), readOn(`page: ${number}, offset: ${offset + end}`));
    }
    pieces.push(title, text.toWellFormed());
    room -= title.length + text.length;
  }
  return lines(...pieces);
}

async function webLinkText({ set, path, name }: SourceEntry): Promise<string> {
  // Has to pass before the bytes are read.
  await requireInside(joinPath(set, path));
  const bytes = await library().readSource(set, path);
  return lines(
    mt(
      `${name} 是一个网页链接，书库里只存了它的地址：`,
      `${name} is a web link, of which the library keeps only the address:`,
    ),
    bytes && decodeText(bytes).slice(0, 2000),
  );
}

export async function readSource(args: Args): Promise<string | ToolReply> {
  const entry = resolveSourceRef(resolveSetRef(args.set), args.source);
  if (entry.kind === 'web') return webLinkText(entry);
  return withSourceText(entry.set, entry.path, async (source) => {
    const first = countArg(args.page) ?? 1;
    if (first > source.count) throw new Error(noSuchPage(source, entry.name, first));
    const picture = args.image === true ? await source.picture?.(first) : undefined;
    // A picture shows one page, so the text keeps to that page too. Otherwise `to` is held between
    // the first page and the end: with 12 pages, `to: 99` gives 12, and `to: 2` from page 5 gives
    // 5.
    const last = picture ? first : Math.max(first, Math.min(countArg(args.to) ?? source.count, source.count));
    const sought = textArg(args.find);
    const body = sought
      ? placesOf(source, sought, first, last)
      : pagesOf(source, first, last, countArg(args.offset) ?? 0);
    const text = lines(heading(source, entry.name), await body);
    if (!picture) return text;
    return { ok: true, text, image: { data: await base64Of(picture), mimeType: picture.type } };
  });
}
