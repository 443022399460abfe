import { createQueue } from '../queue/index.ts';
import { type DetectedLang, detectLang } from '../text/index.ts';
import { bestOf } from './best.ts';
import type { IndexItem, ItemPlace } from './items.ts';
import { KeywordIndex } from './keyword-index.ts';
import { calibrate, countLanguages, type LangCounts, offsetBetween } from './languages.ts';
import type { Shard, ShardItem } from './shard.ts';
import { placeOf, snippet } from './snippet.ts';
import { wordPattern } from './tokens.ts';
import { VectorStore } from './vector-store.ts';
import { WideMap } from './wide-map.ts';

export type SearchMode = 'hybrid' | 'semantic' | 'keyword';

export interface SemHit {
  id: string;
  item: ItemPlace & { preview: string };
  /** Cosine similarity, where a vector took part. */
  sim?: number;
}

export interface EngineOptions {
  mode?: SearchMode;
  k?: number;
  set?: string;
  /** Cards only. */
  cards?: boolean;
  /** Other wordings of the query. */
  alt?: { q: string; vec: Float32Array | null }[];
}

export type RelatedTarget = { card: string } | { chunk: string };

/** Awaited between the steps of long work; lets the thread do other things now and then. */
export type Pace = () => Promise<void> | void;

interface Candidate {
  item: IndexItem | ShardItem;
  weight: number;
  sim?: number;
}

/** The constant of reciprocal rank fusion. */
const FUSION = 30;
/** Below this, two texts have nothing to do with each other. */
const LEAST_SIMILARITY = 0.2;
/** A card has several items, and gives one hit. */
const SPARE = 4;
const CROSS_SHARE = 0.2;
const REMOVED_BEFORE_REBUILD = 5000;

/** In a PDF and in a wrapped text, the end of a line tears words apart. */
const TORN = /\p{Script=Han}\r?\n[ \t]*\p{Script=Han}|\b[A-Za-z]+-\n[a-z]+/gu;

export function wordsOf({ title, text, extra = '', image, card }: IndexItem): string {
  if (image) return '';
  const words = `${title}\n\n${text}\n\n${extra}`;
  return card ? words : `${words} ${(words.match(TORN) ?? []).join(' ').replace(/-?\r?\n[ \t]*/g, '')}`;
}

const sameWords = (a: IndexItem, b: IndexItem): boolean =>
  a === b || (a.text === b.text && a.title === b.title && a.extra === b.extra);
/** The items of one card, and text and picture of one page, are the same hit. */
export const hitKey = ({ id, set, card, source, page }: ItemPlace & { id: string }): string =>
  card ?? (page ? `${set}/${source}#${page}` : id);

/** Search by keywords and by vectors over all loaded sets. */
export class SemanticEngine {
  private keywords = new KeywordIndex();
  private readonly store = new VectorStore();
  private readonly items = new WideMap<IndexItem>();
  private readonly sets = new Map<string, { items: readonly IndexItem[]; languages: LangCounts }>();
  /** Rows of a shard whose card or source is gone. */
  private readonly orphans = new WeakSet<ShardItem>();
  private readonly inTurn = createQueue();
  private readonly pace: Pace;

  constructor(pace: Pace = () => {}) {
    this.pace = pace;
  }

  get size(): number {
    return this.items.size;
  }

  get vectors(): number {
    return this.store.size;
  }

  /**
   * Replaces what is loaded of a set; only changed items are read anew. `unread` names the sources that exist but gave
   * no items: their rows of the shard are found all the same.
   */
  setSet(set: string, shard: Shard | null, items: readonly IndexItem[], unread?: ReadonlySet<string>): Promise<void> {
    return this.inTurn(async () => {
      await this.replaceItems(set, items);
      if (!shard || !this.store.put(set, shard)) return this.store.drop(set);
      for (const row of shard.items) {
        const isThere = row.set === set && (this.items.has(row.id) || unread?.has(row.source ?? ''));
        if (isThere) this.orphans.delete(row);
        else this.orphans.add(row);
      }
    });
  }

  dropSet(set: string): Promise<void> {
    return this.setSet(set, null, []);
  }

  search(query: string, vec: Float32Array | null, options: EngineOptions = {}): SemHit[] {
    const { mode = 'hybrid', k = 20, set, cards, alt = [] } = options;
    const wanted = (item: ItemPlace) => (!set || item.set === set) && (!cards || !!item.card);
    const wordings = [{ q: query, vec }, ...alt];
    const byMeaning = vec !== null && mode !== 'keyword';
    const lists: Candidate[][] = [];
    if (!byMeaning || mode === 'hybrid') for (const { q } of wordings) lists.push(this.byWords(q, k * SPARE, wanted));
    if (byMeaning) {
      const vectors = [...wordings.flatMap((wording) => wording.vec ?? []), ...this.shifted(query, vec)];
      for (const vector of vectors) lists.push(this.byVector(vector, k * SPARE, wanted));
    }
    const words = wordPattern(wordings.map(({ q }) => q).join(' '));
    return fuse(lists)
      .slice(0, k)
      .map(({ item, sim }) => this.hit(item, sim ?? (byMeaning ? this.store.dot(vec, item.id) : undefined), words));
  }

