// One app server for each chat. The thread lives in Codex's own files, so ending a process loses nothing.
import { join } from 'node:path';
import { tx } from '@lumivane/core/i18n';
import { statOf } from '../../regular-files/index.ts';
import type { KvDeps, TurnRequest } from '../adapter/index.ts';
import { attachKey } from '../mcp/index.ts';
import {
  createOffTurnQueue,
  createResidents,
  devLimit,
  IDLE_MS,
  type OffTurnQueue,
  type Resident,
  type ResidentLaunch,
} from '../resident/index.ts';
import type { Rpc } from '../streams/index.ts';
import { codexHome } from '../transcript/index.ts';
import { offTurn, runCodexFollow } from './follow.ts';
import { codexThreadBase, codexThreadOpts, policyOf } from './params.ts';
import { type Call, CODEX_ARGS, codexInitParams, timeLimitOf } from './protocol.ts';
import { resumeThread } from './resume.ts';
import type { CodexMapper } from './stream/index.ts';
import { createSubTurns, type SubTurns } from './sub-turns.ts';
import type { lookAround } from './unasked.ts';

export interface Conn extends Resident {
  call: Call;
  /** The handshake is done, and the chat's earlier process has let go of its thread. */
  ready: Promise<unknown>;
  /** The one that a turn opened here. `tier` is `unknown` after a resume, whose answer does not tell. */
  thread?: {
    id: string;
    model?: string;
    tier?: string;
    /** What the last turn has set, as JSON. The thread keeps it. */
    settings?: string;
  } & ReturnType<typeof lookAround>;
  /** The model that was last named in a collaboration mode. */
  collabModel?: string;
  /** That of the last turn, whose sub-agents may still report. */
  lastMapper?: CodexMapper;
  /** The commands that have outlived their turn, each with the mapper of its card unless it was stopped. */
  lingering: Map<string, CodexMapper | undefined>;
  subTurns: SubTurns;
  offq: OffTurnQueue;
}

export type Chat = Pick<TurnRequest, 'sid' | 'root' | 'info'>;
type Attached = Chat & Pick<TurnRequest, 'mcp' | 'cfg'>;

/** A chat's process, lent to an operation without a turn. */
export interface Borrowed {
  call: Call;
  /** Resumes the thread unless it is loaded. Fails with a `ResumeError`. */
  load(session: string): Promise<void>;
  /** Ends the process, and settles when its threads are free for another. */
  end(): Promise<void>;
}

export type Connections = ReturnType<typeof createConnections>;

export const handshakeLimit = (deps: KvDeps): number =>
  devLimit(deps, 'KQ_CORVASH_TEST_HANDSHAKE_MS', timeLimitOf('initialize'));

function connect(resident: Resident): Conn {
  const { rpc, deps, vacated } = resident;
  const call: Call = (method, params) => rpc.request(method, params, { timeout: timeLimitOf(method) });
  const timeout = handshakeLimit(deps);
  const ready = rpc.request('initialize', codexInitParams(deps.version), { timeout }).then(() => {
    rpc.notify('initialized');
    return vacated;
  });
  ready.catch(() => resident.stop());
  const offq = createOffTurnQueue(resident, 'codex-offturn', (ctl, send) => runCodexFollow(conn, ctl, send));
  const { armIdle } = resident;
  const idleMs = devLimit(deps, 'KQ_CORVASH_CODEX_IDLE_MS', IDLE_MS);
  const conn: Conn = Object.assign(resident, {
    armIdle: () => armIdle(idleMs, () => endUnlessBusy(conn)),
    call,
    ready,
    offq,
    lingering: new Map(),
    subTurns: createSubTurns(call),
  });
  return conn;
}

/** A loaded thread takes no other folder, endpoint or options, and a running server no other configuration or login. */
export function openingKey({ env, delegatedReadOnly }: KvDeps, { sid, root, info, mcp, cfg }: Attached): string {
  const files = ['config.toml', 'auth.json'].map((name) => statOf(join(codexHome(env), name))?.mtimeMs);
  const isReadOnly = delegatedReadOnly?.(sid) === true;
  const program = [info.path, info.version];
  return attachKey({ config: { ...codexThreadOpts(cfg, mcp), root, program, files, isReadOnly } });
}

/** A command that has outlived its turn, such as a development server, keeps the process. */
async function endUnlessBusy(conn: Conn): Promise<void> {
  const threadId = conn.thread?.id;
  const terminals =
    threadId && (await conn.call('thread/backgroundTerminals/list', { threadId }).catch(() => undefined));
  if (Object(terminals).data?.length > 0) conn.armIdle();
  else if (!conn.turn) void conn.stop();
}

export function createConnections() {
  const conns = createResidents<Conn>();

  const launchOf = ({ root, info }: Chat): ResidentLaunch<Conn> => ({
    ...{ path: info.path ?? '', args: CODEX_ARGS, root, exitText: tx('Codex 意外退出了') },
    extend: connect,
    onIdleNote: offTurn,
  });

  function takeForTurn(deps: KvDeps, turn: Attached): Conn {
    const mcpKey = openingKey(deps, turn);
    const conn = conns.take(deps, turn.sid, launchOf(turn), (held) => held.mcpKey !== mcpKey);
    return Object.assign(conn, { deps, mcpKey });
  }

  return {
    takeForTurn,
    async withCodexConn<Result>(deps: KvDeps, chat: Chat, use: (conn: Borrowed) => Promise<Result>): Promise<Result> {
      const { sid, root } = chat;
      const conn = conns.take(deps, sid, launchOf(chat));
      if (conn.turn) throw new Error(tx('上一条还在进行中'));
      async function load(session: string): Promise<void> {
        if (conn.thread?.id === session) return;
        // It is loaded without the chat's settings, so no turn may go on with this process.
        conn.mcpKey = undefined;
        await resumeThread(conn.call, session, codexThreadBase({ root }, policyOf(deps, sid, root)));
      }
      try {
        await conn.ready;
        return await use({ call: conn.call, load, end: conn.stop });
      } finally {
        conn.armIdle();
      }
    },
    /** The peer of any process that has a thread loaded. */
    liveCodexRpc: (): Rpc | undefined => conns.all().find(({ thread }) => thread)?.rpc,
    codexStop: conns.stop,
    codexStopAll: conns.stopAll,
  };
}
