import type {
  LibraryInstrument as Instrument,
  LibraryReply,
  LibraryPack as PackRow,
  SoundRestriction as Restriction,
  Texts,
  Tier,
} from '@lumivane/core/music';

export type { LibraryPackState as PackState, Resemblance } from '@lumivane/core/music';
export type { Instrument, PackRow, Restriction, Tier };

export interface LibraryTerms {
  /** Names one version of one pack's terms. */
  termsId: string;
  summary: Texts;
  url: string;
  restrictions: Restriction[];
  license: string;
}

export interface LibraryError {
  code: string;
  /** For whoever looks into it; never the main text. */
  message: string;
  detail?: Record<string, unknown>;
  pageUrl?: string;
  homepage?: string | null;
  terms?: LibraryTerms;
}

export interface PackDetails extends PackRow {
  licenseDetail: { label: string; url: string; authors: string[]; attribution: string | null; text?: string | null };
  terms: { termsId: string; summaries: Texts; url: string; mustConfirm: boolean } | null;
  manual: { pageUrl: string } | null;
  instruments: Instrument[];
  knownIssues?: string[];
  /** A singer's portrait. */
  picture?: string;
}

export interface InstallRequest {
  pack: string;
  /** The whole pack when left out. */
  instruments?: string[];
  acceptedTerms?: string;
  /** Where it goes; the default place when left out. */
  location?: string;
}

export interface InstallPlan {
  pack: string;
  name: Texts;
  tier: Tier;
  license: string;
  downloadBytes: number;
  downloads: { from: PackRow['source']['hosted']; urls?: string[] }[];
  terms: LibraryTerms | null;
  /** Why it can't start. */
  blocked: LibraryError | null;
}

export type JobState = 'queued' | 'downloading' | 'paused' | 'installing' | 'failed' | 'done' | 'canceled';

export interface LibraryJob {
  id: number;
  pack: string;
  instruments: string[] | null;
  state: JobState;
  progress: { bytesDone: number; bytesTotal: number; bytesPerSec: number };
  error: LibraryError | null;
  /** Once it is done. */
  summary?: { kept?: string } | null;
}

/** An install that an agent proposed. */
export interface PendingRequest {
  id: string;
  request: InstallRequest;
  /** Of what is installed already. */
  repair?: boolean;
  note: string;
}

export interface LibraryLocation {
  id: string;
  path: string;
  primary: boolean;
  default: boolean;
  available: boolean;
  freeBytes: number | null;
}

/** An instrument that the song uses and that is not there. */
export interface MissingItem {
  pack: string;
  packName: string;
  path: string;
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

/** Another instrument for a track whose own one limits what may be done with the song. */
export type Alternative = Pick<Instrument, 'pack' | 'entry' | 'name'> & {
  packName: string;
  tier: Tier;
  license: string;
  installed: boolean;
};

export interface AuditResult {
  packs: {
    id: string;
    name: string;
    tier: Tier;
    license: string;
    userSupplied?: boolean;
    restrictions: Restriction[];
    tracks: { id: string; name: string }[];
  }[];
  restricted?: {
    pack: string;
    name: string;
    license: string;
    restrictions: Restriction[];
    tracks: { id: string; name: string; alternatives: Alternative[] }[];
  }[];
  exportNotice: string;
}

export interface CatalogInfo {
  serial: number;
  version: string;
  source: string;
  packs: number;
}

/** What was last verified of a pack's download. */
export interface Fingerprint {
  version: string;
  sha256: string;
}

export type LibraryEvent =
  | { event: 'jobState' | 'jobProgress'; job: LibraryJob }
  | { event: 'requestCreated'; request: PendingRequest }
  | { event: 'requestResolved'; id: string }
  | { event: 'libraryChanged'; pack: string; change: string }
  | { event: 'catalogUpdated' }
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

export type Reply<T> = { ok: true; result: T } | { ok: false; error: LibraryError };

/** The way to the library's host. A call never rejects: a refusal is an answer too. */
export interface LibraryPort {
  call<T>(command: string, args?: Record<string, unknown>, options?: { project?: boolean }): Promise<Reply<T>>;
  subscribe(handler: (event: LibraryEvent) => void): () => void;
}

export const asReply = <T>(reply: LibraryReply): Reply<T> => reply as Reply<T>;
