/*
 * Answers two requests of a device: a push merges its ink into one file, and a wait stays open
 * until somebody else has changed one. Changes enter the log through `liveLocal`, not through the
 * push itself, and the log's numbers tie the two together: each answer carries `seq`, which the
 * device sends back as `since`. `peers` holds one timer per device, renewed by `noteVisit`, and so
 * shows who is live. `liveRequest` picks the route; the right to write is checked in `onPush`.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { type DevicePerm, permAllows } from '@lumivane/core/device-rights';
import { isRecord, parseJson } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { inkHash, mergeableInk, mergeIncomingInk, mergeInkDelta } from '@lumivane/core/ink';
import { BODY_SHA_HEADER, sha256Hex } from '@lumivane/core/remote';
import { readBody, sendJson, TooLarge } from '../door/index.ts';
import { createChangeLog } from './changes.ts';
import type { InkMerge } from './library-ink.ts';

export { createLibraryInk } from './library-ink.ts';

/** How long a device is kept waiting for changes. */
const WAIT = 25_000;
/**
 * Outlasts the longest wait by 15 seconds, so a device that has just got an empty answer can ask
 * again before it counts as gone.
 */
const PEER_MS = WAIT + 15_000;
/** Writes of one edit arrive together when they come within this time. */
const GATHER_MS = 60;
const LARGEST = 64 * 1024 * 1024;
const COMPUTER = 'mac';

export interface LivePorts {
  /**
   * Has to call `merge` with the text stored at that moment and return its result: `full` when a
   * delta does not fit, null when the ink cannot be read.
   */
  mergeInto(path: string, device: string, cid: string, merge: (stored: string | null) => InkMerge): Promise<InkMerge>;
  read(path: string): Promise<string | null>;
  /** A device has begun or ended to write live. */
  changed(): void;
}

export interface LiveDevice {
  id: string;
  /** What it may do at this moment; once it is removed, at most look. */
  perm(): DevicePerm;
}

/**
 * Holds either `data`, a whole document, or `delta` together with `base`, the hash of the document
 * it starts from.
 */
interface Push {
  cid: string;
  path: string;
  data?: string;
  delta?: string;
  base?: string;
}

/**
 * Whole path parts are compared, so "Book/../c.inkcanvas" is refused while two dots inside a file
 * name are not.
 */
const isAllowed = (path: unknown): path is string =>
  typeof path === 'string' &&
  path.length < 1024 &&
  !path.startsWith('/') &&
  !path.split('/').includes('..') &&
  mergeableInk(path);

function pushOf(value: unknown): Push | null {
  if (!isRecord(value)) return null;
  const { cid, path, data, delta, base } = value;
  if (typeof cid !== 'string' || !cid || !isAllowed(path)) return null;
  // A whole document wins when a delta is sent as well.
  if (typeof data === 'string') return { cid, path, data };
  return typeof delta === 'string' && typeof base === 'string' ? { cid, path, delta, base } : null;
}

const hashOf = (text: string): string | undefined => {
  const document = parseJson(text);
  return isRecord(document) ? inkHash(document) : undefined;
};

