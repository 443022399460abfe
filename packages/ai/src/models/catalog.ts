/*
 * Turns the public model catalog into one entry per provider and uses it to update the models that
 * are built in. fetchCatalog downloads the document and hands it to parseCatalog, which sorts each
 * vendor's models into usable ones and dropped ids. mergeCatalog then combines such an entry with
 * the built-in models and the vendor's own list. New models start as a copy of their closest
 * relative with cautious limits, and afterwards every model gets whatever facts the two sources
 * know.
 */
import type { ListEntry } from './vendor-list.ts';
import {
  asAmount,
  asList,
  asObject,
  asText,
  type ChatModel,
  type Fetch,
  isChatId,
  isVendorId,
  VENDORS,
} from './vendors.ts';

/**
 * An optional field that is absent means that the catalog does not say, and mergeModel then keeps
 * the value it has.
 */
export interface CatalogModel {
  id: string;
  name: string;
  released?: string;
  context?: number;
  output?: number;
  vision: boolean;
  /** Takes sound. */
  hears?: boolean;
  reasoning: boolean;
  /** Per million tokens. */
  cost?: { input: number; output: number; cacheRead: number; cacheWrite: number };
}

export interface CatalogEntry {
  models: CatalogModel[];
  /** Ids that must not be offered. */
  drop: string[];
}

export interface Catalog {
  /** When it was fetched, or found unchanged. */
  at: number;
  /**
   * Sent back by fetchCatalog's caller to ask whether anything changed; parseCatalog leaves it
   * unset.
   */
  etag?: string;
  providers: Record<string, CatalogEntry>;
}

const CATALOG_URL = 'https://models.dev/api.json';

/**
 * Many models share this one object as their cost, so it must not be written to.
 */
export const FREE = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 };

/**
 * Makes "GLM 4 Air" from "zai/glm-4_air": the path goes, the rest is split at hyphens and
 * underscores, and only "gpt" and "glm" become capitals throughout.
 */
