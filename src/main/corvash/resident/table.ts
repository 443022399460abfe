// At most one process for each chat. A late event or timer of an old process never touches the chat's newer one.
import { ChatMap } from '@lumivane/core/chat-memory';
import type { KvDeps } from '../adapter/index.ts';
import { type Notification, RpcError, type ServerRequestHandler } from '../streams/index.ts';
import { type Server, type ServerExit, type ServerLaunch, startServer } from './server.ts';

export const IDLE_MS = 600_000;

/** The turn or follow-on that gets what the process sends. */
export interface Active {
  onNote(note: Notification): void;
  onReq: ServerRequestHandler;
  onExit(): void;
}

export interface Resident extends Omit<Server, 'kill'> {
  sid: string;
  /** Those of its latest turn. */
  deps: KvDeps;
  /** Whoever sets it also clears it. */
  turn?: Active;
  /** The `attachKey` that its session was opened with. */
  mcpKey?: string;
  /** Set once it has ended. */
  exit?: ServerExit;
  /** Settles when the chat's earlier processes have exited. Till then they may hold the session. */
  vacated: Promise<unknown>;
  log(...parts: unknown[]): void;
  /** It runs, and has been neither stopped nor replaced. */
  isCurrent(): boolean;
  /** Takes it out of the table and ends it, with its descendants. Settles when it has exited. */
  stop(): Promise<void>;
  /** Starts the idle time afresh. It neither starts nor rings unless the process is current and nobody holds it. */
  armIdle(ms?: number, onIdle?: () => void): void;
  clearIdle(): void;
}

export interface ResidentLaunch<Conn> extends ServerLaunch {
  /** Adds the adapter's own members, with `Object.assign`, and begins the handshake. */
  extend(resident: Resident): Conn;
  /** What arrives while nobody holds it. */
  onIdleNote(conn: Conn, note: Notification): void;
  onIdleReq?: ServerRequestHandler;
  /** Before the holder is told. */
  onExit?(conn: Conn, exit: ServerExit): void;
}

export function refuseRequest(method: string): never {
  throw new RpcError(-32601, `Method not found: ${method}`);
}

/** A time limit, which outside a packaged application a variable may replace. */
export function devLimit({ isPackaged, env }: Pick<KvDeps, 'isPackaged' | 'env'>, variable: string, usual: number) {
  const given = isPackaged ? 0 : Number(env[variable]);
  return Number.isFinite(given) && given > 0 ? given : usual;
}

export type Residents<Conn extends Resident> = ReturnType<typeof createResidents<Conn>>;

export function createResidents<Conn extends Resident>() {
  const conns = new ChatMap<Conn>();
  /** Also those that are being ended. */
  const running = new Set<Conn>();

  function start(deps: KvDeps, sid: string, launch: ResidentLaunch<Conn>): Conn {
    let idle: NodeJS.Timeout | undefined;
    const clearIdle = () => clearTimeout(idle);
    const isCurrent = () => conns.get(sid) === conn && server.isAlive();
    const isIdle = () => isCurrent() && !conn.turn;

    function leave(): void {
      clearIdle();
      if (conns.get(sid) === conn) conns.delete(sid);
    }

    function stop(): Promise<void> {
      leave();
      kill();
      return server.gone;
    }

    const { kill, ...server } = startServer(deps, launch, (exit) => {
      leave();
      conn.exit = exit;
      launch.onExit?.(conn, exit);
      conn.turn?.onExit();
    });
    const conn: Conn = launch.extend({
      ...server,
      ...{ sid, deps, isCurrent, stop, clearIdle },
      vacated: Promise.all([...running].filter((other) => other.sid === sid).map(({ gone }) => gone)),
      log: (...parts) => conn.deps.log(sid, ...parts),
      armIdle(ms = IDLE_MS, onIdle = stop) {
        clearIdle();
        if (isIdle()) idle = setTimeout(() => isIdle() && onIdle(), ms).unref();
      },
    });
    server.rpc.onNotification((note) => (conn.turn ? conn.turn.onNote(note) : launch.onIdleNote(conn, note)));
    server.rpc.onServerRequest((...request) => (conn.turn?.onReq ?? launch.onIdleReq ?? refuseRequest)(...request));
    conns.set(sid, conn);
    running.add(conn);
    void server.reaped.then(() => running.delete(conn));
    return conn;
  }

  const get = (sid: string): Conn | undefined => (conns.get(sid)?.isCurrent() ? conns.get(sid) : undefined);

  return {
    get,
    all: (): Conn[] => conns.all().filter((conn) => conn.isCurrent()),

    /** The chat's process with its idle timer cleared; a new one if there is none, or if `isStale` says so. */
    take(deps: KvDeps, sid: string, launch: ResidentLaunch<Conn>, isStale?: (conn: Conn) => boolean): Conn {
      const held = get(sid);
      if (held && isStale?.(held)) void held.stop();
      const conn = get(sid) ?? start(deps, sid, launch);
      conn.clearIdle();
      return conn;
    },

    stop: async (sid: string): Promise<void> => conns.get(sid)?.stop(),

    /** Settles when nothing is left of any of them. */
    async stopAll(): Promise<void> {
      await Promise.all([...running].map((conn) => conn.stop().then(() => conn.reaped)));
    },
  };
}
