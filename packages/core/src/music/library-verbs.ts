import type { LibraryInstrument, LibraryPack, Resemblance, SoundRestriction, Tier } from './library-rows.ts';
import type { Texts } from './requests.ts';

export interface LibraryTerms {
  /** Names one version of one pack's terms. */
  termsId: string;
  summary: Texts;
  url: string;
  restrictions: SoundRestriction[];
  license: string;
}

/** Why the library has refused something, or why an installation has failed. */
export interface LibraryError {
  code: string;
  /** For whoever looks into it; never the main text. */
  message: string;
  detail?: Record<string, unknown>;
  /** Where the user can download it by hand. */
  pageUrl?: string;
  homepage?: string | null;
  /** Those that have to be confirmed first. */
  terms?: LibraryTerms;
}

export interface InstallRequest {
  pack: string;
  /** Entries; the whole pack when there are none. */
  instruments?: string[];
  /** The `termsId` that the user has agreed to. */
  acceptedTerms?: string;
  /** Where a pack goes that isn't installed yet; the default place when left out. */
  location?: string;
}

export interface InstallPlan {
  pack: string;
  name: Texts;
  version: string;
  tier: Tier;
  license: string;
  instruments: string[] | null;
  location: string;
  locationPath: string;
  homepage: string;
  steps: string[];
  downloads: { kind: 'archive'; from: LibraryPack['source']['hosted']; urls: string[]; bytes: number; files: number }[];
  downloadBytes: number;
  installBytes: number;
  reuseFiles: number;
  reuseBytes: number;
  wholeArchive: boolean;
  /** Those that still have to be agreed to. */
  terms: LibraryTerms | null;
  alreadyInstalled: boolean;
  /** Why it can't start. */
  blocked: LibraryError | null;
  notes: string[];
}

export type LibraryJobState = 'queued' | 'downloading' | 'paused' | 'installing' | 'failed' | 'done' | 'canceled';

/** One installation, update or repair. */
export interface LibraryJob {
  id: number;
  pack: string;
  /** Null for the whole pack. */
  instruments: string[] | null;
  repair: boolean;
  /** Where it goes. */
  location: string;
  state: LibraryJobState;
  tier: Tier;
  createdAt: number;
  progress: InstallProgress;
  error: LibraryError | null;
  attempts: number;
  /** Once it is done. */
  summary: InstallSummary | null;
}

export interface InstallProgress {
  bytesDone: number;
  bytesTotal: number;
  filesDone: number;
  filesTotal: number;
  bytesPerSec: number;
}

export interface InstallSummary {
  files: number;
  bytes: number;
  reusedFiles: number;
  fetchedBytes: number;
  resumedBytes: number;
  path: string;
  alreadyInstalled: boolean;
  /** Where files of the user's own went that stood in the way. */
  kept?: string;
}

/** An installation that an agent has proposed, and that only the user can start. */
export interface PendingRequest {
  id: string;
  request: Omit<InstallRequest, 'acceptedTerms'>;
  /** Every file of the pack is to be compared with its digest. */
  repair?: boolean;
  /** Why the agent wants it. */
  note: string;
  createdAt: number;
}

/** A folder that holds packs. */
export interface LibraryLocation {
  id: string;
  path: string;
  /** The library's own folder, which can't be taken away. */
  primary: boolean;
  /** New packs go there. */
  default: boolean;
  /** False while its disk is not connected. */
  available: boolean;
  freeBytes: number | null;
}

export interface UsedLocation extends LibraryLocation {
  packsBytes: number;
  downloadsBytes: number;
  stagingBytes: number;
  reclaimableBytes: number;
  packs: { id: string; bytes: number }[];
}

export interface LibraryUsage {
  locations: UsedLocation[];
  totalBytes: number;
  previewsBytes: number;
  mounts: { id: string; path: string; name: string }[];
}

/** Which content of a pack was verified last. */
export interface Fingerprint {
  version: string;
  sha256: string;
}

export interface CatalogInfo {
  serial: number;
  version: string;
  source: string;
  packs: number;
}

export interface LibraryQuery {
  level?: 'pack' | 'instrument';
  query?: string;
  families?: readonly string[];
  tags?: readonly string[];
  languages?: readonly string[];
  tiers?: readonly Tier[];
  kinds?: readonly string[];
  installed?: boolean;
  updatesOnly?: boolean;
  favoritesOnly?: boolean;
  quality?: 'final' | 'draft';
  sort?: 'name' | 'size' | 'recent' | 'relevance';
  limit?: number;
}

/** How many of all that were found have each value. */
export type LibraryFacets = Record<'families' | 'tiers' | 'languages' | 'kinds' | 'states', Record<string, number>>;

