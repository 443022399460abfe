import { baseName, joinPath, parentOf } from '../library/index.ts';
import type { WebCall, WebReply } from './remote.ts';

/** The ways in which real WebDAV servers differ, and in which they fail. */
export interface Faults {
  hidesDotFiles?: boolean;
  /** Tags in listings are weak for a second, and a weak one matches no `If-Match`. An upload's reply has none. */
  weakTags?: boolean;
  /** Listings have no tags, so that a change of the same size in the same second goes unseen. */
  noTags?: boolean;
  /** Writes and deletes whatever `If-Match` and `If-None-Match` say. */
  ignoresConditions?: boolean;
  /** What has arrived of an upload that is cut stays. */
  keepsHalves?: boolean;
  /** No large file gets through. */
  breaksOnFilms?: boolean;
  signInPage?: boolean;
  cutsListings?: boolean;
  /** Has no room for uploads, or for those of so many bytes. */
  full?: boolean | number;
  /** The largest upload in bytes. */
  sizeLimit?: number;
  /** No name may hold it. */
  forbiddenSign?: string;
  /** Takes names that differ only in case for one. */
  ignoresCase?: boolean;
}

export const SERVER = { url: 'http://server', user: 'me', password: 'secret', folder: 'library' };
const LOCK_TIME = 60_000;

const encode = (text: string) => new TextEncoder().encode(text);

const FILM = encode('film ');
const isFilm = (bytes: Uint8Array) => FILM.every((byte, at) => bytes[at] === byte);
/** A text that begins with `film` counts as a large file, which is streamed. */
export const sizeOf = (bytes: Uint8Array): number => (isFilm(bytes) ? 2 ** 23 : 0) + bytes.length;

const reply = (status: number, headers: WebReply['headers'] = {}, body = encode('')): WebReply => ({
  status,
  headers,
  body,
});

