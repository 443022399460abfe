/*
 * Keeps a sync folder on a WebDAV server: lists it, reads and sends files, and deletes them, with
 * writing and deleting bound to the version the caller expects. The probe comes before the first
 * write, since it tries out with a small file of its own whether the server honours conditions;
 * what it finds is shared as a promise. Uploads and deletions wait for that and then either send
 * one conditional request or go the longer way of temporary file, lock and MOVE. A walk also
 * refills the map of known folders, which spares later writes their MKCOL.
 */
import { tx } from '../i18n/index.ts';
import { inParallel, joinPath, parentOf } from '../library/index.ts';
import { type DavSettings, davClient, refusal, succeeded, XML } from './dav-client.ts';
import { ignored, inText, isConfined } from './paths.ts';
import { sameVersion } from './plan.ts';
import {
  type Download,
  type Remote,
  type RemoteStat,
  type ServerTraits,
  type StagedFile,
  StatusError,
  statusOf,
  type Upload,
  type WebCall,
  type WebReply,
  type WebRequest,
} from './remote.ts';
import { tellsRules } from './rules.ts';

const LOCK =
  '<?xml version="1.0" encoding="utf-8"?><lockinfo xmlns="DAV:"><lockscope><exclusive/></lockscope><locktype><write/></locktype></lockinfo>';
const BYTES = { 'Content-Type': 'application/octet-stream' };
const DAY = 86_400_000;
const FULL = 507;
/** A folder that holds itself would be listed for ever. */
const DEEPEST = 64;

/**
 * Base 36 yields digits and small letters, which the pattern below matches. The two must change
 * together, or a walk no longer finds what cut-off uploads have left.
 */
const temporaryName = () => `.lumivane-${Math.random().toString(36).slice(2)}.partial`;
const isTemporary = (name: string) => /^\.lumivane-\w+\.partial$/.test(name);
const changedMeanwhile = (path: string) => new StatusError(path, 412);
const uploadFailed = (reply: WebReply, path: string) =>
  refusal(reply, tx('上传到网盘失败（{status}）：{path}', { status: reply.status, path: inText(path) }));
const downloadFailed = (reply: WebReply, path: string) =>
  refusal(reply, tx('从网盘下载失败（{status}）：{path}', { status: reply.status, path: inText(path) }));

type Send = (call: WebCall) => Promise<WebReply>;

/** A folder on a WebDAV server, for one run. */
export class Dav implements Remote {
  readonly concurrency = 32;
  private readonly request: WebRequest;
  private readonly client: ReturnType<typeof davClient>;
  readonly settings: DavSettings;
  private readonly folder: string;
  /**
   * Unset until probe has an answer under way, and a promise since the second half of the trial
   * goes on after probe has returned.
   */
  private trial: Promise<ServerTraits> | undefined;
  /** Folders that exist or are being made, by their paths from the server's address on. */
  private readonly folders = new Map<string, Promise<void>>();

  constructor(request: WebRequest, settings: DavSettings) {
    this.request = request;
    this.settings = settings;
    this.client = davClient(request, settings);
    this.folder = settings.folder;
  }

  async check(): Promise<void> {
    await this.probe();
    await this.traits();
  }

  async probe(known?: ServerTraits): Promise<void> {
    // A 507 passes only for a state that is known but lacks `atomic`, since one that has it never
    // gets this far. With that field undefined the run then writes by way of a temporary file.
    function whenFull(error: unknown): ServerTraits {
      // What is deleted here makes room there, so the run must go on. The next one tries again.
      if (known && statusOf(error) === FULL) return known;
      throw error;
    }
    // A state from before that was tried out lacks it.
    if (known?.atomic !== undefined) this.trial = Promise.resolve(known);
    if (this.trial) return;
    const tryOn = await this.tryOut().catch((error) => {
      const traits = whenFull(error);
      return async () => traits;
    });
    // Not awaited, so that the caller can go on while the conditions are still tried out. The
    // empty catch below only keeps a failure that nobody awaits yet from counting as unhandled;
    // the field itself stays rejected.
    this.trial = tryOn().catch(whenFull);
    // Whoever needs the traits gets the failure.
    this.trial.catch(() => {});
  }

  async traits(): Promise<ServerTraits> {
    return (await this.trial) ?? { atomic: false };
  }