interface Counted {
  total: number;
  facets: LibraryFacets;
}

/** What was found, on the level that was asked for. */
export type LibraryFinds = Counted &
  ({ level: 'pack'; items: LibraryPack[] } | { level: 'instrument'; items: LibraryInstrument[] });

export type LibraryList = LibraryFinds & { catalog: CatalogInfo };

export interface PackDetails extends LibraryPack {
  licenseDetail: { label: string; url: string; authors: string[]; attribution: string | null; text?: string | null };
  terms: {
    termsId: string;
    summary: string;
    summaries: Texts;
    url: string;
    restrictions: SoundRestriction[];
    mustConfirm: boolean;
  } | null;
  /** Of a pack that only its author gives out. */
  manual: { pageUrl: string } | null;
  instruments: LibraryInstrument[];
  knownIssues?: string[];
  /** A singer's portrait. */
  picture?: string;
}

/** What a file or folder is, by the catalogue. */
export interface Recognition {
  path: string;
  kind: 'file' | 'folder';
  /** The best first. */
  matches: {
    pack: string;
    name: Texts;
    tier: Tier;
    license: string;
    /** Whether digests, only names and sizes, or only names are the same. */
    confidence: 'hash' | 'name-and-size' | 'name-only';
    what: 'archive';
    complete: boolean;
    matchedFiles: number;
    missingCount: number;
    missing: string[];
    terms: LibraryTerms | null;
  }[];
}

/** A folder of the user's own, used where it lies. */
export interface Mounted {
  id: string;
  name: string;
  path: string;
  instruments: { entry: string; name: string }[];
}

export type Ingested =
  | { result: 'recognized'; packs: string[]; confidence: string; jobs: LibraryJob[] }
  | ({ result: 'user-library'; license: string; resembles?: Resemblance[] } & Mounted)
  | { result: 'voice-model'; id: string; name: string; kind?: string };

/** An instrument that a song uses and that is not there. */
export interface MissingItem {
  pack: string;
  packName: string;
  path: string;
  /** Null for a pack that nobody knows. */
  entry: string | null;
  tier: Tier | null;
  reason: 'unknown-pack' | 'not-installed' | 'instrument-missing';
  tracks: string[];
}

export interface MissingReply {
  missing: MissingItem[];
  /** Of packs that nobody knows. */
  unresolvable: MissingItem[];
  /** What brings the first ones back. */
  requests: InstallRequest[];
  plans: InstallPlan[];
  downloadBytes: number;
}

interface UsedIn {
  id: string;
  name: string;
  path: string;
  entry: string;
}

/** Another instrument for a track whose own one limits what may be done with the song. */
export type Alternative = Pick<LibraryInstrument, 'pack' | 'entry' | 'name' | 'family' | 'installed'> & {
  packName: string;
  tier: Tier;
  license: string;
};

/** Whose sounds a song uses, and what they allow. */
export interface AuditResult {
  packs: {
    id: string;
    name: string;
    tier: Tier;
    license: string;
    needsAttribution: boolean;
    installed: boolean;
    userSupplied: boolean;
    restrictions: SoundRestriction[];
    terms: { termsId: string; summary: string; url: string } | null;
    tracks: UsedIn[];
  }[];
  restricted: {
    pack: string;
    name: string;
    license: string;
    restrictions: SoundRestriction[];
    allRestrictions: SoundRestriction[];
    termsUrl: string | null;
    tracks: (UsedIn & { family: string; alternatives: Alternative[] })[];
  }[];
  commercialOk: boolean;
  /** To be read before an export; empty when nothing is restricted. */
  exportNotice: string;
  needsAttribution: boolean;
}

interface Outcome {
  pack: string;
  jobs: LibraryJob[] | null;
  error: LibraryError | null;
}

type Nothing = Record<never, never>;
type Queued = { result: 'queued'; jobs: LibraryJob[] };

/** What can be asked of the instrument library: of each verb its arguments and its answer. */
export interface LibraryVerbs {
  subscribe: [Nothing, { subscribed: true }];
  list: [LibraryQuery, LibraryList];
  details: [{ pack: string }, PackDetails];
  favorite: [{ pack: string; on?: boolean }, { favorites: string[] }];
  favorites: [Nothing, { favorites: string[] }];
  touch: [{ pack: string; entry?: string }, { ok: true }];
  recents: [Nothing, { recents: { key: string; at: number }[] }];
  preview: [
    { pack: string; entry?: string },
    { path: string; cached: boolean; sampleRate: number; seconds: number; peak?: number | undefined },
  ];
  clearPreviews: [Nothing, { bytes: number }];