const nameOf = (id: string) =>
  id
    .replace(/^.*\//, '')
    .split(/[-_]/)
    .map((word) => (/^g(?:pt|lm)$/.test(word) ? word.toUpperCase() : word.charAt(0).toUpperCase() + word.slice(1)))
    .join(' ');

/**
 * Compares dates as text, which works while they begin with the year. A missing date counts as
 * empty and so comes last.
 */
const newestFirst = (a = '', b = '') => Number(a < b) - Number(a > b);

/**
 * Silence counts in a model's favour: only an explicit false for tools, or a list of outputs
 * without text, rules it out.
 */
function isUsable(id: string, model: Record<string, unknown>): boolean {
  const { output } = asObject(model.modalities);
  return isChatId(id) && model.tool_call !== false && (!Array.isArray(output) || output.includes('text'));
}

function catalogModel(id: string, model: Record<string, unknown>): CatalogModel {
  const limit = asObject(model.limit);
  const prices = asObject(model.cost);
  const senses = asList(asObject(model.modalities).input);
  // Missing cache prices count as 0, but a missing input or output price stays undefined and
  // leaves the whole cost unknown, so that half a price is never shown as a full one.
  const [input, output, cacheRead = 0, cacheWrite = 0] = ['input', 'output', 'cache_read', 'cache_write'].map((name) =>
    asAmount(prices[name]),
  );
  // A limit of 0 is treated as unknown; otherwise it would replace a model's real limit when
  // merged.
  return {
    id,
    name: (asText(model.name) ?? nameOf(id)).replace(/\s*\(latest\)$/i, ''),
    released: asText(model.release_date),
    context: asAmount(limit.context) || undefined,
    output: asAmount(limit.output) || undefined,
    vision: senses.includes('image'),
    ...(senses.includes('audio') && { hears: true }),
    reasoning: model.reasoning === true,
    cost: input === undefined || output === undefined ? undefined : { input, output, cacheRead, cacheWrite },
  };
}

/** Null when the document is not the public catalog. */
export function parseCatalog(document: unknown, now: number): Catalog | null {
  const providers: Catalog['providers'] = {};
  for (const [provider, { catalog }] of Object.entries(VENDORS)) {
    const listed = catalog ? Object.entries(asObject(asObject(asObject(document)[catalog]).models)) : [];
    // Without an entry, mergeCatalog falls back to the built-in models and the vendor's list.
    if (listed.length === 0) continue;
    const entry: CatalogEntry = { models: [], drop: [] };
    for (const [key, value] of listed) {
      const model = asObject(value);
      const id = typeof model.id === 'string' ? model.id : key;
      // Ids of other makers are neither offered nor dropped.
      if (!id || !isVendorId(provider, id)) continue;
      if (model.status === 'deprecated' || !isUsable(id, model)) entry.drop.push(id);
      else entry.models.push(catalogModel(id, model));
    }
    entry.models.sort((a, b) => newestFirst(a.released, b.released));
    providers[provider] = entry;
  }
  // At least three vendors must have models, so an error page or a changed format does not pass
  // for a catalog.
  return Object.keys(providers).length >= 3 ? { at: now, providers } : null;
}

/** Gives `same` when the catalog with this ETag is still the current one. */
export async function fetchCatalog(fetch: Fetch, etag?: string): Promise<Catalog | 'same'> {
  const response = await fetch(CATALOG_URL, {
    headers: { accept: 'application/json', ...(etag && { 'if-none-match': etag }) },
    signal: AbortSignal.timeout(30_000),
  });
  // Must come before the range check, which would throw for 304.
  if (response.status === 304) return 'same';
  if (response.status < 200 || response.status > 299) throw new Error(`model catalog ${response.status}`);
  const catalog = parseCatalog(await response.json(), Date.now());
  if (!catalog) throw new Error('model catalog: unexpected format');
  return { ...catalog, etag: response.headers.get('etag') ?? undefined };
}

/** The library's types know no sound. */
const inputsOf = (vision: boolean, hears = false) =>
  ['text', ...(vision ? ['image'] : []), ...(hears ? ['audio'] : [])] as ChatModel['input'];

/**
 * The vendor's list goes before the catalog, and the catalog before the model's present values.
 * With neither vision nor a context window to go by, the model is returned as it is.
 */
function mergeModel(model: ChatModel, known?: CatalogModel, listed?: ListEntry): ChatModel {
  const vision = listed?.vision ?? known?.vision;
  if (vision === undefined && listed?.contextWindow === undefined) return model;
  return {
    ...model,
    cost: known?.cost ? { ...known.cost } : model.cost,
    contextWindow: listed?.contextWindow ?? known?.context ?? model.contextWindow,
    maxTokens: known?.output ?? model.maxTokens,
    input: vision === undefined ? model.input : inputsOf(vision, known?.hears),
  };
}

/** The model whose id shares the longest beginning with this one most likely speaks the same protocol. */
function closestRelative(models: readonly ChatModel[], id: string): ChatModel | undefined {
  // Counts the letters that both ids share at the start. The added null character guarantees a
  // difference: without it, "gpt-5" against "gpt-5-mini" would give -1 instead of 5 and rank the
  // best match last.
  const shared = (other: string) => [...`${id}\0`].findIndex((letter, at) => letter !== other[at]);
  // Ties go to the earlier model, and even one that shares no letter can win; only an empty list
  // gives undefined.
  return models.toSorted((a, b) => shared(b.id) - shared(a.id))[0];
}

/** For a model of which no more than its id is known: what the vendor would refuse must not be offered. */
function carefulFacts(id: string) {
  // Reads the window from an id such as "b-5-8k" as 8 × 1024 = 8192. An id without such a part
  // gets 128,000.
  const window = Number(/(?:^|[-_])(\d+)k(?![a-z\d])/i.exec(id)?.[1] ?? 0) * 1024 || 128_000;
  return { cost: FREE, contextWindow: window, maxTokens: Math.min(4096, window / 2), input: inputsOf(false) };
}

/** Brings one provider's built-in models up to date with the public catalog and the vendor's own list. */
export function mergeCatalog(
  builtIn: readonly ChatModel[],
  entry?: CatalogEntry,
  list: ListEntry[] = [],
): { models: readonly ChatModel[]; hidden: Set<string> } {
  // Built-in models with a dropped id stay in `models`; the caller has to apply `hidden`.
  const hidden = new Set(entry?.drop);
  if (!entry && list.length === 0) return { models: builtIn, hidden };
  const known = new Map(entry?.models.map((model) => [model.id, model]));
  const listed = new Map(list.map((model) => [model.id, model]));
  const models = new Map(builtIn.map((model) => [model.id, model]));
  // An id found in both sources is added once, as the second time `models` already has it.
  for (const id of [...listed.keys(), ...known.keys()]) {
    const relative = models.has(id) || hidden.has(id) ? undefined : closestRelative(builtIn, id);
    if (!relative) continue;
    const name = known.get(id)?.name ?? listed.get(id)?.name ?? nameOf(id);
    // The order of the spreads matters: the careful facts must overwrite the relative's cost,
    // limits and inputs, leaving mainly its protocol.
    models.set(id, { ...relative, ...carefulFacts(id), id, name, reasoning: known.get(id)?.reasoning ?? false });
  }
  const merged = [...models.values()].map((model) => mergeModel(model, known.get(model.id), listed.get(model.id)));
  return { models: merged.sort((a, b) => newestFirst(known.get(a.id)?.released, known.get(b.id)?.released)), hidden };
}