  related(target: RelatedTarget, k = 10): SemHit[] {
    const own = this.store.find(
      (item) => !this.orphans.has(item) && ('card' in target ? item.card === target.card : item.id === target.chunk),
    );
    if (!own) return [];
    const self = hitKey(own.item);
    const near = this.store
      .search(own.vec, (k + 1) * SPARE, (item) => !this.orphans.has(item) && item.card !== self)
      .filter(({ item, score }) => score >= LEAST_SIMILARITY && hitKey(item) !== self)
      .map(({ item, score }) => ({ item, sim: score, weight: 1 }));
    return fuse([near])
      .slice(0, k)
      .map(({ item, sim }) => this.hit(item, sim));
  }

  /** The languages, other than the query's, in which much of the library is written; the commonest first. */
  crossLangs(query: string): DetectedLang[] {
    const own = detectLang(query)?.lang;
    if (!own) return [];
    const counts: LangCounts = new Map();
    for (const { languages } of this.sets.values())
      for (const [lang, count] of languages) counts.set(lang, (counts.get(lang) ?? 0) + count);
    const total = counts.values().reduce((sum, count) => sum + count, 0);
    return [...counts]
      .filter(([lang, count]) => lang !== own && count >= CROSS_SHARE * total)
      .sort((a, b) => b[1] - a[1])
      .map(([lang]) => lang);
  }

  private async replaceItems(set: string, items: readonly IndexItem[]): Promise<void> {
    const kept = new Set(items);
    for (const item of items) {
      const former = this.items.get(item.id);
      if (former === item) continue;
      this.items.set(item.id, item);
      if (former && sameWords(former, item)) continue;
      if (former) this.keywords.remove(item.id, wordsOf(former));
      this.keywords.add(item.id, wordsOf(item));
      await this.pace();
    }
    for (const { id } of this.sets.get(set)?.items ?? []) {
      const former = this.items.get(id);
      if (!former || kept.has(former)) continue;
      this.keywords.remove(id, wordsOf(former));
      this.items.delete(id);
      await this.pace();
    }
    if (items.length > 0) this.sets.set(set, { items, languages: countLanguages(items) });
    else this.sets.delete(set);

    if (this.keywords.removed < REMOVED_BEFORE_REBUILD + this.keywords.size) return;
    const fresh = new KeywordIndex();
    for (const { items } of this.sets.values())
      for (const item of items) {
        if (this.items.get(item.id) === item) fresh.add(item.id, wordsOf(item));
        await this.pace();
      }
    this.keywords = fresh;
  }

  /** What has more of the query's words comes before what has one of them often. */
  private byWords(query: string, k: number, wanted: (item: ItemPlace) => boolean): Candidate[] {
    return this.keywords
      .search(query, k, (id) => wanted(this.items.get(id)!))
      .sort((a, b) => b.score * b.cover - a.score * a.cover)
      .map(({ id, cover }) => ({ item: this.items.get(id)!, weight: 0.3 + 0.8 * cover }));
  }

  private byVector(vec: Float32Array, k: number, wanted: (item: ItemPlace) => boolean): Candidate[] {
    const { items, scores, isPicture } = this.store.scoreAll(vec);
    const passes = (at: number) =>
      scores[at]! >= LEAST_SIMILARITY && wanted(items[at]!) && !this.orphans.has(items[at]!);
    return bestOf(calibrate(scores, isPicture), k, passes).map((at) => ({
      item: items[at]!,
      sim: scores[at]!,
      weight: 1,
    }));
  }

  /** The query's vector as it would be in the library's other languages. */
  private shifted(query: string, vec: Float32Array): Float32Array[] {
    const own = detectLang(query)?.lang ?? '';
    return this.crossLangs(query).flatMap((lang) => {
      const moved = offsetBetween(own, lang)?.map((offset, at) => offset + vec[at]!);
      const length = moved && Math.hypot(...moved);
      return moved && length ? [moved.map((value) => value / length)] : [];
    });
  }

  private hit(found: Candidate['item'], sim: number | undefined, words?: RegExp | null): SemHit {
    const item = this.items.get(found.id) ?? found;
    const preview = 'preview' in item ? item.preview : snippet(item, words);
    return { id: item.id, item: { ...placeOf(item), preview }, ...(sim !== undefined && { sim: Math.min(1, sim) }) };
  }
}

/** Reciprocal rank fusion. A hit keeps the item by which it was met first, and its highest similarity. */
function fuse(lists: Candidate[][]): Candidate[] {
  const fused = new Map<string, Candidate>();
  for (const list of lists) {
    const seen = new Set<string>();
    for (const { item, weight, sim } of list) {
      const key = hitKey(item);
      if (seen.has(key)) continue;
      const hit = fused.get(key) ?? { item, weight: 0 };
      hit.weight += weight / (FUSION + seen.size);
      if (sim !== undefined) hit.sim = Math.max(sim, hit.sim ?? sim);
      fused.set(key, hit);
      seen.add(key);
    }
  }
  return [...fused.values()].sort((a, b) => b.weight - a.weight);
}
