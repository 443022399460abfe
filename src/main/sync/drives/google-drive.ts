/*
 * Keeps one folder of a Google Drive in step with a library by translating between paths and
 * Drive's file ids. `walk` lists the drive, works out the paths and fills the map of ids on which
 * reading, writing and removing rely, so it comes before them. Uploads and removals first compare
 * the file's content tag with the one that the caller expects, then send, and uploads add their
 * ids to the map. Most requests go through `call`, which turns rate limits and a full drive into
 * the errors shared by the remotes. `waitChange` goes on from the change token that `walk` took.
 */
import type { CloudAccount } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { baseName, parentOf } from '@lumivane/core/library';
import {
  type CloudRemote,
  conflictPath,
  type Download,
  inParallel,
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
  poll,
  reasonOf,
  type Send,
  tooManyRequests,
  unlessRefused,
  withToken,
} from './calls.ts';
import { jsonOf, type TokenHolder, textOf } from './oauth.ts';

/**
 * Numbers arrive as strings. Most members are optional because Drive sends just the fields that a
 * request names.
 */
interface DriveFile {
  id: string;
  name: string;
  mimeType: string;
  parents?: string[];
  size?: string;
  modifiedTime?: string;
  version?: string;
  md5Checksum?: string;
  trashed?: boolean;
}

const NAME = 'Google Drive';
const API = 'https://www.googleapis.com/drive/v3';
const UPLOADS = 'https://www.googleapis.com/upload/drive/v3';
const FOLDER = 'application/vnd.google-apps.folder';
const METADATA = { 'Content-Type': 'application/json; charset=UTF-8' };
/**
 * `byPath`, `statOf` and `has` read these. A field dropped here would be missing without an error:
 * with no `parents`, no file would get a path.
 */
const LISTED = 'id,name,mimeType,parents,size,modifiedTime,version,md5Checksum';
/** With its tag in the reply, an uploaded file need not be fetched again to be recognized. */
const WRITTEN = 'fields=id,size,modifiedTime,version,md5Checksum';
/**
 * 5,242,880 bytes. A file of just this size still goes up in a single request, and one byte more
 * takes a session.
 */
const SIMPLE_UPLOAD = 5 * 2 ** 20;
/**
 * Ends the climb to the root even if parents were to form a ring. A path of 64 names is still
 * found, one of 65 is not.
 */
const DEEPEST = 64;
/** So many a listing trashes at most: two devices that begin with copies of one library may make thousands. */
const MOST_DOUBLES = 200;

/**
 * Version '12' and checksum 'ab' give the tag '12:ab'. A missing size or time becomes 0 rather
 * than NaN, and a file without a checksum gets '12:'.
 */
const statOf = ({ size, modifiedTime = '', version = '', md5Checksum = '' }: Partial<DriveFile>): RemoteStat => ({
  size: Number(size) || 0,
  mtime: Date.parse(modifiedTime) || 0,
  etag: `${version}:${md5Checksum}`,
});

/** The version also counts what Drive does by itself, such as making a preview. */
const contentTag = ({ etag }: RemoteStat) => etag.split(':')[1] || etag;

/**
 * Drive also uses 403 for too many requests, so only the body tells this from a real refusal.
 */
const isRateLimit = (reply: WebReply) => reply.status === 403 && /rateLimit|dailyLimit/i.test(textOf(reply));

/** Drive's own documents have no content to sync. One may bear the name of the file that it was made from. */
const isDocument = ({ mimeType }: DriveFile) =>
  mimeType.startsWith('application/vnd.google-apps.') && mimeType !== FOLDER;

