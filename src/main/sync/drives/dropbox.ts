/*
 * Lists, reads and writes one folder of a Dropbox account through its HTTP API. Requests go
 * through `call`, which adds the token, waits out clashing writes and throws for replies such as
 * 429 and 507; only the long poll in `waitChange` goes past it. `says` sorts the 409 replies by
 * the reason in their text. Uploads and deletions name the revision that the caller last saw, so a
 * file changed elsewhere ends in a 412 instead of being lost. `walk` and `waitChange` share the
 * cursor, so that the wait begins where the last listing ended.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { CloudAccount } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import {
  type CloudRemote,
  type Download,
  inText,
  type RemoteStat,
  type StagedFile,
  StatusError,
  type Upload,
  type WebCall,
  type WebReply,
  type WebRequest,
} from '@lumivane/core/sync';
import {
  BYTES,
  changedMeanwhile,
  driveFull,
  JSON_TYPE,
  pause,
  reasonOf,
  type Send,
  unlessRefused,
  withToken,
} from './calls.ts';
import { jsonOf, type TokenHolder, textOf } from './oauth.ts';

interface Metadata {
  '.tag': 'file' | 'folder' | 'deleted';
  name: string;
  /**
   * The whole path in lower case, by which `walk` finds an entry again.
   */
  path_lower: string;
  rev: string;
  size: number;
  server_modified: string;
}

const NAME = 'Dropbox';
const API = 'https://api.dropboxapi.com/2';
const CONTENT = 'https://content.dropboxapi.com/2';
const NOTIFY = 'https://notify.dropboxapi.com/2';
/**
 * 157,286,400 bytes; `putWith` refuses more before anything is sent.
 */
const LARGEST_UPLOAD = 150 * 2 ** 20;
const WRITE_TRIES = 5;

/** A header holds only ASCII. */
const argument = (value: object) => ({
  'Dropbox-API-Arg': JSON.stringify(value).replace(
    /[\u007f-\uffff]/g,
    (char) => `\\u${char.charCodeAt(0).toString(16).padStart(4, '0')}`,
  ),
});

const says = (reply: WebReply, reason: RegExp) => reply.status === 409 && reason.test(reasonOf(reply));

/**
 * The revision serves as the etag, and a date that can't be parsed gives 0 instead of NaN.
 */
const statOf = ({ size, server_modified, rev }: Metadata): RemoteStat => ({
  size,
  mtime: Date.parse(server_modified) || 0,
  etag: rev,
});

export class DropboxRemote implements CloudRemote {
  private readonly request: WebRequest;
  private readonly auth: TokenHolder;
  private readonly root: string;
  /** Where the last listing ended. */
  private cursor = '';

  constructor(request: WebRequest, auth: TokenHolder, folder: string) {
    this.request = request;
    this.auth = auth;
    this.root = `/${folder}`;
  }

  /** Writes that meet in one account refuse each other for a moment; that is no rate limit. */
  private async call<Reply extends WebReply>(send: Send<Reply>, call: WebCall): Promise<Reply> {
    for (let tries = 1; ; tries++) {
      // One request may call `send` several times, also within `withToken`, so a transfer must be
      // able to start over.
      const reply = await withToken(NAME, this.auth, send, call);
      const isBusy = reply.status >= 400 && /too_many_write_operations/.test(textOf(reply));
      if (!isBusy) return unlessRefused(NAME, reply);
      // The fifth clash in a row is passed on as a 429, whatever its own status, so that it
      // throws.
      if (tries === WRITE_TRIES) return unlessRefused(NAME, { ...reply, status: 429 });
      // The waits grow from 100–500 ms after the first try to 400–2000 ms after the fourth. The
      // random part keeps two devices from meeting again at the same moment.
      await sleep(tries * (100 + Math.random() * 400));
    }
  }

  /**
   * A null body goes out as the text `null`, for routes that take no argument.
   */
  private rpc(route: string, body: object | null): Promise<WebReply> {
    const url = `${API}/${route}`;
    return this.call(this.request, { method: 'POST', url, headers: JSON_TYPE, body: JSON.stringify(body) });
  }