  /** Gives the slower part, which only writing has to wait for. */
  private async tryOut(): Promise<() => Promise<ServerTraits>> {
    const { ask, address, list, reach } = this.client;
    await reach();
    await this.makeFolder(this.folder);
    const name = temporaryName();
    const put = (headers?: Record<string, string>) => ask('PUT', address(name), { ...BYTES, ...headers }, 'probe');
    const written = await put();
    if (!succeeded(written)) throw uploadFailed(written, name);
    // The file was written a moment ago, so a listing without it means that the server hides names
    // with a leading dot.
    const listed = await list('')
      .then((children) => {
        const found = children?.find((child) => child.name === name);
        if (found) return found;
        throw new Error(tx('这个 WebDAV 服务器不列出以点开头的文件，书库没法在它上面安全地同步。请换一个服务器'));
      })
      .catch(async (error) => {
        await this.drop(name);
        throw error;
      });
    return async () => {
      try {
        const wrong = { 'If-Match': '"none"' };
        // The tests stop at the first miss, and their order counts: the listing's tag must be used
        // before a further PUT can change it, and the file must outlive the refused DELETE for
        // keepsHalves. A server that ignores conditions answers the PUT under a wrong tag with
        // success instead of 412, which makes the result false.
        const atomic =
          written.headers.etag === listed.stat.etag &&
          succeeded(await put({ 'If-Match': listed.stat.etag })) &&
          (await put(wrong)).status === 412 &&
          (await put({ 'If-None-Match': '*' })).status === 412 &&
          (await ask('DELETE', address(name), wrong)).status === 412 &&
          !(await this.keepsHalves(name));
        return { atomic };
      } finally {
        await this.drop(name);
      }
    };
  }

  /**
   * The file holds the five bytes of the trial when an upload of 1000 is broken off. If its
   * version differs afterwards, the server has kept what arrived. A file that can't be found
   * before or after counts the same, which leads to the slower and more careful way.
   */
  private async keepsHalves(name: string): Promise<boolean> {
    const { address, call, stat } = this.client;
    const before = await stat(name);
    const body = new Uint8Array(1000);
    await this.request({ ...call('PUT', address(name), BYTES, body), breaksOff: true }).catch(() => {});
    const after = await stat(name);
    return !before || !after || !sameVersion(before, after);
  }

  walk(onProgress?: (listed: number) => void): Promise<Map<string, RemoteStat>> {
    return this.walkIn([''], onProgress);
  }

  async walkIn(tops: readonly string[], onProgress?: (listed: number) => void): Promise<Map<string, RemoteStat>> {
    const files = new Map<string, RemoteStat>();
    const folders = [...tops];
    this.folders.clear();
    // The list grows while it is worked through, since each listing adds the subfolders it finds.
    await inParallel(folders, this.concurrency, async (folder) => {
      const children = await this.client.list(folder);
      // A top may be missing, and then adds no files as long as reach doesn't fail. A subfolder
      // that its parent has just listed must not be, since its files would seem deleted.
      if (!children && tops.includes(folder)) return this.client.reach();
      if (!children) throw new Error(tx('读网盘目录失败（{status}）：{v1}', { status: 404, v1: inText(folder) }));
      this.folders.set(joinPath(this.folder, folder), Promise.resolve());
      for (const { name, dir, stat, age } of children) {
        const path = folder ? `${folder}/${name}` : name;
        // A younger one may belong to an upload that another device has under way.
        if (!dir && isTemporary(name) && age > DAY) await this.drop(path);
        if ((ignored(path) && !tellsRules(path)) || name.includes('/') || !isConfined(name)) continue;
        // A path of 65 parts ends the walk. Passing over the folder would make its files look
        // deleted.
        if (dir && path.split('/').length > DEEPEST)
          throw new Error(tx('读网盘目录失败（{status}）：{v1}', { status: 508, v1: inText(folder) }));
        if (dir) folders.push(path);
        else files.set(path, stat);
      }
      onProgress?.(files.size);
    });
    return files;
  }

  async has(path: string): Promise<boolean> {
    return (await this.client.stat(path)) !== null;
  }

  async get(path: string): Promise<Uint8Array> {
    const reply = await this.client.ask('GET', this.client.address(path));
    if (reply.status !== 200) throw downloadFailed(reply, path);
    // A web page is either the file itself or a sign-in page, for which asking again fails.
    if (!succeeded(reply)) await this.client.stat(path);
    return reply.body;
  }

  async getWith(path: string, transfer: Download): Promise<StagedFile> {
    const reply = await transfer(this.client.call('GET', this.client.address(path)));
    if (!reply.file) throw downloadFailed(reply, path);
    return reply.file;
  }

  put(path: string, bytes: Uint8Array, expected: RemoteStat | null): Promise<RemoteStat | undefined> {
    return this.putWith(path, (call) => this.request({ ...call, body: bytes }), expected, bytes.length);
  }

  /**
   * Null for the expected version means that nothing may lie there yet. The result is undefined if
   * the reply names no tag.
   */
  async putWith(path: string, send: Upload, expected: RemoteStat | null, size: number) {
    await this.makeFolder(parentOf(`${this.folder}/${path}`));
    if (!(await this.traits()).atomic) return this.putByMove(path, send, expected, size);
    const condition: Record<string, string> = expected ? { 'If-Match': expected.etag } : { 'If-None-Match': '*' };
    const reply = await send(this.client.call('PUT', this.client.address(path), { ...BYTES, ...condition }));
    if (!succeeded(reply)) throw uploadFailed(reply, path);
    return reply.headers.etag ? { size, mtime: 0, etag: reply.headers.etag } : undefined;
  }

