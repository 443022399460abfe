/*
 * Writes a search result as plain text for an agent: a line on how the search was made, hints,
 * then the numbered hits with their references. The query goes through searchLibrary, and hits
 * from sources that are links are taken out before anything is counted or printed, so fewer than k
 * may remain.
 */
import type { SearchOptions } from '@lumivane/core/channels';
import { langTag, tx } from '@lumivane/core/i18n';
import { joinPath } from '@lumivane/core/library';
import type { SearchMode, SemHit } from '@lumivane/core/semantic';
import { useAppStore } from '../../frame/app/index.ts';
import { hitDisplay, setName } from './hits.ts';
import { previewText } from './preview.ts';
import { searchLibrary } from './search-library.ts';

export const modeName = (mode: SearchMode): string =>
  ({ hybrid: tx('混合'), semantic: tx('按意思'), keyword: tx('关键词') })[mode];

function referenceOf({ item: { set, card, source, page, section } }: SemHit): string {
  // The card's id starts with its set and a slash: 'S/a' in set 'S' is cut at 1 + 1 and gives
  // 'card:a'.
  if (card) return `card:${card.slice(set.length + 1)}`;
  return page ? `page:${source} p.${page}` : `note:${source}${section ? ` § ${section}` : ''}`;
}

function hitLines(hit: SemHit, at: number): string[] {
  const { title, text, where } = hitDisplay(hit);
  // Compared with undefined, so that a similarity of 0 is still printed, as 0.00.
  const similarity = hit.sim === undefined ? '' : tx(' 相似度 {v0}', { v0: hit.sim.toFixed(2) });
  return [
    `${at + 1}. [${setName(hit.item.set)}] ${referenceOf(hit)}${title && ` 「${title}」`}${similarity}`,
    // The passage that matched says more than how a long card begins.
    `   ${previewText(hit.item.preview) || text}`,
    ...(where ? [`   ${tx('出处：{where}', { where })}`] : []),
  ];
}

/** To an agent, what a link out of the library leads to is a file outside. */
async function withoutLinked(hits: SemHit[]): Promise<SemHit[]> {
  const sources = [...new Set(hits.flatMap(({ item: { set, source } }) => (source ? [joinPath(set, source)] : [])))];
  const targets = sources.length > 0 ? await useAppStore.getState().platform?.linkTargets?.(sources) : undefined;
  // Targets are matched to sources by position. Where the platform can't tell, targets is
  // undefined and no hit is removed.
  const linked = sources.filter((_, at) => targets?.[at]);
  // A hit on a card stays even if its source is a link.
  return hits.filter(({ item: { set, card, source } }) => card || !source || !linked.includes(joinPath(set, source)));
}

/** What an agent is told of a search. */
export async function searchNotesText(query: string, options: SearchOptions = {}): Promise<string> {
  if (!query.trim()) return tx('查询为空');
  // Keeps k a whole number from 1 to 30: 0 becomes 1, 2.6 becomes 3 and 99 becomes 30.
  const k = Math.min(30, Math.max(1, Math.round(options.k ?? 10)));
  const { hits: found, mode, note, cross, alt, partial } = await searchLibrary(query, { ...options, k });
  const hits = await withoutLinked(found);
  const names = new Intl.DisplayNames(langTag(), { type: 'language' });
  // The advice to search in another language is given only if no other wordings were already used.
  const langs = alt.length === 0 && cross.map((lang) => names.of(lang)).join(' / ');
  return [
    tx('搜索方式：{v0}{v1}，{length} 条', { v0: modeName(mode), v1: note ? `（${note}）` : '', length: hits.length }),
    ...(langs ? [tx('书库里很多资料是{langs}：用{langs}的说法再搜一次可能更准。', { langs })] : []),
    ...(partial ? [tx('书库还没读完，结果可能不全。')] : []),
    ...hits.flatMap(hitLines),
    ...(hits.length > 0 ? ['', tx('要看卡片全文，用读取卡片的工具（按卡片 id）。')] : []),
  ].join('\n');
}