  async account(): Promise<CloudAccount> {
    const reply = await this.rpc('users/get_current_account', null);
    const { status } = reply;
    const user = jsonOf<{ account_id: string; email: string; name: { display_name: string } }>(reply);
    if (user.account_id) return { id: user.account_id, name: user.name?.display_name, email: user.email };
    throw new StatusError(tx('读不到 Dropbox 账号（{status}）：{v1}', { status, v1: reasonOf(reply) }), status);
  }

  /**
   * Needs a token that still works, so it has to come before the stored one is cleared.
   */
  async revoke(): Promise<void> {
    await this.rpc('auth/token/revoke', null);
  }

  async check(): Promise<void> {
    const reply = await this.rpc('files/create_folder_v2', { path: this.root, autorename: false });
    // A folder that exists already is as good as a new one, while a file of that name is an error.
    if (jsonOf<{ metadata: Metadata }>(reply).metadata || says(reply, /conflict\/folder/)) return;
    throw new StatusError(tx('在 Dropbox 上建同步文件夹失败：{v0}', { v0: reasonOf(reply) }), reply.status);
  }

  async walk(onProgress?: (listed: number) => void): Promise<Map<string, RemoteStat>> {
    const entries = new Map<string, Metadata>();
    let reply = await this.rpc('files/list_folder', { path: this.root, recursive: true, limit: 2000 });
    // If the folder turns out to be missing, the old cursor must not stay for `waitChange`.
    this.cursor = '';
    if (says(reply, /^path\/not_found/)) return new Map();
    const unreadable = (v0: string) => new Error(tx('读 {name} 文件列表失败：{v0}', { name: NAME, v0 }));
    for (;;) {
      const page = jsonOf<{ entries: Metadata[]; cursor: string; has_more: boolean }>(reply);
      // One bad page fails the whole listing, because in a partial one the other files would seem
      // to be gone.
      if (reply.status !== 200 || !page.entries || !page.cursor) throw unreadable(reasonOf(reply));
      for (const entry of page.entries) {
        // A deletion takes along what lay beneath: `/lib/a` also removes `/lib/a/x.md`, but the
        // added slash spares `/lib/ab.md`.
        if (entry['.tag'] !== 'deleted') entries.set(entry.path_lower, entry);
        else for (const key of entries.keys()) if (`${key}/`.startsWith(`${entry.path_lower}/`)) entries.delete(key);
      }
      onProgress?.(entries.size);
      this.cursor = page.cursor;
      if (!page.has_more) break;
      reply = await this.rpc('files/list_folder/continue', { cursor: page.cursor });
    }

    // Only an entry's own name is sure to have its true case, so each folder's comes from the folder's entry.
    const depth = this.root.split('/').length;
    const files = new Map<string, RemoteStat>();
    for (const [key, entry] of entries) {
      if (entry['.tag'] !== 'file') continue;
      const segments = key.split('/');
      // For the root `/lib` the depth is 2, so `/lib/set/a.md` leaves `set` and `a.md`. Their
      // names are looked up under `/lib/set` and `/lib/set/a.md`, which may give `Set/A.md`.
      const names = segments
        .slice(depth)
        .map((_, at) => entries.get(segments.slice(0, depth + at + 1).join('/'))?.name);
      // Without a folder's entry its case would be a guess, and the file would get a wrong path.
      if (names.includes(undefined)) throw unreadable(key);
      files.set(names.join('/'), statOf(entry));
    }
    return files;
  }

  private async download<Reply extends WebReply>(path: string, send: Send<Reply>): Promise<Reply> {
    const headers = argument({ path: `${this.root}/${path}` });
    const reply = await this.call(send, { method: 'GET', url: `${CONTENT}/files/download`, headers });
    const { status } = reply;
    if (status === 200) return reply;
    const message =
      status === 409
        ? tx('从 {name} 下载失败：{v0}（{path}）', { name: NAME, v0: reasonOf(reply), path: inText(path) })
        : tx('从 {name} 下载失败（{status}）：{path}', { name: NAME, status, path: inText(path) });
    throw new StatusError(message, says(reply, /not_found/) ? 404 : status);
  }

  async get(path: string): Promise<Uint8Array> {
    return (await this.download(path, this.request)).body;
  }

  /**
   * Relies on the transfer to set `file` when the status is 200.
   */
  async getWith(path: string, transfer: Download): Promise<StagedFile> {
    return (await this.download(path, transfer)).file!;
  }

