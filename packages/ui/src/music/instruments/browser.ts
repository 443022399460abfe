import { listOf, recordOf } from '@lumivane/core/formats';
import type {
  AuditResult,
  CatalogInfo,
  InstallPlan,
  LibraryError,
  LibraryInstrument,
  LibraryJob,
  LibraryPack,
  LibraryQuery,
  LibraryTerms,
  MissingReply,
  PackDetails,
  PendingRequest,
  Resemblance,
  Texts,
  Tier,
} from '@lumivane/core/music';
import { create } from 'zustand';
import { preference } from '../../kit/preferences/index.ts';

export type Tab = 'inst' | 'vocal' | 'mine';
/** Entries in the list of families that are no families. */
export const FAVORITES = '@favorites';
export const RECENT = '@recent';

const KINDS: Record<Tab, string[] | null> = { inst: ['instrument', 'drumkit'], vocal: ['voicebank'], mine: null };

export interface Filter {
  query: string;
  status: 'installed' | 'available' | 'update' | null;
  tiers: readonly Tier[];
  quality: 'final' | 'draft' | null;
  languages: readonly string[];
  tags: readonly string[];
  sort: 'relevance' | 'name' | 'size' | 'recent';
}

/** A file or folder that was dropped on the library, or picked for it. */
export interface Drop {
  id: number;
  path: string;
  label: string;
  kind: 'checking' | 'recognized' | 'incomplete' | 'unverified' | 'changed' | 'notlib' | 'mounted' | 'failed';
  pack?: string;
  name?: string;
  missingCount?: number;
  instruments?: number;
  resembles?: readonly Resemblance[];
  homepage?: string | null;
  terms?: LibraryTerms | null;
  error?: LibraryError;
}

/** The terms that a dialog shows now. */
export interface Consent {
  pack: string;
  name: Texts;
  license: string;
  terms: LibraryTerms;
  downloadBytes: number;
  from?: LibraryPack['source']['hosted'];
  answer: (agreed: boolean) => void;
}

export interface Spot {
  pack: string;
  entry?: string;
}

export interface InstrumentBrowser {
  packs: Readonly<Record<string, LibraryPack & Partial<PackDetails>>>;
  order: readonly string[];
  /** By pack, in its own order. */
  entries: Readonly<Record<string, readonly string[]>>;
  /** By pack and entry, see `soundKey`. */
  sounds: ReadonlyMap<string, LibraryInstrument>;
  /** What a search or a family finds in each pack; null while nothing is sought. */
  found: Readonly<Record<string, readonly string[]>> | null;
  families: readonly string[];
  expanded: ReadonlySet<string>;
  tab: Tab;
  family: string | null;
  filter: Filter;
  view: 'browse' | 'queue';
  detail: Spot | null;
  cursor: Spot | null;
  jobs: Readonly<Record<number, LibraryJob>>;
  jobByPack: Readonly<Record<string, number>>;
  requests: readonly (PendingRequest & { plans: InstallPlan[] | null })[];
  drops: readonly Drop[];
  /** Packs whose file the user fetches, to drop it here. */
  waiting: ReadonlySet<string>;
  /** A download that differs from the verified one, while the user is asked whether it is a new version. */
  forgetting: (Spot & { error: LibraryError }) | null;
  failNote: (Spot & { error: LibraryError }) | null;
  consent: Consent | null;
  auditioning: (Required<Spot> & { state: 'rendering' | 'playing' }) | null;
  missing: MissingReply | null;
  /** By track, the packs that it lacks. */
  missingByTrack: Readonly<Record<string, string>>;
  audit: AuditResult | null;
  licenseOpen: boolean;
  removing: (Spot & { unmount: boolean; dependents: string[] }) | null;
  catalog: CatalogInfo | null;
  ready: boolean;
}

type Saved = Pick<InstrumentBrowser, 'tab' | 'family'> & Omit<Filter, 'query'>;

const oneOf = <T>(value: unknown, values: readonly T[], otherwise: T): T =>
  values.find((one) => one === value) ?? otherwise;

