import type { PdfPageText, RelatedTarget, SearchMode, SemHit } from '../semantic/index.ts';
import type { Rights } from './rights.ts';

export interface SemCfg {
  enabled?: boolean;
  /** Pages of PDFs and pictures of cards are embedded as pictures too; on when left out. */
  images?: boolean;
}

export interface ModelProgress {
  done: number;
  total: number;
  file: string;
}

export interface UnreadableSource {
  /** Library path. */
  path: string;
  reason: string;
}

export interface SemStatus extends Required<SemCfg> {
  /** This computer has the helper that runs the model. */
  supported: boolean;
  installed: boolean;
  /** Bytes of the whole download, and those that are there. */
  size: number;
  onDisk: number;
  download: ModelProgress | null;
  /** `eta` is in seconds. */
  indexing: { set: string; done: number; total: number; phase: 'text' | 'image'; eta?: number } | null;
  /** Sets that wait to be indexed. */
  queued: number;
  chunks: number;
  vectors: number;
  unreadable: UnreadableSource[];
  error?: string;
  stats: {
    loadMs?: number;
    gpu?: boolean;
    lastRun?: { ms: number; embedded: number; reused: number; at: string };
    queryMs?: number;
    searchMs?: number;
  };
}

export interface SearchOptions {
  mode?: SearchMode;
  k?: number;
  set?: string;
  /** Cards only. */
  cards?: boolean;
  /** Other wordings of the query. */
  alt?: string[];
  /** Answers from what is loaded by now, for someone who is typing. */
  quick?: boolean;
}

export interface SearchAnswer {
  hits: SemHit[];
  mode: SearchMode;
  /** Why the search was not what was asked for. */
  note?: string;
  ms: number;
  embedMs: number;
  /** Other languages in which much of the library is written. */
  cross: string[];
  alt: string[];
  /** The library is still being read, so that there may be more. */
  partial?: boolean;
  unreadable?: UnreadableSource[];
  /** From a page's own index: the time to bring it up to date, and its items without a vector. */
  buildMs?: number;
  pending?: number;
}

/** `text` is for the documents that are no PDFs. */
export type PdfJob =
  { op: 'pages' | 'text'; path: string } | { op: 'render'; path: string; pages: number[]; px: number };

export interface PdfJobResult {
  ok: boolean;
  error?: string;
  pages?: PdfPageText[];
  text?: string;
  images?: { n: number; png: Uint8Array }[];
}

export interface SemanticRequests {
  'semantic:status': () => SemStatus;
  'semantic:enable': (on: boolean) => SemStatus;
  'semantic:download': () => void;
  'semantic:cancel': () => void;
  'semantic:remove': () => SemStatus;
  'semantic:images': (on: boolean) => SemStatus;
  'semantic:reindex': () => void;
  'semantic:warm': () => void;
  'semantic:search': (query: string, options?: SearchOptions) => SearchAnswer;
  'semantic:related': (target: RelatedTarget, k?: number) => SemHit[];
  /** With the id 0 the page says that it listens for jobs. */
  'sempdf:done': (jobId: number, result: PdfJobResult) => void;
}

export const rights: Rights<SemanticRequests> = {
  'semantic:status': 'view',
  'semantic:enable': 'operate',
  'semantic:download': 'operate',
  'semantic:cancel': 'operate',
  'semantic:remove': 'operate',
  'semantic:images': 'view',
  'semantic:reindex': 'operate',
  'semantic:warm': 'view',
  'semantic:search': 'view',
  'semantic:related': 'view',
  'sempdf:done': 'operate',
};

export interface SemanticEvents {
  'semantic:status': [status: SemStatus];
  'sempdf:job': [jobId: number, job: PdfJob];
}
