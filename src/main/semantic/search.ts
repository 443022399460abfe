import type { SearchAnswer, SearchOptions, SemStatus } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import {
  hitKey,
  MODEL_KEY,
  otherWordings,
  queryInput,
  type RelatedTarget,
  rememberVector,
  type SemHit,
} from '@lumivane/core/semantic';
import type { EmbedHelper } from './embed-helper.ts';
import type { OpenLibrary } from './open-library.ts';

export interface SearchPorts {
  /** The one that is open now. */
  library(): OpenLibrary;
  helper: Pick<EmbedHelper, 'ensure' | 'texts'>;
  status: SemStatus;
  /** Resolves when it is known whether the model is installed. */
  examined: Promise<unknown>;
  changed(): void;
}

/** Milliseconds that a search waits for the library to be read. */
const PATIENCE = { typing: 150, otherwise: 20_000 };
const MOST_HITS = 200;
const LONGEST_QUERY = 2000;

const countOf = (k: unknown, usual: number): number => Math.min(MOST_HITS, Math.ceil(Number(k)) || usual);

function atMost<Result>(ms: number, work: Promise<Result>): Promise<Result | undefined> {
  const { promise, resolve } = Promise.withResolvers<undefined>();
  const timer = setTimeout(resolve, ms);
  return Promise.race([work, promise]).finally(() => clearTimeout(timer));
}

const joined = (hits: readonly SemHit[]): SemHit[] => [
  ...Map.groupBy(hits, ({ id, item }) => hitKey({ ...item, id }))
    .values()
    .map(([first]) => first!),
];

/** True once all but the documents has been read, which may take minutes. */
const allButDocuments = (index: OpenLibrary['index'], set?: string): Promise<boolean> =>
  index.load(set).then(() => true);

/** What is known from earlier is followed at once. Else it is written down when nobody waits for the library any more. */
async function keepUp({ index, lasting }: OpenLibrary): Promise<void> {
  if (!lasting.isThere()) await index.settle();
  await lasting.follow();
}

/** Answers searches. None fails for want of the model: it goes on by keywords and says why. */
export function createSearch({ library, helper, status, examined, changed }: SearchPorts) {
  const vectors = new Map<string, Float32Array>();
  const hasModel = () => status.enabled && status.installed;

  async function queryVec(query: string): Promise<Float32Array> {
    const known = vectors.get(query);
    if (known) return known;
    const start = performance.now();
    const [vector] = await helper.texts([queryInput(query)]);
    if (!vector?.length) throw new Error(tx('模型进程出错'));
    status.stats.queryMs = Math.round(performance.now() - start);
    rememberVector(vectors, query, vector);
    return vector;
  }

  function whyKeywords(): string {
    if (!status.enabled) return tx('语义搜索没打开，只用了关键词');
    return status.installed ? tx('还没有索引，只用了关键词') : tx('模型还没下载好，只用了关键词');
  }

  /** From then on only what changes is read, and what was known before the start is of no more use. */
  const readOnce = new WeakSet<OpenLibrary>();
  function hasBeenRead(opened: OpenLibrary): boolean {
    if (opened.index.isSettled()) readOnce.add(opened);
    return readOnce.has(opened);
  }

  /** Resolves when all can be found; with true where the index that outlasts the application knows it sooner. */
  async function allRead(opened: OpenLibrary, set?: string): Promise<boolean> {
    const { index, catchUp, lasting } = opened;
    const read = catchUp(set)
      .then(index.settle)
      .then(() => false);
    // It knows words alone.
    if (status.enabled || hasBeenRead(opened) || !lasting.isThere()) return read;
    return Promise.race([read, lasting.follow().then((isWhole) => isWhole || read)]);
  }

  async function semanticSearch(asked: string, options: SearchOptions = {}): Promise<SearchAnswer> {
    const { mode, k, set, cards, quick } = options;
    const query = asked.trim().slice(0, LONGEST_QUERY);
    const opened = library();
    const { index, lasting } = opened;
    const most = countOf(k, 20);
    const alt = otherWordings(query, options.alt);
    const isFirst = !hasBeenRead(opened);
    const fromBefore = () => lasting.search([query, ...alt].join(' '), { k: most, set, cards });
    const known = quick && isFirst ? fromBefore() : undefined;
    const isWhole = !quick && (await atMost(PATIENCE.otherwise, allRead(opened, set))) === true;
    const isRead = quick ? await atMost(PATIENCE.typing, allButDocuments(index, set)) : !isWhole;
    void keepUp(opened);
    if (mode !== 'keyword') await examined;
    const start = performance.now();
    const { engine } = index;
    let found: Float32Array[] = [];
    let note: string | undefined;
    if (mode !== 'keyword' && query && hasModel() && engine.vectors > 0) {
      try {
        found = [await queryVec(query), ...(await Promise.all(alt.map(queryVec)))];
      } catch (error) {
        note = tx('按意思搜失败，只用了关键词：{message}', { message: (error as Error).message });
      }
    } else if (mode && mode !== 'keyword') note = whyKeywords();
    const embedded = performance.now();

    const [vec = null, ...others] = found;
    const used = !vec ? 'keyword' : mode === 'semantic' ? mode : 'hybrid';
    const wordings = alt.map((q, at) => ({ q, vec: others[at] ?? null }));
    const read = engine.search(query, vec, { mode: used, k: most, set, cards, alt: wordings });
    let hits = read;
    if (isFirst && !hasBeenRead(opened) && used !== 'semantic') {
      const before = await (known ?? fromBefore());
      // Where it is all there is, what has been read so far may be older.
      hits = isWhole ? before : joined(isRead ? [...read, ...before] : [...before, ...read]);
    }
    status.stats.searchMs = Math.round(performance.now() - embedded);
    changed();
    return {
      hits: hits.slice(0, most),
      mode: used,
      ...(note && { note }),
      ms: Math.round(performance.now() - start),
      embedMs: vec ? Math.round(embedded - start) : 0,
      cross: engine.crossLangs(query),
      alt,
      partial: !(index.isSettled() || isWhole),
      unreadable: status.unreadable.slice(0, 20),
    };
  }

  return {
    semanticSearch,

    async semanticRelated(target: RelatedTarget, k?: number): Promise<SemHit[]> {
      if (!status.enabled) return [];
      const { index } = library();
      await index.load();
      return index.engine.related(target, countOf(k, 10));
    },

    /** For a phone, which has the shards but no model. */
    async semanticQueryVector(query: string): Promise<{ modelKey: string; vector: Float32Array } | null> {
      await examined;
      return hasModel() && query.trim() ? { modelKey: MODEL_KEY, vector: await queryVec(query.trim()) } : null;
    },

    /** Reads the library and loads the model while the user types. */
    async semanticWarm(): Promise<void> {
      const opened = library();
      void opened.catchUp();
      void keepUp(opened);
      await examined;
      if (hasModel()) helper.ensure('text').catch(() => {});
    },
  };
}