export function readBrowserPrefs(stored: unknown): Saved {
  const fields = recordOf(stored);
  return {
    tab: oneOf<Tab>(fields.tab, ['inst', 'vocal', 'mine'], 'inst'),
    family: typeof fields.family === 'string' ? fields.family : null,
    status: oneOf<Filter['status']>(fields.status, ['installed', 'available', 'update'], null),
    tiers: listOf(fields.tiers).filter((tier): tier is Tier => tier === 1 || tier === 2 || tier === 3),
    quality: oneOf<Filter['quality']>(fields.quality, ['final', 'draft'], null),
    languages: listOf(fields.languages).filter((one) => typeof one === 'string'),
    tags: listOf(fields.tags).filter((one) => typeof one === 'string'),
    sort: oneOf<Filter['sort']>(fields.sort, ['name', 'size', 'recent'], 'relevance'),
  };
}

const saved = preference<Saved>('music-library', readBrowserPrefs(undefined), readBrowserPrefs);

export const useInstrumentBrowser = create<InstrumentBrowser>()(() => {
  const { tab, family, ...filter } = saved.get();
  return {
    packs: {},
    order: [],
    entries: {},
    sounds: new Map(),
    found: null,
    families: [],
    expanded: new Set(),
    tab,
    family,
    filter: { ...filter, query: '' },
    view: 'browse',
    detail: null,
    cursor: null,
    jobs: {},
    jobByPack: {},
    requests: [],
    drops: [],
    waiting: new Set(),
    forgetting: null,
    failNote: null,
    consent: null,
    auditioning: null,
    missing: null,
    missingByTrack: {},
    audit: null,
    licenseOpen: false,
    removing: null,
    catalog: null,
    ready: false,
  };
});

useInstrumentBrowser.subscribe(({ tab, family, filter }, before) => {
  if (tab === before.tab && family === before.family && filter === before.filter) return;
  const { query: _, ...rest } = filter;
  saved.set({ tab, family, ...rest });
});

/** Whether there is anything to download from. */
export const hasCatalog = ({ catalog }: Pick<InstrumentBrowser, 'catalog'>): boolean =>
  catalog !== null && catalog.source !== 'none';

/** What narrows the list, apart from the search, the family and the order. */
export const NO_FILTERS = { status: null, tiers: [], quality: null, languages: [], tags: [] } satisfies Partial<Filter>;

export const isFiltered = ({ status, tiers, quality, languages, tags }: Filter): boolean =>
  status !== null || quality !== null || tiers.length + languages.length + tags.length > 0;

export const soundKey = ({ pack, entry }: { pack: string; entry: string }): string => `${pack}#${entry}`;

/** The instrument at a place in the list; on a pack with only one, that one. */
export function instrumentAt({ entries, sounds }: Pick<InstrumentBrowser, 'entries' | 'sounds'>, spot: Spot | null) {
  if (!spot) return undefined;
  const own = entries[spot.pack] ?? [];
  const entry = spot.entry ?? (own.length === 1 ? own[0] : undefined);
  return entry === undefined ? undefined : sounds.get(soundKey({ pack: spot.pack, entry }));
}

const ENDED = new Set(['done', 'canceled']);
export const hasEnded = ({ state }: LibraryJob): boolean => ENDED.has(state);

/** The install that a place in the list shows: for one instrument, the newest that brings it. */
export function jobAt(
  { jobs, jobByPack }: Pick<InstrumentBrowser, 'jobs' | 'jobByPack'>,
  { pack, entry }: Spot,
): LibraryJob | undefined {
  const current = jobs[jobByPack[pack]];
  if (entry === undefined) return current;
  // That a whole pack has failed is told at the pack.
  const own = Object.values(jobs).filter(
    (job) => job.pack === pack && (job.instruments?.includes(entry) ?? job.state !== 'failed'),
  );
  return own.findLast((job) => !hasEnded(job)) ?? own.at(-1);
}

export function libraryListQuery(tab: Tab, filter: Filter, family: string | null): LibraryQuery {
  const kinds = KINDS[tab];
  const query = filter.query.trim();
  const { status, tiers, quality, languages, tags } = filter;
  const isFamily = family !== null && family !== FAVORITES && family !== RECENT;
  return {
    level: 'pack',
    limit: 1000,
    ...(kinds ? { kinds } : { installed: true }),
    ...(query && { query }),
    ...(tiers.length > 0 && { tiers }),
    ...(quality && { quality }),
    ...(languages.length > 0 && { languages }),
    ...(tags.length > 0 && { tags }),
    ...(status === 'installed' && { installed: true }),
    ...(status === 'available' && { installed: false }),
    ...(status === 'update' && { updatesOnly: true }),
    ...(family === FAVORITES && { favoritesOnly: true }),
    ...(isFamily && tab !== 'vocal' && { families: [family] }),
    sort: family === RECENT ? 'recent' : filter.sort,
  };
}
