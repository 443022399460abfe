import type { CloudAccount } from '../channels/index.ts';

export interface WebCall {
  method: string;
  url: string;
  headers?: Record<string, string>;
  body?: Uint8Array | string;
  /** Milliseconds without any progress after which it fails; 120 000 unless given. */
  timeout?: number;
  /** Has the line break after half of the body, and fails once the server has had time to notice. */
  breaksOff?: true;
}

export interface WebReply {
  status: number;
  /** Names are in lower case. */
  headers: Record<string, string>;
  body: Uint8Array;
}

/** Follows redirects and gives every status unchanged. Fails, without a status, only when no whole reply came. */
export type WebRequest = (call: WebCall) => Promise<WebReply>;

export interface RemoteStat {
  size: number;
  mtime: number;
  /** Differs for every version of the file. Where it is empty, size and time stand in for it. */
  etag: string;
  /** So new that one more change could leave size, time and tag as they are. */
  fresh?: boolean;
}

/** A download that lies whole on the local disk, but not yet in the library. */
export interface StagedFile {
  place: string;
  size: number;
  hash: string;
}

/** Sends the request and streams the body of a 200 to the disk; any other reply comes without `file`. */
export type Download = (call: WebCall) => Promise<WebReply & { file?: StagedFile }>;

/** Sends the request with the local file as its body, or the bytes from `start` up to `end`. May be called again. */
export type Upload = (call: WebCall, range?: { start: number; end: number }) => Promise<WebReply>;

/** What trying a server out has shown; kept with the state. */
export interface ServerTraits {
  /**
   * It refuses a write or deletion with a wrong `If-Match`, answers a write with the new tag, and keeps no half of one
   * that is cut.
   */
  atomic: boolean;
}

/**
 * One folder on a server. Paths are relative to it. Failures are `StatusError`s: 401 not signed in, 404 no such file,
 * 412 the file is no longer the expected one, 429 too many requests, 503 a server error, 507 full.
 *
 * `expected` is the file as the last listing had it, null when there was none. A remote that can must then refuse with
 * 412 to replace or delete anything else; one that can't looks once more just before.
 */
export interface Remote {
  /** Requests that it takes side by side; 4 unless given. */
  concurrency?: number;
  /** Resolves when the remote works with these settings, else rejects with the reason. */
  check(): Promise<void>;
  /** Every file; empty when the folder is missing. A listing that may be incomplete must fail. */
  walk(onProgress?: (listed: number) => void): Promise<Map<string, RemoteStat>>;
  /** The same for some folders only, where that takes less time. One that is missing is empty. */
  walkIn?(folders: readonly string[], onProgress?: (listed: number) => void): Promise<Map<string, RemoteStat>>;
  get(path: string): Promise<Uint8Array>;
  /**
   * Makes the folders on the way. Gives the version just written as listings will have it, but only where that is
   * certain, as from the upload's own reply. Without it the next run compares the content.
   */
  put(path: string, bytes: Uint8Array, expected: RemoteStat | null): Promise<RemoteStat | undefined>;
  /** A missing file is no error. */
  remove(path: string, expected: RemoteStat): Promise<void>;
  /** `get` and `put` for files above 4 MB, which never pass through memory. */
  getWith(path: string, transfer: Download): Promise<StagedFile>;
  putWith(path: string, transfer: Upload, expected: RemoteStat | null, size: number): Promise<RemoteStat | undefined>;
  /** Asks for one file by name. Where offered, a file is trashed locally only after this has said no. */
  has?(path: string): Promise<boolean>;
  /** Whether two listings of a file surely show the same content, where its tag may also change without that. */
  hasSameContent?(one: RemoteStat, other: RemoteStat): boolean | Promise<boolean>;
  /** Comes first in each run, with the traits from an earlier one. Rejects for a server that can't be trusted. */
  probe?(known?: ServerTraits): Promise<void>;
  /** What `probe` has begun to find out; reading need not wait for it. */
  traits?(): Promise<ServerTraits>;
}

export interface CloudRemote extends Remote {
  /** True as soon as the drive reports a change; false when the time has passed or the signal is aborted. */
  waitChange(seconds: number, signal: { readonly aborted: boolean }): Promise<boolean>;
  account(): Promise<CloudAccount>;
  /** Ends the authorization at the cloud. */
  revoke?(): Promise<void>;
}

export class StatusError extends Error {
  readonly status: number;

  constructor(message: string, status: number) {
    super(message);
    this.status = status;
  }
}

export const statusOf = (error: unknown): number | undefined => (error as { status?: number } | null)?.status;
