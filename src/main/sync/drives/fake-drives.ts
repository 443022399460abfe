// For tests: the token endpoint and as much of each drive's interface as the remotes use, in memory.
import { hash } from 'node:crypto';
import type { CloudId } from '@lumivane/core/channels';
import type { WebCall, WebReply } from '@lumivane/core/sync';

/**
 * One node of the pretend drive, file or folder, kept in a flat list. The tree exists only through
 * `parent` ids. Top-level items have the parent 'root', which no item bears as its id, so a climb
 * ends there.
 */
interface Item {
  id: string;
  name: string;
  parent: string;
  /**
   * Drawn from the clock that the whole drive shares, so no two items have the same one, and a
   * higher one means a later change.
   */
  version: number;
  /** A folder has none. */
  bytes?: Buffer;
  trashed?: boolean;
  mimeType?: string;
}

/**
 * So small that a listing of three entries already needs a second page.
 */
const PAGE = 2;

/**
 * Bytes pass through as they are, and anything else becomes JSON. An undefined body, such as the
 * `bytes` of a folder, falls back to `{}`.
 */
const reply = (status: number, body: object = {}, headers = {}): WebReply => ({
  status,
  headers,
  body: body instanceof Uint8Array ? body : Buffer.from(JSON.stringify(body)),
});

/**
 * Each call makes a drive with its own items, clock and token count. The three handlers below work
 * on the same items, and `cloud` decides which one answers.
 */