/** Carries handwriting between the computer and the devices beside it, stroke by stroke. */
export function createLive({ mergeInto, read, changed }: LivePorts) {
  const log = createChangeLog();
  const peers = new Map<string, NodeJS.Timeout>();

  // `changed` is called for the first visit and on leaving, not for the renewals between.
  function noteVisit(device: string): void {
    const known = peers.get(device);
    clearTimeout(known);
    const leave = () => {
      peers.delete(device);
      changed();
    };
    // `unref` keeps this timer from holding the process open.
    peers.set(device, setTimeout(leave, PEER_MS).unref());
    if (!known) changed();
  }

  async function onPush(request: IncomingMessage, response: ServerResponse, device: LiveDevice, signed: boolean) {
    // It writes library files.
    const mayWrite = () => permAllows(device.perm(), 'operate');
    // Checked before the body is read, so a device without the right does not get to send up to 64
    // MiB.
    if (!mayWrite()) return sendJson(response, 403, {});
    const wrong = () => sendJson(response, 400, { error: tx('请求格式不对') });
    const body = await readBody(request, LARGEST).catch((error) => {
      if (error instanceof TooLarge) return null;
      throw error;
    });
    if (body === null) return wrong();
    const declared = request.headers[BODY_SHA_HEADER];
    // A signed request must carry the digest of its body; an unsigned one is held to it just when
    // it sends one.
    if ((signed || declared !== undefined) && declared !== sha256Hex(body))
      return sendJson(response, 400, { error: 'body' });
    const json = parseJson(body);
    if (json === undefined) return wrong();
    const push = pushOf(json);
    if (!push) return sendJson(response, 400, { error: tx('不是手写文件') });
    // While its strokes were on their way the device may have been removed.
    if (!mayWrite()) return sendJson(response, 403, {});
    noteVisit(device.id);
    const { cid, path, data, delta = '', base = '' } = push;
    // The choice is made inside the callback, because the stored text is known only when the
    // file's turn has come.
    const merged = await mergeInto(path, device.id, cid, (stored) =>
      data === undefined ? mergeInkDelta(path, stored, delta, base) : mergeIncomingInk(path, stored, data),
    );
    if (merged === 'full') return sendJson(response, 409, { need: 'full' });
    if (!merged) return sendJson(response, 422, { error: tx('解析不了') });
    // The merged text goes back only if the device lacks part of it; otherwise the hash is enough
    // for it to compare.
    sendJson(response, 200, { seq: log.seq(), hash: merged.hash, ...(merged.behind && { data: merged.text }) });
  }

  async function answerWait(response: ServerResponse, device: string, paths: string[]): Promise<void> {
    noteVisit(device);
    // Taken before the files are read. A change during the reading gets a higher number and comes
    // with the next wait; taken afterwards, the number could cover a change whose text was not
    // sent.
    const seq = log.seq();
    const found = await Promise.all(
      paths.map(async (path) => {
        // A file that is gone or unreadable is left out, so the others still arrive.
        const data = await read(path).catch(() => null);
        return data === null ? [] : [{ path, data, hash: hashOf(data) }];
      }),
    );
    sendJson(response, 200, { seq, changes: found.flat() });
  }

  async function onWait(response: ServerResponse, query: URLSearchParams, device: string): Promise<void> {
    const cid = query.get('cid') ?? '';
    // A missing number counts as 0. Text gives NaN, which fails both comparisons below and is
    // treated like a number from another run.
    const since = Number(query.get('since') ?? 0);
    noteVisit(device);
    // From before this run: the device begins again from now.
    if (!(since >= 0 && since <= log.seq())) return answerWait(response, device, []);
    const pending = () => log.since(since, cid);
    if (pending().length === 0) {
      const { promise, resolve } = Promise.withResolvers<void>();
      let timer = setTimeout(resolve, WAIT);
      // The first foreign change ends the listening and replaces the long timer with 60 ms. Later
      // changes do not prolong it, but the final `pending()` includes them.
      const stop = log.onRecord(() => {
        if (pending().length === 0) return;
        stop();
        clearTimeout(timer);
        timer = setTimeout(resolve, GATHER_MS);
      });
      // A device that hangs up ends the wait at once instead of holding its timer and listener.
      response.on('close', resolve);
      await promise;
      // Needed when time ran out or the device left, since the listener is then still in the log.
      // A second call does no harm.
      stop();
      clearTimeout(timer);
      if (response.destroyed) return;
    }
    await answerWait(response, device, pending());
  }

  return {
    async liveRequest(
      request: IncomingMessage,
      response: ServerResponse,
      { pathname, searchParams }: URL,
      device: LiveDevice,
      signed: boolean,
    ): Promise<void> {
      const route = `${request.method} ${pathname}`;
      if (route === 'GET /live/wait') return onWait(response, searchParams, device.id);
      if (route !== 'POST /live/push') return sendJson(response, 404, {});
      await onPush(request, response, device, signed);
    },
    /** Notes what has changed in the library, as far as it is handwriting; `client` is the device's that wrote it. */
    liveLocal: (paths: string[], client = COMPUTER): void => log.record(paths.filter(mergeableInk), client),
    /** The devices that write live now. */
    livePeers: (): Set<string> => new Set(peers.keys()),
  };
}
