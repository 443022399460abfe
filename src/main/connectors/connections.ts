import { addAbortListener, once } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import type { McpResult, McpTool } from '@lumivane/ai/mcp-tools';
import { mt, tx } from '@lumivane/core/i18n';
import { changeNote } from '../project-programs/index.ts';
import type { Connection, Failure } from './client.ts';
import type { Definitions, ServerDef } from './definitions.ts';
import type { Challenge } from './http.ts';
import type { Logins } from './logins.ts';
import { CallFailure, type Elicitation, type ElicitResult } from './results.ts';

export type Conn = Connection | Failure;

/** The signal withdraws the question. */
export type ElicitHandler = (sid: string, request: Elicitation, signal: AbortSignal) => Promise<ElicitResult>;

export interface Listing {
  /** With it, the project's own servers too. */
  root?: string;
  /** Whether a project's server may start; nothing when the user has not answered. */
  ask?(name: string, description: string): Promise<boolean | undefined>;
  /** No server but those of these keys is started. */
  only?: string[];
  /**
   * A server that has been starting for so many milliseconds is left out, and goes on starting. Nobody waits for it again
   * until it has answered.
   */
  patience?: number;
  /** Also tries servers again that have failed within the last minute. */
  retry?: boolean;
  /** Told which servers have failed, now or within that minute. */
  onFailed?(servers: string[]): void;
  /** Told after a moment which servers the listing waits for; what it returns is told which of all are left out. */
  onWait?(servers: string[]): (leftOut: string[]) => void;
}

/** A shorter wait needs no word. */
const NOTICE_MS = 1000;
/** A broken server would otherwise hold up every answer. */
const REST_MS = 60_000;

export interface ConnectionPorts {
  definitions: Definitions;
  logins: Logins;
  /** Where the browser returns to from a sign-in. */
  port: number;
  elicit: ElicitHandler;
}

interface Attempt {
  /** What was connected: a changed definition gets a new connection. */
  definition: string;
  startedAt: number;
  /** It, or the failed attempt before it, has outlasted somebody's patience. */
  overdue?: boolean;
  outcome: Promise<Conn>;
  settled?: Conn;
  settledAt?: number;
  dropped: AbortController;
  /** The conversations that have called over it. */
  users: Set<string>;
}

interface Caller {
  sid: string;
  ended: AbortSignal;
}

/** How long a conversation keeps a connection of its own after a call, with what it has opened there. */
const OWN_IDLE_MS = 3_600_000;

export const hasFailed = (conn: Conn): conn is Failure => 'error' in conn;

async function unlessAborted<T>(work: Promise<T>, signal?: AbortSignal): Promise<T> {
  const { promise: aborted, reject } = Promise.withResolvers<never>();
  using _listener = signal && addAbortListener(signal, () => reject(signal.reason));
  return await Promise.race([work, aborted]);
}

/**
 * A shared connection for each server, made when it is first needed. A question of the server doesn't tell to which call
 * it belongs, so a conversation that first calls while another one's call runs gets a connection of its own. Many servers
 * keep what was opened or begun over a connection: each conversation stays with the one that it has used.
 */
