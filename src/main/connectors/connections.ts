import { addAbortListener } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import type { McpResult, McpTool } from '@lumivane/ai/mcp-tools';
import { mt, tx } from '@lumivane/core/i18n';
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
  /** Told after a moment which servers the listing waits for; what it returns is told which of all are left out. */
  onWait?(servers: string[]): (leftOut: string[]) => void;
}

/** A shorter wait needs no word. */
const NOTICE_MS = 1000;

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
  dropped: AbortController;
}

export const hasFailed = (conn: Conn): conn is Failure => 'error' in conn;

async function unlessAborted<T>(work: Promise<T>, signal?: AbortSignal): Promise<T> {
  const { promise: aborted, reject } = Promise.withResolvers<never>();
  using _listener = signal && addAbortListener(signal, () => reject(signal.reason));
  return await Promise.race([work, aborted]);
}

/** One shared connection for each server, made when it is first needed. */
export function createConnections({ definitions, logins, port, elicit }: ConnectionPorts) {
  /** A failed attempt stays, so that its reason can be shown; the next use replaces it. */
  const conns = new Map<string, Attempt>();
  /** By server, who is calling it, the newest last. */
  const inflight = new Map<string, { sid: string; ended: AbortSignal }[]>();
  /** By server, a demand for a sign-in. It outlasts the connection, since a new one may well be accepted. */
  const challenges = new Map<string, { url?: string; tool?: string; challenge: Challenge }>();
  let shutDown = false;

  async function drop(key: string): Promise<void> {
    const attempt = conns.get(key);
    if (!attempt) return;
    conns.delete(key);
    attempt.dropped.abort(new Error(tx('连接已断开')));
    const conn = await attempt.outcome;
    if (!hasFailed(conn)) await conn.close();
  }

  async function askCaller(key: string, request: Elicitation, signal: AbortSignal): Promise<ElicitResult> {
    const caller = inflight.get(key)?.at(-1);
    return caller ? elicit(caller.sid, request, AbortSignal.any([signal, caller.ended])) : { action: 'decline' };
  }

  function attemptFor(key: string, def: ServerDef): Attempt {
    const definition = JSON.stringify(def);
    const known = conns.get(key);
    if (known?.definition === definition && !(known.settled && hasFailed(known.settled))) return known;
    const dropped = new AbortController();
    if (shutDown) dropped.abort();
    const onClose = () => {
      if (conns.get(key) === attempt && attempt.settled && !hasFailed(attempt.settled)) conns.delete(key);
    };
    const onChallenge = (challenge: Challenge, tool?: string) => challenges.set(key, { url: def.url, tool, challenge });
    const hooks = { onClose, onChallenge, elicit: askCaller.bind(null, key) };
    const setup = { key, def, logins, port, signal: dropped.signal, ...hooks };
    const outcome = Promise.all([import('./client.ts'), drop(key)])
      .then(([{ connect }]) => connect(setup))
      .catch((error): Failure => ({ error: error.message, needsAuth: false }))
      .then((conn) => (attempt.settled = conn));
    const overdue = known?.definition === definition && known.overdue;
    const attempt: Attempt = { definition, startedAt: Date.now(), overdue, outcome, dropped };
    conns.set(key, attempt);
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

  async function candidatesOf({ root, ask, only }: Listing): Promise<Map<string, ServerDef>> {
    const isWanted = ([key]: [string, unknown]) => only?.includes(key) ?? true;
    const candidates = new Map([...definitions.enabledServers()].filter(isWanted));
    if (!root) return candidates;
    for (const [key, server] of [...definitions.projectServers(root)].filter(isWanted)) {
      if (!definitions.trustOf(root, server)) {
        const allowed = await ask?.(server.label, server.asWritten);
        if (allowed !== undefined) definitions.setTrust(root, server, allowed ? 'allow' : 'deny');
      }
      if (definitions.trustOf(root, server) !== 'allow') continue;
      candidates.delete(server.label);
      candidates.set(key, server);
    }
    return candidates;
  }

  async function attemptCall(
    sid: string,
    key: string,
    tool: string,
    args: object,
    signal: AbortSignal | undefined,
    once: boolean,
  ) {
    const def = definitions.defOf(key);
    if (!def) throw new Error(mt(`没有这个 MCP 服务器：${key}`, `No such MCP server: ${key}`));
    signal?.throwIfAborted();
    const { outcome } = attemptFor(key, def);
    const conn = await unlessAborted(outcome, signal);
    if (hasFailed(conn)) {
      throw new Error(
        mt(`MCP 服务器 ${key} 连不上：${conn.error}`, `Cannot connect to MCP server ${key}: ${conn.error}`),
      );
    }
    const ended = new AbortController();
    const caller = { sid, ended: ended.signal };
    inflight.set(key, [...(inflight.get(key) ?? []), caller]);
    try {
      const result = await conn.call(tool, args, signal, once);
      if (challenges.get(key)?.tool === tool) challenges.delete(key);
      return { result };
    } catch (error) {
      return { error, mayRepeat: error instanceof CallFailure && error.mayRepeat };
    } finally {
      ended.abort();
      inflight.set(key, inflight.get(key)?.filter((each) => each !== caller) ?? []);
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

    /** The tools of all servers that can be reached. */
    async mcpTools(listing: Listing = {}): Promise<McpTool[]> {
      const pending = await candidatesOf(listing);
      const leftOut: string[] = [];
      const nameOf = (key: string, { label = key }: ServerDef) => label;
      let endWait: ReturnType<NonNullable<Listing['onWait']>> | undefined;
      const notice = setTimeout(() => {
        endWait = listing.onWait?.([...pending].map(([key, def]) => nameOf(key, def)));
      }, NOTICE_MS);
      const found = await Promise.all(
        [...pending].map(async ([key, def]) => {
          const conn = await connectWithin(key, def, listing.patience);
          pending.delete(key);
          if (!conn) leftOut.push(nameOf(key, def));
          return conn;
        }),
      );
      clearTimeout(notice);
      endWait?.(leftOut);
      return found.flatMap((conn) => (conn && !hasFailed(conn) ? conn.tools : []));
    },

    /** Who is calling a server just now, the newest last. */
    mcpInflight: (key: string): string[] => (inflight.get(key) ?? []).map(({ sid }) => sid),

    /**
     * The server's questions during the call go to `sid`. If a program dies in it, the call is made once more, unless it
     * must happen `once`. On the network that holds only for a call that can't have had an effect.
     */
    async callMcp(
      sid: string,
      key: string,
      tool: string,
      args: object,
      signal?: AbortSignal,
      { once = false } = {},
    ): Promise<McpResult> {
      const attempt = () => attemptCall(sid, key, tool, args, signal, once);
      const first = await attempt();
      const { result, error } = first.mayRepeat && !signal?.aborted ? await attempt() : first;
      if (!result) throw error;
      return result;
    },

    async shutdownMcp(): Promise<void> {
      shutDown = true;
      await Promise.all([...conns.keys()].map(drop));
    },
  };
}

export type Connections = ReturnType<typeof createConnections>;