export function fakeDrive(cloud: CloudId) {
  // Items are marked as trashed, never taken out: ids are made from the length of this list, and a
  // removal would let one be given twice.
  const items: Item[] = [];
  let clock = 0;
  let tokens = 0;
  const live = (): Item[] => items.filter(isLive);
  const byId = (id?: string) => items.find((item) => item.id === id);
  // No item means that the climb has passed the top, which counts as live. One trashed folder on
  // the way hides everything below it, though the items inside bear no mark.
  const isLive = (item?: Item): boolean => !item || (!item.trashed && isLive(byId(item.parent)));
  // For `b.txt` in the top-level folder `a` this joins '' and '/a' and '/b.txt' to '/a/b.txt'.
  const pathOf = (item?: Item): string => (item ? `${pathOf(byId(item.parent))}/${item.name}` : '');
  // Ignores case, and of two items with one path finds the one made first. The empty path finds
  // nothing, since each item's path begins with a slash.
  const at = (path: string) => live().find((item) => pathOf(item).toLowerCase() === path.toLowerCase());
  // The slash added on both sides keeps '/ab' out of '/a', and lets '/a' itself in.
  const below = (path: string) => live().filter((item) => `${pathOf(item)}/`.startsWith(`${path}/`));
  // Versions lie one second apart, so version 1 gives 2001-09-09T01:46:41.000Z and a later change
  // has a later time.
  const time = ({ version }: Item) => new Date(1e12 + version * 1000).toISOString();
  // Changes the item in place. The version comes last, so that none in `fields` can override it.
  const change = (item: Item, fields: Partial<Item>) => Object.assign(item, fields, { version: ++clock });
  function add(name: string, parent: string, bytes?: Buffer): Item {
    items.push({ id: `id${items.length}`, name, parent, bytes, version: ++clock });
    return items.at(-1)!;
  }
  // Makes missing folders on the way: for '/a/b.txt' it first writes '/a' under 'root', then adds
  // `b.txt` with that folder's id. An existing item without new bytes comes back untouched, and
  // the clock stands still.
  function write(path: string, bytes?: Buffer): Item {
    const [found, cut] = [at(path), path.lastIndexOf('/')];
    if (found) return bytes ? change(found, { bytes }) : found;
    return add(path.slice(cut + 1), cut > 0 ? write(path.slice(0, cut)).id : 'root', bytes);
  }

  function dropbox({ headers = {} }: WebCall, { pathname }: URL, body: Buffer): WebReply {
    const header = headers['Dropbox-API-Arg'];
    // Headers must be plain printable ASCII, so a path with other characters has to arrive
    // escaped.
    if (header && /[^ -~]/.test(header)) return reply(400);
    const given = JSON.parse(header ?? String(body)) ?? {};
    // A cursor is the JSON of path, next offset and clock, so nothing about a listing under way is
    // stored here.
    const [path, from] = given.cursor ? JSON.parse(given.cursor) : [given.path ?? '', 0];
    const item = at(path);
    const refuse = (error_summary: string) => reply(409, { error_summary });
    const entry = (item: Item) => ({
      '.tag': item.bytes ? 'file' : 'folder',
      name: item.name,
      path_lower: pathOf(item).toLowerCase(),
      ...(item.bytes && { rev: `r${item.version}`, size: item.bytes.length, server_modified: time(item) }),
    });
    if (pathname.endsWith('account')) return reply(200, { account_id: 'me', email: 'me@example.com' });
    // Answers at once: true if the clock has moved since the cursor was made.
    if (pathname.endsWith('longpoll')) return reply(200, { changes: clock > JSON.parse(given.cursor)[2] });
    if (pathname.endsWith('create_folder_v2'))
      return item ? refuse('path/conflict/folder/') : reply(200, { metadata: entry(write(path)) });
    if (pathname.endsWith('upload')) {
      // `add` wants a free path, and an update the current `rev`. For a missing item the
      // comparison is with 'rundefined', so an update with a real `rev` is refused.
      const isExpected = given.mode === 'add' ? !item : given.mode.update === `r${item?.version}`;
      return isExpected ? reply(200, entry(write(path, body))) : refuse('path/conflict/file/');
    }
    if (!item) return refuse('path/not_found/');
    if (pathname.endsWith('download')) return reply(200, item.bytes);
    if (pathname.endsWith('delete_v2'))
      return given.parent_rev === `r${item.version}`
        ? reply(200, { metadata: entry(change(item, { trashed: true })) })
        : refuse('path_write/conflict/file/');
    const all = below(path);
    // Of three entries the first cursor points to offset 2 with more to come. The next call
    // returns the third and ends the listing.
    const cursor = JSON.stringify([path, from + PAGE, clock]);
    return reply(200, { entries: all.slice(from, from + PAGE).map(entry), cursor, has_more: from + PAGE < all.length });
  }

  function gdrive({ method, headers = {} }: WebCall, { pathname, searchParams: query }: URL, body: Buffer): WebReply {
    const file = (item: Item) => ({
      ...{ id: item.id, name: item.name, parents: [item.parent], trashed: !isLive(item) },
      ...{ modifiedTime: time(item), version: String(item.version) },
      mimeType: item.mimeType ?? (item.bytes ? 'application/octet-stream' : 'application/vnd.google-apps.folder'),
      ...(item.bytes && { size: String(item.bytes.length), md5Checksum: hash('md5', item.bytes) }),
    });
    // The last part of the address, if it is an id. For 'files', or the 'undefined' in the session
    // of a new file, there is no item.
    const item = byId(pathname.split('/').at(-1));
    const create = (metadata: string, bytes?: Buffer) => {
      const { name, parents } = JSON.parse(metadata);
      return reply(200, file(add(name, parents[0], bytes)));
    };
    if (pathname.endsWith('about')) return reply(200, { user: { permissionId: 'me', emailAddress: 'me@example.com' } });
    if (pathname.endsWith('startPageToken')) return reply(200, { startPageToken: String(clock) });
    if (pathname.endsWith('changes'))
      return reply(200, { changes: clock > Number(query.get('pageToken')) ? [{}] : [] });
    // The session's address carries the metadata in `of`, so the later PUT needs no stored state.
    // This must precede the next test, which would take the metadata for content.
    if (query.get('uploadType') === 'resumable')
      return reply(200, {}, { location: `https://session/${item?.id}?${new URLSearchParams({ of: String(body) })}` });
    if (item && (method === 'PUT' || query.get('uploadType'))) return reply(200, file(change(item, { bytes: body })));
    if (method === 'PUT') return create(query.get('of')!, body);
    if (query.get('uploadType') === 'multipart') {
      // In latin1 each byte is one character, so binary content survives the split and the way
      // back. Part 0 is what precedes the first boundary, 1 the metadata and 2 the content.
      const parts = body.toString('latin1').split(`--${headers['Content-Type']!.split('=')[1]}`);
      const [metadata, bytes] = [1, 2].map((n) => Buffer.from(/\r\n\r\n(.*)\r\n$/s.exec(parts[n]!)![1]!, 'latin1'));
      return create(String(metadata), bytes);
    }
    if (method === 'POST') return create(String(body));
    if (item && method === 'PATCH') {
      const parent = query.get('addParents') ?? item.parent;
      return reply(200, file(change(item, { parent, ...JSON.parse(String(body)) })));
    }
    if (item) return reply(200, query.has('alt') ? item.bytes : file(item));
    const name = /^name='(.*?)'/.exec(query.get('q')!)?.[1];
    if (name) return reply(200, { files: live().filter((item) => pathOf(item) === `/${name}`) });
    // Without a page token the offset is `Number(null)`, which is 0.
    const [all, from] = [live().filter(({ version }) => version <= drive.listedUpTo), Number(query.get('pageToken'))];
    const nextPageToken = from + PAGE < all.length ? String(from + PAGE) : undefined;
    // Pages overlap when something changes meanwhile.
    return reply(200, { files: all.slice(from, from + PAGE + 1).map(file), nextPageToken });
  }

  function onedrive({ method, headers = {} }: WebCall, url: URL, body: Buffer): WebReply {
    const { origin, pathname, searchParams: query } = url;
    // Splits 'root:/a/b.txt:/content' into address and action. Decoding comes after, so an escaped
    // colon in a name does not split it.
    const [, address = '', action] = pathname.split(':');
    const path = decodeURIComponent(address);
    const item = at(path);
    const entry = (item: Item) => ({
      ...{ id: item.id, name: item.name, parentReference: { id: item.parent }, lastModifiedDateTime: time(item) },
      ...(item.bytes ? { file: {}, size: item.bytes.length, cTag: `c${item.version}` } : { folder: {} }),
    });
    if (pathname.endsWith('/delta')) {
      // Takes trashed items in too, since a deletion is also a change. Without a token it starts
      // from 0 and gives everything.
      const value = items.filter(({ version }) => version > Number(query.get('token'))).map(entry);
      return reply(200, { value, '@odata.deltaLink': `${origin}${pathname}?token=${clock}` });
    }
    if (!path) return reply(200, { id: 'me', mail: 'me@example.com' });
    if (headers['If-Match'] && item && headers['If-Match'] !== `c${item.version}`) return reply(412);
    // A query that ends in '=fail' refuses to replace an existing item. Any other PUT overwrites
    // it.
    if (method === 'PUT')
      return item && url.search.endsWith('=fail') ? reply(409) : reply(201, entry(write(path, body)));
    if (!item) return reply(404, { error: { message: 'not found' } });
    if (method === 'DELETE') return reply(change(item, { trashed: true }) && 204);
    if (action !== '/children') return reply(200, action ? item.bytes : entry(item));
    const [all, from] = [live().filter(({ parent }) => parent === item.id), Number(query.get('from'))];
    const next = from + PAGE < all.length ? `${origin}${pathname}?from=${from + PAGE}` : undefined;
    return reply(200, { value: all.slice(from, from + PAGE).map(entry), '@odata.nextLink': next });
  }

  // What tests hold. The handlers read these members at each request, so a test can change them
  // between two calls.
  const drive = {
    /** The forms that reached the token endpoint. */
    forms: [] as Record<string, string>[],
    /** Access tokens with a lower number are refused. */
    validFrom: 0,
    /** Google Drive's listing lacks what is newer. */
    listedUpTo: Number.POSITIVE_INFINITY,
    /** May answer in the drive's place. */
    intercept: (_: WebCall): [status: number, body: object] | undefined => undefined,
    clock: () => clock,
    write: (path: string, text: string) => write(path, Buffer.from(text)),
    /** A second file of the same name. */
    double: (path: string, text: string, mimeType?: string) =>
      Object.assign(add(at(path)!.name, at(path)!.parent, Buffer.from(text)), { mimeType }),
    trash: (path: string) => change(at(path)!, { trashed: true }),
    // Empty files are kept, as an empty buffer is still truthy. Of doubles with one path only the
    // one made last shows.
    files: () => Object.fromEntries(live().flatMap((item) => (item.bytes ? [[pathOf(item), String(item.bytes)]] : []))),
    folders: () => live().flatMap((item) => (item.bytes ? [] : pathOf(item))),

    // `intercept` comes before all else, so it can also stand in for the token endpoint or for a
    // refused token.
    async request(call: WebCall): Promise<WebReply> {
      const url = new URL(call.url);
      const instead = drive.intercept(call);
      if (instead) return reply(...instead);
      if (url.pathname.endsWith('/token')) {
        drive.forms.push(Object.fromEntries(new URLSearchParams(String(call.body))));
        return reply(200, { access_token: String(++tokens), expires_in: 3600, refresh_token: `refresh${tokens}` });
      }
      const token = Number(call.headers?.Authorization?.replace('Bearer ', ''));
      // Negated because a missing header gives NaN, for which every comparison is false. With
      // `validFrom` at 2, 'Bearer 1' gets a 401. Hosts that begin with 'notify' or 'session' need
      // no token.
      if (!(token >= drive.validFrom) && !/^(?:notify|session)/.test(url.host)) return reply(401);
      return { dropbox, gdrive, onedrive }[cloud](call, url, Buffer.from(call.body ?? ''));
    },
  };
  return drive;
}