export function createConnections({ definitions, logins, port, elicit }: ConnectionPorts) {
  /**
   * By line: the server's key, or that of a conversation's own. A failed attempt stays, so that its reason can be shown;
   * the next use replaces it.
   */
  const conns = new Map<string, Attempt>();
  /** By line, who is calling over it, the newest last. */
  const inflight = new Map<string, Caller[]>();
  /** By a conversation's own line, what closes it. */
  const closing = new Map<string, NodeJS.Timeout>();
  /** By line, how many questions wait until it is clear whom they concern. */
  const unclear = new Map<string, number>();
  /** By server, a demand for a sign-in. It outlasts the connection, since a new one may well be accepted. */
  const challenges = new Map<string, { url?: string; tool?: string; challenge: Challenge }>();
  let shutDown = false;

  const ownLine = (key: string, sid: string) => `${key}\0${sid}`;

  async function dropLine(line: string): Promise<void> {
    clearTimeout(closing.get(line));
    const attempt = conns.get(line);
    if (!attempt) return;
    conns.delete(line);
    attempt.dropped.abort(new Error(tx('连接已断开')));
    const conn = await attempt.outcome;
    if (!hasFailed(conn)) await conn.close();
  }

  async function drop(key: string): Promise<void> {
    const lines = [...conns.keys()].filter((line) => line === key || line.startsWith(ownLine(key, '')));
    await Promise.all(lines.map(dropLine));
  }

  /** Whom a question concerns: that is clear once a single conversation calls. Nobody, where all calls wait for that. */
  async function callerOf(line: string, signal: AbortSignal): Promise<Caller | undefined> {
    const count = (change: number) => unclear.set(line, (unclear.get(line) ?? 0) + change).get(line)!;
    count(1);
    try {
      for (;;) {
        const callers = inflight.get(line) ?? [];
        if (new Set(callers.map(({ sid }) => sid)).size < 2) return callers.at(-1);
        if (count(0) >= callers.length) return undefined;
        await unlessAborted(Promise.race(callers.map(({ ended }) => once(ended, 'abort'))), signal);
      }
    } finally {
      count(-1);
    }
  }

  async function askCaller(line: string, request: Elicitation, signal: AbortSignal): Promise<ElicitResult> {
    const caller = await callerOf(line, signal);
    return caller ? elicit(caller.sid, request, AbortSignal.any([signal, caller.ended])) : { action: 'cancel' };
  }

  function attemptFor(key: string, def: ServerDef, line = key): Attempt {
    const definition = JSON.stringify(def);
    const known = conns.get(line);
    if (known?.definition === definition && !(known.settled && hasFailed(known.settled))) return known;
    const dropped = new AbortController();
    if (shutDown) dropped.abort();
    const onClose = () => {
      if (conns.get(line) === attempt && attempt.settled && !hasFailed(attempt.settled)) conns.delete(line);
    };
    const onChallenge = (challenge: Challenge, tool?: string) => challenges.set(key, { url: def.url, tool, challenge });
    const hooks = { onClose, onChallenge, elicit: askCaller.bind(null, line) };
    const setup = { key, def, logins, port, signal: dropped.signal, ...hooks };
    const outcome = Promise.all([import('./client.ts'), dropLine(line)])
      .then(async ([{ connect }]) => {
        if ((await definitions.changedPrograms(key)).length > 0)
          throw new Error(tx('它会运行的文件改动过，下一条消息时会再问你'));
        return connect(setup);
      })
      .catch((error): Failure => ({ error: error.message, needsAuth: false }))
      .then((conn) => {
        attempt.settledAt = Date.now();
        attempt.settled = conn;
        return conn;
      });
    const overdue = known?.definition === definition && known.overdue;
    const attempt: Attempt = { definition, startedAt: Date.now(), overdue, outcome, dropped, users: new Set() };
    conns.set(line, attempt);
    return attempt;
  }

  /** Nothing while it is still starting after `patience` milliseconds. */
  async function connectWithin(key: string, def: ServerDef, patience?: number): Promise<Conn | undefined> {
    const attempt = attemptFor(key, def);
    const { outcome, settled, startedAt, overdue } = attempt;
    if (settled || patience === undefined) return outcome;
    const left = overdue ? 0 : Math.max(0, startedAt + patience - Date.now());
    const conn = await Promise.race([outcome, sleep(left, undefined, { ref: false })]);
    attempt.overdue = !conn;
    return conn;
  }

  function runs(key: string, def: ServerDef): boolean {
    const { settled, definition } = conns.get(key) ?? {};
    return definition === JSON.stringify(def) && settled !== undefined && !hasFailed(settled);
  }

  /** The failure of a server that is not to be tried again yet. */
  function recentFailure(key: string, def: ServerDef): Failure | undefined {
    const { settled, settledAt = 0, definition } = conns.get(key) ?? {};
    const isRecent = definition === JSON.stringify(def) && Date.now() - settledAt < REST_MS;
    return isRecent && settled && hasFailed(settled) ? settled : undefined;
  }

  async function candidatesOf({ root, ask, only }: Listing): Promise<Map<string, ServerDef>> {
    const isWanted = ([key]: [string, unknown]) => only?.includes(key) ?? true;
    const candidates = new Map([...definitions.enabledServers()].filter(isWanted));
    if (!root) return candidates;
    for (const [key, server] of [...definitions.projectServers(root)].filter(isWanted)) {
      const trust = definitions.trustOf(root, server);
      // What runs already is what the user has allowed.
      const changed = trust === 'allow' && !runs(key, server) ? await definitions.changedPrograms(key) : [];
      if (!trust || changed.length > 0) {
        const news = changed.length > 0 ? `\n\n${changeNote(changed)}` : '';
        const allowed = await ask?.(server.label, `${server.asWritten}${news}`);
        if (allowed === undefined) continue;
        await definitions.setTrust(root, server, allowed ? 'allow' : 'deny');
        // Not to be held back by a failure from before the answer.
        if (allowed) await drop(key);
      }
      if (definitions.trustOf(root, server) !== 'allow') continue;
      candidates.delete(server.label);
      candidates.set(key, server);
    }
    return candidates;
  }

  const otherCaller = (key: string, sid: string) => inflight.get(key)?.find((caller) => caller.sid !== sid);

  /** Holds the line for the conversation until the function that it gives is called. */
  function enter(line: string, sid: string): () => void {
    const ended = new AbortController();
    const caller = { sid, ended: ended.signal };
    inflight.set(line, [...(inflight.get(line) ?? []), caller]);
    clearTimeout(closing.get(line));
    return () => {
      ended.abort();
      const left = inflight.get(line)?.filter((each) => each !== caller) ?? [];
      if (left.length > 0) return void inflight.set(line, left);
      inflight.delete(line);
      if (line.includes('\0')) closing.set(line, setTimeout(dropLine, OWN_IDLE_MS, line).unref());
    };
  }

  /** Connects over the line that the conversation has used, else over the shared one, unless another one's call runs there. */
  async function join(sid: string, key: string, def: ServerDef, signal?: AbortSignal) {
    async function connectOver(line: string) {
      const leave = enter(line, sid);
      try {
        const { outcome, users } = attemptFor(key, def, line);
        users.add(sid);
        return { conn: await unlessAborted(outcome, signal), leave };
      } catch (error) {
        leave();
        throw error;
      }
    }
    const own = ownLine(key, sid);
    if (conns.has(own) || (otherCaller(key, sid) && !conns.get(key)?.users.has(sid))) {
      const joined = await connectOver(own);
      if (!hasFailed(joined.conn)) return joined;
      joined.leave();
      await dropLine(own);
      // Some programs run only once at a time.
      for (let other = otherCaller(key, sid); other; other = otherCaller(key, sid))
        await unlessAborted(once(other.ended, 'abort'), signal);
    }
    return connectOver(key);
  }

  async function attemptCall(sid: string, key: string, tool: string, args: object, signal?: AbortSignal) {
    const def = definitions.defOf(key);
    if (!def) throw new Error(mt(`没有这个 MCP 服务器：${key}`, `No such MCP server: ${key}`));
    signal?.throwIfAborted();
    const { conn, leave } = await join(sid, key, def, signal);
    try {
      if (hasFailed(conn)) {
        throw new Error(
          mt(`MCP 服务器 ${key} 连不上：${conn.error}`, `Cannot connect to MCP server ${key}: ${conn.error}`),
        );
      }
      const result = await conn.call(tool, args, signal);
      if (challenges.get(key)?.tool === tool) challenges.delete(key);
      return { result };
    } catch (error) {
      return { error, mayRepeat: error instanceof CallFailure && error.mayRepeat };
    } finally {
      leave();
    }
  }

  return {
    drop,
    connectWithin,
    forgetChallenge: (key: string): void => void challenges.delete(key),

    challengeOf(key: string, { url }: ServerDef): Challenge | undefined {
      const open = challenges.get(key);
      return open?.url === url ? open?.challenge : undefined;
    },

    /** Starts nothing. */
    stateOf: (key: string): Conn | 'connecting' | undefined =>
      conns.has(key) ? (conns.get(key)?.settled ?? 'connecting') : undefined,

    /** The switched-on servers among these, or of all, that have failed or are still starting. Starts nothing. */
    unreached: (only?: string[]): string[] =>
      [...definitions.enabledServers().keys()].filter((key) => {
        const conn = conns.get(key)?.settled;
        return (only?.includes(key) ?? true) && (!conn || hasFailed(conn));
      }),

    /** The tools of all servers that can be reached. */
    async mcpTools(listing: Listing = {}): Promise<McpTool[]> {
      const pending = await candidatesOf(listing);
      const leftOut: string[] = [];
      const failed: string[] = [];
      const nameOf = (key: string, { label = key }: ServerDef) => label;
      let endWait: ReturnType<NonNullable<Listing['onWait']>> | undefined;
      const notice = setTimeout(() => {
        endWait = listing.onWait?.([...pending].map(([key, def]) => nameOf(key, def)));
      }, NOTICE_MS);
      const found = await Promise.all(
        [...pending].map(async ([key, def]) => {
          const rests = listing.retry ? undefined : recentFailure(key, def);
          const conn = rests ?? (await connectWithin(key, def, listing.patience));
          pending.delete(key);
          if (!conn) leftOut.push(nameOf(key, def));
          else if (hasFailed(conn)) failed.push(nameOf(key, def));
          return conn;
        }),
      );
      clearTimeout(notice);
      endWait?.(leftOut);
      listing.onFailed?.(failed);
      return found.flatMap((conn) => (conn && !hasFailed(conn) ? conn.tools : []));
    },

    /**
     * The server's questions during the call go to `sid`. If the server goes away in it, the call is made once more only
     * when it can't have had an effect.
     */
    async callMcp(sid: string, key: string, tool: string, args: object, signal?: AbortSignal): Promise<McpResult> {
      const attempt = () => attemptCall(sid, key, tool, args, signal);
      const first = await attempt();
      const { result, error } = first.mayRepeat && !signal?.aborted ? await attempt() : first;
      if (!result) throw error;
      return result;
    },

    async shutdownMcp(): Promise<void> {
      shutDown = true;
      await Promise.all([...conns.keys()].map(dropLine));
    },
  };
}
