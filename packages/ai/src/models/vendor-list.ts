/*
 * Fetches a vendor's own list of models and reduces the differing answers to one entry shape. The
 * JSON goes through tolerant helpers, so missing fields become empty lists or undefined instead of
 * errors. Ids that are empty, not for chat or not offered for that vendor are dropped; the rest
 * are sorted downwards with numbers compared as numbers, so `m-10` precedes `m-9`.
 */
import { asAmount, asList, asObject, asText, type Fetch, isChatId, isVendorId } from './vendors.ts';

export interface ListEntry {
  id: string;
  name?: string;
  vision?: boolean;
  contextWindow?: number;
}

export interface ListAccess {
  baseUrl: string;
  apiKey: string;
  /** A null value asks for no such header. */
  headers?: Record<string, string | null>;
}

const LIST_TIMEOUT = 15_000;

/**
 * An id that is not text becomes empty, which the final filter removes.
 */
const entry = (id: unknown, name: unknown): ListEntry => ({ id: asText(id) ?? '', name: asText(name) });

/** The chat models that the vendor itself lists for this credential. */
export async function fetchModelList(fetch: Fetch, provider: string, access: ListAccess): Promise<ListEntry[]> {
  // Paths are appended with their own slash: `/v1//` becomes `/v1`, then `/v1/models`.
  const base = access.baseUrl.replace(/\/+$/, '');

  async function get(url: string, own: Record<string, string>) {
    const extra = Object.entries(access.headers ?? {}).filter((pair): pair is [string, string] => pair[1] !== null);
    // Later spreads win, so the credential's extra headers cannot replace an `own` header spelled
    // the same.
    const response = await fetch(url, {
      headers: { ...Object.fromEntries(extra), ...own, accept: 'application/json' },
      signal: AbortSignal.timeout(LIST_TIMEOUT),
    });
    // Throwing keeps a refusal from passing for an empty list.
    if (response.status < 200 || response.status > 299) throw new Error(`${provider} models ${response.status}`);
    const { data, models } = asObject(await response.json());
    return { data: asList(data).map(asObject), models: asList(models).map(asObject) };
  }

  async function entries(): Promise<ListEntry[]> {
    if (provider === 'anthropic') {
      const headers = { 'x-api-key': access.apiKey, 'anthropic-version': '2023-06-01' };
      const { data } = await get('https://api.anthropic.com/v1/models?limit=1000', headers);
      return data.map((model) => entry(model.id, model.display_name));
    }
    if (provider === 'google') {
      // Names arrive as `models/gemini-x`; the prefix must go, because the vendor's id pattern is
      // anchored at the start.
      const { models } = await get(`${base}/models?pageSize=1000`, { 'x-goog-api-key': access.apiKey });
      return models
        .filter((model) => asList(model.supportedGenerationMethods).includes('generateContent'))
        .map((model) => entry(asText(model.name)?.replace(/^models\//, ''), model.displayName));
    }
    const { data, models } = await get(`${base}/models`, { Authorization: `Bearer ${access.apiKey}` });
    if (models.length === 0) return data.map((model) => entry(model.id, model.name));
    // An entry without `visibility` counts as listed. A `context_window` of 0 becomes undefined,
    // meaning unknown.
    return models
      .filter((model) => (model.visibility ?? 'list') === 'list')
      .map((model) => ({
        ...entry(model.slug, model.display_name),
        vision: Array.isArray(model.input_modalities) ? model.input_modalities.includes('image') : undefined,
        contextWindow: asAmount(model.context_window) || undefined,
      }));
  }

  // In a fixed order, so that a vendor's shuffling does not count as a change.
  return (await entries())
    .filter(({ id }) => id && isChatId(id) && isVendorId(provider, id))
    .sort((a, b) => b.id.localeCompare(a.id, 'en', { numeric: true }));
}