  /**
   * For servers that overwrite whatever the condition says, or keep half a file. Nobody else writes the temporary
   * file, so its tag, which moves with it, is surely that of this content.
   */
  private async putByMove(path: string, send: Send, expected: RemoteStat | null, size: number): Promise<RemoteStat> {
    const { ask, address, call, stat } = this.client;
    const temporary = joinPath(parentOf(path), temporaryName());
    const move = async (headers: Record<string, string>) => {
      const reply = await ask('MOVE', address(temporary), { Destination: address(path), ...headers });
      if (!succeeded(reply)) throw uploadFailed(reply, path);
    };
    try {
      const reply = await send(call('PUT', address(temporary), BYTES));
      const written = succeeded(reply) && (await stat(temporary));
      // 400 bytes found of 1000 sent are a failure; a reported size of 0 is not compared.
      if (!written || (written.size > 0 && written.size !== size)) throw uploadFailed(reply, path);
      // With F the server itself refuses the MOVE if a file has appeared there meanwhile.
      if (!expected) await move({ Overwrite: 'F' });
      else if (!(await this.whileExpected(path, expected, (lock) => move({ Overwrite: 'T', ...lock }))))
        throw changedMeanwhile(path);
      return written;
    } catch (error) {
      // Errors without a status leave the file to a later walk, which drops it once it is more
      // than a day old.
      if (statusOf(error) !== undefined) await this.drop(temporary);
      throw error;
    }
  }

  /** Acts under a lock, where the server has locks, if the file is still the expected one. False when it is gone. */
  private async whileExpected(
    path: string,
    expected: RemoteStat,
    act: (lock: Record<string, string>) => Promise<void>,
  ): Promise<boolean> {
    const { ask, address, stat } = this.client;
    const isThere = async () => {
      const found = await stat(path);
      if (found && !sameVersion(found, expected)) throw changedMeanwhile(path);
      return found !== null;
    };
    // Locking a missing file would make an empty one.
    if (!(await isThere())) return false;
    // The lock is asked for a minute only, so that it can lapse if this device never gets to
    // UNLOCK.
    const locked = await ask('LOCK', address(path), { ...XML, Depth: '0', Timeout: 'Second-60' }, LOCK);
    if (locked.status === 423) throw changedMeanwhile(path);
    // With or without brackets in the reply, the token ends up in one pair. No token means no
    // lock, and the second look alone has to do.
    const token = locked.status < 300 && locked.headers['lock-token']?.replace(/^<?(.*?)>?$/, '<$1>');
    try {
      // Between the first look and the lock another device may have written.
      if (!(await isThere())) return false;
      // The condition names the target, since a MOVE is addressed to the temporary file.
      await act(token ? { If: `<${address(path)}> (${token})` } : {});
      return true;
    } finally {
      if (token) await ask('UNLOCK', address(path), { 'Lock-Token': token }).catch(() => {});
    }
  }

  /**
   * A file that is gone already counts as removed, by a 404 or by the false of whileExpected,
   * which is not looked at here.
   */
  async remove(path: string, expected: RemoteStat): Promise<void> {
    const erase = async (condition: Record<string, string>) => {
      const reply = await this.client.ask('DELETE', this.client.address(path), condition);
      if (!succeeded(reply) && reply.status !== 404)
        throw refusal(reply, tx('删除网盘文件失败（{status}）：{path}', { status: reply.status, path: inText(path) }));
    };
    if ((await this.traits()).atomic) await erase({ 'If-Match': expected.etag });
    else await this.whileExpected(path, expected, erase);
  }

  /** What is left of a temporary file goes with a later listing. */
  private async drop(temporary: string): Promise<void> {
    await this.client.ask('DELETE', this.client.address(temporary)).catch(() => {});
  }

  private makeFolder(path: string): Promise<void> {
    const make = async () => {
      if (path.includes('/')) await this.makeFolder(parentOf(path));
      const reply = await this.client.ask('MKCOL', `${this.client.serverAddress(path)}/`);
      const { status } = reply;
      // An account may be allowed in the sync folder, and not above it.
      if (succeeded(reply) || status === 405 || (status === 403 && path.length < this.folder.length)) return;
      const dir = path.slice(this.folder.length + 1);
      // Some servers refuse the later of two devices that make a folder at the same moment.
      if (status === 403 && (await this.client.list(dir))) return;
      throw refusal(
        reply,
        dir
          ? tx('在网盘上建文件夹失败（{status}）：{dir}', { status, dir: inText(dir) })
          : tx('在网盘上建同步文件夹失败（{status}）', { status }),
      );
    };
    // Entered before it has settled, so that uploads running side by side into one folder wait for
    // a single MKCOL.
    if (!this.folders.has(path)) this.folders.set(path, make());
    return this.folders.get(path)!;
  }
}