  plan: [InstallRequest, { plans: InstallPlan[] }];
  install: [InstallRequest, Queued];
  repair: [{ pack: string }, Queued];
  jobs: [Nothing, { jobs: LibraryJob[] }];
  pause: [{ job: number }, { job: LibraryJob }];
  resume: [{ job: number }, { job: LibraryJob }];
  cancel: [{ job: number }, { job: LibraryJob }];
  clearFinished: [Nothing, { cleared: number }];
  requests: [Nothing, { requests: { request: PendingRequest; plans: InstallPlan[] | null }[] }];
  confirmRequest: [{ id: string; acceptedTerms?: string }, { jobs: LibraryJob[] }];
  rejectRequest: [{ id: string }, { rejected: true }];

  verify: [
    { pack: string },
    { pack: string; ok: boolean; checked: number; missing: string[]; corrupted: string[]; extra: string[] },
  ];
  /** `kept` is where files of the user's own went. */
  remove: [{ pack: string; entry?: string; force?: boolean }, { removed: true; pack: string; kept?: string }];
  forgetFingerprint: [{ pack: string }, { forgotten: true; previous: Fingerprint | null }];
  restoreFingerprint: [
    { pack: string; fingerprint?: Fingerprint | null },
    { restored: true; fingerprint: Fingerprint | null },
  ];
  catalog: [Nothing, CatalogInfo & { updateUrl: string | null; officialKeys: string[]; trustedKeys: string[] }];
  updateCatalog: [
    { url: string },
    { result: 'updated' | 'up-to-date' | 'offline' | 'rejected'; version: string; reason: string | null },
  ];

  identify: [{ path: string }, Recognition];
  scanFolder: [{ dir: string }, { found: Recognition[] }];
  ingest: [{ path: string; acceptedTerms?: string; allowUnverified?: boolean }, Ingested];
  mount: [{ path: string }, Mounted];
  unmount: [{ id: string }, { unmounted: true }];

  locations: [Nothing, { locations: LibraryLocation[]; pendingMigrations: { pack: string; to: string }[] }];
  addLocation: [{ path: string }, LibraryLocation];
  removeLocation: [{ id: string }, { locations: LibraryLocation[] }];
  setDefaultLocation: [{ id: string }, { locations: LibraryLocation[] }];
  migrate: [{ pack: string; to: string }, { pack: string; to: string; bytes: number }];
  cancelMigration: [{ pack: string }, { canceling: boolean }];
  recoverMigrations: [Nothing, { results: { pack: string; to: string; done: boolean }[] }];
  abortMigration: [Nothing, { aborted: true }];
  usage: [Nothing, LibraryUsage];
  clean: [{ downloads?: boolean }, { removed: number; bytes: number; locations: [id: string, bytes: number][] }];

  /** These four are about an open song. */
  missing: [Nothing, MissingReply];
  audit: [Nothing, AuditResult];
  credits: [Nothing, { text: string }];
  installMissing: [{ acceptedTerms?: Record<string, string> }, { outcomes: Outcome[] }];
}

export type LibraryVerb = keyof LibraryVerbs;

export type LibraryReply<Result = unknown> = { ok: true; result: Result } | { ok: false; error: LibraryError };

export type LibraryEvent =
  | { event: 'jobState' | 'jobProgress'; job: LibraryJob }
  | { event: 'requestCreated'; request: PendingRequest }
  | { event: 'requestResolved'; id: string; approved: boolean; jobs: number[] }
  | { event: 'libraryChanged'; pack: string; change: string }
  | ({ event: 'catalogUpdated' } & Partial<CatalogInfo>)
  | { event: 'locationsChanged'; locations: LibraryLocation[] }
  | {
      event: 'migrateProgress';
      pack: string;
      to: string;
      bytesDone: number;
      bytesTotal: number;
      done: boolean;
      error: LibraryError | null;
    };

type Args<Verb extends LibraryVerb> = LibraryVerbs[Verb][0];

export interface LibraryCallOptions {
  /** Whether it is about the open song. */
  project?: boolean;
}

/** What goes with a verb; most need arguments. */
type Rest<Verb extends LibraryVerb> =
  Nothing extends Args<Verb>
    ? [args?: Args<Verb>, options?: LibraryCallOptions]
    : [args: Args<Verb>, options?: LibraryCallOptions];

/** A page's way to the library. A call never rejects: a refusal is an answer too. */
export interface LibraryPort {
  call<Verb extends LibraryVerb>(verb: Verb, ...rest: Rest<Verb>): Promise<LibraryReply<LibraryVerbs[Verb][1]>>;
  subscribe(handler: (event: LibraryEvent) => void): () => void;
}
