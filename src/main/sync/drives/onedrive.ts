/*
 * Keeps files in one OneDrive folder through Microsoft Graph, addressing them by path. Requests
 * pass through `call`, and the methods above it judge the statuses that come back. walk and
 * waitChange share state: walk takes a delta link, then lists the folder and collects the ids it
 * sees, and waitChange follows that link and uses the ids to tell changes in this folder from
 * those elsewhere in the drive. Writes and deletions carry the etag of the version they expect.
 */
import type { CloudAccount } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import {
  type CloudRemote,
  type Download,
  ignored,
  inParallel,
  inText,
  type RemoteStat,
  type StagedFile,
  StatusError,
  tellsRules,
  type Upload,
  type WebCall,
  type WebReply,
  type WebRequest,
} from '@lumivane/core/sync';
import { BYTES, changedMeanwhile, poll, reasonOf, type Send, unlessRefused, withToken } from './calls.ts';
import { jsonOf, type TokenHolder } from './oauth.ts';

interface DriveItem {
  id: string;
  name: string;
  size: number;
  /** Changes with the content only. */
  cTag?: string;
  eTag: string;
  lastModifiedDateTime: string;
  file?: object;
  folder?: object;
  parentReference?: { id?: string };
}

interface Page {
  value: DriveItem[];
  '@odata.nextLink': string;
  '@odata.deltaLink': string;
}

const NAME = 'OneDrive';
const GRAPH = 'https://graph.microsoft.com/v1.0';
const ROOT = `${GRAPH}/me/drive/root`;
const CHILDREN = 'children?$top=1000&$select=id,name,size,cTag,eTag,lastModifiedDateTime,file,folder';
/**
 * In bytes, 262,144,000. A file of exactly this size still goes through.
 */
const LARGEST_UPLOAD = 250 * 2 ** 20;

/**
 * A date that can't be parsed gives NaN, which becomes 0. The cTag is preferred because the eTag
 * also changes when only metadata does, and the file would then look edited.
 */
const statOf = ({ size, lastModifiedDateTime, cTag, eTag }: DriveItem): RemoteStat => ({
  size,
  mtime: Date.parse(lastModifiedDateTime) || 0,
  etag: cTag ?? eTag,
});

export class OneDriveRemote implements CloudRemote {
  private readonly request: WebRequest;
  private readonly auth: TokenHolder;
  private readonly folder: string;
  /** Of all that the last listing saw. The change feed covers the whole drive, and names no paths. */
  private ids = new Set<string>();
  private deltaLink = '';

  constructor(request: WebRequest, auth: TokenHolder, folder: string) {
    this.request = request;
    this.auth = auth;
    this.folder = folder;
  }

  /**
   * The reply type follows from `send`, so plain requests, downloads into a file and uploads share
   * the same address check and token handling.
   */
  private async call<Reply extends WebReply>(send: Send<Reply>, call: WebCall): Promise<Reply> {
    // Some addresses come from replies, and the token goes along.
    if (!call.url.startsWith(`${GRAPH}/`)) throw new Error(tx('OneDrive 出错：{v0}', { v0: call.url }));
    return unlessRefused(NAME, await withToken(NAME, this.auth, send, call));
  }

  private read(url: string): Promise<WebReply> {
    return this.call(this.request, { method: 'GET', url });
  }

  /**
   * Segments are encoded one by one so that the slashes stay. With the folder "Apps/Notes", "a
   * #1.md" ends in "root:/Apps/Notes/a%20%231.md". Callers add ":/content" or ":/children", where
   * the colon closes the path.
   */
  private address(path: string): string {
    const segments = (path ? `${this.folder}/${path}` : this.folder).split('/');
    return `${ROOT}:/${segments.map(encodeURIComponent).join('/')}`;
  }

  private failed(reply: WebReply): StatusError {
    return new StatusError(tx('OneDrive 出错：{v0}', { v0: reasonOf(reply) }), reply.status);
  }

  async account(): Promise<CloudAccount> {
    const reply = await this.read(`${GRAPH}/me`);
    const user = jsonOf<{ id: string; displayName: string; mail: string | null; userPrincipalName: string }>(reply);
    if (!user.id) throw this.failed(reply);
    // `mail` can be null, and the sign-in name then stands in.
    return { id: user.id, name: user.displayName, email: user.mail ?? user.userPrincipalName };
  }

  /** The sync folder comes into being with the first upload. */
  async check(): Promise<void> {
    const reply = await this.read(ROOT);
    if (!jsonOf<DriveItem>(reply).id) throw this.failed(reply);
  }

  /**
   * `token=latest` gives a link that starts from now, without paging through the whole drive
   * first.
   */
  private async latestDelta(): Promise<string> {
    const reply = await this.read(`${ROOT}/delta?token=latest`);
    const link = jsonOf<Page>(reply)['@odata.deltaLink'];
    if (link) return link;
    throw new StatusError(tx('OneDrive 变化通知出错：{v0}', { v0: reasonOf(reply) }), reply.status);
  }