/** The files below the root by their paths. Of two with one path, the newer is taken, and the other a double. */
function byPath(files: readonly DriveFile[], rootId: string) {
  // Of one id listed twice, the later entry stands.
  const byId = new Map(files.map((file) => [file.id, file]));
  // Null for what does not lie below the root: the listing covers the whole drive, and the climb
  // through first parents then runs out of listed folders.
  function pathOf(file: DriveFile): string | null {
    const names: string[] = [];
    for (let at: DriveFile | undefined = file; at && names.length < DEEPEST; at = byId.get(at.parents?.[0] ?? '')) {
      names.unshift(at.name);
      // Tested after the name is added, so the path leaves out the root's own name: `b.txt` in `a`
      // gives 'a/b.txt'.
      if (at.parents?.[0] === rootId) return names.join('/');
    }
    return null;
  }
  const found = new Map<string, DriveFile>();
  const doubles: { path: string; file: DriveFile }[] = [];
  // A file that changes meanwhile may be listed twice, and must not pass for its own double.
  for (const file of byId.values()) {
    // Documents drop out before any comparison, so they can neither take the place of a file nor
    // count as its double.
    const path = isDocument(file) ? null : pathOf(file);
    if (path === null) continue;
    const earlier = found.get(path);
    // All devices must see the same one as the newer.
    const age = ({ modifiedTime = '', id = '' }: Partial<DriveFile> = {}) => `${modifiedTime} ${id}`;
    const isNewer = file.mimeType !== FOLDER && age(file) > age(earlier);
    if (!earlier || isNewer) found.set(path, file);
    const older = isNewer ? earlier : file;
    // Folders have no checksum and so are no doubles: what lies in two folders of one name is
    // merged under one path. Of three equal paths, two files end up here.
    if (earlier && older?.md5Checksum) doubles.push({ path, file: older });
  }
  return { found, doubles };
}

/**
 * Drive knows files by id and has no conditional writes. It offers no `revoke`, which would sign every other device
 * out too.
 */
export class GoogleDriveRemote implements CloudRemote {
  private readonly request: WebRequest;
  private readonly auth: TokenHolder;
  private readonly folder: string;
  /**
   * Empty until the folder is found or made. `walk` empties it again when the folder is gone, and
   * `dirId` then makes a new one.
   */
  private rootId = '';
  /**
   * Ids by path, for folders as well as files: what the last `walk` found, and what was uploaded
   * or made since.
   */
  private readonly ids = new Map<string, string>();
  /** Listings lag behind: these were uploaded, and no listing has shown them yet. */
  private readonly unlisted = new Map<string, string>();
  /**
   * Folders being made just now, by path. Parallel uploads into a new folder wait for the same
   * promise, as Drive would otherwise make one folder for each.
   */
  private readonly making = new Map<string, Promise<string>>();
  private changeToken = '';

  constructor(request: WebRequest, auth: TokenHolder, folder: string) {
    this.request = request;
    this.auth = auth;
    this.folder = folder;
  }

  /**
   * A 403 can mean too many requests, a full drive or a refusal, so the first two are picked out
   * by the body before `unlessRefused` sees the reply. Callers still have to check the status of
   * what comes back.
   */
  private async call(method: string, url: string, body?: WebCall['body'], headers?: WebCall['headers']) {
    const reply = await withToken(NAME, this.auth, this.request, { method, url, body, headers });
    if (isRateLimit(reply)) throw tooManyRequests(NAME);
    if (reply.status === 403 && /storageQuotaExceeded/.test(textOf(reply))) throw driveFull();
    return unlessRefused(NAME, reply);
  }

  /** A reply without the `needed` member is not Drive's, and must not pass for an empty one. */
  private async getJson<Shape>(path: string, query: Record<string, string>, needed: keyof Shape): Promise<Shape> {
    const reply = await this.call('GET', `${API}/${path}?${new URLSearchParams(query)}`);
    const json = jsonOf<Shape>(reply);
    if (reply.status === 200 && json[needed] !== undefined) return json as Shape;
    throw new StatusError(tx('Google Drive 出错：{v0}', { v0: reasonOf(reply) }), reply.status);
  }

  async account(): Promise<CloudAccount> {
    type About = { user: { permissionId: string; displayName?: string; emailAddress?: string } };
    const { user } = await this.getJson<About>('about', { fields: 'user' }, 'user');
    return { id: user.permissionId, name: user.displayName, email: user.emailAddress };
  }