/** A WebDAV server in memory, for tests. Its faults can be switched at any time. */
export function simulatedServer(faults: Faults, now: () => number) {
  const files = new Map<string, { bytes: Uint8Array; mtime: number; tag: string }>();
  const folders = new Set(['']);
  const locks = new Map<string, { token: string; until: number }>();
  let counter = 0;
  const ownTag = now();

  function storedAs(path: string): string {
    const isSame = (other: string) => other.toLowerCase() === path.toLowerCase();
    const found = [...folders, ...files.keys()].find(isSame);
    return found ?? joinPath(storedAs(parentOf(path)), baseName(path));
  }
  function pathOf(url: string): string {
    const path = decodeURIComponent(url.slice(SERVER.url.length)).replace(/^\/|\/$/g, '');
    return faults.ignoresCase ? storedAs(path) : path;
  }
  const store = (path: string, bytes: Uint8Array) =>
    files.set(path, { bytes, mtime: now(), tag: `"${ownTag}-${++counter}"` });
  const isWeak = (path: string) => faults.weakTags && now() - files.get(path)!.mtime < 1000;

  function described(path: string): string {
    const file = files.get(path);
    const tag = faults.noTags || !file ? '' : `<D:getetag>${isWeak(path) ? 'W/' : ''}${file.tag}</D:getetag>`;
    const properties = file
      ? `<D:resourcetype/><D:getcontentlength>${sizeOf(file.bytes)}</D:getcontentlength>${tag}
         <D:getlastmodified>${new Date(file.mtime).toUTCString()}</D:getlastmodified>`
      : '<D:resourcetype><D:collection/></D:resourcetype>';
    return `<D:response><D:href>/${path.split('/').map(encodeURIComponent).join('/')}</D:href>${properties}</D:response>`;
  }

  function list(path: string, depth?: string): WebReply {
    if (!files.has(path) && !folders.has(path)) return reply(404);
    const prefix = path && `${path}/`;
    const isShown = (child: string) =>
      child.length > prefix.length &&
      child.startsWith(prefix) &&
      !child.includes('/', prefix.length) &&
      !(faults.hidesDotFiles && /\/\.[^/]*$/.test(child));
    const all = [path, ...(depth === '1' ? [...folders, ...files.keys()].filter(isShown) : [])].map(described);
    const text = faults.cutsListings ? all[0] : `${all.join('')}</D:multistatus>`;
    return reply(207, { date: new Date(now()).toUTCString() }, encode(`<D:multistatus xmlns:D="DAV:">${text}`));
  }

  function isLocked(path: string, headers: Record<string, string>): boolean {
    const lock = locks.get(path);
    return lock !== undefined && lock.until > now() && !headers.If?.includes(lock.token);
  }

  function failsCondition(path: string, headers: Record<string, string>): boolean {
    if (faults.ignoresConditions) return false;
    if (headers['If-None-Match']) return files.has(path);
    return 'If-Match' in headers && (files.get(path)?.tag !== headers['If-Match'] || Boolean(isWeak(path)));
  }

  function put(path: string, bytes: Uint8Array): WebReply {
    if (faults.full && bytes.length >= Number(faults.full)) return reply(507);
    if (faults.forbiddenSign && path.includes(faults.forbiddenSign)) return reply(400);
    if (bytes.length > (faults.sizeLimit ?? bytes.length)) return reply(413);
    if (!folders.has(parentOf(path)) || folders.has(path)) return reply(409);
    store(path, bytes);
    return reply(201, faults.weakTags || faults.noTags ? {} : { etag: files.get(path)!.tag });
  }

  function move(path: string, headers: Record<string, string>): WebReply {
    const [file, target] = [files.get(path), pathOf(headers.Destination!)];
    if (!file) return reply(404);
    if (isLocked(target, headers)) return reply(423);
    if (headers.Overwrite === 'F' && files.has(target)) return reply(412);
    files.delete(path);
    files.set(target, file);
    return reply(201);
  }

  function answer({ method, url, headers = {}, body = '' }: WebCall): WebReply {
    if (faults.signInPage) return reply(200, { 'content-type': 'text/html' }, encode('<h1>Please sign in</h1>'));
    const path = pathOf(url);
    const sent = method === 'GET' ? files.get(path)?.bytes : body;
    if (faults.breaksOnFilms && sent instanceof Uint8Array && isFilm(sent)) throw new Error('The line has broken');
    if (method === 'PROPFIND') return list(path, headers.Depth);
    if (method === 'GET') return files.has(path) ? reply(200, {}, files.get(path)!.bytes as never) : reply(404);
    if (method === 'UNLOCK')
      return reply(locks.get(path)?.token === headers['Lock-Token'] && locks.delete(path) ? 204 : 409);
    if (isLocked(path, headers)) return reply(423);
    if (failsCondition(path, headers)) return reply(412);
    if (method === 'PUT') return put(path, typeof body === 'string' ? encode(body) : body);
    if (method === 'MOVE') return move(path, headers);
    if (method === 'DELETE') return reply(files.delete(path) ? 204 : 404);
    if (method === 'LOCK') {
      locks.set(path, { token: `<lock:${++counter}>`, until: now() + LOCK_TIME });
      return reply(200, { 'lock-token': locks.get(path)!.token });
    }
    if (folders.has(path) || files.has(path)) return reply(405);
    if (!folders.has(parentOf(path))) return reply(409);
    folders.add(path);
    return reply(201);
  }

  return {
    faults,
    files,
    answer,
    /** The connection breaks while the request is being sent. */
    cutOff({ method, url, body }: WebCall): void {
      if (faults.keepsHalves && method === 'PUT' && body instanceof Uint8Array)
        store(pathOf(url), body.subarray(0, body.length >> 1));
    },
    empty(): void {
      files.clear();
      folders.clear();
      folders.add('');
    },
  };
}

export type SimulatedServer = ReturnType<typeof simulatedServer>;