  async walk(onProgress?: (listed: number) => void): Promise<Map<string, RemoteStat>> {
    // Taken before the listing, so that a change made while it runs is still reported afterwards.
    // Taken later, it would skip that change.
    this.deltaLink = await this.latestDelta();
    const files = new Map<string, RemoteStat>();
    this.ids = new Set();
    const own = await this.read(this.address(''));
    // No folder yet means no files. `ids` stays empty, which makes waitChange go by the folder's
    // name.
    if (own.status === 404) return files;
    const unreadable = (reply: WebReply) =>
      new Error(tx('读 {name} 文件列表失败：{v0}', { name: NAME, v0: reasonOf(reply) }));
    const { id, folder } = jsonOf<DriveItem>(own);
    if (!id || !folder) throw unreadable(own);
    // The folder's own id lets waitChange recognise new files directly inside it by their parent.
    this.ids.add(id);

    // Grows while it is worked through: each subfolder found is pushed and listed in its turn,
    // four at a time.
    const folders = [''];
    await inParallel(folders, 4, async (folder) => {
      for (let url: string | undefined = `${this.address(folder)}:/${CHILDREN}`; url; ) {
        const reply = await this.read(url);
        const page = jsonOf<Page>(reply);
        // One bad page fails the whole walk, since files missing from a partial listing would look
        // deleted.
        if (reply.status !== 200 || !page.value) throw unreadable(reply);
        for (const item of page.value) {
          const path = folder ? `${folder}/${item.name}` : item.name;
          // An ignored folder is not entered either, and its id is left out, so changes in it wake
          // nobody. Paths that tell rules are kept all the same.
          if (ignored(path) && !tellsRules(path)) continue;
          this.ids.add(item.id);
          if (item.folder) folders.push(path);
          else if (item.file) files.set(path, statOf(item));
        }
        onProgress?.(files.size);
        url = page['@odata.nextLink'];
      }
    });
    return files;
  }

  private async download<Reply extends WebReply>(path: string, send: Send<Reply>): Promise<Reply> {
    const reply = await this.call(send, { method: 'GET', url: `${this.address(path)}:/content` });
    const { status } = reply;
    if (status === 200) return reply;
    const message = jsonOf<{ error: object }>(reply).error
      ? tx('从 {name} 下载失败：{v0}（{path}）', { name: NAME, v0: reasonOf(reply), path: inText(path) })
      : tx('从 {name} 下载失败（{status}）：{path}', { name: NAME, status, path: inText(path) });
    throw new StatusError(message, status);
  }

  async get(path: string): Promise<Uint8Array> {
    return (await this.download(path, this.request)).body;
  }

  async getWith(path: string, transfer: Download): Promise<StagedFile> {
    return (await this.download(path, transfer)).file!;
  }

  put(path: string, bytes: Uint8Array, expected: RemoteStat | null): Promise<RemoteStat> {
    return this.putWith(path, (call) => this.request({ ...call, body: bytes }), expected, bytes.length);
  }

  async putWith(path: string, transfer: Upload, expected: RemoteStat | null, size: number): Promise<RemoteStat> {
    if (size > LARGEST_UPLOAD)
      throw new StatusError(tx('上传到 OneDrive 失败：文件超过 250MB（{path}）', { path: inText(path) }), 413);
    // Without an expected version the upload must create the file, and fails if one is there. With
    // one, it may replace the file, but only while If-Match still holds.
    const url = `${this.address(path)}:/content?@microsoft.graph.conflictBehavior=${expected ? 'replace' : 'fail'}`;
    const headers = { ...BYTES, ...(expected && { 'If-Match': expected.etag }) };
    const reply = await this.call(transfer, { method: 'PUT', url, headers });
    const { status } = reply;
    const written = jsonOf<DriveItem & { error: object }>(reply);
    if (status < 300 && written.id) return statOf(written as DriveItem);
    // A 404 counts as a change only where a file was expected: it has gone since. For a new file
    // it is an ordinary failure.
    if (status === 409 || status === 412 || (status === 404 && expected)) throw changedMeanwhile(path);
    const message = written.error
      ? tx('上传到 {name} 失败：{v0}（{path}）', { name: NAME, v0: reasonOf(reply), path: inText(path) })
      : tx('上传到 {name} 失败（{status}）：{path}', { name: NAME, status, path: inText(path) });
    throw new StatusError(message, status);
  }

  async remove(path: string, expected: RemoteStat): Promise<void> {
    const headers = { 'If-Match': expected.etag };
    const reply = await this.call(this.request, { method: 'DELETE', url: this.address(path), headers });
    // A file that is already gone is as good as deleted.
    if (reply.status === 204 || reply.status === 404) return;
    const message = tx('删除 {name} 文件失败：{v0}（{path}）', { name: NAME, v0: reasonOf(reply), path: inText(path) });
    throw new StatusError(message, reply.status);
  }

  async waitChange(seconds: number, signal: { readonly aborted: boolean }): Promise<boolean> {
    this.deltaLink ||= await this.latestDelta();
    // For "Apps/Notes" this is "apps". Lower case, because OneDrive takes names that differ only
    // in case for the same.
    const top = this.folder.split('/')[0]!.toLowerCase();
    const isOurs = ({ id, name, parentReference }: DriveItem) =>
      this.ids.size === 0 ? name?.toLowerCase() === top : this.ids.has(id) || this.ids.has(parentReference?.id ?? '');
    return poll(seconds, signal, async () => {
      for (;;) {
        const reply = await this.read(this.deltaLink);
        // The link has expired, so anything may have happened.
        if (reply.status === 410) return true;
        const page = jsonOf<Page>(reply);
        const next = page['@odata.nextLink'] ?? page['@odata.deltaLink'];
        if (!page.value || !next)
          throw new StatusError(tx('OneDrive 变化通知出错：{v0}', { v0: reasonOf(reply) }), reply.status);
        // Returns before the link moves on, so the change is reported again until a walk takes a
        // new link. Only pages without anything of ours are passed over.
        if (page.value.some(isOurs)) return true;
        this.deltaLink = next;
        // A next link means that more pages wait. A delta link ends the round and is where the
        // next one starts.
        if (!page['@odata.nextLink']) return false;
      }
    });
  }
}
