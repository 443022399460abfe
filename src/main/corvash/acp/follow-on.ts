// Between turns: what sub-agents and their summary still bring, and how long the process is kept for that.
import type { KvEvent } from '@lumivane/core/channels';
import type { JsonRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import type { Send, TurnCtl, TurnResult } from '../adapter/index.ts';
import { devLimit, IDLE_MS } from '../resident/index.ts';
import { type Notification, textOf } from '../streams/index.ts';
import { permReq } from './approvals.ts';
import { replyIdle } from './client.ts';
import type { Conn } from './connection.ts';
import { hearUpdate } from './settings.ts';

const BG_MAX_MS = 3_600_000;
const QUIET_MS = 3000;
/** An agent reports its usage when it has finished speaking. */
const QUIET_END_MS = 400;
const FOLLOW_KINDS = ['agent_message_chunk', 'agent_thought_chunk', 'tool_call', 'tool_call_update', 'plan'];

const capOf = ({ deps }: Conn) => devLimit(deps, 'KQ_CORVASH_ACP_BG_MS', BG_MAX_MS);

export const hasBackground = ({ mapper }: Conn): boolean => mapper.pending().length > 0;

/** Ends the cards of the sub-agents of a process that nobody holds. */
export function abandonIdle({ mapper, deps, sid }: Conn, reason: string): void {
  for (const event of mapper.abandon(reason)) deps.notify?.(sid, event);
}

export function armIdle(conn: Conn): void {
  const idleMs = devLimit(conn.deps, 'KQ_CORVASH_ACP_IDLE_MS', IDLE_MS);
  conn.armIdle(idleMs, function tick() {
    const now = Date.now();
    if (hasBackground(conn) || now - (conn.lastOff ?? 0) < idleMs) {
      conn.bgSince ??= now;
      const elapsed = now - conn.bgSince;
      if (elapsed < capOf(conn)) return conn.armIdle(Math.max(50, Math.min(idleMs, capOf(conn) - elapsed)), tick);
      conn.log('acp-bg-cap', `${Math.round(elapsed / 60_000)}min`);
      abandonIdle(conn, tx('已停止'));
      conn.deps.notify?.(conn.sid, { type: 'ext_notify', text: tx('后台子 agent 运行太久，已停止') });
    }
    void conn.stop();
  });
}

export function offTurn(conn: Conn, note: Notification): void {
  const kind = textOf(hearUpdate(conn, note)?.sessionUpdate);
  if (!conn.session || !conn.isCurrent() || !FOLLOW_KINDS.includes(kind)) {
    conn.log('acp-note', note.method);
    return;
  }
  conn.lastOff = Date.now();
  conn.bgSince ??= conn.lastOff;
  conn.offq.add(note);
  armIdle(conn);
  conn.offq.ask(kind);
}

/** A request comes right behind its call, and so before the follow-on that this call has asked for. */
export async function offTurnRequest(conn: Conn, method: string, params: JsonRecord): Promise<unknown> {
  await conn.offq.answered();
  return conn.turn ? conn.turn.onReq(method, params) : replyIdle(method);
}

/** Whether there were sub-agents to stop. They end only with their process. */
export function acpStopBg(conn: Conn | undefined): boolean {
  if (!conn || conn.turn || !hasBackground(conn)) return false;
  void conn.stop();
  conn.log('acp-stop-bg');
  abandonIdle(conn, tx('已停止'));
  return true;
}

/** Nothing marks its end, so it ends when the agent has been quiet for a while. */
export function runFollow(conn: Conn, ctl: TurnCtl, send: Send): Promise<TurnResult> {
  const { mapper } = conn;
  const { promise, resolve } = Promise.withResolvers<TurnResult>();
  const quietMs = devLimit(conn.deps, 'KQ_CORVASH_ACP_QUIET_MS', QUIET_MS);
  const deadline = Date.now() + capOf(conn);
  const counts = new Map<string, number>();
  const over = new AbortController();
  let quiet: NodeJS.Timeout | undefined;
  let openRequests = 0;

  /** `cut` gives the events of a process that ends with it. */
  function end(aborted = false, cut: () => KvEvent[] = () => []): void {
    if (over.signal.aborted) return;
    clearTimeout(quiet);
    over.abort();
    [...cut(), ...mapper.finish(aborted ? 'cancelled' : 'end_turn')].forEach(send);
    conn.turn = undefined;
    if (!hasBackground(conn)) conn.bgSince = undefined;
    conn.offq.ended(counts);
    armIdle(conn);
    resolve({ aborted, failed: false });
  }

  function stop(aborted: boolean): boolean {
    if (over.signal.aborted) return false;
    conn.log(aborted ? 'acp-abort' : 'acp-stop-bg', 'follow');
    void conn.stop();
    end(aborted, () => mapper.abandon(aborted ? tx('已中止') : tx('已停止')));
    return true;
  }

  function endWhenQuiet(ms = quietMs): void {
    clearTimeout(quiet);
    const isWorking = () => mapper.open() + openRequests > 0 && Date.now() < deadline;
    quiet = setTimeout(() => (isWorking() ? endWhenQuiet() : end()), ms).unref();
  }

  function onNote(note: Notification): void {
    const update = hearUpdate(conn, note);
    if (!update) return;
    const kind = textOf(update.sessionUpdate);
    counts.set(kind, (counts.get(kind) ?? 0) + 1);
    conn.lastOff = Date.now();
    mapper.feed(update).forEach(send);
    endWhenQuiet(kind === 'usage_update' ? Math.min(quietMs, QUIET_END_MS) : quietMs);
  }

  mapper.begin();
  conn.turn = {
    onNote,
    onReq(method, params) {
      openRequests++;
      return permReq(conn, method, params, over.signal).finally(() => openRequests--);
    },
    onExit: () => end(false, () => mapper.abandon(tx('已中止'))),
  };
  // The hub shows again after `done` only a list that it has seen in this run.
  if (hasBackground(conn)) send({ type: 'bg_tasks', tasks: mapper.pending() });
  conn.offq.drain().forEach(onNote);
  endWhenQuiet();

  ctl.abort = () => void stop(true);
  ctl.stopBg = () => hasBackground(conn) && stop(false);
  ctl.yield = () => end();
  ctl.steer = () => {
    if (over.signal.aborted) return false;
    // The hub must have queued the message before this run is over.
    setImmediate(() => end());
    return 'restart';
  };
  return promise;
}
