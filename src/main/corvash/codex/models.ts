/*
 * Fetches the models that a Codex app server offers and shapes them into a list whose first entry
 * has the id `default`. `listCodexModels` answers from a single cached list while that is fresh
 * for the same path; otherwise it reads the pages through `queryCodex` and maps the records.
 * `codexModelInfo` reads the same cache without ever asking. `codexDecorate` works on a finished
 * list and adds the flags and the default tiers.
 */
import type { ShellModel, ShellModels, TierMap } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { type CodexLaunch, type CodexRequest, queryCodex } from './query.ts';

export interface CodexModel {
  model: string;
  displayName?: string;
  hidden?: boolean;
  isDefault?: boolean;
  supportedReasoningEfforts?: { reasoningEffort: string }[];
  serviceTiers?: ShellModel['tiers'];
}

const CACHE_MS = 600_000;
const LISTING_MS = 20_000;
const MAX_PAGES = 20;

function entryOf({ model, displayName, isDefault, supportedReasoningEfforts, serviceTiers }: CodexModel): ShellModel {
  if (typeof model !== 'string') throw new TypeError('A model without an id');
  const efforts = supportedReasoningEfforts?.map(({ reasoningEffort }) => reasoningEffort);
  const tiers = serviceTiers?.map(({ id, name, description }) => ({ id, name, description }));
  // An empty list of efforts is kept, while an empty list of tiers is left out. One record without
  // a string as its model throws above and so fails the whole listing, not just its own entry.
  return {
    ...{ id: model, name: displayName || model, default: isDefault === true },
    ...(efforts && { efforts }),
    ...(tiers?.length && { tiers }),
  };
}

/** The mark of the default goes to the entry `default` only when the server names none. */
export function codexModelList(records: CodexModel[]): ShellModels {
  const models = records.filter(({ hidden }) => !hidden).map(entryOf);
  const usual = models.find((model) => model.default);
  // With `m-2` as the server's default, the list begins with a copy `{ id: 'default', resolved:
  // 'm-2', default: false }`, and `m-2` itself follows further down, still marked.
  const first = usual
    ? { ...usual, id: 'default', default: false, resolved: usual.id }
    : { id: 'default', name: tx('默认'), default: true };
  return { models: [first, ...models] };
}

async function readPages(request: CodexRequest): Promise<ShellModels> {
  const records: CodexModel[] = [];
  let cursor: string | undefined;
  // The first request goes out without a cursor, and a missing or empty one ends the loop. After
  // 20 pages the rest is dropped, so a server that keeps giving cursors can't hold the loop.
  for (let count = 0; count < MAX_PAGES && (count === 0 || cursor); count++) {
    const page = (await request('model/list', { includeHidden: false, cursor })) as {
      data: CodexModel[];
      nextCursor?: string;
    };
    records.push(...page.data);
    cursor = page.nextCursor;
  }
  return codexModelList(records);
}

export function createCodexModels() {
  let cached: { path: string; at: number; list: ShellModels } | undefined;
  let clearings = 0;
  return {
    /** Never fails: without an answer the list holds only `default`, and the next call asks again. */
    async listCodexModels(path: string, launch: CodexLaunch): Promise<ShellModels> {
      if (cached?.path === path && Date.now() - cached.at < CACHE_MS) return cached.list;
      // `clearModelCache` may run while the query is awaited. Comparing the count afterwards keeps
      // such an answer out of the cache, though this caller still gets it.
      const before = clearings;
      const list = await queryCodex(path, { timeout: LISTING_MS, ...launch }, readPages);
      // An answer from before a clearing may be that of other settings.
      if (list && before === clearings) cached = { path, at: Date.now(), list };
      return list ?? codexModelList([]);
    },
    /** What the last list said of a model, however old it is. */
    codexModelInfo: (path: string, model?: string): ShellModel | undefined =>
      cached?.path === path ? cached.list.models.find(({ id }) => id === (model || 'default')) : undefined,
    clearModelCache(): void {
      cached = undefined;
      clearings++;
    },
  };
}

/** The lightest first. */
const FAMILIES = ['luna', 'terra', 'sol', 'astra'];

/**
 * The order of the families decides, not that of the text: a name with both `sol` and `luna`
 * counts as `luna`.
 */
const familyOf = ({ id, name }: ShellModel) => FAMILIES.find((word) => `${id} ${name}`.toLowerCase().includes(word));
const versionOf = (text: string) => Number(/\d+(?:\.\d+)?/.exec(text)?.[0] ?? 0);

export function codexDefaultTiers(models: ShellModel[]): TierMap {
  // The entry `default` carries the name of the model it stands for, so it could win a family if
  // it stayed. `filter` also makes a new array, without which `sort` would reorder the caller's
  // list.
  const newestFirst = models
    .filter(({ id }) => id !== 'default')
    .sort((a, b) => versionOf(b.id) - versionOf(a.id) || versionOf(b.name) - versionOf(a.name));
  const newest = (family: string) => newestFirst.find((model) => familyOf(model) === family)?.id;
  return { small: newest('luna') ?? newest('terra'), medium: 'default', large: newest('sol'), max: newest('astra') };
}

export const codexDecorate = (list: ShellModels): ShellModels => ({
  ...list,
  models: list.models.map((model) => ({
    ...model,
    flags: { ultra: model.efforts?.includes('ultra') ?? false, serviceTiers: Boolean(model.tiers?.length) },
  })),
  defaultTiers: codexDefaultTiers(list.models),
});
