import { tx } from '../i18n/index.ts';
import { type DavEntry, decodeRest, namesIn, parseDavListing } from './dav-listing.ts';
import { inText, isConfined } from './paths.ts';
import { type RemoteStat, StatusError, type WebCall, type WebReply, type WebRequest } from './remote.ts';
import { TIME_GRAIN } from './versions.ts';

export interface DavSettings {
  url: string;
  user: string;
  password: string;
  folder: string;
}

export interface DavChild {
  name: string;
  dir: boolean;
  stat: RemoteStat;
  /** Milliseconds by the server's clock. */
  age: number;
}

const PROPERTIES =
  '<?xml version="1.0" encoding="utf-8"?><propfind xmlns="DAV:"><prop><resourcetype/><getcontentlength/><getlastmodified/><getetag/></prop></propfind>';
export const XML = { 'Content-Type': 'application/xml; charset=utf-8' };

/** One widely used service ends a listing after so many entries, without saying so. */
const SILENT_LIMIT = { host: /^https?:\/\/dav\.jianguoyun\.com\b/i, entries: 750 };

/** In place of the entries that a listing leaves out. */
const TOO_MANY = 507;

const base64 = (text: string) => btoa(String.fromCharCode(...new TextEncoder().encode(text)));
const encodePath = (path: string) => path.split('/').map(encodeURIComponent).join('/');

/** A page that answers everything with 200, such as that of a sign-in, has done nothing. */
export const succeeded = ({ status, headers }: WebReply): boolean =>
  status === 201 || status === 204 || (status === 200 && !/html/i.test(headers['content-type'] ?? ''));

/** The error for a reply that was not the hoped-for one, with `message` unless the status says more. */
export function refusal({ status }: WebReply, message: string): StatusError {
  if (status === 401) return new StatusError(tx('网盘说账号或密码不对，请在设置里重新填写'), 401);
  if (status === 429) return new StatusError(tx('网盘说请求太频繁了，过一会儿再同步'), 429);
  if (status === 507) return new StatusError(tx('网盘满了。腾出空间后再同步；这台设备上的文件都还在'), 507);
  if (status === 200)
    return new StatusError(tx('这个地址给的是网页，不是 WebDAV。检查一下地址，或者网络是不是要先登录'), 502);
  return new StatusError(message, status === 423 ? 412 : status > 500 ? 503 : status);
}

/** Requests to one folder of a WebDAV server, and listings that are either whole or fail. */
export function davClient(request: WebRequest, { url, user, password, folder }: DavSettings) {
  const server = url.replace(/\/+$/, '');
  const Authorization = `Basic ${base64(`${user}:${password}`)}`;

  /** Of a path from the server's address on. */
  function serverAddress(path: string): string {
    if (!/^https?:\/\/[^/]/i.test(server)) throw new Error(tx('网盘地址要以 http:// 或 https:// 开头'));
    // The address is stored in the clear.
    if (/^\w+:\/\/[^/]*:[^/]*@/.test(server)) throw new Error(tx('请把账号和密码填在各自的栏里，不要写进地址'));
    if (path && !isConfined(path)) throw new StatusError(tx('路径越界：{rel}', { rel: inText(path) }), 400);
    return path ? `${server}/${encodePath(path)}` : server;
  }
  const address = (path: string) => serverAddress(path ? `${folder}/${path}` : folder);
  const call = (method: string, url: string, headers?: Record<string, string>, body?: WebCall['body']): WebCall => ({
    method,
    url,
    headers: { Authorization, ...headers },
    body,
  });
  const ask = (...args: Parameters<typeof call>) => request(call(...args));

  /** Null when there is no such thing. */
  async function propfind(url: string, depth: '0' | '1', failed: (status: number) => string) {
    const reply = await ask('PROPFIND', url, { ...XML, Depth: depth }, PROPERTIES);
    if (reply.status === 404 || reply.status === 409) return null;
    if (reply.status !== 207) throw refusal(reply, failed(reply.status));
    const text = new TextDecoder().decode(reply.body);
    const all = parseDavListing(text);
    const entries = all.filter(({ failure }) => failure !== 404);
    if (all.length === 1 && entries.length === 0) return null;
    // A folder that can't be read just now would pass for a file, and all that it holds for deleted.
    const isUnread = depth === '1' && entries.some(({ failure = TOO_MANY }) => failure !== TOO_MANY);
    if (isUnread || entries.length === 0 || !/<\/(?:[\w-]+:)?multistatus\s*>/i.test(text.slice(-1000)))
      throw new StatusError(failed(207), 502);
    const time = Date.parse(reply.headers.date ?? '') || Date.now();
    const isCut = /rel="?next/.test(reply.headers.link ?? '') || /status>\s*HTTP\/[\d.]+ 507/i.test(text);
    return { entries, time, isCut };
  }

  function statOf({ size, mtime, etag }: DavEntry, time: number): RemoteStat {
    const stat = { size, mtime, etag: decodeRest(etag) };
    return !etag && (!mtime || time - mtime <= TIME_GRAIN) ? { ...stat, fresh: true } : stat;
  }

  const unreadable = (path: string) => (status: number) =>
    path
      ? tx('读网盘目录失败（{status}）：{v1}', { status, v1: inText(path) })
      : tx('读不到网盘上的同步文件夹（{status}）', { status });

  return {
    address,
    serverAddress,
    call,
    ask,

    async reach(): Promise<void> {
      const failed = (status: number) => tx('连不上网盘（{status}），检查一下地址', { status });
      if (!(await propfind(`${serverAddress('')}/`, '0', failed))) throw new StatusError(failed(404), 404);
    },

    /** Null where there is no file. */
    async stat(path: string): Promise<RemoteStat | null> {
      const found = await propfind(address(path), '0', unreadable(path));
      return found && !found.entries[0]!.dir ? statOf(found.entries[0]!, found.time) : null;
    },

    /** Null where there is no folder. */
    async list(path: string): Promise<DavChild[] | null> {
      const found = await propfind(`${address(path)}/`, '1', unreadable(path));
      if (!found) return null;
      const { entries, time, isCut } = found;
      const { length } = entries;
      if (isCut || (SILENT_LIMIT.host.test(server) && length >= SILENT_LIMIT.entries)) {
        const values = { v0: path ? inText(path) : folder, length };
        throw new Error(
          tx('网盘上「{v0}」里的文件太多（{length} 个），网盘一次列不全。为了不误删文件，这次同步先停下。', values),
        );
      }
      // Behind a proxy the hrefs may begin otherwise than the address does.
      const named = entries.map((entry) => ({ entry, names: namesIn(entry.href) }));
      const own = named.reduce((one, other) => (other.names.length < one.names.length ? other : one));
      const children = named.filter((child) => child !== own);
      const folded = (name = '') => name.normalize('NFC').toLowerCase();
      const isOwn = own.entry.dir && folded(own.names.at(-1)) === folded((path || folder).split('/').at(-1));
      const isChild = ({ names }: typeof own) => names.length === own.names.length + 1;
      if (!isOwn || !children.every(isChild)) throw new StatusError(unreadable(path)(207), 502);
      return children.map(({ entry, names }) => ({
        name: names.at(-1)!,
        dir: entry.dir,
        stat: statOf(entry, time),
        age: entry.mtime ? time - entry.mtime : 0,
      }));
    },
  };
}