  /** The oldest, so that two devices that each made one agree. */
  private async findRoot(): Promise<string> {
    // A quote would end the name inside the query, so `Anna's` is sent as `Anna\'s`. Backslashes
    // are escaped for the same reason.
    const name = this.folder.replace(/['\\]/g, '\\$&');
    const q = `name='${name}' and mimeType='${FOLDER}' and 'root' in parents and trashed=false`;
    const query = { q, orderBy: 'createdTime', fields: 'files(id)', spaces: 'drive' };
    return (await this.getJson<{ files: DriveFile[] }>('files', query, 'files')).files[0]?.id ?? '';
  }

  async check(): Promise<void> {
    // The search goes first, since the folder may have been replaced. If it does not show a folder
    // made a moment ago, the remembered id keeps a second one from being made.
    this.rootId = (await this.findRoot()) || this.rootId || (await this.createFolder(this.folder, 'root'));
  }

  /**
   * Drive accepts a name that is already in use, so a second call makes a second folder. `dirId`
   * sees to it that this is not called twice at once for one path.
   */
  private async createFolder(name: string, parent: string): Promise<string> {
    const body = JSON.stringify({ name, mimeType: FOLDER, parents: [parent] });
    const reply = await this.call('POST', `${API}/files?fields=id`, body, METADATA);
    const { id } = jsonOf<DriveFile>(reply);
    if (reply.status === 200 && id) return id;
    throw new StatusError(tx('在 Google Drive 上建文件夹失败：{v0}', { v0: reasonOf(reply) }), reply.status);
  }

  /**
   * The id of a folder, which is made if unknown, together with its missing parents. The empty
   * path is the sync folder itself. For 'a/b' with only 'a' known, one folder is made.
   */
  async dirId(path: string): Promise<string> {
    const known = path ? this.ids.get(path) : this.rootId;
    if (known) return known;
    const make = async () => {
      if (!path) return this.check().then(() => this.rootId);
      const id = await this.createFolder(baseName(path), await this.dirId(parentOf(path)));
      this.ids.set(path, id);
      return id;
    };
    // Nothing is awaited between this test and `set`, so two callers cannot both begin. The entry
    // goes away on failure too, and the next call tries again. On success the id is already in
    // `ids` by then.
    if (!this.making.has(path))
      this.making.set(
        path,
        make().finally(() => this.making.delete(path)),
      );
    return this.making.get(path)!;
  }

  private async startToken(): Promise<string> {
    type Start = { startPageToken: string };
    return (await this.getJson<Start>('changes/startPageToken', {}, 'startPageToken')).startPageToken;
  }

  async walk(onProgress?: (listed: number) => void): Promise<Map<string, RemoteStat>> {
    // Taken before the listing: a change made while the pages come in is then reported later,
    // perhaps needlessly, but not missed.
    this.changeToken = await this.startToken();
    // Looked up each time: uploads into a folder that has gone to Drive's trash would succeed, and never be seen.
    this.rootId = await this.findRoot();
    // An id left from an earlier listing would make a deleted file look present to `has` and
    // `target`. `unlisted` stays, as this listing may still lack those uploads.
    this.ids.clear();
    const listing = new Map<string, RemoteStat>();
    // No folder yet means an empty listing, not an error. The first upload makes the folder
    // through `dirId`.
    if (!this.rootId) return listing;
    const files: DriveFile[] = [];
    const query = { q: 'trashed=false', fields: `nextPageToken,files(${LISTED})`, pageSize: '1000', spaces: 'drive' };
    let pageToken: string | undefined;
    do {
      type Page = { files: DriveFile[]; nextPageToken?: string };
      const page = await this.getJson<Page>('files', pageToken ? { ...query, pageToken } : query, 'files');
      files.push(...page.files);
      // Counts everything listed so far, also what lies outside the sync folder, so it can exceed
      // the size of the result.
      onProgress?.(files.length);
      pageToken = page.nextPageToken;
    } while (pageToken);
    const { found, doubles } = byPath(files, this.rootId);
    for (const [path, file] of found) {
      this.ids.set(path, file.id);
      this.unlisted.delete(path);
      // Folders only get their id remembered. The result holds files alone.
      if (file.mimeType !== FOLDER) listing.set(path, statOf(file));
    }
    // A double with the checksum of the file that was kept is a mere copy and may go. One with
    // other content must be preserved under another name.
    const isSame = ({ path, file }: (typeof doubles)[number]) => file.md5Checksum === found.get(path)!.md5Checksum;
    // A failure is passed over: the double stays where it is, and the next `walk` meets it again.
    for (const { path, file } of doubles.filter((double) => !isSame(double)))
      await this.setAside(path, file, listing).catch(() => {});
    // Left alone, it would come back when the other is deleted.
    await inParallel(doubles.filter(isSame).slice(0, MOST_DOUBLES), 4, async ({ path, file }) => {
      // Drive is asked about both files just before one is trashed. If either is gone, has other
      // content or cannot be looked up, this is false and nothing is trashed, so the last copy
      // cannot be lost on the word of an old listing.
      const isThere = ({ id }: DriveFile) => this.isStill(path, id, statOf(file)).catch(() => false);
      // A listing may still show one that is in the trash.
      if ((await isThere(found.get(path)!)) && (await isThere(file))) await this.trash(file.id).catch(() => {});
    });
    return listing;
  }

  /**
   * Moves to the trash instead of deleting for good. The caller judges the reply, as a 404 means
   * different things to each.
   */
  private trash(id: string): Promise<WebReply> {
    return this.call('PATCH', `${API}/files/${id}?fields=id`, '{"trashed":true}', JSON_TYPE);
  }

  /** Two devices that begin a file at the same moment make two, of which only one would ever be seen. */
  private async setAside(path: string, file: DriveFile, listing: Map<string, RemoteStat>): Promise<void> {
    const to = conflictPath(path, statOf(file).mtime, file.md5Checksum!);
    const addParents = await this.dirId(parentOf(to));
    // A move in Drive is a change of parents. The double may come from a second folder of the same
    // name, so its own parent is removed. It has one, or `byPath` would have found no path for it.
    const query = new URLSearchParams({ addParents, removeParents: file.parents![0]!, fields: LISTED });
    const body = JSON.stringify({ name: baseName(to) });
    const reply = await this.call('PATCH', `${API}/files/${file.id}?${query}`, body, JSON_TYPE);
    if (reply.status !== 200) return;
    // From here on the double is a file of its own. It needs both entries, since `get` finds a
    // listed file only through its id.
    this.ids.set(to, file.id);
    listing.set(to, statOf(jsonOf<DriveFile>(reply)));
  }

  /**
   * Leaves out time and version: with equal sizes, '12:ab' and '15:ab' count as the same content.
   */
  hasSameContent(one: RemoteStat, other: RemoteStat): boolean {
    return one.size === other.size && contentTag(one) === contentTag(other);
  }

  /** Null for a file that is gone or in the trash. */
  private async lookUp(id: string): Promise<Partial<DriveFile> | null> {
    const reply = await this.call('GET', `${API}/files/${id}?fields=${LISTED},trashed`);
    if (reply.status === 404) return null;
    const file = jsonOf<DriveFile>(reply);
    if (reply.status === 200 && file.id) return file.trashed ? null : file;
    throw new StatusError(tx('Google Drive 出错：{v0}', { v0: reasonOf(reply) }), reply.status);
  }

  /**
   * Asks Drive instead of relying on the last listing. A listed file only has to exist still and
   * not be a folder. One uploaded since must also have kept its name and parent, as it may have
   * been renamed or moved.
   */
  async has(path: string): Promise<boolean> {
    const id = this.unlisted.get(path);
    const listed = this.ids.get(path);
    // It may lie in the second of two folders with one name.
    if (!id && listed) {
      const found = await this.lookUp(listed);
      return found !== null && found.mimeType !== FOLDER;
    }
    const file = id && (await this.lookUp(id));
    if (!file || file.name !== baseName(path)) return false;
    const parent = parentOf(path) ? this.ids.get(parentOf(path)) : this.rootId;
    // If the folder's id is not known, the name alone decides.
    return !parent || file.parents?.[0] === parent;
  }

  /** False when the file is gone; fails when it is another than the expected one. */
  private async isStill(path: string, id: string, expected: RemoteStat): Promise<boolean> {
    const file = await this.lookUp(id);
    // Compares checksums only, so a version that Drive raised by itself does not stop a write.
    if (file && contentTag(statOf(file)) !== contentTag(expected)) throw changedMeanwhile(path);
    return file !== null;
  }

  /** The id of the file that an upload replaces, if any. */
  private async target(path: string, expected: RemoteStat | null): Promise<string | undefined> {
    const id = this.ids.get(path);
    // With nothing expected, a known id means that the path is taken. With a stat expected, the
    // file must be known, still exist and have the same content. Otherwise the upload stops here,
    // before anything is sent.
    if (expected ? !(id && (await this.isStill(path, id, expected))) : id) throw changedMeanwhile(path);
    return id;
  }

  /**
   * Not just a description: `dirId` makes the missing folders, so they exist before the upload
   * begins.
   */
  private async meta(path: string): Promise<string> {
    return JSON.stringify({ name: baseName(path), parents: [await this.dirId(parentOf(path))] });
  }

  /**
   * Both maps take the id: `ids` for the next read or write, `unlisted` until a `walk` shows the
   * file. Without a version in the reply there is no tag to give, hence undefined.
   */
  private remember(path: string, reply: WebReply): RemoteStat | undefined {
    const file = jsonOf<DriveFile>(reply);
    if (!file.id) throw this.uploadFailed(reply, path);
    this.ids.set(path, file.id);
    this.unlisted.set(path, file.id);
    return file.version ? statOf(file) : undefined;
  }

  private uploadFailed(reply: WebReply, path: string): StatusError {
    const message = tx('上传到 {name} 失败：{v0}（{path}）', { name: NAME, v0: reasonOf(reply), path: inText(path) });
    return new StatusError(message, reply.status);
  }

  /**
   * First step of a resumable upload: Drive answers with the address to which the content is then
   * sent. For a known id the metadata is `{}`, so the file keeps its name and folder.
   */
  private async session(path: string, id?: string): Promise<string> {
    const query = `uploadType=resumable&${WRITTEN}`;
    const reply = id
      ? await this.call('PATCH', `${UPLOADS}/files/${id}?${query}`, '{}', METADATA)
      : await this.call('POST', `${UPLOADS}/files?${query}`, await this.meta(path), METADATA);
    if (reply.status !== 200 || !reply.headers.location) throw this.uploadFailed(reply, path);
    return reply.headers.location;
  }

  /**
   * Sends metadata and content in one request, so a new file does not exist for a while without
   * its content.
   */
  private async create(path: string, bytes: Uint8Array): Promise<WebReply> {
    // Must not occur in the content, where it would end the part early, hence two long random
    // pieces.
    const boundary = `jx${Math.random().toString(36).slice(2)}${Math.random().toString(36).slice(2)}`;
    const partOf = (type: { 'Content-Type': string }) =>
      `--${boundary}\r\nContent-Type: ${type['Content-Type']}\r\n\r\n`;
    const head = `${partOf(METADATA)}${await this.meta(path)}\r\n${partOf(BYTES)}`;
    // Joined as buffers, since going through a string would damage bytes that are not valid UTF-8.
    const body = Buffer.concat([Buffer.from(head), bytes, Buffer.from(`\r\n--${boundary}--`)]);
    const headers = { 'Content-Type': `multipart/related; boundary=${boundary}` };
    return this.call('POST', `${UPLOADS}/files?uploadType=multipart&${WRITTEN}`, body, headers);
  }

  async put(path: string, bytes: Uint8Array, expected: RemoteStat | null): Promise<RemoteStat | undefined> {
    // Leaves before `target` is called, because `putWith` makes that check itself.
    if (bytes.length > SIMPLE_UPLOAD)
      return this.putWith(path, (call) => this.request({ ...call, body: bytes }), expected);
    const id = await this.target(path, expected);
    const reply = id
      ? await this.call('PATCH', `${UPLOADS}/files/${id}?uploadType=media&${WRITTEN}`, bytes, BYTES)
      : await this.create(path, bytes);
    if (reply.status !== 200) throw this.uploadFailed(reply, path);
    return this.remember(path, reply);
  }

  /**
   * `transfer` supplies the content, so a large file need not be in memory here. It gets no access
   * token, as the session's address already gives access.
   */
  async putWith(path: string, transfer: Upload, expected: RemoteStat | null): Promise<RemoteStat | undefined> {
    const url = await this.session(path, await this.target(path, expected));
    const reply = await transfer({ method: 'PUT', url, headers: BYTES });
    const { status } = reply;
    if (status === 200 || status === 201) return this.remember(path, reply);
    // This reply did not come through `call`, so the limit has to be recognized here.
    if (status === 429) throw tooManyRequests(NAME);
    const message = tx('上传到 {name} 失败（{status}）：{path}', { name: NAME, status, path: inText(path) });
    // A 502 or 504 reaches the caller as 503, while a 403 keeps its number.
    throw new StatusError(message, status >= 500 ? 503 : status);
  }

  async remove(path: string, expected: RemoteStat): Promise<void> {
    const id = this.ids.get(path);
    // A file that is unknown or already gone counts as removed. One with other content makes
    // `isStill` throw, and is kept.
    if (!id || !(await this.isStill(path, id, expected))) return;
    const reply = await this.trash(id);
    // An entry in `unlisted` may stay: `has` looks that file up and finds it in the trash.
    if (reply.status === 200) this.ids.delete(path);
    else if (reply.status !== 404) {
      const message = tx('删除 {name} 文件失败：{v0}（{path}）', {
        name: NAME,
        v0: reasonOf(reply),
        path: inText(path),
      });
      throw new StatusError(message, reply.status);
    }
  }

  /**
   * Shared by `get` and `getWith`, which differ only in what sends the request. It calls
   * `withToken` directly, so the reply keeps the type that `send` gives, including a staged file.
   */
  private async download<Reply extends WebReply>(path: string, send: Send<Reply>): Promise<Reply> {
    const id = this.ids.get(path);
    // Fails without asking Drive, so a path must have been listed or uploaded before it can be
    // read.
    if (!id) throw new StatusError(tx('Google Drive 上没有这个文件：{path}', { path: inText(path) }), 404);
    const reply = await withToken(NAME, this.auth, send, { method: 'GET', url: `${API}/files/${id}?alt=media` });
    const { status } = reply;
    if (status === 200) return reply;
    // Any other 403 is about this file, such as one that Drive takes for harmful.
    if (status === 429 || isRateLimit(reply)) throw tooManyRequests(NAME);
    throw new StatusError(
      tx('从 {name} 下载失败（{status}）：{path}', { name: NAME, status, path: inText(path) }),
      status,
    );
  }

  async get(path: string): Promise<Uint8Array> {
    return (await this.download(path, this.request)).body;
  }

  async getWith(path: string, transfer: Download): Promise<StagedFile> {
    return (await this.download(path, transfer)).file!;
  }

  async waitChange(seconds: number, signal: { readonly aborted: boolean }): Promise<boolean> {
    // Without an earlier `walk` the wait starts from now, and older changes go unnoticed.
    this.changeToken ||= await this.startToken();
    return poll(seconds, signal, async () => {
      type Page = { changes: unknown[]; newStartPageToken?: string; nextPageToken?: string };
      const fields = 'nextPageToken,newStartPageToken,changes(fileId)';
      const query = { pageToken: this.changeToken, fields, spaces: 'drive', pageSize: '100' };
      const page = await this.getJson<Page>('changes', query, 'changes');
      // True means that something in the drive changed, not necessarily in the sync folder. The
      // token stays put, so the same change is reported again until `walk` takes a new one.
      if (page.changes.length > 0) return true;
      // Drive sends `newStartPageToken` on the last page and `nextPageToken` before that. Either
      // moves the wait past an empty page, and with neither the old token is used again.
      this.changeToken = page.newStartPageToken ?? page.nextPageToken ?? this.changeToken;
      return false;
    });
  }
}