  put(path: string, bytes: Uint8Array, expected: RemoteStat | null): Promise<RemoteStat> {
    // The bytes are added on each call, so a repeated try sends them in full.
    return this.putWith(path, (call) => this.request({ ...call, body: bytes }), expected, bytes.length);
  }

  async putWith(path: string, transfer: Upload, expected: RemoteStat | null, size: number): Promise<RemoteStat> {
    if (size > LARGEST_UPLOAD)
      throw new StatusError(
        tx('上传到 Dropbox 失败（{status}，文件可能超过 150MB）：{path}', { status: 413, path: inText(path) }),
        413,
      );
    // Without an expected stat the file has to be new; with one, only that revision may be
    // replaced.
    const mode = expected ? { '.tag': 'update', update: expected.etag } : 'add';
    const commit = { path: `${this.root}/${path}`, mode, autorename: false, mute: true, strict_conflict: true };
    const headers = { ...BYTES, ...argument(commit) };
    const reply = await this.call(transfer, { method: 'POST', url: `${CONTENT}/files/upload`, headers });
    const { status } = reply;
    const written = jsonOf<Metadata>(reply);
    // A 200 alone is not enough: without a revision the next write would have no etag to name.
    if (status === 200 && written.rev) return statOf(written as Metadata);
    if (says(reply, /conflict/)) throw changedMeanwhile(path);
    if (says(reply, /insufficient_space/)) throw driveFull();
    const message =
      status === 200
        ? tx('上传到 {name} 失败（{status}）：{path}', { name: NAME, status, path: inText(path) })
        : tx('上传到 {name} 失败：{v0}（{path}）', { name: NAME, v0: reasonOf(reply), path: inText(path) });
    throw new StatusError(message, status);
  }

  async remove(path: string, expected: RemoteStat): Promise<void> {
    const reply = await this.rpc('files/delete_v2', { path: `${this.root}/${path}`, parent_rev: expected.etag });
    // A file that is already gone counts as removed.
    if (jsonOf<{ metadata: Metadata }>(reply).metadata || says(reply, /not_found/)) return;
    if (says(reply, /conflict/)) throw changedMeanwhile(path);
    const message = tx('删除 {name} 文件失败：{v0}（{path}）', { name: NAME, v0: reasonOf(reply), path: inText(path) });
    throw new StatusError(message, reply.status);
  }

  private async latestCursor(): Promise<string> {
    // Creates the folder if need be, since a cursor can be had only for one that exists.
    await this.check();
    const reply = await this.rpc('files/list_folder/get_latest_cursor', { path: this.root, recursive: true });
    const { cursor } = jsonOf<{ cursor: string }>(reply);
    if (cursor) return cursor;
    throw new StatusError(tx('读 Dropbox 游标失败：{v0}', { v0: reasonOf(reply) }), reply.status);
  }

  async waitChange(seconds: number, signal: { readonly aborted: boolean }): Promise<boolean> {
    // A reported change doesn't move the cursor on; the next `walk` does.
    this.cursor ||= await this.latestCursor();
    // A wait of 10 seconds is raised to 30, and the request then gets 130 seconds before it times
    // out.
    const timeout = Math.max(30, seconds);
    const reply = await this.request({
      method: 'POST',
      url: `${NOTIFY}/files/list_folder/longpoll`,
      headers: JSON_TYPE,
      body: JSON.stringify({ cursor: this.cursor, timeout }),
      // Dropbox adds up to 90 seconds of its own.
      timeout: (timeout + 100) * 1000,
    });
    // The cursor no longer holds. That counts as a change, because the `walk` it leads to brings a
    // new one.
    if (says(reply, /reset/)) return !signal.aborted;
    const { status } = reply;
    const { changes, backoff = 0 } = jsonOf<{ changes: boolean; backoff: number }>(reply);
    if (changes === undefined) throw new StatusError(tx('Dropbox 变化通知出错（{status}）', { status }), status);
    // The pause that Dropbox asks for is kept here, so the caller may ask again at once; an abort
    // cuts it short.
    if (!changes) await pause(backoff * 1000, signal);
    return changes && !signal.aborted;
  }
}
