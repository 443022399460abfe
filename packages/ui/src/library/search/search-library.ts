/*
 * Answers library searches and related-card lookups by one of two routes. Where the platform
 * offers a semantic service, the call is handed on to it; otherwise the open vault is turned into
 * an index inside the page and queried there. Both exported functions read platform and vault from
 * the app store when called, so the route can differ from one call to the next. With no vault, a
 * search throws while a lookup of related cards gives an empty list.
 */
import type { SearchAnswer, SearchOptions } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import type { Vault } from '@lumivane/core/library';
import { otherWordings, type SemHit } from '@lumivane/core/semantic';
import { useAppStore } from '../../frame/app/index.ts';
import { buildPageIndex, phoneQueryVector } from './page-index.ts';

async function searchInPage(vault: Vault, query: string, options: SearchOptions): Promise<SearchAnswer> {
  const start = performance.now();
  const { engine, pending } = await buildPageIndex(vault, true);
  const built = performance.now();
  const { mode = 'hybrid' } = options;
  const alt = otherWordings(query, options.alt);
  const withoutIndex = { v: null, note: tx('还没有电脑建的索引（电脑上打开「按意思搜」并同步后就有），只按关键词') };
  // A vector is asked for only when the mode is not keyword and the index holds vectors. With 0
  // vectors, a 'hybrid' query keeps v null and is answered as 'keyword' with the note.
  const { v, note }: Awaited<ReturnType<typeof phoneQueryVector>> =
    mode === 'keyword' ? { v: null } : engine.vectors > 0 ? await phoneQueryVector(query) : withoutIndex;
  // While v is null the other wordings get no vector either, and none is asked for.
  const wordings = await Promise.all(alt.map(async (q) => ({ q, vec: v && (await phoneQueryVector(q)).v })));
  const embedMs = Math.round(performance.now() - built);
  return {
    hits: engine.search(query, v, { ...options, alt: wordings }),
    mode: v ? mode : 'keyword',
    ...(note && { note }),
    ms: Math.round(performance.now() - built),
    embedMs,
    cross: engine.crossLangs(query),
    alt,
    buildMs: Math.round(built - start),
    pending: pending.length,
  };
}

/** Searches the whole library: through the main process, or where there is none in an index of the page's own. */
export async function searchLibrary(query: string, options: SearchOptions = {}): Promise<SearchAnswer> {
  const { platform, vault } = useAppStore.getState();
  if (platform?.semantic) return platform.semantic.search(query, options);
  if (!vault) throw new Error(tx('书库未打开'));
  return searchInPage(vault, query, options);
}

/** What is near a card in meaning, and whether the card still waits for a computer to index it. */
export async function relatedTo(card: string, k: number): Promise<{ hits: SemHit[]; waiting: boolean }> {
  const { platform, vault } = useAppStore.getState();
  if (platform?.semantic) return { hits: await platform.semantic.related({ card }, k), waiting: false };
  if (!vault) return { hits: [], waiting: false };
  const { engine, pending, indexed } = await buildPageIndex(vault, false);
  // A card counts as waiting only if something has been indexed already; with indexed at 0 the
  // answer is false even for a pending card.
  return { hits: engine.related({ card }, k), waiting: indexed > 0 && pending.some((item) => item.card === card) };
}
