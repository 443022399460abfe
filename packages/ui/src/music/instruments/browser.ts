import { create } from 'zustand';
import { preference } from '../../kit/preferences/index.ts';
import type {
  AuditResult,
  InstallPlan,
  Instrument,
  LibraryError,
  LibraryJob,
  LibraryTerms,
  MissingItem,
  PackDetails,
  PackRow,
  PendingRequest,
  TextPair,
} from './protocol.ts';

export type Tab = 'inst' | 'vocal' | 'mine';
/** Entries in the list of families that are no families. */
export const FAVORITES = '@favorites';
export const RECENT = '@recent';

const KINDS: Record<Tab, string[] | null> = { inst: ['instrument', 'drumkit'], vocal: ['voicebank'], mine: null };

export interface Filter {
  query: string;
  status: 'installed' | 'available' | 'update' | null;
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
  terms?: LibraryTerms | null;
  error?: LibraryError;
}

/** The terms that a dialog shows now, and what follows when the user agrees to them. */
export interface Consent {
  pack: string;
  name: TextPair;
  license: string;
  terms: LibraryTerms;
  downloadBytes: number;
  agree: (termsId: string) => void;
}

export interface Spot {
  pack: string;
  entry?: string;
}

export interface InstrumentBrowser {
  packs: Readonly<Record<string, PackRow & Partial<PackDetails>>>;
  order: readonly string[];
  /** By pack, in its own order. */
  entries: Readonly<Record<string, readonly string[]>>;
  /** By pack and entry, see `soundKey`. */
  sounds: ReadonlyMap<string, Instrument>;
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
  failNote: { pack: string; error: LibraryError } | null;
  consent: Consent | null;
  auditioning: (Required<Spot> & { state: 'rendering' | 'playing' }) | null;
  missing: readonly MissingItem[];
  audit: AuditResult | null;
  licenseOpen: boolean;
  removing: (Spot & { unmount: boolean; dependents: string[] }) | null;
  /** Whether there is anything to download from. */
  hasCatalog: boolean;
  ready: boolean;
}

type Saved = Pick<InstrumentBrowser, 'tab' | 'family'> & Omit<Filter, 'query'>;

const oneOf = <T>(value: unknown, values: readonly T[], otherwise: T): T =>
  values.find((one) => one === value) ?? otherwise;

export function readBrowserPrefs(stored: unknown): Saved {
  const fields = (typeof stored === 'object' && stored !== null ? stored : {}) as Record<string, unknown>;
  return {
    tab: oneOf<Tab>(fields.tab, ['inst', 'vocal', 'mine'], 'inst'),
    family: typeof fields.family === 'string' ? fields.family : null,
    status: oneOf<Filter['status']>(fields.status, ['installed', 'available', 'update'], null),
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
    failNote: null,
    consent: null,
    auditioning: null,
    missing: [],
    audit: null,
    licenseOpen: false,
    removing: null,
    hasCatalog: false,
    ready: false,
  };
});

useInstrumentBrowser.subscribe(({ tab, family, filter }, before) => {
  if (tab === before.tab && family === before.family && filter === before.filter) return;
  const { query: _, ...rest } = filter;
  saved.set({ tab, family, ...rest });
});

export const soundKey = ({ pack, entry }: { pack: string; entry: string }): string => `${pack}#${entry}`;

/** The instrument at a place in the list; on a pack with only one, that one. */
export function instrumentAt({ entries, sounds }: Pick<InstrumentBrowser, 'entries' | 'sounds'>, spot: Spot | null) {
  if (!spot) return undefined;
  const own = entries[spot.pack] ?? [];
  const entry = spot.entry ?? (own.length === 1 ? own[0] : undefined);
  return entry === undefined ? undefined : sounds.get(soundKey({ pack: spot.pack, entry }));
}

export function libraryListQuery(tab: Tab, filter: Filter, family: string | null): Record<string, unknown> {
  const kinds = KINDS[tab];
  const query = filter.query.trim();
  const { status } = filter;
  const isFamily = family !== null && family !== FAVORITES && family !== RECENT;
  return {
    level: 'pack',
    limit: 1000,
    ...(kinds ? { kinds } : { installed: true }),
    ...(query && { query }),
    ...(status === 'installed' && { installed: true }),
    ...(status === 'available' && { installed: false }),
    ...(status === 'update' && { updatesOnly: true }),
    ...(family === FAVORITES && { favoritesOnly: true }),
    ...(isFamily && tab !== 'vocal' && { families: [family] }),
    sort: family === RECENT ? 'recent' : filter.sort,
  };
}
