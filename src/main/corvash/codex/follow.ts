// Between our turns Codex may start one of its own, and its sub-agents may still report.
import type { Send, TurnCtl, TurnResult } from '../adapter/index.ts';
import { devLimit, refuseRequest } from '../resident/index.ts';
import type { Notification } from '../streams/index.ts';
import type { Conn } from './connection.ts';
import { createFeed, hearSettings, isMuted, subThreadOf } from './feed.ts';

const FOLLOW_QUIET_MS = 3000;
const FOLLOW_MAX_MS = 3_600_000;

export function offTurn(conn: Conn, note: Notification): void {
  const { method, params } = note;
  hearSettings(conn, note);
  if (isMuted(conn, note)) return;
  const sub = subThreadOf(conn, params);
  if (sub) conn.subTurns.hear(sub, note);
  // The last words of a sub-agent must not set a stopped chat running again.
  if (sub && conn.subTurns.isHalted()) return;
  // A short turn may be over before the hub has begun to show it.
  const endsQueued = method === 'turn/completed' && conn.offq.size() > 0;
  if (conn.thread && (method === 'turn/started' || method.startsWith('item/') || endsQueued)) {
    conn.offq.add(note);
    conn.armIdle();
    conn.offq.ask(method, sub ? 'sub' : 'main');
  } else conn.log('codex-note', method);
}

export function refuseUnknown(conn: Conn, method: string): never {
  conn.log('codex-unknown-request', method);
  return refuseRequest(method);
}

export function runCodexFollow(conn: Conn, ctl: TurnCtl, send: Send): Promise<TurnResult> {
  const { promise, resolve } = Promise.withResolvers<TurnResult>();
  const quietMs = devLimit(conn.deps, 'KQ_CORVASH_CODEX_QUIET_MS', FOLLOW_QUIET_MS);
  const counts = new Map<string, number>();
  const feed = createFeed(conn, () => aborted);
  const cap = setTimeout(cutShort, FOLLOW_MAX_MS).unref();
  let quiet: NodeJS.Timeout | undefined;
  let [isClosed, aborted, mainTurn] = [false, false, false];

  function finish(): void {
    isClosed = true;
    clearTimeout(quiet);
    clearTimeout(cap);
    conn.turn = undefined;
    if (mainTurn) conn.lastMapper = feed.mapper;
    conn.offq.ended(counts);
    conn.armIdle();
    resolve({ aborted, failed: false });
  }

  function cutShort(): void {
    if (isClosed) return;
    for (const event of feed.closeCards()) send(event);
    send({ type: 'assistant_end', stopReason: aborted ? 'aborted' : 'stop' });
    finish();
  }

  /** A turn of the main thread has an end of its own. */
  function awaitQuiet(): void {
    clearTimeout(quiet);
    if (!mainTurn && !isClosed) quiet = setTimeout(cutShort, quietMs).unref();
  }

  function onNote(note: Notification): void {
    const { method, params } = note;
    if (method === 'serverRequest/resolved' || isMuted(conn, note)) return;
    counts.set(method, (counts.get(method) ?? 0) + 1);
    mainTurn ||= method === 'turn/started' && !subThreadOf(conn, params);
    for (const event of feed.map(note)) {
      if (event.type === 'done') finish();
      else send(event);
    }
    awaitQuiet();
  }

  conn.turn = { onNote, onReq: (method) => refuseUnknown(conn, method), onExit: cutShort };
  // What lies behind a turn's end waits for the next follow-on.
  for (const note of conn.offq.drain()) (isClosed ? conn.offq.add : onNote)(note);
  awaitQuiet();

  ctl.yield = cutShort;
  ctl.abort = () => {
    if (isClosed) return;
    aborted = true;
    conn.log('codex-abort', 'follow');
    void conn.stop();
    cutShort();
  };
  return promise;
}
